/*
 * Lends out runner processes that have a script loaded, and keeps them for later use up to a limit
 * that a global symbol sets. A request tries an idle runner with the same script, then, at the
 * limit, the first idle one, and at last starts a new one. A runner is out of the list while it is
 * prepared and comes back marked as in use; if preparing fails, it is dropped, and its launcher
 * ends the process. Callers give runners back with releaseInstance(), or end them with
 * killInstance(), even in the middle of a request.
 */
#include <algorithm>
#include <filesystem>
#include <list>

#include "base/signals.h"
#include "base/text.h"
#include "options/global.h"
#include "options/values.h"
#include "vorel/VantorConnector.h"

namespace qxVantor {

namespace {

/// A script by its path, whichever way its separators lean, and what it was by then.
struct Script {
    std::string path;
    std::filesystem::file_time_type time;

    explicit Script(const std::wstring& wanted) : path(strUtil::toUtf8(wanted)) {
        std::error_code error;
        // A backslash may be part of a file name here, so the path is tried as given first; only
        // then does "a\b" become "a/b".
        if (!std::filesystem::exists(path, error)) std::ranges::replace(path, '\\', '/');
        // Throws if there is no such file, so queryInstance() is left before it touches a runner.
        time = std::filesystem::last_write_time(path);
        // Links and ".." are resolved, so that two ways to write one path compare equal.
        path = std::filesystem::weakly_canonical(path).string();
    }
    // The time counts too: a script that was saved again differs from the one that a runner has
    // loaded.
    bool operator==(const Script&) const = default;
};

struct VantorInstance {
    std::shared_ptr<VantorRunnerConnector> connector;
    std::shared_ptr<VantorRunnerLauncher> launcher;
    std::optional<Script> script;  ///< that it has loaded
    bool isInUse = false;

    bool isAlive() const { return launcher->isRunning() && connector->isOpened(); }
    /// Also while somebody waits for it.
    void end() const {
        connector->cancelLastRequest();
        connector->close();
        launcher->terminate();
    }

    /// Has the script as it is now, for this session.
    bool prepare(const Uuid& session, const Script& wanted) {
        const auto isDone = [](const auto& request) {
            return request && request->getErrorCode() == ErrorCode::None;
        };
        // The same file, unchanged, needs only the new session id and no loading.
        if (script == wanted) return isDone(connector->setSessionId(session));
        // Forgotten before the attempt, since after a failed load nobody knows what the runner
        // holds.
        script.reset();
        // The whole path: the runner may be in another folder.
        if (!isDone(connector->loadScript(session, strUtil::toWString(wanted.path), true))) return false;
        script = wanted;
        return true;
    }
};

/// While one lives, whoever waits for the runner is asked whether to go on.
class Waiting {
 public:
    Waiting(const VantorInstance& runner, const std::function<bool()>& goesOn)
        : m_connector(runner.connector), m_launcher(runner.launcher) {
        // Captures copies of the runner and the function, so the handlers hold connector and
        // launcher until the destructor disconnects them.
        const auto ask = [=] {
            if (!goesOn()) runner.end();
        };
        m_atWork = m_connector->onWait.connect(ask);
        // Sent at each turn while the launcher waits for its program. Ending the runner there
        // makes launch() fail.
        m_atStart = m_launcher->waiting.connect(ask);
    }
    ~Waiting() {
        m_connector->onWait.disconnect(m_atWork);
        m_launcher->waiting.disconnect(m_atStart);
    }
    Waiting(const Waiting&) = delete;
    Waiting& operator=(const Waiting&) = delete;

 private:
    const std::shared_ptr<VantorRunnerConnector> m_connector;
    const std::shared_ptr<VantorRunnerLauncher> m_launcher;
    int m_atWork, m_atStart;
};

std::optional<VantorInstance> startRunner(const std::function<bool()>& goesOn) {
    VantorInstance runner{
        std::make_shared<VantorRunnerConnector>(), std::make_shared<VantorRunnerLauncher>(), {}};
    const Waiting waiting(runner, goesOn);
    // The handler stays: the launcher's own thread may be sending by the time that it has been launched.
    runner.launcher->runningChanged.connect(
        [connector = runner.connector](bool isRunning, const std::string& endpoint) {
            if (!isRunning) return;
            connector->setEndpoing(endpoint);
            connector->open();
        });
    // The launcher sends runningChanged(true) before launch() returns, and the handler above opens
    // the connection then, so its state can be judged here.
    if (!runner.launcher->launch() || runner.connector->getCurrentState() != ConnectionState::Connected)
        return {};
    return runner;
}

}  // namespace

struct VantorRunnerManager::Impl {
    static constexpr const char* kMostName = "conf_vantor_runner_max_instances";

