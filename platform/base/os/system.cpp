/*
 * Reads settings from the environment, finds where the product is installed and reports facts
 * about the machine. Resource and binary paths are joined onto one location, shared by the process
 * behind a mutex: setVorelLocation records it, or the first request searches for it around this
 * library. Each path is built anew from that location, so one handed out earlier doesn't follow a
 * later change.
 */
#include "base/os/system.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "base/os/files.h"
#include "base/text.h"

namespace fs = std::filesystem;

namespace {

template <class Number>
bool numberFromEnvironment(const char* name, Number& value, Number otherwise) {
    value = otherwise;
    const qxString::CString text = qxString::CString(std::getenv(name)).stripSpaces();
    const char* end = text.data() + text.size();
    Number number{};
    const auto [stopped, failure] = std::from_chars(text.data(), end, number);
    // The number must take up the whole text: 8x stops before the end, and an empty text or a
    // number out of range is a failure, so value stays at otherwise.
    if (failure != std::errc() || stopped != end) return false;
    value = number;
    return true;
}

constexpr const char* kResources = "share/vorel";

/// The nearest folder above this library that holds the resources; else the one that holds its `lib`.
std::string folderAroundLibrary() {
    Dl_info info;
    if (!dladdr(reinterpret_cast<void*>(&setVorelLocation), &info) || !info.dli_fname) return {};
    std::error_code ignored;
    const fs::path library = fs::weakly_canonical(info.dli_fname, ignored);
    // For /opt/a/lib/x.so this tries /opt/a/lib, /opt/a and /opt. The root has no relative path,
    // which ends the loop before it is tried.
    for (fs::path folder = library.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
        if (fs::exists(folder / kResources, ignored)) return folder.string();
    return library.parent_path().parent_path().string();
}

std::mutex locationMutex;
std::string recordedLocation;

std::string productLocation() {
    // Returns a copy, since another thread may replace the string once the lock is gone. If the
    // search came back empty, the next call searches again.
    std::lock_guard lock(locationMutex);
    if (recordedLocation.empty()) recordedLocation = folderAroundLibrary();
    return recordedLocation;
}

}  // namespace

void setVorelLocation(const std::string& folder) {
    std::lock_guard lock(locationMutex);
    recordedLocation = folder.empty() ? folderAroundLibrary() : folder;
}

namespace qxOS {

bool GetEnv(const char* name) {
    return std::getenv(name) != nullptr;
}

bool GetEnv(const char* name, std::string& value) {
    const char* text = std::getenv(name);
    if (text) value = text;
    return text != nullptr;
}

bool GetEnv(const char* name, int& value, int otherwise) {
    return numberFromEnvironment(name, value, otherwise);
}

bool GetEnv(const char* name, double& value, double otherwise) {
    return numberFromEnvironment(name, value, otherwise);
}

void UnsetEnv(const char* name) {
    ::unsetenv(name);
}

AppMain& AppMain::getInstance() {
    static AppMain instance;
    return instance;
}

std::string AppMain::getResourcesDirectory() const {
    return Filename::join(productLocation(), kResources);
}

std::string AppMain::getResourcePath(const std::string& folder, const std::string& name) const {
    return Filename::join(Filename::join(getResourcesDirectory(), folder), name);
}

std::string AppMain::getBinaryPath(const std::string& name) const {
    return Filename::join(Filename::join(productLocation(), "bin"), name);
}

void sleep(int milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

int SysInfo::numCPUs() {
    // hardware_concurrency may return 0 when the count isn't known.
    return std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
}

int64_t SysInfo::totalPhysicalMemory() {
    return int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
}

}  // namespace qxOS
