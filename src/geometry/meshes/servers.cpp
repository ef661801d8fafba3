#include "geometry/meshes/servers.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "base/os/sockets.h"
#include "base/os/system.h"
#include "base/os/tasks.h"
#include "base/progress.h"
#include "system/processes.h"
#include "tessellation/protocol.h"

namespace {

constexpr double kStep = 0.5;       ///< between two looks whether the user wants to stop, in seconds
constexpr double kTimeToStart = 5;  ///< for a server to call back
constexpr double kMostWorked = 15;
constexpr int kMostFailures = 2;  ///< that a shape may cause before it is left out

std::string serverProgram() {
    return qxOS::AppMain::getInstance().getBinaryPath("qxtessd");
}
/// For who looks at servers with a debugger: they are started by hand, and waited for as long as it takes.
bool startsByHand() {
    return qxOS::GetEnv("VOREL_TESS_MANUAL_START");
}

}  // namespace

/// A process, and the batch that it works on.
class TessDispatcher::Server {
 public:
    ~Server() {
        protocol.reset();  // it ends by itself then, unless it is held up
        if (isRunning()) ::kill(m_process, SIGKILL), waitForEnd(m_process);
    }

    bool start() {
        const std::string program = serverProgram();
        qxTCP::Server server;
        if (server.listen()) return false;
        const std::string port = std::to_string(server.getPort());
        if (startsByHand()) {
            std::printf("cmdline:\n %s\n %s\n %s\n", program.c_str(), "--port", port.c_str());
            std::fflush(stdout);
        } else {
            m_process = spawnProcess(program, {"--port", port});
            if (m_process < 0) return false;
        }
        const qxOS::StopWatch waiting;
        while (startsByHand() || (waiting.check() < kTimeToStart && isRunning())) {
            std::unique_ptr<qxTCP::Socket> caller;
            if (server.accept(kStep, caller)) return false;
            if (!caller || caller->peerUser() != ::geteuid()) continue;  // others can call, too
            protocol = std::make_unique<qxTess::TessProtocol>(std::move(caller));
            return true;
        }
        return false;
    }

    std::unique_ptr<qxTess::TessProtocol> protocol;
    std::vector<size_t> batch;
    size_t outstanding = 0;  ///< of the batch
    qxOS::StopWatch sinceBatch, sinceSign;
    double worked = 0;  ///< in seconds

 private:
    /// False once it has ended: then the number may be another process's.
    bool isRunning() {
        if (m_process > 0 && waitChild(m_process, nullptr, WNOHANG) != 0) m_process = -1;
        return m_process > 0;
    }

    pid_t m_process = -1;
};

/// One call of `tessellate`.
class TessDispatcher::Run {
 public:
    Run(TessDispatcher& dispatcher, std::span<const qxTess::Request> requests, qxUtil::Progress* progress)
        : meshes(requests.size()),
          m_dispatcher(dispatcher),
          m_requests(requests),
          m_progress(progress),
          m_servers(dispatcher.m_idle.size()),
          m_failures(requests.size()) {}

    void work() {
        while ((m_next < m_requests.size() || !m_again.empty() || !m_busy.empty()) && !isStopped()) {
            sendPending();
            if (m_busy.empty()) break;  // no server can be had any more
            hear();
        }
        m_busy.clear();  // what a stop finds in the middle of a batch can't be used again
        for (; m_next < m_requests.size(); ++m_next) undelivered.push_back(m_next);
        undelivered.insert(undelivered.end(), m_again.begin(), m_again.end());
    }

    bool isStopped() const { return m_progress && m_progress->cancelled(); }

    std::vector<std::unique_ptr<qxGeom::CompactMesh>> meshes;
    std::vector<size_t> undelivered;

 private:
    using Owned = std::unique_ptr<Server>;

    /// Large batches while there is much to do, single shapes at the end, so that all servers finish together. What a server
    /// has failed at goes by itself.
    std::vector<size_t> nextBatch() {
        if (m_next == m_requests.size()) {
            const size_t again = m_again.back();
            m_again.pop_back();
            return {again};
        }
        const size_t each = (m_requests.size() - m_next) / m_servers;
        std::vector<size_t> batch(each > 20 ? 10 : each > 10 ? 5 : 1);
        for (size_t& item : batch) item = m_next++;
        return batch;
    }

    void sendPending() {
        auto& idle = m_dispatcher.m_idle;
        while (!idle.empty() && (m_next < m_requests.size() || !m_again.empty())) {
            Owned server = std::move(idle.back());
            idle.pop_back();
            server->batch = nextBatch();
            server->outstanding = server->batch.size();
            server->sinceBatch.start(), server->sinceSign.start();
            std::vector<qxTess::Request> items;
            for (const size_t item : server->batch) items.push_back(m_requests[item]);
            try {
                server->protocol->sendItems(items);
                m_busy.push_back(std::move(server));
            } catch (const qxUtil::Error& error) {
                failed(std::move(server), error);
            }
        }
    }

