// Damaged scenes that can still be read join another one.
#include <sys/socket.h>

#include "base/os/memory.h"
#include "base/os/sockets.h"
#include "base/report.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "full_scene.h"
#include "scene/symmetry/symmetry.h"

namespace {

using Joining = SceneFiles;

/// Without a checksum any numbers can come. What has joined can be stored and deleted, and leaves nothing behind.
TEST_F(Joining, WhateverCanBeReadCanBeUsed) {
    showEverything();
    DAG_instance_node_symmetry(show(DAG_new_spline_node(newOutline(3, 4), "mirrored")), true);
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string whole = load(path);
    const qx::ReportCapture quiet;

    const auto joins = [&](const std::string& bytes) {
        std::filesystem::remove(path);
        std::ofstream(path, std::ios::binary) << bytes;
        VO_Universe* target = VO_createUniverse_nostage();
        hearthPacketFile file;
        retrieveAndMerge(file, path.c_str(), target, false);
        if (file.isOk()) {  // into a connection that nobody listens to: files take their time
            int ends[2];
            EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
            qxTCP::Socket from(ends[0]), to(ends[1]);
            hearthPacketFile again;
            EXPECT_TRUE(again.storeAllModelToSocket(from, false));
        }
        VO_freeUniverse(&target, false);
        VO_setUniverse(scene);
        return file.isOk();
    };
    ASSERT_TRUE(joins(whole));
    const qx::LiveMemory before = qx::liveMemory();
    int joined = 0;
    for (size_t at = whole.find("\n@\n", whole.find("checksummed")) + 3; at < whole.size(); ++at) {
        std::string damaged = whole;
        damaged[at] = static_cast<char>(damaged[at] ^ (at % 2 ? 0x7F : 0x80));
        joined += joins(damaged);
    }
    EXPECT_GT(joined, 100);
    EXPECT_EQ(qx::liveMemory(), before);
}

}  // namespace
