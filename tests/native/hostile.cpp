// Files that were damaged, or made to do damage.
#include <sys/socket.h>

#include "base/os/memory.h"
#include "base/os/sockets.h"
#include "base/uuid.h"
#include "fixture.h"
#include "full_scene.h"
#include "packets/packets.h"
#include "packets/streams.h"

namespace {

class HostileScene : public SceneFiles {
 protected:
    HostileScene() { showEverything(); }

    /// The status of reading these bytes. What comes back is stored, which goes through all of it, and freed.
    int32_t readBytes(const std::string& bytes) {
        std::filesystem::remove(path);  // a file that is emptied would be sent to the disk at once
        std::ofstream(path, std::ios::binary) << bytes;
        hearthPacketFile file;
        VO_Universe* read = file.readSceneStream(path.c_str());
        EXPECT_EQ(read != nullptr, file.isOk());
        if (read) {
            storeAgain(read);
            VO_freeUniverse(&read, false);
        }
        return file.getStatus();
    }

 private:
    /// Into a connection that nobody listens to: it holds more than such a scene takes.
    void storeAgain(VO_Universe* read) const {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        qxTCP::Socket from(ends[0]), to(ends[1]);
        VO_setUniverse(read);
        hearthPacketFile again;
        again.storeAllModelToSocket(from, false);
        VO_setUniverse(scene);
    }
};

TEST_F(HostileScene, EveryChangedByteIsNoticed) {
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    const std::string whole = load(path);
    const size_t packets = whole.find("\n@\n", whole.find("checksummed")) + 3;
    const VO_Universe* const current = VO_getUniverse();
    const Dag_node* const world = VO_getWorld();
    const std::string name = DAG_get_name(world->next);
    for (size_t at = packets; at < whole.size(); at += 7) {
        std::string damaged = whole;
        damaged[at] = static_cast<char>(damaged[at] ^ 0x10);
        EXPECT_NE(readBytes(damaged), hpfGood) << at;
        EXPECT_NE(readBytes(whole.substr(0, at)), hpfGood) << at;
    }
    EXPECT_EQ(VO_getUniverse(), current);
    EXPECT_EQ(VO_getWorld(), world);
    EXPECT_EQ(DAG_get_name(world->next), name);
    EXPECT_TRUE(VO_lookupShaderName(name.c_str()));
}

class ChangedBytes : public HostileScene, public testing::WithParamInterface<unsigned char> {};
INSTANTIATE_TEST_SUITE_P(HostileScene, ChangedBytes, testing::Values(0x01, 0x02, 0xFF));

/// Without a checksum any bytes can come. Nothing may be touched that isn't there, and nothing left behind.
TEST_P(ChangedBytes, WhateverComesThereIsAnEnd) {
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string whole = load(path);
    const size_t packets = whole.find("\n@\n", whole.find("checksummed")) + 3;
    readBytes(whole);
    const qx::LiveMemory before = qx::liveMemory();
    int read = 0, refused = 0;
    for (size_t at = packets; at < whole.size(); ++at) {
        std::string damaged = whole;
        damaged[at] = static_cast<char>(damaged[at] ^ GetParam());
        (readBytes(damaged) == hpfGood ? read : refused)++;
    }
    EXPECT_GT(read, 100);
    EXPECT_GT(refused, 100);
    EXPECT_EQ(qx::liveMemory(), before);
}

TEST_F(HostileScene, OtherFilesAreRefusedWithTheirReason) {
    EXPECT_EQ(readBytes(""), hpfBadHeader);
    EXPECT_EQ(readBytes("no scene at all"), hpfBadHeader);
    hearthPacketFile file;
    EXPECT_FALSE(file.readSceneStream((folder + "/none.wire").c_str()));
    EXPECT_EQ(file.getStatus(), hpfNotOpened);
}

}  // namespace
