// Files that no store writes, packet by packet: each tries to do harm in a way of its own.
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <limits>

#include "base/os/memory.h"
#include "files/native/interfaces.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "packets/packets.h"
#include "packets/streams.h"
#include "scene/hanging/hangers.h"
#include "scene/records.h"

namespace {

using Write = std::function<void(ioWriteContext& io)>;

// The values go into the file as single bytes, 0 to 3, so their order is part of the format.
enum Link : int8_t { First, Beside, Below, Instance };

/// Stand for the nodes and other objects of a file.
constexpr int kObjects = 200'000;
// Only the addresses matter: one byte for each gives 200'000 different references at little cost.
const char objects[kObjects] = {};
const void* const world = &objects[0];
const void* const node = &objects[1];
const void* const instance = &objects[2];
const void* const content = &objects[3];

// Writes the tree as a list of entries: a flag that one follows, the node, how it is linked and
// the node that it is linked to. A false flag ends the list. The world comes first and is linked
// to nothing.
void writeShape(ioWriteContext& io,
                std::initializer_list<std::tuple<const void*, Link, const void*>> entries) {
    io.startPacket("qx.ht.dagnodeTopology", nullptr);
    for (const auto& [made, link, related] : entries) {
        io(true);
        io.writeReference(made, true);
        io(int8_t{link});
        io.writeReference(related);
    }
    io(false);
    io.endPacket();
}

void writeNode(ioWriteContext& io, const void* which, uint32_t type, const void* contents) {
    io.startPacket("qx.ht.dagnode", nullptr);
    io.writeReference(which);
    io(type, std::string("node"));
    io.writeReference(contents);
    io.endPacket();
}

// A packet with no content still announces its object, so nodes can refer to it by address.
void writeEmpty(ioWriteContext& io, const char* name, const void* object) {
    io.startPacket(name, object);
    io.endPacket();
}

// Writes packets by hand into a file with a proper header, start and end, so that the reader gets
// as far as the packets under test.
class Crafted : public SceneFiles {
 protected:
    void store(const Write& write) {
        hearthPacketFile made;
        made.header.setKind(kModelFile);
        ioBufferedStreamOutput stream;
        stream.openFile(path);
        writeHeader(made.header, stream);
        const auto io = ioWriteContextAlloc(stream, 0);
        io->startFile();
        write(*io);
        // Follows the packets of the caller in each file, so these come before the universe
        // itself.
        writeEmpty(*io, "qx.ht.universe", nullptr);
        io->endFile();
        // The file must be complete before a test reads it.
        stream.close();
    }

