// Servers are real processes here: `qxtessd` itself, or a script in its place that fails as broken ones do.
#include "geometry/meshes/servers.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <thread>

#include "../nurbs/face_fixtures.h"
#include "../slowness.h"
#include "base/os/files.h"
#include "base/os/system.h"
#include "base/progress.h"

namespace {

namespace fs = std::filesystem;

// Linux lists a child under the thread that started it, so the lists of all threads are read. That
// way it doesn't matter which thread asks or which one started the servers.
std::vector<pid_t> children() {
    std::vector<pid_t> found;
    for (const auto& task : fs::directory_iterator("/proc/self/task")) {
        std::ifstream list(task.path() / "children");
        for (pid_t child; list >> child;) found.push_back(child);
    }
    return found;
}

// Gives each test a program folder of its own and a list of shapes to tessellate. A test puts the
// real server or a script into that folder before it asks a dispatcher, since the dispatcher
// starts what it finds there.
class TessellationServers : public testing::Test {
 protected:
    TessellationServers() {
        fs::create_directories(folder + "/bin");
        setVorelLocation(folder);
        for (int i = 0; i < kShapes; ++i) {
            surfaces.push_back(makeWavy(i));
            faces.push_back(makeFace(
                surfaces.back().get(),
                {makeLoop({{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.9}, {0.1, 0.9}}), makeCircle(0.5, 0.5, 0.2)}));
        }
        VODTessParams params;
        params.tolerance = 1e-4;
        // Surfaces and trimmed faces take turns, so both kinds go through the servers. Requests
        // hold plain pointers, so the shapes have to outlive them.
        for (int i = 0; i < kShapes; ++i)
            requests.push_back(
                {i % 2 ? static_cast<const zq_ob*>(faces[i].get()) : surfaces[i].get(), params});
        requests.push_back(requests[1]);  // one shape twice
    }
    ~TessellationServers() override {
        // The location is put back before the folder goes, so it never names a folder that is
        // gone.
        setVorelLocation();
        fs::remove_all(folder);
    }

    // The number shifts the phase of the waves, so each shape has its own heights and a mesh
    // returned in the wrong place shows up.
    static Surface makeWavy(int number) {
        Surface surface = makePlane(6);
        for (int i = 0; i < surface->u.cvCount(); ++i)
            for (int j = 0; j < surface->v.cvCount(); ++j)
                surface->cv(i, j)[2] = 0.1 * std::sin(i * j + number);
        return surface;
    }
    void install(const std::string& program) const { fs::create_symlink(program, folder + "/bin/qxtessd"); }
    // The script first opens a connection to the port it gets as its second argument and keeps it
    // as descriptor 3. The text given here then decides how the server fails.
    void installScript(const std::string& text) const {
        const std::string path = folder + "/bin/qxtessd";
        // An installed server is a link to the real program. Without removing it first, the script
        // would be written through the link, over that program.
        fs::remove(path);
        std::ofstream(path) << "#!/bin/bash\nexec 3<>/dev/tcp/127.0.0.1/$2\n" << text << "\n";
        fs::permissions(path, fs::perms::owner_all);
    }
    // Compares with meshes made in this process, number by number and without tolerance: the way
    // through a server must not lose a bit or change the order. The meshes have to belong to the
    // whole of requests.
    void expectAll(const std::vector<std::unique_ptr<qxGeom::CompactMesh>>& meshes) const {
        const auto expected = qxTess::tessellate(requests);
        ASSERT_EQ(meshes.size(), expected.size());
        for (size_t i = 0; i < meshes.size(); ++i) {
            ASSERT_TRUE(meshes[i]) << i;
            EXPECT_GT(meshes[i]->triangles.size(), 10U);
            EXPECT_EQ(meshes[i]->vertices, expected[i]->vertices) << i;
            EXPECT_EQ(meshes[i]->normals, expected[i]->normals) << i;
            EXPECT_EQ(meshes[i]->uvs, expected[i]->uvs) << i;
            EXPECT_EQ(meshes[i]->triangles, expected[i]->triangles) << i;
        }
    }

