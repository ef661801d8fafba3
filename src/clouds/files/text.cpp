// Points as people write them: three numbers to a line, with brackets, names of axes and remarks around them.
#include <array>
#include <charconv>
#include <cmath>

#include "clouds/files/readers.h"
#include "system/user_messages.h"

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

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

/// "1,5 2,5 3" has commas where others have points; those of "1,2,3" and "1, 2, 3" stand between the numbers.
bool hasDecimalCommas(std::string_view line) {
    if (line.find(',') == line.npos) return false;
    int numbers = 0, commas = 0;
    for (size_t at = 0; at < line.size() && numbers < 3; ++numbers) {
        while (at < line.size() && line[at] != ',' && meaningOf(line[at]) == ' ') ++at;
        int its = 0;
        const size_t from = at;
        for (; at < line.size() && (line[at] == ',' || meaningOf(line[at]) != ' '); ++at) {
            if (line[at] == '.') return false;
            if (line[at] != ',') continue;
            const bool isWithin =
                at > from && at + 1 < line.size() && isDigit(line[at - 1]) && isDigit(line[at + 1]);
            if (!isWithin || ++its > 1) return false;
        }
        if (at == from) return false;
        commas += its;
    }
    return numbers == 3 && commas > 0;
}

/// The next number of a line. Moves behind it.
bool readNumber(const char*& at, const char* end, char point, float& number) {
    while (at != end && meaningOf(*at) == ' ') ++at;
    if (at != end && *at == '+') ++at;
    char digits[64];
    size_t count = 0;
    for (const char* c = at; c != end && count < sizeof digits; ++c) {
        const char meaning = *c == point ? '.' : meaningOf(*c);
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
    const char mark = hasDecimalCommas(line) ? ',' : '.';
    return readNumber(at, end, mark, point[0]) && readNumber(at, end, mark, point[1]) &&
           readNumber(at, end, mark, point[2]);
}

}  // namespace

Scans readText(const ScanFile& file) {
    if (isIges(file)) return {};
    constexpr float kEnd = -1e9F;  // three numbers below it end the data
    Scan scan;
    int toSkip = 0, number = 0, firstWithout = 0, without = 0;
    std::string_view rest = file.bytes;
    if (rest.starts_with("\xEF\xBB\xBF")) rest.remove_prefix(3);  // a mark of texts in UTF-8
    const char lineEnd = rest.find('\n') == rest.npos ? '\r' : '\n';
    while (!rest.empty()) {
        const size_t length = std::min(rest.find(lineEnd), rest.size());
        std::string_view line = rest.substr(0, length);
        rest.remove_prefix(std::min(length + 1, rest.size()));
        line = line.substr(0, line.find('#'));
        qxGeom::Float3 point;
        ++number;
        if (!readPoint(line, point)) {
            if (line.find_first_not_of(" \t\r") == line.npos) continue;
            if (++without == 1) firstWithout = number;
            continue;
        }
        if (point[0] < kEnd && point[1] < kEnd && point[2] < kEnd) break;
        if (toSkip-- > 0) continue;
        toSkip = file.step - 1;
        scan.points.push_back(point);
    }
    if (scan.points.empty()) return {};
    if (without)
        api_warning_printf("%d lines of \"%s\" are no points and were left out. The first is line %d.",
                           without, file.path.c_str(), firstWithout);
    return {std::move(scan)};
}

}  // namespace scans
