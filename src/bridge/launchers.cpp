/*
 * Starts a helper program, learns from it where it can be reached, and follows its process until
 * it ends. A launch lets go of the previous child, listens on a port, spawns the program with that
 * port as an argument and reads one frame from the first caller of the same user that has
 * something to say. Child keeps the process id under a lock, and 0 stands for no process.
 * Whichever thread turns the id to 0 also sends runningChanged(false), so one end is told once.
 */
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <thread>

#include "base/os/files.h"
#include "base/os/system.h"
#include "bridge/frames.h"
#include "system/processes.h"
#include "vorel/VantorConnector.h"
#include "vorel/product.h"

namespace qxVantor {

namespace {

// Turns are counted, not measured: 60 / 0.25 makes at most 240 of them in awaitEndpoint().
constexpr double kPatience = 60, kStep = 0.25;  // seconds; who waits is called every other step

std::string resource(const char* program) {
    return qxOS::Filename::join(qxOS::AppMain::getInstance().getResourcesDirectory(), program);
}
constexpr const char kHost[] = "Vantor/Vantor IPC/VantorVorel";
constexpr const char kRunner[] = "Vantor/Vantor IPC/VantorVorelRunner";

/// Empty unless it names a place on this machine.
std::string readEndpoint(qxTCP::Socket& socket) {
    std::vector<char> payload;
    socket.setTimeout(kPatience);
    if (readFrame(socket, payload)) return {};
    // Whatever is thrown while parsing gives the same empty answer as a failed frame or an address
    // that isn't loopback.
    try {
        const std::string endpoint = ReadSerializer(std::move(payload)).readString();
        return qxTCP::Address(endpoint).isLoopback() ? endpoint : std::string();
    } catch (const std::exception&) {
        return {};
    }
}

}  // namespace

/// The program that a launcher has started. Whoever finds first that it has ended tells so.
struct VantorLauncher::Child {
    explicit Child(VantorLauncher& launcher) : owner(launcher) {}
    ~Child() { stopWatching(); }

    bool isRunning() {
        {
            std::lock_guard guard(lock);
            if (!process) return false;
            if (!hasEnded()) return true;
            // The process has been reaped and its id may soon be another's, so it is dropped under
            // the same lock.
            process = 0;
        }
        // Sent without the lock, which isn't recursive: a handler may call isRunning() or launch
        // again.
        owner.runningChanged.send(false, {});
        return false;
    }
    /// It goes on, but isn't ours any more.
    void forget() {
        // Before the lock is taken: the watcher may be inside isRunning() and need it, and a join
        // would then never return.
        stopWatching();
        std::unique_lock guard(lock);
        if (!std::exchange(process, 0)) return;
        guard.unlock();
        owner.runningChanged.send(false, {});
    }
    void kill() {
        stopWatching();
        std::unique_lock guard(lock);
        if (!process) return;
        // Only a process that hasn't been reaped gets the signal; the id of any other may have
        // passed to a stranger.
        if (!hasEnded()) ::kill(process, SIGKILL), waitForEnd(process);
        process = 0;
        guard.unlock();
        owner.runningChanged.send(false, {});
    }
    void start(pid_t started) {
        std::lock_guard guard(lock);
        // A negative id becomes 0, for ::kill() would take it to mean a whole group of processes.
        process = std::max(0, started);
    }

    /// Without it, the end is noticed when somebody asks.
    void watch() {
        stopWatching();
        std::unique_lock guard(lock);
        const int child = process ? static_cast<int>(::syscall(SYS_pidfd_open, process, 0)) : -1;
        guard.unlock();
        if (child < 0) return;
        wake = ::eventfd(0, EFD_CLOEXEC);
        watcher = std::thread([this, child, wake = wake] {
            pollfd both[] = {{child, POLLIN, 0}, {wake, POLLIN, 0}};
            while (::poll(both, 2, -1) < 0 && errno == EINTR) {
            }
            ::close(child);
            // An event on wake comes from stopWatching(), which wants the thread gone without a
            // word. Otherwise the child has ended, and isRunning() reaps it and tells.
            if (!both[1].revents) isRunning();
        });
    }

 private:
    /// Of those still there, 0. Of those that somebody else has waited for, -1.
    bool hasEnded() const {
        pid_t ended;
        int status;
        do ended = waitChild(process, &status, WNOHANG);
        while (ended < 0 && errno == EINTR);
        return ended != 0;
    }
    void stopWatching() {
        if (!watcher.joinable()) return;
        // A thread can't join itself. This one is past its poll() already and needs no wake.
        if (watcher.get_id() == std::this_thread::get_id()) {  // a handler that launches it again
            watcher.detach();
        } else {
            ::eventfd_write(wake, 1);
            watcher.join();
        }
        ::close(std::exchange(wake, -1));
    }

    VantorLauncher& owner;
    std::mutex lock;  ///< for the process
    pid_t process = 0;
    std::thread watcher;
    int wake = -1;
};

VantorLauncher::VantorLauncher() : m_child(std::make_unique<Child>(*this)) {}
VantorLauncher::~VantorLauncher() = default;

bool VantorLauncher::isRunning() {
    return m_child->isRunning();
}
void VantorLauncher::endProcess() {
    m_child->kill();
}

/// The program calls and says where it waits. Others can call, too: only those of this user are listened to.
std::string VantorLauncher::awaitEndpoint(const std::string& program) {
    constexpr int kCallers = 8;
    qxTCP::Server server(-1, kCallers);
    if (server.listen()) return {};
    // The server listens before the program starts, so that its call can't come too early.
    m_child->start(spawnProcess(program, {std::to_string(server.getPort()), product_name}));
    std::unique_ptr<qxTCP::Socket> caller;
    for (double waited = 0; waited < kPatience; waited += kStep) {
        // A handler may end the process here, as Waiting in runners.cpp does; isRunning() then
        // stops the loop.
        waiting.send();
        if (!isRunning()) return {};
        qxUtil::Error error;
        if (!caller) {
            if (server.accept(kStep, caller)) return {};
            if (caller && caller->peerUser() != ::geteuid()) caller.reset();
        }
        if (caller && waitReadable(*caller, kStep, error)) return readEndpoint(*caller);
    }
    return {};
}

bool VantorLauncher::launchVantorProcess(const std::string& program) {
    m_child->forget();
    const std::string endpoint = awaitEndpoint(program);
    if (endpoint.empty()) {
        endProcess();
        return false;
    }
    m_isDetached = false;
    // Told before watch() starts the thread, so that the watcher's false can't come ahead of this
    // true.
    runningChanged.send(true, endpoint);
    m_child->watch();
    return isRunning();
}

bool VantorAppLauncher::launch() {
    return isRunning() || launchVantorProcess(resource(kHost));
}
bool isVantorHostInstalled() {
    return qxOS::doesFileExist(resource(kHost));
}

// A runner ends with its launcher. Without this, the process would go on, as ~Child() only stops
// watching.
VantorRunnerLauncher::~VantorRunnerLauncher() {
    terminate();
}
bool VantorRunnerLauncher::launch() {
    terminate();
    return launchVantorProcess(resource(kRunner));
}
void VantorRunnerLauncher::terminate() {
    endProcess();
}

}  // namespace qxVantor
