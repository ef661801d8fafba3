// Whatever happens to a store, a whole scene stays readable, and the caller hears of it.
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <random>
#include <thread>

#include "base/os/system.h"
#include "files/native/safe_save.h"
#include "fixture.h"
#include "packets/streams.h"

namespace {

using Saving = SceneFiles;

// Checks that a store either replaces the scene file as a whole or leaves it as it was. One test
// forks processes that store, kills them at random moments and reads what is left. Another
// provokes failures one by one and compares the status, the bytes of the file and the number of
// files in the folder. The rest deal with abandoned temporary files, links, access rights and
// pipes. The tests use the folder and path of the SceneFiles fixture.
void addNodes(int count) {
    for (int i = 0; i < count; ++i) DAG_insert_beside(VO_getWorld(), DAG_new_node("part"));
}

// Counts the world and its siblings but nothing below them, which is enough for the nodes that
// addNodes inserts.
size_t countNodes(const VO_Universe* universe) {
    size_t count = 0;
    for (const Dag_node* node = universe->world; node; node = node->next) ++count;
    return count;
}

/// The process that forks must not store itself, nor read a large scene: that starts threads, which the copy would lack.
pid_t startStoring(const std::string& path, int newNodes) {
    const pid_t child = fork();
    if (child) return child;
    // The child has its own copy of the scene, so these nodes never appear in the parent, whose
    // count stays the old one.
    addNodes(newNodes);
    hearthPacketFile file;
    // Leaves without running the exit handlers and flushing the buffers inherited from the parent.
    // The status is 0 when the store succeeded.
    _exit(!file.storeAllModel(path, true));
}

/// Kills stores at random moments, and reads the file after each, until the moments were spread over the whole store.
/// Answers how often it was neither the old nor the new one, or -1 when they never were.
int killStores(const std::string& folder, int times) {
    const std::string path = folder + "/scene.wire";
    std::filesystem::create_directory(folder);
    addNodes(800);
    const size_t before = countNodes(VO_getUniverse());
    unsigned longest = 0;  // of the moments, in microseconds
    const auto storeWhole = [&] {
        const qxOS::StopWatch watch;
        waitpid(startStoring(path, 0), nullptr, 0);
        // Twice the time of a whole store plus a millisecond: 0.01 seconds give 21000
        // microseconds. So the moments reach past the end of a store, and some stores get to
        // finish.
        longest =
            static_cast<unsigned>(watch.check() * 2e6) + 1000;  // the machine's load changes all the time
    };
    storeWhole();

    // A fixed seed repeats the same random numbers, though the moments still depend on the
    // measured times.
    std::mt19937 engine(11);
    int faults = 0, old = 0, fresh = 0, halfWritten = 0;
    // With 300 times, at least 16 stores must have been caught with a second file in the folder,
    // besides at least one old and one new result.
    const auto isSpread = [&] { return old && fresh && halfWritten > times / 20; };
    // Runs the full number of times at least, and goes on while the moments are badly spread, up
    // to 20 times as many.
    for (int i = 0; i < times || (!isSpread() && i < 20 * times); ++i) {
        const pid_t child = startStoring(path, 1);
        std::this_thread::sleep_for(std::chrono::microseconds(engine() % longest));
        // The child may have finished already. Its process number can't be given to another before
        // waitpid collects it, so the signal hits no stranger.
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);

        hearthPacketFile file;
        VO_Universe* read = file.readSceneStream(path.c_str());
        // An unreadable file counts as 0 nodes, which is neither the old nor the new number and so
        // a fault.
        const size_t nodes = read ? countNodes(read) : 0;
        if (read) VO_freeUniverse(&read, false);
        old += nodes == before;
        fresh += nodes == before + 1;
        faults += nodes != before && nodes != before + 1;
        const auto files = std::distance(std::filesystem::directory_iterator(folder), {});
        // Two files are the scene and the unfinished one beside it, left by a store that was
        // killed on the way.
        halfWritten += files == 2;
        faults += files > 2;  // each store clears away what the one before it has left
        // The new scene got through, so the old one is stored again. Otherwise the next round
        // could not tell old from new. This measures the time afresh, too.
        if (nodes == before + 1) storeWhole();
    }
    std::filesystem::remove_all(folder);
    fprintf(stderr, "%d old, %d new, %d half written, %d faults\n", old, fresh, halfWritten, faults);
    return faults || isSpread() ? faults : -1;
}

TEST_F(Saving, SurvivesBeingKilledAtAnyMoment) {
    // In a process of its own: one with threads can't be forked.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // In memory where that is possible: hundreds of stores would wait for the disk.
    const bool inMemory = std::filesystem::is_directory("/dev/shm");
    const std::string place = inMemory ? "/dev/shm/" + qxOS::Filename(folder).basename() : folder;
    // The exit code alone is not enough, as the system keeps just its low eight bits and 256
    // faults would look like 0. So the printed line is matched as well, and the space before the 0
    // keeps "10 faults" from passing.
    EXPECT_EXIT(std::exit(killStores(place, 300)), testing::ExitedWithCode(0), " 0 faults");
}

