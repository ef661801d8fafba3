/*
 * Takes paths and simple URLs apart as text, without asking the disk. Everything rests on one
 * decision made from the path itself: whether a backslash separates folders or is an ordinary
 * character. From it follow the root, which is kept whole, and the split into directory and name
 * that the accessors read.
 */
#include <algorithm>
#include <cctype>
#include <filesystem>

#include "base/os/files.h"
#include "base/text.h"

namespace {

bool hasDrive(std::string_view path) {
    return path.size() > 2 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':' &&
           (path[2] == '/' || path[2] == '\\');
}

// In "a/b\c" the backslash belongs to a name; in "a\b", with no slash anywhere, it separates.
const char* separatorsOf(std::string_view path) {
    const bool ofWindows =
        hasDrive(path) || path.starts_with("\\\\") || path.find('/') == std::string_view::npos;
    return ofWindows ? "/\\" : "/";
}

size_t rootLength(std::string_view path) {
    if (hasDrive(path)) return 3;
    return path.find_first_of(separatorsOf(path)) == 0 ? 1 : 0;
}

struct Parts {
    std::string_view directory, name;
};

// "/usr/lib/" gives "/usr" and "lib", "/usr" gives "/" and "usr", and "///" just "/". The views
// point into path, which has to outlive them.
Parts split(std::string_view path) {
    const std::string_view separators = separatorsOf(path);
    const size_t root = rootLength(path);
    const size_t end = path.find_last_not_of(separators) + 1;
    if (end <= root) return {path.substr(0, root), {}};

    const size_t begin = std::max(root, path.find_last_of(separators, end - 1) + 1);
    size_t directoryEnd = begin;
    while (directoryEnd > root && separators.find(path[directoryEnd - 1]) != std::string_view::npos)
        --directoryEnd;
    return {path.substr(0, directoryEnd), path.substr(begin, end - begin)};
}

}  // namespace

namespace qxOS {

std::string Filename::basename() const {
    return std::string(split(m_path).name);
}

std::string Filename::baseTrunk() const {
    const std::string_view name = split(m_path).name;
    const size_t dot = name.rfind('.');
    // A dot in front stays with the name: ".profile" is returned whole, while "a.tar.gz" becomes
    // "a.tar".
    return std::string(name.substr(0, dot == 0 ? name.size() : dot));
}

std::string Filename::baseSuffix() const {
    const std::string_view name = split(m_path).name;
    const size_t dot = name.rfind('.');
    return dot == std::string_view::npos ? std::string() : std::string(name.substr(dot + 1));
}

std::string Filename::dirname() const {
    return std::string(split(m_path).directory);
}

bool Filename::isAbsolute() const {
    return rootLength(m_path) > 0;
}

bool Filename::equalNoCase(const Filename& other) const {
    return qxString::CString(canonicalize(m_path)).compareNoCase(canonicalize(other.m_path)) == 0;
}

std::string Filename::join(std::string_view directory, std::string_view name) {
    if (directory.empty() || name.empty()) return std::string(directory.empty() ? name : directory);
    // A directory of "/" shrinks to nothing here and gets its separator back below.
    const size_t end = directory.find_last_not_of(separatorsOf(directory)) + 1;
    const size_t begin = std::min(name.find_first_not_of(separator()), name.size());
    return std::string(directory.substr(0, end)) + separator() + std::string(name.substr(begin));
}

std::string Filename::canonicalize(const std::string& path, char separator) {
    std::string text = path;
    // There is a second character only where backslashes separate.
    if (separatorsOf(path)[1]) std::replace(text.begin(), text.end(), '\\', '/');

    // What stands before the first separator of a drive or a server is no folder that ".." could leave.
    const size_t prefix = hasDrive(path) ? 2 : path.starts_with("\\\\") ? 1 : 0;
    // "C:\a\..\b" goes in as "/a/../b", becomes "/b", and is "C:/b" once the prefix is back.
    std::string normal = std::filesystem::path(text.substr(prefix)).lexically_normal().string();
    if (normal.size() > 1 && normal.ends_with('/')) normal.pop_back();
    // "./a" keeps its start, but "./../a" becomes "../a".
    const bool staysRelative = normal == "." || normal == ".." || normal.starts_with("../");
    if (text.starts_with("./") && !staysRelative) normal.insert(0, "./");

    normal.insert(0, text, 0, prefix);
    if (separator != '/') std::replace(normal.begin(), normal.end(), '/', separator);
    return normal;
}

bool URL::isLocalFile() const {
    return m_text.starts_with("file://") || m_text.find("://") == std::string::npos;
}

std::string URL::getPath() const {
    return m_text.starts_with("file://") ? m_text.substr(7) : m_text;
}

}  // namespace qxOS
