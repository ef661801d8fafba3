// Scenes for tests that see the library as programs do.
#pragma once
#include <gtest/gtest.h>

#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

/// A stage for each test alone: others may have left none that is current.
class OwnStage : public testing::Test {
 protected:
    OwnStage() {
        VoUniverse::initialize();
        const char* name = nullptr;
        VoUniverse::createNewStage("own", name);
    }
    ~OwnStage() override {
        VoUndo::clear();
        VoUniverse::deleteStage(nullptr);
    }
};
