// Child processes. They are started directly: no shell reads the command line.
#pragma once
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

struct rusage;

enum class ProcessWait { None = 0, UntilEnd = 1, UntilIdle = 2 };

/// Starts a command line: words separated by blanks, quotes and backslashes keep blanks together. True when the program
/// was started, whatever it answers. The application and the window's visibility are kept for callers of old.
bool runProcess(const char* application, const char* commandLine, bool show, ProcessWait wait);

/// The words of a command line; nothing when a quote isn't closed.
std::optional<std::vector<std::string>> splitCommandLine(const std::string& commandLine);

/// Descriptors that become the child's standard input, output and error; -1 leaves one as it is.
struct StandardHandles {
    int input = -1;
    int output = -1;
    int error = -1;
};

/// The child's number, or -1 with errno set. `arguments` follow the program's name.
pid_t spawnProcess(const std::string& program, const std::vector<std::string>& arguments,
                   const StandardHandles& handles = {});

/// A child that the caller waits for.
inline pid_t spawnChild(const std::string& program, const std::vector<std::string>& arguments,
                        const StandardHandles& handles = {}) {
    return spawnProcess(program, arguments, handles);
}

/// Waits for a child, 0 or less for any. Answers its number, 0 while it runs and the options hold WNOHANG, and -1 with
/// errno set when there is none or a signal has been handled. The status is the system's: see WEXITSTATUS.
pid_t waitChild(pid_t child, int* status, int options = 0);
pid_t waitChildProcess(int* status);
/// Also tells what the child has used; nothing unless it has ended.
pid_t waitChildUsage(pid_t child, int* status, int options, rusage* usage);
/// Waits for this child, whatever signals come. Answers its exit code, 128 and more when a signal ended it, or -1.
int waitForEnd(pid_t child);

/// Runs a program to its end, without input, and answers what it wrote to its standard output and error.
std::optional<std::string> runCommandCaptured(const std::string& program,
                                              const std::vector<std::string>& arguments);
/// The same for much output: the name of a temporary file that holds it and is the caller's to delete. Empty when the
/// program can't be run.
std::string runCommandToFile(const std::string& program, const std::vector<std::string>& arguments);

/// In bytes, of the system's memory.
int pageSize();

/// The order of two texts when upper and lower case don't count.
int compareNoCase(const char* a, const char* b);