    /// Waits until a server says something, or for the next look at the user.
    void hear() {
        std::vector<qxTCP::Socket*> sockets, readable;
        for (const Owned& server : m_busy) sockets.push_back(&server->protocol->socket());
        waitReadable(sockets, kStep, readable);
        std::vector<Owned> busy = std::exchange(m_busy, {});
        for (Owned& server : busy) {
            const bool speaks = std::ranges::count(readable, &server->protocol->socket()) > 0;
            try {
                if (speaks)
                    listen(*server);
                else if (server->sinceSign.check() > m_dispatcher.patience)
                    throw qxUtil::Error(qxTCP::kTimedOut, "No answer from qxtessd");
                if (server->batch.empty())
                    m_dispatcher.giveBack(std::move(server));
                else
                    m_busy.push_back(std::move(server));
            } catch (const qxUtil::Error& error) {
                failed(std::move(server), error);
            }
        }
    }

    void listen(Server& server) {
        server.protocol->readTick();
        server.sinceSign.start();
        if (m_progress) m_progress->advance(1.0 / static_cast<double>(m_requests.size()));
        if (--server.outstanding) return;
        server.worked += server.sinceBatch.check();
        for (const size_t item : server.batch) meshes[item] = server.protocol->readReply();
        server.batch.clear();
        m_dispatcher.m_hasDelivered = true;
    }

    /// Its batch is tried again, shape by shape: one of them may have ended the server. Who speaks nonsense isn't asked again.
    void failed(Owned server, const qxUtil::Error& error) {
        for (const size_t item : server->batch) {
            meshes[item].reset();
            if (!qxTess::TessProtocol::hasEnded(error))
                undelivered.push_back(item);
            else if (++m_failures[item] < kMostFailures)
                m_again.push_back(item);
            else if (!m_dispatcher.m_hasDelivered)  // then it is the servers' own fault
                undelivered.push_back(item);
        }
        server.reset();
        m_dispatcher.giveBack(m_dispatcher.newServer());
    }

    TessDispatcher& m_dispatcher;
    std::span<const qxTess::Request> m_requests;
    qxUtil::Progress* m_progress;
    const size_t m_servers;
    size_t m_next = 0;
    std::vector<size_t> m_again;
    std::vector<int> m_failures;
    std::vector<Owned> m_busy;
};

TessDispatcher& TessDispatcher::instance() {
    static auto* dispatcher = new TessDispatcher;  // to the very end: a program may still need it then
    return *dispatcher;
}
TessDispatcher::TessDispatcher() = default;
TessDispatcher::~TessDispatcher() = default;

std::unique_ptr<TessDispatcher::Server> TessDispatcher::newServer() const {
    auto server = std::make_unique<Server>();
    if (!server->start()) return nullptr;
    server->protocol->socket().setTimeout(patience);
    return server;
}

/// Null for one that couldn't be had. After long work a fresh process takes over.
void TessDispatcher::giveBack(std::unique_ptr<Server> server) {
    if (server && server->worked > kMostWorked) server = newServer();
    if (server) m_idle.push_back(std::move(server));
}

/// One for each processor.
void TessDispatcher::startServers() {
    const size_t wanted = qxOS::SysInfo::numCPUs();
    if (m_idle.size() >= wanted) return;
    std::vector<std::unique_ptr<Server>> fresh(wanted - m_idle.size());
    if (startsByHand())
        for (auto& server : fresh) server = newServer();
    else
        qxUtil::parallelFor(fresh.size(), 1, [&](size_t i) { fresh[i] = newServer(); });
    for (auto& server : fresh) giveBack(std::move(server));
}

std::vector<std::unique_ptr<qxGeom::CompactMesh>> TessDispatcher::tessellate(
    std::span<const qxTess::Request> requests, qxUtil::Progress* progress) {
    if (requests.empty() || (!startsByHand() && ::access(serverProgram().c_str(), X_OK) != 0))
        return qxTess::tessellate(requests, progress);
    startServers();
    if (m_idle.empty()) return qxTess::tessellate(requests, progress);

    Run run(*this, requests, progress);
    run.work();
    if (run.isStopped()) return std::move(run.meshes);
    std::vector<qxTess::Request> rest;
    for (const size_t item : run.undelivered) rest.push_back(requests[item]);
    auto made = qxTess::tessellate(rest);
    for (size_t i = 0; i < made.size(); ++i) run.meshes[run.undelivered[i]] = std::move(made[i]);
    return std::move(run.meshes);
}
