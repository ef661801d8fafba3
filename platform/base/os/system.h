// The process and the machine: environment, installed product, time.
#pragma once
#include <chrono>
#include <cstdint>
#include <string>

namespace qxOS {

/// Whether the variable is set; any value counts, the empty one too.
bool GetEnv(const char* name);
/// The value stays as it was when the variable isn't set.
bool GetEnv(const char* name, std::string& value);
/// False, and the value is `otherwise`, when the variable isn't set or is no number.
bool GetEnv(const char* name, int& value, int otherwise);
bool GetEnv(const char* name, double& value, double otherwise);
void UnsetEnv(const char* name);

/// Where the installed product keeps its files.
class AppMain {
 public:
    static AppMain& getInstance();

    std::string getResourcesDirectory() const;
    std::string getResourcePath(const std::string& folder, const std::string& name) const;
    std::string getBinaryPath(const std::string& name) const;
};

class StopWatch {
 public:
    StopWatch() { start(); }
    void start() { m_start = std::chrono::steady_clock::now(); }
    /// Seconds since the start.
    double check() const {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - m_start).count();
    }

 private:
    std::chrono::steady_clock::time_point m_start;
};

void sleep(int milliseconds);

struct SysInfo {
    static int numCPUs();
    static int64_t totalPhysicalMemory();  ///< in bytes
};

}  // namespace qxOS

/// Records the folder the product is installed in; without one, the folder around this library.
void setVorelLocation(const std::string& folder = {});
