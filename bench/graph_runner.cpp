// The link to a graph runner, beside the same bytes on a bare socket.
#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/os/system.h"
#include "bridge/frames.h"
#include "bridge/wire.h"
#include "vorel/VantorConnector.h"

using namespace qxVantor;

namespace {

/// Sends the same answer again and again.
class Answering {
 public:
    explicit Answering(std::vector<char> answer) : m_answer(std::move(answer)) {
        m_server.listen();
        m_thread = std::thread([this] {
            std::unique_ptr<qxTCP::Socket> socket;
            m_server.accept(10, socket);
            for (std::vector<char> question; !readFrame(*socket, question);)
                if (!question.empty()) writeFrame(*socket, m_answer);
        });
    }
    ~Answering() { m_thread.join(); }
    std::string place() const { return "127.0.0.1:" + std::to_string(m_server.getPort()); }

 private:
    std::vector<char> m_answer;
    qxTCP::Server m_server;
    std::thread m_thread;
};

std::vector<char> meshMessage(uint32_t triangles) {
    WriteSerializer writer;
    const uint32_t vertices = triangles / 2;
    writer.writeU16(static_cast<uint16_t>(GeometryType::Mesh));
    writer.writeU32(vertices);
    for (uint32_t i = 0; i < 3 * vertices; ++i) writer.writeF64(i);
    writer.writeU32(triangles);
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
        writeFrame(bare, {'?'});
        if (!asMesh) {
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
    bare.close();
}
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

template <bool asCall>
void askRunner(benchmark::State& state) {
    const std::string folder =
        std::filesystem::temp_directory_path() / ("runner" + std::to_string(::getpid()));
    const std::string place = folder + "/script";
    setVorelLocation(folder);
    const std::string programs = qxOS::AppMain::getInstance().getResourcesDirectory() + "/Vantor/Vantor IPC";
    std::filesystem::create_directories(programs);
    std::filesystem::create_symlink(VOREL_GRAPH_RUNNER, programs + "/VantorVorelRunner");
    std::ofstream(place) << "";
    VantorRunnerManager& runners = VantorRunnerManager::instance();
    if (asCall) {
        const auto runner = runners.queryInstance({1}, {place.begin(), place.end()});
        if (!runner) state.SkipWithError("no runner");
        for (auto _ : state)
            if (!runner || !runner->calculate()) state.SkipWithError("no answer");
        runners.killInstance(runner);
    } else {
        VantorRunnerLauncher launcher;
        std::string endpoint;
        launcher.runningChanged.connect([&](bool, const std::string& where) { endpoint = where; });
        launcher.launch();
        qxTCP::ClientSocket bare{qxTCP::Address(endpoint)};
        bare.connect();
        bare.setNoDelay(true);
        std::vector<char> answer;
        writeFrame(bare, {1});
        readFrame(bare, answer);
        for (auto _ : state) {
            writeFrame(bare, {101, 1, 0, 0, 0});
            readFrame(bare, answer);
        }
    }
    setVorelLocation();
    std::filesystem::remove_all(folder);
}
BENCHMARK(askRunner<false>)->Name("ask a graph runner | bare socket")->UseRealTime();
BENCHMARK(askRunner<true>)->Name("ask a graph runner")->UseRealTime();

}  // namespace