TEST_F(Saving, TheOldFileOutlivesEveryFailure) {
    addNodes(3);
    hearthPacketFile first;
    ASSERT_TRUE(first.storeAllModel(path, true));
    const std::string before = load(path);
    addNodes(2000);

    // The folder's length cancels out: the path has 221 characters, 216 without ".wire". A
    // temporary ending like the id in the next test has 45, which makes 261, one more than 260.
    const std::string longName(folder + "/" + std::string(260 - folder.size() - 45, 'x') + ".wire");
    const struct {
        const char* what;
        std::function<int32_t()> store;
        int32_t status;
    } failures[] = {
        {"full disk",
         [&] {
             const FullDisk full;
             hearthPacketFile file;
             file.storeAllModel(path, true);
             return file.getStatus();
         },
         hpfNoRoom},
        {"no such folder",
         [&] {
             hearthPacketFile file;
             file.storeAllModel(folder + "/none/scene.wire", true);
             return file.getStatus();
         },
         hpfNotOpened},
        {"a folder in the way",
         [&] {
             hearthPacketFile file;
             file.storeAllModel(folder, true);
             return file.getStatus();
         },
         hpfNotOpened},
        {"name too long",
         [&] {
             hearthPacketFile file;
             file.storeAllModel(longName, true);
             return file.getStatus();
         },
         hpfNameTooLong},
        {"written bytes that changed",
         [&] {
             // The writer reports success but writes the old file with one bit flipped, so the
             // fault can be noticed only by checking what was written.
             return saveSafely(path, true, [&](ioBufferedStreamOutput& stream) {
                 std::string damaged = before;
                 damaged[damaged.size() - 60] ^= 1;
                 stream.writeData(damaged.data(), static_cast<int64_t>(damaged.size()));
                 return 0;
             });
         },
         hpfNotVerified},
        {"a writer that gives up",
         [&] { return saveSafely(path, true, [](ioBufferedStreamOutput&) { return int32_t{hpfHalted}; }); },
         hpfHalted},
    };
    // The stores run here, one after the other, not where the table is built. Each must leave the
    // old bytes and no second file, or the next entry would start from a different state.
    for (const auto& failure : failures) {
        EXPECT_EQ(failure.store(), failure.status) << failure.what;
        EXPECT_EQ(load(path), before) << failure.what;
        EXPECT_EQ(filesInFolder(), 1U) << failure.what;
    }
}

TEST_F(Saving, ClearsAwayWhatIsNobodysAnyMore) {
    const std::string id = "_0123abcd-4567-89ab-cdef-0123456789ab_new.tmp";
    // Just the first has both the name of this scene and the id of a temporary file. The second
    // belongs to another scene, and the third has a similar ending but no id.
    const std::string dead = folder + "/scene" + id, other = folder + "/other" + id,
                      own = folder + "/scene_of_mine_new.tmp";
    for (const std::string& name : {dead, other, own}) std::ofstream(name) << "something";
    // Creating it already clears away the dead file. It stays alive during the store below, which
    // must leave its file alone as one still in use.
    SaveTempFile running(path);
    EXPECT_FALSE(std::filesystem::exists(dead));
    hearthPacketFile file;
    ASSERT_TRUE(file.storeAllModel(path, true));
    for (const std::string& name : {other, own, running.path()})
        EXPECT_TRUE(std::filesystem::exists(name)) << name;
    // The stored scene, the file of the running save, and the two that were none of its business.
    EXPECT_EQ(filesInFolder(), 4U);
}

TEST_F(Saving, ReplacesWhatALinkLeadsToAndKeepsItsRights) {
    const std::string link = folder + "/link.wire";
    std::ofstream(path) << "old";
    std::filesystem::permissions(path, std::filesystem::perms(0640));
    // The target is relative, so it is looked up from the folder of the link.
    std::filesystem::create_symlink("scene.wire", link);
    hearthPacketFile file;
    ASSERT_TRUE(file.storeAllModel(link, true));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    // The three bytes of "old" are gone, so the store went through the link to the file behind it.
    EXPECT_GT(load(path).size(), 100U);
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0640));
}

TEST_F(Saving, NeverReplacesPipesAndDevices) {
    const std::string pipe = folder + "/pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // The scene's usual path now leads to the pipe, so the loop tries it both directly and through
    // a link. Opening a pipe for writing waits for a reader, and there is none here.
    std::filesystem::create_symlink("pipe", path);
    for (const std::string& name : {pipe, path}) {
        hearthPacketFile file;
        EXPECT_FALSE(file.storeAllModel(name, true));
        EXPECT_TRUE(std::filesystem::is_fifo(pipe)) << name;
    }
}

}  // namespace