    std::list<VantorInstance> runners;  ///< the one that has waited longest comes first
    TuiIntegerSymbol mostIdle{kMostName, 5};

    /// Symbols tell those that they are linked to of a change.
    Impl() {
        // The symbol is defined with the default of 5 unless it exists already; mostIdle is then
        // linked to it and follows its value.
        if (!tuiFindGlobalSymbol(kMostName)) tuiDefineInteger(kMostName, mostIdle.value());
        if (TuiSymbol* users = tuiFindGlobalSymbol(kMostName)) mostIdle.link(*users);
        mostIdle.modified.connect(nullptr, [this](TuiSymbol*, bool) { endSurplus(); });
    }

    // A negative setting counts as 0: no runner is kept once it is released.
    size_t most() const { return std::max(0, mostIdle.value()); }
    auto find(const std::shared_ptr<VantorRunnerConnector>& connector) {
        return std::ranges::find(runners, connector, &VantorInstance::connector);
    }
    auto oldestIdle() { return std::ranges::find(runners, false, &VantorInstance::isInUse); }

    /// Those in use stay until they are released.
    void endSurplus() {
        while (runners.size() > most()) {
            const auto idle = oldestIdle();
            // With a limit of 5 and seven runners of which one is idle, that one goes and six
            // stay.
            if (idle == runners.end()) return;
            // Drops the list's share of the launcher, whose destructor ends the process when no
            // other share is left.
            runners.erase(idle);
        }
    }

    std::shared_ptr<VantorRunnerConnector> lend(std::optional<VantorInstance> runner, const Uuid& session,
                                                const Script& script, const std::function<bool()>& goesOn) {
        if (!runner || !runner->isAlive()) return nullptr;
        // Lives through prepare(), so that a caller who gives up during a long load can end the
        // runner.
        const Waiting waiting(*runner, goesOn);
        if (!runner->prepare(session, script)) return nullptr;
        runner->isInUse = true;
        // Goes to the end, which leaves the least recently lent one in front for oldestIdle().
        runners.push_back(*runner);
        return runner->connector;
    }
    std::optional<VantorInstance> take(std::list<VantorInstance>::iterator runner) {
        if (runner == runners.end()) return {};
        VantorInstance taken = std::move(*runner);
        runners.erase(runner);
        return taken;
    }
};

VantorRunnerManager::VantorRunnerManager() : m_impl(std::make_unique<Impl>()) {}
VantorRunnerManager::~VantorRunnerManager() = default;

VantorRunnerManager& VantorRunnerManager::instance() {
    PingSender::instance();  // which has to outlive the runners
    static VantorRunnerManager manager;
    return manager;
}

std::shared_ptr<VantorRunnerConnector> VantorRunnerManager::queryInstance(const Uuid& session,
                                                                          const std::wstring& scriptPath,
                                                                          const std::function<bool()>& goOn) {
    const Script script(scriptPath);
    bool isWanted = true;  // who has had enough isn't asked again
    const auto goesOn = [&] { return isWanted = isWanted && (!goOn || goOn()); };
    const auto lend = [&](std::optional<VantorInstance> runner) {
        return m_impl->lend(std::move(runner), session, script, goesOn);
    };
    const auto hasIt = [&](const VantorInstance& each) {
        // Compares the path but not the time: a runner with an older state of the script is still
        // the best choice, and prepare() loads the script again.
        return !each.isInUse && each.script && each.script->path == script.path;
    };
    if (auto runner = lend(m_impl->take(std::ranges::find_if(m_impl->runners, hasIt)))) return runner;
    // Below the limit a new runner is started and the idle ones keep their scripts. With a limit
    // of 5 and all five in use, take() finds none, and a sixth is started that endSurplus() may
    // remove after a release.
    if (isWanted && m_impl->runners.size() >= m_impl->most())
        if (auto runner = lend(m_impl->take(m_impl->oldestIdle()))) return runner;
    return isWanted ? lend(startRunner(goesOn)) : nullptr;
}

void VantorRunnerManager::releaseInstance(const std::shared_ptr<VantorRunnerConnector>& runner) {
    const auto found = m_impl->find(runner);
    if (found == m_impl->runners.end()) return;
    found->isInUse = false;
    m_impl->endSurplus();
}

void VantorRunnerManager::killInstance(const std::shared_ptr<VantorRunnerConnector>& runner) {
    // Taken off the list first, so that it can't be lent again while it is being ended. A
    // connector that isn't listed is ignored.
    const std::optional<VantorInstance> found = m_impl->take(m_impl->find(runner));
    if (found) found->end();
}

}  // namespace qxVantor
