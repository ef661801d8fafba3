#include "files/translation/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace {

/// What a double can tell apart.
constexpr int kAllDecimals = 16;

char* withoutZeros(char* begin, char* end) {
    if (!std::memchr(begin, '.', static_cast<size_t>(end - begin))) return end;
    while (end[-1] == '0') --end;
    return end;
}

char* writePower(char* out, double value, int digits, char exponent) {
    char* const end =
        std::to_chars(out, out + kLongestNumber, value, std::chars_format::scientific, digits).ptr;
    std::replace(out, end, 'e', exponent);
    return end;
}

char* writeFixed(char* out, double value, int decimals) {
    return std::to_chars(out, out + kLongestNumber, value, std::chars_format::fixed, decimals).ptr;
}

int integerDigits(double size) {
    int digits = 1;
    for (double next = 10; size >= next && digits < kAllDecimals; next *= 10) ++digits;
    return digits;
}

char* append(char* end, const char* text) {
    while (*text) *end++ = *text++;
    return end;
}

}  // namespace

char* DT_formatNumber(char* out, double value, int digits, char exponent) {
    digits = digits < 1 ? 6 : std::min(digits, 15);
    const double size = std::abs(value);
    if (size == 0) return append(out, "0.0");
    if (size < 1e-16 || size > 1e16) return writePower(out, value, digits, exponent);
    if (size < 0.1) {
        // Decimals that fill up behind the point are no digits: too many of those, and the power says the same in less.
        char* const end = withoutZeros(out, writeFixed(out, value, kAllDecimals));
        const char* const point = std::find(out, end, '.') + 1;
        const char* const first =
            std::find_if(point, static_cast<const char*>(end), [](char c) { return c != '0'; });
        if (end - point <= digits) return end;
        return writePower(out, value, std::clamp(static_cast<int>(end - first) - 1, 1, digits), exponent);
    }
    const int decimals = std::min(digits, kAllDecimals - (size < 1 ? 0 : integerDigits(size)));
    char* const written = writeFixed(out, value, decimals);
    if (decimals == 0) return append(written, ".0");
    char* const end = withoutZeros(out, written);
    // A point alone tells that decimals were rounded away.
    return end[-1] == '.' && value == std::round(value) ? append(end, "0") : end;
}

double GM_float_to_double_round(float value) {
    char text[kLongestNumber];
    double exact = value;
    std::from_chars(text, std::to_chars(text, text + sizeof text, value).ptr, exact);
    return exact;
}
