// Connections to graph runners. Most programs need no more than this:
//
//     auto runner = VantorRunnerManager::instance().queryInstance(session, L"/scripts/ribs.graph");
//     if (!runner) ...  // it didn't start, or refuses the script
//     runner->setInputs(inputs);
//     if (auto result = runner->calculate()) use(result->getOutputs());
//     VantorRunnerManager::instance().releaseInstance(runner);
//
// A call waits for its answer for as long as it takes. Meanwhile it sends `onWait` at least twice a second, and a handler may call
// `killInstance`. A runner that has died or sends nonsense ends the call at once, and the next query starts another one.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "vorel/VantorMessages.h"

namespace qxVantor {

/// One connection. It is opened in one of two ways, and can be opened again once it is closed. Endpoints are written "127.0.0.1:4711".
class VOREL_API ISession {
 public:
    virtual ~ISession();

    // Sent on the session's own thread, and only when it has one. Handlers come before it is opened.

    Signal<> onConnected;
    Signal<> onDisconnected;
    Signal<> onDataReceived;

    virtual bool isOpened() = 0;
    virtual bool isConnected() = 0;
    /// With a thread that connects and then collects what comes, until it is closed. Where nobody answers, the session isn't open any
    /// more after a while.
    virtual bool open(const std::string& endpoint) = 0;
    /// Without a thread: the caller waits and reads.
    virtual bool openSynchronous(const std::string& endpoint) = 0;
    /// Waits for the next message. False, and the session is closed, when there won't be any.
    virtual bool read(std::vector<char>& payload) = 0;
    /// Whether `read` has something to read by then. It hasn't, and there is an error, once the connection has ended.
    virtual bool waitForData(int milliseconds, std::error_code& error) = 0;
    /// Waits for the session's thread: not for its handlers to call.
    virtual void close() = 0;
    /// An empty payload keeps the connection alive and says nothing.
    virtual bool write(const std::vector<char>& payload) = 0;
    /// The oldest message that the thread has collected; empty when there is none.
    virtual std::vector<char> popData() = 0;
};

class VOREL_API TcpSession final : public ISession {
 public:
    TcpSession();
    ~TcpSession() override;
    bool isOpened() override;
    bool isConnected() override;
    bool open(const std::string& endpoint) override;
    bool openSynchronous(const std::string& endpoint) override;
    bool read(std::vector<char>& payload) override;
    bool waitForData(int milliseconds, std::error_code& error) override;
    void close() override;
    bool write(const std::vector<char>& payload) override;
    std::vector<char> popData() override;

 private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

/// Writes to all its sessions every 20 seconds, so that nobody takes them for dead. It doesn't keep them.
class VOREL_API PingSender {
 public:
    static PingSender& instance();
    void addSession(std::shared_ptr<ISession> session);
    void removeSession(std::shared_ptr<ISession> session);
    ~PingSender();

 private:
    PingSender();
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

/// What connectors have in common: they introduce themselves, count requests and find the one that an answer belongs to.
class VOREL_API VantorConnector : public IConnector {
 public:
    VantorConnector();
    ~VantorConnector() override;

    bool isOpened() const override;
    bool isConnected() const override;
    void close() override;
    ConnectionState getCurrentState() const override { return m_state; }
    void setEndpoing(const std::string& endpoint) override { m_endpoint = endpoint; }
    std::string getEndpoint() const override { return m_endpoint; }
    /// How many of the user's units are a centimetre.
    bool sendScaleFactor(double factor);

 protected:
    void writeData(const std::vector<char>& payload) override;
    void storeRequest(std::shared_ptr<Request> request) override;
    void removeRequest(std::shared_ptr<Request> request) override;

    std::shared_ptr<Message> getPendingOrCreateNewMessage(MessageOpcode opcode, int id);
    std::shared_ptr<ISession> getSession() const { return m_session; }
    int incrementRequestId() { return ++m_lastId; }
    bool isAutorized() const { return m_isAuthorized; }
    void setState(ConnectionState state);

    void sendProtocolSettings();
    /// The answer to these. Unless the peer accepts, the session is closed.
    bool parseAuthorization(ReadSerializer& reader);
    /// Acts on a message. Null for one that nobody waits for, and for one that makes no sense: the session is closed then.
    std::shared_ptr<Message> parseMessage(ReadSerializer& reader);
    /// Nobody waits for anything any more. The session stays.
    void clearConnection();

