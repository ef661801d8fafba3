#include "system/processes.h"

#include <fcntl.h>
#include <spawn.h>
#include <strings.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

#include "base/os/files.h"

extern char** environ;

namespace {

/// Children that nobody waits for are collected when the next one is started.
void collectLater(pid_t child) {
    static std::mutex mutex;
    static std::vector<pid_t> running;
    std::lock_guard lock(mutex);
    running.erase(std::remove_if(running.begin(), running.end(),
                                 [](pid_t pid) { return waitChild(pid, nullptr, WNOHANG) != 0; }),
                  running.end());
    running.push_back(child);
}

struct Actions {
    Actions() { posix_spawn_file_actions_init(&list); }
    ~Actions() { posix_spawn_file_actions_destroy(&list); }
    void redirect(int from, int to) {
        if (from >= 0) posix_spawn_file_actions_adddup2(&list, from, to);
    }
    posix_spawn_file_actions_t list;
};

}  // namespace

std::optional<std::vector<std::string>> splitCommandLine(const std::string& commandLine) {
    std::vector<std::string> words;
    std::string word;
    bool inWord = false;
    char quote = 0;
    for (size_t i = 0; i < commandLine.size(); ++i) {
        const char c = commandLine[i];
        if (c == '\\' && quote != '\'' && i + 1 < commandLine.size()) {
            word += commandLine[++i];
            inWord = true;
        } else if (quote) {
            c == quote ? quote = 0 : (word += c, 0);
        } else if (c == '"' || c == '\'') {
            quote = c;
            inWord = true;
        } else if (c == ' ' || c == '\t') {
            if (inWord) words.push_back(std::exchange(word, {}));
            inWord = false;
        } else {
            word += c;
            inWord = true;
        }
    }
    if (quote) return std::nullopt;
    if (inWord) words.push_back(word);
    return words;
}

bool runProcess(const char*, const char* commandLine, bool, ProcessWait wait) {
    const auto words = commandLine ? splitCommandLine(commandLine) : std::nullopt;
    if (!words || words->empty()) return false;
    const pid_t child = spawnProcess(words->front(), {words->begin() + 1, words->end()});
    if (child < 0) return false;
    if (wait == ProcessWait::UntilEnd)
        waitForEnd(child);
    else
        collectLater(child);
    return true;
}

pid_t spawnProcess(const std::string& program, const std::vector<std::string>& arguments,
                   const StandardHandles& handles) {
    std::vector<char*> words{const_cast<char*>(program.c_str())};
    for (auto& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);

    Actions actions;
    actions.redirect(handles.input, STDIN_FILENO);
    actions.redirect(handles.output, STDOUT_FILENO);
    actions.redirect(handles.error, STDERR_FILENO);
    pid_t child = -1;
    const int error = posix_spawnp(&child, program.c_str(), &actions.list, nullptr, words.data(), environ);
    if (error == 0) return child;
    errno = error;
    return -1;
}

pid_t waitChild(pid_t child, int* status, int options) {
    return waitpid(child > 0 ? child : -1, status, options);
}

pid_t waitChildProcess(int* status) {
    return waitChild(0, status);
}

pid_t waitChildUsage(pid_t child, int* status, int options, rusage* usage) {
    if (usage) *usage = {};
    return wait4(child > 0 ? child : -1, status, options, usage);
}

int waitForEnd(pid_t child) {
    int status = 0;
    pid_t ended;
    do ended = waitpid(child, &status, 0);
    while (ended < 0 && errno == EINTR);
    if (ended != child) return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

namespace {

pid_t spawnInto(int output, const std::string& program, const std::vector<std::string>& arguments) {
    const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    const pid_t child = spawnProcess(program, arguments, {nothing, output, output});
    if (nothing >= 0) close(nothing);
    return child;
}

}  // namespace

std::optional<std::string> runCommandCaptured(const std::string& program,
                                              const std::vector<std::string>& arguments) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return std::nullopt;
    const pid_t child = spawnInto(ends[1], program, arguments);
    close(ends[1]);
    std::string output;
    if (child > 0) {
        char buffer[4096];
        ssize_t count;
        while ((count = read(ends[0], buffer, sizeof buffer)) > 0 || (count < 0 && errno == EINTR))
            if (count > 0) output.append(buffer, size_t(count));
        waitForEnd(child);
    }
    close(ends[0]);
    return child > 0 ? std::optional(output) : std::nullopt;
}

std::string runCommandToFile(const std::string& program, const std::vector<std::string>& arguments) {
    const std::string name = qxOS::CreateTemporaryFileName();
    const int file = open(name.c_str(), O_WRONLY | O_CLOEXEC);
    if (file < 0) return {};
    const pid_t child = spawnInto(file, program, arguments);
    close(file);
    if (child > 0) return waitForEnd(child), name;
    unlink(name.c_str());
    return {};
}

int pageSize() {
    return int(sysconf(_SC_PAGESIZE));
}

int compareNoCase(const char* a, const char* b) {
    return strcasecmp(a, b);
}
