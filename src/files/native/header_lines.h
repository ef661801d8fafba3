// The lines of a native file's header, as its readers take them apart.
#pragma once
#include <string>
#include <string_view>

#include "packets/streams.h"

/// Longer lines are no header. Paths among the entries stay far below.
constexpr size_t kLongestHeaderLine = 64 * 1024;

/// A whole line with its line feed. False at the end of the stream and for a line that is too long.
inline bool readHeaderLine(ioBufferedStreamInput& stream, std::string& line) {
    line.clear();
    char piece[1024];
    while (line.size() < kLongestHeaderLine) {
        const int length = stream.readLine(piece, sizeof(piece));
        line.append(piece, static_cast<size_t>(length));
        if (length == 0 || line.back() == '\n') return !line.empty() && line.back() == '\n';
    }
    return false;
}

/// An entry: a key, one blank, the value.
struct HeaderEntry {
    explicit HeaderEntry(std::string_view line) {
        if (const size_t blank = line.find(' '); blank != line.npos) {
            key = line.substr(0, blank);
            value = line.substr(blank + 1, line.find('\n') - blank - 1);
        }
    }
    std::string_view key;  ///< empty when the line is no entry
    std::string_view value;
};
