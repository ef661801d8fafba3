// Points as people write them: three numbers to a line, with brackets, names of axes and remarks around them.
#include <array>
#include <charconv>
#include <cmath>

#include "clouds/files/readers.h"

namespace scans {

namespace {

/// What a letter stands for: a blank between numbers, or the exponent.
constexpr auto kMeaning = [] {
    std::array<char, 256> meaning{};
    for (size_t i = 0; i < meaning.size(); ++i) meaning[i] = char(i);
    for (const char c : std::string_view("\t\r\v\f(),:;[]{}VXYZvxyz"))
        meaning[static_cast<unsigned char>(c)] = ' ';
    for (const char c : std::string_view("DEd")) meaning[static_cast<unsigned char>(c)] = 'e';
    return meaning;
}();
char meaningOf(char c) {
    return kMeaning[static_cast<unsigned char>(c)];
}

/// The next number of a line. Moves behind it.
bool readNumber(const char*& at, const char* end, float& number) {
    while (at != end && meaningOf(*at) == ' ') ++at;
    if (at != end && *at == '+') ++at;
    char digits[64];
    size_t count = 0;
    for (const char* c = at; c != end && count < sizeof digits; ++c) {
        const char meaning = meaningOf(*c);
        const bool isPart = (meaning >= '0' && meaning <= '9') || meaning == '.' || meaning == '-' ||
                            meaning == '+' || meaning == 'e';
        if (!isPart) break;
        digits[count++] = meaning;
    }
    double value = 0;
    const auto [stop, error] = std::from_chars(digits, digits + count, value);
    if (error != std::errc()) return false;
    at += stop - digits;
    number = float(value);
    return std::isfinite(number);
}

bool readPoint(std::string_view line, qxGeom::Float3& point) {
    const char* at = line.data();
    const char* const end = at + line.size();
    return readNumber(at, end, point[0]) && readNumber(at, end, point[1]) && readNumber(at, end, point[2]);
}

}  // namespace

Scans readText(const ScanFile& file) {
    if (isIges(file)) return {};
    constexpr float kEnd = -1e9F;  // three numbers below it end the data
    Scan scan;
    int toSkip = 0;
    std::string_view rest = file.bytes;
    if (rest.starts_with("\xEF\xBB\xBF")) rest.remove_prefix(3);  // a mark of texts in UTF-8
    const char lineEnd = rest.find('\n') == rest.npos ? '\r' : '\n';
    while (!rest.empty()) {
        const size_t length = std::min(rest.find(lineEnd), rest.size());
        std::string_view line = rest.substr(0, length);
        rest.remove_prefix(std::min(length + 1, rest.size()));
        line = line.substr(0, line.find('#'));
        qxGeom::Float3 point;
        if (!readPoint(line, point)) continue;
        if (point[0] < kEnd && point[1] < kEnd && point[2] < kEnd) break;
        if (toSkip-- > 0) continue;
        toSkip = file.step - 1;
        scan.points.push_back(point);
    }
    if (scan.points.empty()) return {};
    return {std::move(scan)};
}

}  // namespace scans
