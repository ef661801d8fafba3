// A scene of its own, and a folder for the files of one test.
#pragma once
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "../answered.h"
#include "base/os/files.h"
#include "base/uuid.h"
#include "files/native/order.h"
#include "files/native/packet_file.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "universe/universe.h"

/// While it lives, the disk is full for files of more bytes than this.
class FullDisk {
 public:
    explicit FullDisk(rlim_t mostBytes = 20'000) {
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit = {mostBytes, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_before); }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

 private:
    rlimit m_before;
};

/// What writes a step of the store. Tests put packets of their own there: see answered.h.
inline const auto& storeStep(hpfStep step) {
    return std::ranges::find(hpfStoreRows, step, &hpfStoreRow::step)->write;
}

class SceneFiles : public testing::Test {
 protected:
    SceneFiles() {
        std::filesystem::create_directory(folder);
        VO_createUniverse_nostage();
        scene = VO_getUniverse();
    }
    ~SceneFiles() override {
        if (reopened) VO_freeUniverse(&reopened, false), VO_setUniverse(scene);
        VO_freeUniverse(&scene, false);
        std::filesystem::remove_all(folder);
    }

    /// The scene is stored, and a new one with what the file holds becomes the current one.
    void reopen() {
        hearthPacketFile out;
        ASSERT_TRUE(out.storeAllModel(path, true)) << out.getStatus();
        reopened = VO_createUniverse_nostage();
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), reopened, false);
        ASSERT_TRUE(in.isOk()) << in.getStatus();
    }
    /// Null, and a failure of the test, when either way fails.
    VO_Universe* storeAndRead() const {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(path, true)) << out.getStatus();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        EXPECT_TRUE(read) << in.getStatus();
        return read;
    }
    /// The same with what is picked, and all that it needs. Nothing is picked afterwards.
    VO_Universe* storePickedAndRead() const {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeActiveModel(path, true, false)) << out.getStatus();
        PK_clear_picks();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        EXPECT_TRUE(read) << in.getStatus();
        return read;
    }
    /// What was read goes on in the scene.
    void takeIn(VO_Universe* read) const {
        EXPECT_TRUE(mergeUniverseInto(read, scene));
        VO_freeUniverse(&read, false);
    }
    static std::string load(const std::string& path) {
        std::ifstream stream(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    size_t filesInFolder() const {
        return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
    }

    const std::string folder =
        qxOS::Filename::join(qxOS::GetTemporaryDirectory(), "vorel-" + qxOS::Uuid::generate().asString());
    const std::string path = folder + "/scene.wire";
    VO_Universe *scene = nullptr, *reopened = nullptr;
};