    /// Retrieves the file twice, the second time without what can be left out.
    int32_t retrieve(const Write& write) {
        store(write);
        hearthPacketFile whole, part;
        retrieveAndMerge(whole, path.c_str(), scene, false);
        // The options are global, so they are kept here and put back before anything is checked,
        // or later tests would read with parts left out.
        const hpfRetrieveOptions all = hpf_retrieveOptions;
        hpf_retrieveOptions.cameras = hpf_retrieveOptions.lights = hpf_retrieveOptions.windows = false;
        hpf_retrieveOptions.layers = false;
        // Goes into the same scene as the first reading, so the file is also merged with what it
        // has already brought in. Leaving parts out must not change the status.
        retrieveAndMerge(part, path.c_str(), scene, false);
        hpf_retrieveOptions = all;
        EXPECT_EQ(whole.getStatus(), part.getStatus());
        return whole.getStatus();
    }
};

TEST_F(Crafted, FilesDoNoHarm) {
    static constexpr int kMost = std::numeric_limits<int32_t>::max();
    const struct {
        const char* what;
        int32_t status;
        Write write;
    } rows[] = {
        {"a record that is its own next one", hpfGood,
         [](ioWriteContext& io) {
             writeShape(io, {{world, First, nullptr}, {node, Beside, world}});
             io.startPacket("qx.ht.splineSurface", content);
             io.writeNullReference();
             // The record names itself as the one that follows, so a reader that walks along the
             // chain without a check would never reach its end.
             io.writeReference(content);
             io.endPacket();
             writeNode(io, node, DAG_SURFACE, content);
         }},
        {"a light with an instance", hpfGood,
         [](ioWriteContext& io) {
             // Both nodes lead to the one light, which has to be released once when the scene is
             // freed.
             writeShape(io, {{world, First, nullptr}, {node, Beside, world}, {instance, Instance, node}});
             writeEmpty(io, "qx.ht.light", content);
             writeNode(io, node, DAG_LIGHT, content);
         }},
        {"a camera with an instance", hpfGood,
         [](ioWriteContext& io) {
             writeShape(io, {{world, First, nullptr}, {node, Beside, world}, {instance, Instance, node}});
             writeEmpty(io, "qx.ht.camera", content);
             writeNode(io, node, DAG_CAMERA_EYE, content);
         }},
        {"a group that has an instance before a child", hpfUnreadable,
         [](ioWriteContext& io) {
             // The instance is made while the group is still empty, and the child comes only
             // afterwards. The file is refused rather than left with a group and an instance that
             // differ.
             writeShape(io, {{world, First, nullptr},
                             {node, Beside, world},
                             {instance, Instance, node},
                             {content, Below, node}});
         }},
        {"a node that comes twice", hpfUnreadable,
         [](ioWriteContext& io) {
             writeShape(io, {{world, First, nullptr}, {node, Beside, world}});
             for (int i = 0; i < 2; ++i) writeNode(io, node, DAG_GROUP_EMPTY, nullptr);
         }},
        {"the largest numbers of layers", hpfGood,
         [](ioWriteContext& io) {
             writeShape(io, {{world, First, nullptr}});
             io.startPacket("qx.ht.layers", nullptr);
             // Adding 1 to this number would overflow an int, so the reader can't simply count on
             // from it. The three window layers below repeat the same number.
             io(0, kMost, false);
             io.endPacket();
             io.startPacket("qx.ht.windowList", nullptr);
             for (int i = 0; i < 3; ++i) {
                 io(true);
                 io.startSubPacket();
                 io(kMost);
                 io.endSubPacket();
                 io(false);
                 for (int slot = 0; slot < 9; ++slot) io.writeNullReference();
             }
             io(false);
             io.endPacket();
         }},
    };
    retrieve(rows[0].write);  // what is made once and stays
    for (const auto& row : rows) {
        VO_freeUniverse(&scene, false);
        // Counted with no scene alive, and again after the new one is freed, so any difference
        // comes from reading the file.
        const long before = qx::liveMemory().blocks;
        scene = VO_createUniverse_nostage();
        EXPECT_EQ(retrieve(row.write), row.status) << row.what;
        VO_freeUniverse(&scene, false);
        EXPECT_EQ(qx::liveMemory().blocks, before) << row.what;
    }
}

/// With the square of the number each of them would take minutes.
TEST_F(Crafted, FilesTakeNoLongerThanTheirSizeAllows) {
    const struct {
        const char* what;
        Write write;
    } rows[] = {
        {"hangers, the last one first",
         [](ioWriteContext& io) {
             io.startPacket("qx.ht.universe.hangers", nullptr);
             // The numbers fall from 200'000 to 1, so each hanger belongs before all those already
             // read. Comparing each with all the others would take about 40 billion steps.
             for (int i = kObjects; i > 0; --i) {
                 io(true);
                 io.startSubPacket();
                 io(int32_t{HL_BLIND_DATA}, i, 0, std::vector<int8_t>{1});
                 io.endSubPacket();
             }
             io(false);
             io.endPacket();
         }},
        {"window layers of one number",
         [](ioWriteContext& io) {
             io.startPacket("qx.ht.windowList", nullptr);
             for (int i = 0; i < kObjects; ++i) {
                 io(true);
                 io.startSubPacket();
                 io(101);
                 io.endSubPacket();
                 io(false);
                 for (int slot = 0; slot < 9; ++slot) io.writeNullReference();
             }
             io(false);
             io.endPacket();
         }},
        {"embedded files of one name",
         [](ioWriteContext& io) {
             for (int i = 0; i < 5'000; ++i) {
                 io.startPacket("qx.ht.binary_file", nullptr);
                 // The paths differ in their directory alone, as in 0/picture.png and
                 // 1/picture.png, so the last part is the same 5'000 times.
                 io(std::to_string(i) + "/picture.png", std::vector<char>{'x'}, true, true);
                 io.endPacket();
             }
         }},
    };
    for (const auto& row : rows) {
        // The time covers writing the file and both readings, as retrieve() does all three.
        const auto begin = std::chrono::steady_clock::now();
        retrieve([&](ioWriteContext& io) {
            writeShape(io, {{world, First, nullptr}});
            row.write(io);
        });
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20)) << row.what;
    }
}

#ifndef __SANITIZE_ADDRESS__  // it takes more address space than any limit leaves
TEST_F(Crafted, FilesThatAreTooLargeForTheMemoryAreRefused) {
    store([](ioWriteContext& io) {
        writeShape(io, {{world, First, nullptr}});
        // Chains 199'999 nodes side by side, each after the one before, with a packet of its own
        // for each link.
        for (int i = 1; i < kObjects; ++i) writeShape(io, {{&objects[i], Beside, &objects[i - 1]}});
        for (int i = 1; i < kObjects; ++i) writeNode(io, &objects[i], DAG_GROUP_EMPTY, nullptr);
    });
    for (const rlim_t megabytes : {1, 5, 20, 50, 130, 150}) {
        // The limit holds for a whole process and can't be raised again, so each try gets a child.
        // A crash there doesn't end the tests either.
        const pid_t child = fork();
        if (child == 0) {
            rlim_t pages = 0;
            // The first number in statm is the size of the address space in pages. The limit is
            // that size plus the given megabytes, so it leaves room for the reading alone: 1 gives
            // 1'048'576 bytes more.
            std::ifstream("/proc/self/statm") >> pages;
            const rlim_t most = pages * 4096 + (megabytes << 20);
            const rlimit limit = {most, most};
            setrlimit(RLIMIT_AS, &limit);
            hearthPacketFile file;
            file.readSceneStream(path.c_str());
            // Leaves at once, without the cleanup and the test report that belong to the parent.
            // The status of the file travels as the exit code.
            _exit(file.getStatus());
        }
        int status = 0;
        waitpid(child, &status, 0);
        // What earlier tests have left can be enough.
        const bool isTold = WEXITSTATUS(status) == hpfNoRoom || WEXITSTATUS(status) == hpfGood;
        // A child that was ended by a signal has not exited, so a crash fails here whatever the
        // code says.
        EXPECT_TRUE(WIFEXITED(status) && isTold) << megabytes << ": " << status;
    }
}
#endif

}  // namespace
