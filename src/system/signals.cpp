#include "system/signals.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>

SignalSet SignalSet::all() {
    SignalSet set;
    sigfillset(&set.m_set);
    return set;
}

SignalSet SignalSet::pending() {
    SignalSet set;
    sigpending(&set.m_set);
    return set;
}

SignalHandler signalHandler(int signal, SignalHandler handler) {
    return std::signal(signal, handler);
}
int signalAction(int signal, const struct sigaction* action, struct sigaction* previous) {
    return sigaction(signal, action, previous);
}

int raiseSignal(int signal) {
    return raise(signal) == 0 ? 0 : -1;
}

int killProcess(pid_t process) {
    if (process == getpid()) std::_Exit(-1);
    return 0;
}

int signalMask(int how, const SignalSet* set, SignalSet* previous) {
    const int error = pthread_sigmask(how, set ? set->get() : nullptr, previous ? previous->get() : nullptr);
    if (error == 0) return 0;
    errno = error;
    return -1;
}

int blockSignals(const SignalSet& set) {
    return signalMask(SIG_BLOCK, &set, nullptr);
}

namespace {

int changeOne(int how, int signal) {
    SignalSet set;
    return set.add(signal) ? signalMask(how, &set, nullptr) : -1;
}

}  // namespace

int holdSignal(int signal) {
    return changeOne(SIG_BLOCK, signal);
}
int releaseSignal(int signal) {
    return changeOne(SIG_UNBLOCK, signal);
}

int suspendSignals(const SignalSet& set) {
    return sigsuspend(set.get());
}

int sleepSeconds(unsigned seconds) {
    while (seconds > 0) seconds = sleep(seconds);
    return 0;
}

void pauseForever() {
    for (;;) pause();
}