 private:
    std::shared_ptr<ISession> m_session;
    std::map<std::pair<int, MessageOpcode>, std::shared_ptr<Request>> m_pending;
    int m_lastId = 0;
    bool m_isAuthorized = false;
    ConnectionState m_state = ConnectionState::Disconnected;
    std::string m_endpoint;
};

/// Asks one thing at a time. Null, when no answer comes or the request was cancelled; a runner that refuses says so in the request's
/// error code.
class VOREL_API VantorRunnerConnector final : public VantorConnector {
 public:
    ~VantorRunnerConnector() override;
    Signal<> onWait;

    bool open() override;
    std::shared_ptr<Message> construct(MessageOpcode opcode, int id) override;
    void processMessage(std::shared_ptr<Message> message) override;

    std::shared_ptr<LoadScriptRequest> loadScript(const Uuid& id, const std::wstring& path, bool forceReload);
    std::shared_ptr<SetSessionIdRequest> setSessionId(const Uuid& id);
    std::shared_ptr<SetInputsRequest> setInputs(const InputNodes& inputs);
    std::shared_ptr<CalculateRequest> calculate();
    std::shared_ptr<GetInputsRequest> getInputs();
    std::shared_ptr<GetExtraNodesInfoRequest> getExtraNodeInfo();
    /// For handlers of `onWait`.
    void cancelLastRequest();

 private:
    template <class Request, class Prepare>
    std::shared_ptr<Request> ask(Prepare prepare);
    bool waitForRequest(const std::shared_ptr<OutgoingRequest>& request);

    std::shared_ptr<OutgoingRequest> m_current;
};

/// Starts a program that tells where it can be reached.
class VOREL_API VantorLauncher {
 public:
    /// The second value is where the program waits for a connection; false and nothing once it has ended. When it ends by itself, a
    /// thread of the launcher sends this: handlers come before the launch.
    Signal<bool, const std::string&> runningChanged;
    /// While a program is awaited. A handler may end it.
    Signal<> waiting;

    VantorLauncher();
    VantorLauncher(const VantorLauncher&) = delete;
    VantorLauncher& operator=(const VantorLauncher&) = delete;
    virtual ~VantorLauncher();  ///< the program goes on
    virtual bool launch() = 0;

    bool isRunning();
    void detach() { m_isDetached = true; }
    bool isDetached() const { return m_isDetached; }

 protected:
    /// A program among the product's resources. False, and it has been ended, unless it answers within a minute.
    bool launchVantorProcess(const std::string& program);
    void endProcess();

 private:
    std::string awaitEndpoint(const std::string& program);

    struct Child;
    std::unique_ptr<Child> m_child;
    bool m_isDetached = false;
};

/// The application in which graphs are drawn.
class VOREL_API VantorAppLauncher final : public VantorLauncher {
 public:
    bool launch() override;
};
VOREL_API bool isVantorHostInstalled();

/// A runner, which ends with its launcher.
class VOREL_API VantorRunnerLauncher final : public VantorLauncher {
 public:
    ~VantorRunnerLauncher() override;
    bool launch() override;
    void terminate();
};

/// Keeps runners for the next time, at most as many as the option "conf_vantor_runner_max_instances" says. For one thread.
class VOREL_API VantorRunnerManager {
 public:
    static VantorRunnerManager& instance();
    ~VantorRunnerManager();

    /// A runner that has loaded the script as it is now, the caller's until it is released. Null when there is none to be had. `goOn` is
    /// called at least twice a second until then; false stops it. Throws std::filesystem::filesystem_error for a script that isn't there.
    std::shared_ptr<VantorRunnerConnector> queryInstance(const Uuid& session, const std::wstring& scriptPath,
                                                         const std::function<bool()>& goOn = {});
    void releaseInstance(const std::shared_ptr<VantorRunnerConnector>& runner);
    void killInstance(const std::shared_ptr<VantorRunnerConnector>& runner);

 private:
    VantorRunnerManager();
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

/// Frees what it has been given to hold.
class VOREL_API VantorManager {
 public:
    ~VantorManager();
    Signal<> onChanged;
    std::shared_ptr<void> held[3];
};

}  // namespace qxVantor
