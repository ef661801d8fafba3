#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "base/os/files.h"
#include "base/os/system.h"
#include "bridge/frames.h"
#include "system/processes.h"
#include "vorel/VantorConnector.h"
#include "vorel/product.h"

namespace qxVantor {

namespace {

constexpr double kPatience = 60, kStep = 0.5;  // seconds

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
    try {
        const std::string endpoint = ReadSerializer(std::move(payload)).readString();
        return qxTCP::Address(endpoint).isLoopback() ? endpoint : std::string();
    } catch (const std::exception&) {
        return {};
    }
}

}  // namespace

VantorLauncher::~VantorLauncher() = default;

bool VantorLauncher::isRunning() {
    if (!m_process) return false;
    pid_t ended;
    int status;
    do ended = waitChild(m_process, &status, WNOHANG);
    while (ended < 0 && errno == EINTR);
    if (ended == 0) return true;
    forgetProcess();
    return false;
}

void VantorLauncher::forgetProcess() {
    m_process = 0;
    runningChanged.send(false, {});
}

void VantorLauncher::endProcess() {
    if (!isRunning()) return;
    ::kill(m_process, SIGKILL);
    waitForEnd(m_process);
    forgetProcess();
}

/// The program calls and says where it waits. Others can call, too: only those of this user are listened to.
std::string VantorLauncher::awaitEndpoint(const std::string& program) {
    constexpr int kCallers = 8;
    qxTCP::Server server(-1, kCallers);
    if (server.listen()) return {};
    m_process = std::max(0, spawnProcess(program, {std::to_string(server.getPort()), product_name}));
    std::unique_ptr<qxTCP::Socket> caller;
    for (double waited = 0; waited < kPatience; waited += kStep) {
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
    if (m_process) forgetProcess();
    const std::string endpoint = awaitEndpoint(program);
    if (endpoint.empty()) {
        endProcess();
        return false;
    }
    m_isDetached = false;
    runningChanged.send(true, endpoint);
    return isRunning();
}

bool VantorAppLauncher::launch() {
    return isRunning() || launchVantorProcess(resource(kHost));
}
bool isVantorHostInstalled() {
    return qxOS::doesFileExist(resource(kHost));
}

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
