// Child processes. They are started directly: no shell reads the command line.
#pragma once
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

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

/// Waits for a child (0 or less: any) and answers its number, 0 while it runs and `block` is false, -1 when there is
/// none. The status is the exit code.
pid_t waitChild(pid_t child, int* status, bool block = true);

/// Runs a program to its end and answers what it wrote to its standard output and error.
std::optional<std::string> runCommandCaptured(const std::string& program,
                                              const std::vector<std::string>& arguments);

/// The order of two texts when upper and lower case don't count.
int compareNoCase(const char* a, const char* b);