    static constexpr int kShapes = 200 / kSlowness;  // servers that have worked for long are replaced
    const std::string folder = qxOS::CreateTemporaryFileName() + ".d";
    std::vector<Surface> surfaces;
    std::vector<Face> faces;
    std::vector<qxTess::Request> requests;
};

TEST_F(TessellationServers, GiveTheSameTrianglesAndStay) {
    install(VOREL_TESSELLATION_SERVER);
    {
        // The inner block ends the dispatcher before the last check, which wants no server to be
        // left.
        TessDispatcher dispatcher;
        expectAll(dispatcher.tessellate(requests));
        const std::vector<pid_t> servers = children();
        EXPECT_EQ(servers.size(), static_cast<size_t>(qxOS::SysInfo::numCPUs()));
        expectAll(dispatcher.tessellate(requests));
        // The same process numbers in the second round show that the servers were used again and
        // not started anew.
        EXPECT_EQ(children(), servers);
    }
    EXPECT_TRUE(children().empty());
}

TEST_F(TessellationServers, NothingIsMissingWhenTheyAreKilled) {
    install(VOREL_TESSELLATION_SERVER);
    {
        TessDispatcher dispatcher;
        qxUtil::Progress progress;
        std::atomic<bool> killed = false;
        // The call to tessellate blocks, so the killing is done from a second thread. It waits
        // until a tenth is finished, so the servers are at work when they are killed.
        std::thread killer([&] {
            while (progress.fraction() < 0.1) std::this_thread::yield();
            for (const pid_t server : children()) ::kill(server, SIGKILL);
            // If nine tenths were already finished, the kill proves nothing, and the check below
            // says so instead of letting the test pass.
            killed = progress.fraction() < 0.9;
        });
        const auto meshes = dispatcher.tessellate(requests, &progress);
        killer.join();
        EXPECT_TRUE(killed) << "they had finished before";
        expectAll(meshes);
    }
    EXPECT_TRUE(children().empty());
}

// The first reads one character of a request and ends; the second keeps the connection open and
// never answers. In both the server gets work and gives nothing back.
constexpr char kDies[] = "read -rN1 <&3", kHangs[] = "exec sleep 1000";

/// What ends each server that gets it doesn't reach the program.
TEST_F(TessellationServers, ShapesThatEndThemAreLeftOut) {
    install(VOREL_TESSELLATION_SERVER);
    TessDispatcher dispatcher;
    dispatcher.patience = 0.3 * kSlowness;
    // A round with working servers comes first. After it the dispatcher puts later failures down
    // to the shapes and leaves them empty, whereas a new dispatcher with the same scripts makes
    // the meshes itself, as the next test shows.
    expectAll(dispatcher.tessellate(requests));
    for (const char* failure : {kDies, kHangs}) {
        SCOPED_TRACE(failure);
        installScript(failure);
        // The real servers have to go, or they would simply answer the next request instead of the
        // script.
        for (const pid_t server : children()) ::kill(server, SIGKILL);
        const auto meshes = dispatcher.tessellate(std::span(requests).first(2));
        ASSERT_EQ(meshes.size(), 2U);
        // A shape that is left out keeps its place in the result as null, so the other indices
        // still match the requests.
        EXPECT_FALSE(meshes[0] || meshes[1]);
    }
}

TEST_F(TessellationServers, TheProgramMakesUpForServersThatDontWork) {
    requests.resize(3);
    // Besides the two above: one that ends as soon as it is connected, and one that floods the
    // connection with text that is no answer.
    for (const char* failure :
         {kDies, kHangs, "exit 1", "while printf nonsense >&3; do :; done 2>/dev/null"}) {
        SCOPED_TRACE(failure);
        installScript(failure);
        TessDispatcher dispatcher;
        dispatcher.patience = 0.3;
        expectAll(dispatcher.tessellate(requests));
    }
    // Without any program to start, the result must still be complete.
    fs::remove(folder + "/bin/qxtessd");
    expectAll(TessDispatcher().tessellate(requests));
    EXPECT_TRUE(children().empty());
}

TEST_F(TessellationServers, AStopIsHeard) {
    installScript(kHangs);
    TessDispatcher dispatcher;
    qxUtil::Progress progress;
    // Cancels from a second thread while tessellate waits for servers that never answer. The call
    // must return soon, with null for what wasn't made.
    std::thread user([&] { qxOS::sleep(100), progress.cancel(); });
    const qxOS::StopWatch watch;
    const auto meshes = dispatcher.tessellate(requests, &progress);
    user.join();
    EXPECT_LT(watch.check(), 5);
    EXPECT_FALSE(meshes[0]);
}

}  // namespace
