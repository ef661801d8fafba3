/*
 * Exercises the starting of programs, waiting for them, signal handling and one debug command,
 * using real children such as sh, echo and sleep. Signal tests share one handler, which notes the
 * last signal in a global that they read back. Tests that change a handler or the solver mode put
 * it back, since they all run in one process.
 */
#include "system/processes.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <sstream>

#include "animation/skeletons/solver_mode.h"
#include "application/application.h"
#include "system/signals.h"

namespace {

TEST(Processes, NoShellReadsTheCommandLine) {
    // Empty quotes still make an argument, while the space at the end adds none.
    EXPECT_EQ(splitCommandLine(R"(a "b c" 'd "e' f\ g "" )"),
              (std::vector<std::string>{"a", "b c", "d \"e", "f g", ""}));
    EXPECT_FALSE(splitCommandLine("a 'b"));
    EXPECT_EQ(runCommandCaptured("echo", {"$HOME; ls", "*"}), "$HOME; ls *\n");
    EXPECT_FALSE(runCommandCaptured("/no/such/program", {}));
    EXPECT_FALSE(runProcess("x", nullptr, false, ProcessWait::UntilEnd));
    EXPECT_FALSE(runProcess(nullptr, "/no/such/program a", false, ProcessWait::UntilEnd));
    EXPECT_TRUE(runProcess(nullptr, "true", false, ProcessWait::None));
}

TEST(Processes, MuchOutputGoesToAFile) {
    // The cat ends at once and adds nothing, so the child must have been given empty input. Both
    // output streams land in the file.
    const std::string file = runCommandToFile("sh", {"-c", "cat; echo out; echo error >&2"});
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    EXPECT_EQ(text.str(), "out\nerror\n");
    unlink(file.c_str());
    EXPECT_EQ(runCommandToFile("/no/such/program", {}), "");
}

TEST(Processes, AreWaitedForOneOrAny) {
    while (waitChildProcess(nullptr) > 0) continue;  // what other tests have left
    EXPECT_EQ(waitChildProcess(nullptr), -1);
    EXPECT_EQ(errno, ECHILD);

    int ends[2];
    // Close-on-exec keeps the write end out of the children. If one held it open, the reader would
    // never see the end of its input.
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const pid_t waiting = spawnChild("sh", {"-c", "read line; exit 7"}, {ends[0], -1, -1});
    const pid_t quick = spawnChild("sh", {"-c", "exit 3"});
    int status = 0;
    rusage usage;
    EXPECT_EQ(waitChild(waiting, &status, WNOHANG), 0);
    // The first child is still blocked on the pipe, so only the quick one can have ended.
    EXPECT_EQ(waitChildProcess(&status), quick);
    // The exit code sits in the high byte of the status, so 3 reads as 768.
    EXPECT_EQ(status, 3 * 256);
    close(ends[0]);
    // With the last write end gone, the read fails and the first child goes on to its exit.
    close(ends[1]);
    EXPECT_EQ(waitChildUsage(waiting, &status, 0, &usage), waiting);
    EXPECT_EQ(status, 7 * 256);
    EXPECT_GT(usage.ru_maxrss, 0);
    // The child has already been collected, so there is nothing left to wait for.
    EXPECT_EQ(waitForEnd(waiting), -1);
}

int heard = 0;
void hear(int signal) {
    heard = signal;
}

TEST(Signals, WaitWhileTheyAreHeld) {
    const SignalHandler before = signalHandler(SIGUSR1, hear);
    EXPECT_EQ(holdSignal(SIGUSR1), 0);
    EXPECT_EQ(raiseSignal(SIGUSR1), 0);
    EXPECT_EQ(heard, 0);
    EXPECT_TRUE(SignalSet::pending().has(SIGUSR1));
    EXPECT_EQ(releaseSignal(SIGUSR1), 0);
    EXPECT_EQ(heard, SIGUSR1);

    heard = 0;
    SignalSet previous;
    const SignalSet one(SIGUSR1);
    EXPECT_EQ(signalMask(SIG_BLOCK, &one, &previous), 0);
    raiseSignal(SIGUSR1);
    EXPECT_EQ(suspendSignals(previous), -1);  // lets it through, and holds it again
    EXPECT_EQ(heard, SIGUSR1);
    EXPECT_EQ(signalMask(SIG_SETMASK, &previous, nullptr), 0);

    EXPECT_EQ(signalHandler(SIGUSR1, before), hear);
    EXPECT_EQ(signalHandler(-1, hear), SIG_ERR);
    EXPECT_EQ(raiseSignal(1000), -1);
    EXPECT_EQ(holdSignal(1000), -1);
}

TEST(Signals, InterruptAWaitButNotTheWaitForAnEnd) {
    struct sigaction action = {}, before;
    action.sa_handler = hear;
    // The flags are zero, so without SA_RESTART a blocked wait fails with EINTR when the alarm
    // comes.
    ASSERT_EQ(signalAction(SIGALRM, &action, &before), 0);
    const pid_t child = spawnChild("sleep", {"0.5"});
    ualarm(100'000, 0);
    EXPECT_EQ(waitChild(child, nullptr), -1);
    EXPECT_EQ(errno, EINTR);
    // The child sleeps for 0.5 seconds, so this second alarm, 0.1 seconds on, also arrives during
    // the wait.
    ualarm(100'000, 0);
    EXPECT_EQ(waitForEnd(child), 0);
    signalAction(SIGALRM, &before, nullptr);
}

TEST(Signals, AProcessEndsItselfAlone) {
    EXPECT_EQ(killProcess(getppid()), 0);
    const pid_t child = fork();
    if (child == 0) killProcess(getpid());
    EXPECT_EQ(waitForEnd(child), 255);
}

TEST(DebugCommands, SetTheSolversMode) {
    EXPECT_EQ(scMode, SOLVER_POINT_FORCE);
    EXPECT_TRUE(TdbgCbRun("scMode", "radialForce"));
    // An unknown mode still counts as a command that ran, but the mode stays as it was.
    EXPECT_TRUE(TdbgCbRun("scMode", "other"));
    EXPECT_EQ(scMode, SOLVER_RADIAL_FORCE);
    TdbgCbRun("scMode", "pointForce");
    EXPECT_EQ(scMode, SOLVER_POINT_FORCE);
}

}  // namespace
