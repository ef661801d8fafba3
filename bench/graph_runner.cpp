// The link to a graph runner, beside the same bytes on a bare socket.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/os/system.h"
#include "bridge/frames.h"
#include "bridge/graph_command.h"
#include "bridge/wire.h"
#include "commands/commands.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"
#include "vorel/VantorConnector.h"

using namespace qxVantor;

namespace {

/// Sends the same answer again and again.
class Answering {
 public:
    // Listens before the thread starts, so a client can connect as soon as the constructor is
    // done, even if the thread hasn't reached accept yet.
    explicit Answering(std::vector<char> answer) : m_answer(std::move(answer)) {
        m_server.listen();
        m_thread = std::thread([this] {
            std::unique_ptr<qxTCP::Socket> socket;
            m_server.accept(10, socket);
            // One connection is served until readFrame reports something other than 0, as when the
            // client has gone. Empty questions get no answer.
            for (std::vector<char> question; !readFrame(*socket, question);)
                if (!question.empty()) writeFrame(*socket, m_answer);
        });
    }
    // Waits for the loop in the thread, so the client must have closed its connection by then, or
    // this never returns.
    ~Answering() { m_thread.join(); }
    std::string place() const { return "127.0.0.1:" + std::to_string(m_server.getPort()); }

 private:
    std::vector<char> m_answer;
    qxTCP::Server m_server;
    // Declared last, after the answer and the server that the thread works with.
    std::thread m_thread;
};

// Writes a mesh in the order that readGeometry takes: the type, the vertices with three doubles
// each, then the triangles with three numbers each. For 10,000 triangles that is 5,000 vertices
// and 240,014 bytes in all. At least two triangles are needed, or the remainder below divides by
// zero.
std::vector<char> meshMessage(uint32_t triangles) {
    WriteSerializer writer;
    const uint32_t vertices = triangles / 2;
    writer.writeU16(static_cast<uint16_t>(GeometryType::Mesh));
    writer.writeU32(vertices);
    for (uint32_t i = 0; i < 3 * vertices; ++i) writer.writeF64(i);
    writer.writeU32(triangles);
    // Corners wrap round to stay valid: the last of 10,000 triangles gets 4999, 0 and 1.
    for (uint32_t i = 0; i < triangles; ++i)
        for (const uint32_t corner : {i, i + 1, i + 2}) writer.writeU32(corner % vertices);
    writer.writeU32(0);
    return writer.buffer();
}

template <bool asMesh>
void receiveMesh(benchmark::State& state) {
    const std::vector<char> message = meshMessage(static_cast<uint32_t>(state.range(0)));
    Answering peer(message);
    qxTCP::ClientSocket bare{qxTCP::Address(peer.place())};
    bare.connect();
    for (auto _ : state) {
        // The question may be anything but empty, since Answering skips empty ones.
        writeFrame(bare, {'?'});
        if (!asMesh) {
            // Reads the frame by hand, the length and then as many bytes, without looking into
            // them. What the other row takes beyond this is the cost of readFrame and of decoding
            // the mesh.
            uint32_t length = 0;
            bare.read(&length, sizeof length);
            std::vector<char> bytes(length);
            bare.read(bytes.data(), bytes.size());
            benchmark::DoNotOptimize(bytes.data());
        } else {
            std::vector<char> payload;
            readFrame(bare, payload);
            ReadSerializer reader(std::move(payload));
            benchmark::DoNotOptimize(readGeometry(reader));
        }
    }
    // Ends the peer's loop, so that its destructor can join the thread.
    bare.close();
}
// Real time, because half of the work is done by the answering thread, which the benchmark's own
// processor time leaves out.
BENCHMARK(receiveMesh<false>)
    ->Name("receive triangles of a graph | bytes")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->UseRealTime();
BENCHMARK(receiveMesh<true>)
    ->Name("receive triangles of a graph")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->UseRealTime();

/// A runner that is installed for as long as this lives, and a script that gives back what it gets.
class Installed {
 public:
    // The process's number in the name keeps programs that run at the same time out of each
    // other's folder.
    Installed() : m_folder(std::filesystem::temp_directory_path() / ("runner" + std::to_string(::getpid()))) {
        // Comes before the resource directory is asked for, so that the runner's link is placed
        // according to the new location.
        setVorelLocation(m_folder);
        const std::string programs =
            qxOS::AppMain::getInstance().getResourcesDirectory() + "/Vantor/Vantor IPC";
        std::filesystem::create_directories(programs);
        std::filesystem::create_symlink(VOREL_GRAPH_RUNNER, programs + "/VantorVorelRunner");
        std::ofstream(script()) << "";
    }
    ~Installed() {
        // Takes the location back before the folder goes. remove_all deletes the link to the
        // runner but not the program that it points to.
        setVorelLocation();
        std::filesystem::remove_all(m_folder);
    }
    std::string script() const { return m_folder + "/script"; }

