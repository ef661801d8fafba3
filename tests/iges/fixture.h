// Scenes, stored and read by somebody else.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <map>

#include "../scene/scene.h"
#include "base/os/files.h"
#include "files/iges/store.h"
#include "files/translation/dt_options.h"
#include "nurbs/records.h"
#include "reader.h"
#include "scene/edits.h"
#include "universe/universe.h"

namespace iges_tests {

using Values = std::map<std::string, std::string>;

/// Settings for a while: variables of the environment, as a preset would set them.
class Variables {
 public:
    // The 1 overwrites a value that the environment already has.
    explicit Variables(Values values) : m_values(std::move(values)) {
        for (const auto& [name, value] : m_values) setenv(name.c_str(), value.c_str(), 1);
    }
    // The names are removed, not put back to what they held earlier.
    ~Variables() {
        for (const auto& [name, value] : m_values) unsetenv(name.c_str());
    }
    // A copy would unset the names when it dies, while the original still counts on them.
    Variables(const Variables&) = delete;
    Variables& operator=(const Variables&) = delete;

 private:
    const Values m_values;
};

// Each test gets a fixture object of its own, hence a file name of its own and settings put back
// to their defaults before it begins.
class IgesScene : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        setStoreSettings({});
        dt_options.iges = {};
    }
    void TearDown() override {
        // Removing a file that does not exist is no error, so tests need not store anything.
        std::filesystem::remove(path);
        Scene::TearDown();
    }
    static Dag_node* add(Dag_node* node, Dag_node* group = nullptr) {
        if (group)
            DAG_insert_below(group, node);
        else
            DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    ReadFile stored(StoreScope scope = StoreScope::All) const {
        // A function that returns a value cannot use ASSERT, so a failed export is noted and
        // reading goes on.
        EXPECT_TRUE(igesExportMain(path, scope));
        ReadFile file(path);
        EXPECT_TRUE(file.isRead());
        return file;
    }
    const std::string path = qxOS::CreateTemporaryFileName() + ".igs";
};

}  // namespace iges_tests
