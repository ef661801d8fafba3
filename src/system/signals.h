// Signals of the system: what the process does when one comes, and which it holds back. They are the system's own, by
// its own numbers; where a call fails, errno tells why.
#pragma once
#include <sys/types.h>

#include <csignal>

class SignalSet {
 public:
    SignalSet() { sigemptyset(&m_set); }
    explicit SignalSet(int signal) : SignalSet() { add(signal); }
    static SignalSet all();
    /// Those that have come while they were held back.
    static SignalSet pending();

    bool add(int signal) { return sigaddset(&m_set, signal) == 0; }
    bool remove(int signal) { return sigdelset(&m_set, signal) == 0; }
    bool has(int signal) const { return sigismember(&m_set, signal) == 1; }
    sigset_t* get() { return &m_set; }
    const sigset_t* get() const { return &m_set; }

 private:
    sigset_t m_set;
};

/// SIG_DFL and SIG_IGN serve as handlers too. Answers the previous one, or SIG_ERR.
using SignalHandler = void (*)(int signal);
SignalHandler signalHandler(int signal, SignalHandler handler);
/// Either action may be null. 0, or -1 as all that follow.
int signalAction(int signal, const struct sigaction* action, struct sigaction* previous);

int raiseSignal(int signal);
/// Ends this process with code -1. Another process is none of its business: 0, and nothing happens.
int killProcess(pid_t process);

/// Changes what this thread holds back: SIG_BLOCK, SIG_UNBLOCK or SIG_SETMASK. What has come meanwhile is delivered
/// before the call returns. Either set may be null.
int signalMask(int how, const SignalSet* set, SignalSet* previous);
int blockSignals(const SignalSet& set);
int holdSignal(int signal);
int releaseSignal(int signal);
/// Holds back just these until another signal has been handled. Always -1, with errno EINTR.
int suspendSignals(const SignalSet& set);

/// The whole time, whatever signals come. 0.
int sleepSeconds(unsigned seconds);
[[noreturn]] void pauseForever();
