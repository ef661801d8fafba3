// Signals: one sender, any number of handlers, called on the sender's thread in the order they connected.
// A handler may connect, disconnect or delete itself, its neighbours or the signal while it runs.
#pragma once
#include <concepts>
#include <cstdint>
#include <memory>
#include <utility>

namespace qxRTB {

class SignalBase;
class SignalClient;

/// What a connection calls. The arguments are known to the typed signal that made it.
class FunctionBase {
 public:
    virtual ~FunctionBase() = default;
    /// Plain functions answer their address, so that a signal finds them again.
    virtual void (*globalFunction() const)() { return nullptr; }
    /// Member functions answer the object they are called on.
    virtual const void* instance() const { return nullptr; }
};

template <class... Args>
class Function : public FunctionBase {
 public:
    virtual void call(Args... args) = 0;
};

/// One handler on one signal. It belongs to the signal, and stays alive while its handler runs.
class Connection {
 public:
    void disconnect();
    void block() { ++m_blocks; }
    void unblock() {
        if (m_blocks) --m_blocks;
    }

 private:
    friend class SignalBase;
    friend class SignalClient;

    std::unique_ptr<FunctionBase> m_function;
    SignalBase* m_signal = nullptr;
    Connection* m_next = nullptr;
    Connection* m_previous = nullptr;
    SignalClient* m_client = nullptr;
    Connection* m_nextOfClient = nullptr;
    Connection* m_previousOfClient = nullptr;
    uint64_t m_number = 0;
    uint16_t m_blocks = 0;
    uint16_t m_holds = 0;
    bool m_removed = false;
};

/// Owns the connections made in its name: they end with it. Copies start without any.
class SignalClient {
 public:
    SignalClient() = default;
    SignalClient(const SignalClient&) {}
    SignalClient& operator=(const SignalClient&) { return *this; }
    ~SignalClient() { disconnectAll(); }

    void disconnectAll();

 private:
    friend class SignalBase;
    Connection* m_first = nullptr;
};

class SignalBase {
 public:
    SignalBase() = default;
    SignalBase(const SignalBase&) = delete;
    SignalBase& operator=(const SignalBase&) = delete;
    ~SignalBase();

    /// While blocked, a signal sends nothing; a send that is under way stops before its next handler.
    void block() { ++m_blocks; }
    void unblock() {
        if (m_blocks) --m_blocks;
    }
    bool isBlocked() const { return m_blocks != 0; }
    bool hasConnections() const { return m_first != nullptr; }

    Connection* addCallback(std::unique_ptr<FunctionBase> function, SignalClient* client = nullptr);
    Connection* findGlobalCallback(void (*function)()) const;
    void disconnectInstance(const void* object);
    void disconnectAll();

 protected:
    /// Calls `invoke` with the function of every connection that was there when the send began.
    template <class Invoke>
    void sendToAll(Invoke&& invoke) {
        const uint64_t newest = m_lastNumber;
        // A handler may delete the signal: every held connection then has left it, and the walk ends without
        // a look at this object.
        for (Hold at(m_first); at.inSignal() && !m_blocks && at->m_number <= newest; at.moveOn())
            if (!at->m_removed && !at->m_blocks) invoke(at->m_function.get());
    }

 private:
    friend class Connection;

    /// Keeps a connection, and its place in the list, while a send stands on it.
    class Hold {
     public:
        explicit Hold(Connection* connection) : m_connection(connection) { take(connection); }
        ~Hold() { drop(m_connection); }
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

        Connection* operator->() const { return m_connection; }
        bool inSignal() const { return m_connection && m_connection->m_signal; }

        // The next one is held first: what goes with a dropped handler may disconnect it.
        void moveOn() {
            Connection* next = m_connection->m_next;
            take(next);
            drop(std::exchange(m_connection, next));
        }

     private:
        static void take(Connection* connection) {
            if (connection) ++connection->m_holds;
        }
        static void drop(Connection* connection) {
            if (connection && --connection->m_holds == 0 && connection->m_removed) release(connection);
        }
        Connection* m_connection;
    };

    static void remove(Connection* connection);
    static void release(Connection* connection);
    static void unlink(Connection* connection);

    Connection* m_first = nullptr;
    Connection* m_last = nullptr;
    uint64_t m_lastNumber = 0;
    uint16_t m_blocks = 0;
};

template <class... Args>
class Signal : public SignalBase {
 public:
    void send(Args... args) {
        sendToAll([&](FunctionBase* function) { static_cast<Function<Args...>*>(function)->call(args...); });
    }

    /// Connects a plain function. Connecting it again answers the connection that stands.
    Connection* connect(void (*function)(Args...)) {
        const auto address = reinterpret_cast<void (*)()>(function);
        if (Connection* standing = findGlobalCallback(address)) return standing;
        return addCallback(std::make_unique<Global>(function));
    }
    void disconnect(void (*function)(Args...)) {
        if (Connection* standing = findGlobalCallback(reinterpret_cast<void (*)()>(function)))
            standing->disconnect();
    }

    /// Connects a member function; the connection ends with the client.
    template <class Object, class Owner>
    Connection* connect(SignalClient* client, Object* object, void (Owner::*method)(Args...)) {
        return addCallback(std::make_unique<Member<Object, void (Owner::*)(Args...)>>(object, method),
                           client);
    }

    /// Connects anything callable; the connection ends with the client.
    template <std::invocable<Args...> F>
    Connection* connect(SignalClient* client, F callable) {
        return addCallback(std::make_unique<Callable<F>>(std::move(callable)), client);
    }

 private:
    struct Global final : Function<Args...> {
        explicit Global(void (*f)(Args...)) : function(f) {}
        void call(Args... args) override { function(args...); }
        void (*globalFunction() const)() override { return reinterpret_cast<void (*)()>(function); }
        void (*function)(Args...);
    };
    template <class Object, class Method>
    struct Member final : Function<Args...> {
        Member(Object* o, Method m) : object(o), method(m) {}
        void call(Args... args) override { (object->*method)(args...); }
        const void* instance() const override { return object; }
        Object* object;
        Method method;
    };
    template <class F>
    struct Callable final : Function<Args...> {
        explicit Callable(F f) : function(std::move(f)) {}
        void call(Args... args) override { function(args...); }
        F function;
    };
};

using SignalVoid = Signal<>;
template <class Arg>
using SignalArg = Signal<Arg>;

}  // namespace qxRTB