 private:
    std::string m_folder;
};

void ask(benchmark::State& state) {
    const Installed installed;
    const std::string script = installed.script();
    VantorRunnerManager& runners = VantorRunnerManager::instance();
    // The path is widened character by character, which is right for plain ASCII.
    const auto runner = runners.queryInstance({1}, {script.begin(), script.end()});
    for (auto _ : state)
        if (!runner || !runner->calculate()) return state.SkipWithError("no answer");
    // Ends this runner, so that it doesn't live on into the next benchmark.
    runners.killInstance(runner);
}
void askBare(benchmark::State& state) {
    const Installed installed;
    VantorRunnerLauncher launcher;
    std::string endpoint;
    // Connected before the launch, because the signal is how the runner's address gets here.
    launcher.runningChanged.connect([&](bool, const std::string& where) { endpoint = where; });
    if (!launcher.launch()) return state.SkipWithError("no runner");
    qxTCP::ClientSocket bare{qxTCP::Address(endpoint)};
    bare.connect();
    // Sends small frames at once. Otherwise the system may hold them back to gather more, and the
    // row would measure that wait.
    bare.setNoDelay(true);
    std::vector<char> answer;
    // A first exchange outside the loop, so that it isn't part of the time.
    writeFrame(bare, {1});
    readFrame(bare, answer);
    for (auto _ : state) {
        // A turn is one small frame there and its answer back. The difference to the row above it
        // in the list is what the runner's manager and its calculation add.
        writeFrame(bare, {101, 1, 0, 0, 0});
        readFrame(bare, answer);
    }
}
BENCHMARK(askBare)->Name("ask a graph runner | bare socket")->UseRealTime();
BENCHMARK(ask)->Name("ask a graph runner")->UseRealTime();

/// So many curves go through a graph and show what comes back, where the last run has put it. The rival only asks the runner.
template <bool isShown>
void runGraph(benchmark::State& state) {
    const Installed installed;
    VO_Universe* universe = VO_createUniverse_nostage();
    GraphInput input;
    for (int i = 0; i < state.range(0); ++i) {
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        // Gives each curve an end of its own, so no two of them are equal.
        spline->cv(1)[0] = 1, spline->cv(1)[1] = i;
        Dag_node* node = DAG_new_spline_node(spline);
        DAG_insert_below(VO_getWorld(), node);
        input.objects.push_back({GeometryContextType::Curve, node, {}, {}, {}});
    }
    MO_Command* command = MO_cmd_allocate(GraphCommand::kNumber);
    // Holds because the command was allocated under GraphCommand's own number.
    auto& graph = static_cast<GraphCommand&>(*command->object);
    graph.script = installed.script();
    graph.inputs = {input};
    MO_cmd_install(command);
    // The first run is done before the loop, so the time is that of repeated runs, with the graph
    // already set up.
    if (MO_cmd_execute(command) != 0) state.SkipWithError("it has failed");
    VantorRunnerManager& runners = VantorRunnerManager::instance();
    const std::wstring script(graph.script.begin(), graph.script.end());
    // Asks with the command's own session and script. The row that shows its results has no need
    // of a runner here, since the command does the asking.
    const auto runner = isShown ? nullptr : runners.queryInstance(graph.session, script);
    const InputNodes nodes{inputNode(graph.inputs[0])};
    double z = 0;
    for (auto _ : state) {
        // Moves the first control point of every curve to a new height, 0, 1, 2 and so on, so that
        // no turn repeats the input of the one before.
        for (const GraphObject& object : graph.inputs[0].objects)
            DAG_get_zq_spline(object.node->value)->cv(0)[2] = z;
        ++z;
        // Either the whole command, which also puts the results into the scene, or just the
        // exchange with the runner.
        if (isShown)
            MO_cmd_execute(command);
        else
            runner->setInputs(nodes), runner->calculate();
    }
    runners.killInstance(runner);
    // Commands go before the universe, because the graph's inputs point to nodes in it.
    MO_cmd_free_all();
    VO_freeUniverse(&universe, false);
}
BENCHMARK(runGraph<false>)
    ->Name("run a graph | its runner alone")
    ->RangeMultiplier(10)
    ->Range(1, 10'000)
    ->UseRealTime();
BENCHMARK(runGraph<true>)->Name("run a graph")->RangeMultiplier(10)->Range(1, 10'000)->UseRealTime();

}  // namespace
