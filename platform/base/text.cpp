#include "base/text.h"

#include <algorithm>
#include <cstdio>

#include "base/os/memory.h"

namespace {

constexpr char32_t kReplacement = 0xFFFD;

/// Reads one character. A damaged sequence ends before the first byte that can't belong to it.
char32_t nextCharacter(const unsigned char*& at, const unsigned char* end) {
    const unsigned char lead = *at++;
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return kReplacement;

    const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t character = lead & (0x3F >> following);
    // The second byte's narrower ranges rule out overlong forms, surrogates and values past the last
    // character.
    unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    for (int i = 0; i < following; ++i, low = 0x80, high = 0xBF) {
        if (at == end || *at < low || *at > high) return kReplacement;
        character = character << 6 | (*at++ & 0x3F);
    }
    return character;
}

void appendUtf8(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) character = kReplacement;
    const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    text += static_cast<char>((0xFF00 >> (following + 1) & 0xFF) | character >> 6 * following);
    for (int i = following - 1; i >= 0; --i) text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

constexpr char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

}  // namespace

namespace strUtil {

std::wstring toWString(std::string_view utf8) {
    std::wstring wide;
    wide.reserve(utf8.size());
    auto at = reinterpret_cast<const unsigned char*>(utf8.data());
    for (const auto end = at + utf8.size(); at != end;) wide += static_cast<wchar_t>(nextCharacter(at, end));
    return wide;
}

std::string toUtf8(std::wstring_view wide) {
    std::string text;
    text.reserve(wide.size());
    for (const wchar_t character : wide) appendUtf8(text, static_cast<char32_t>(character));
    return text;
}

}  // namespace strUtil

namespace qxString {

CString CString::format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    CString text = vformat(format, arguments);
    va_end(arguments);
    return text;
}

CString CString::vformat(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    char line[512];
    const int length = std::vsnprintf(line, sizeof line, format, arguments);
    CString text;
    if (length > 0 && static_cast<size_t>(length) < sizeof line) {
        text.assign(line, static_cast<size_t>(length));
    } else if (length > 0) {
        text.resize(static_cast<size_t>(length));
        std::vsnprintf(text.data(), text.size() + 1, format, again);
    }
    va_end(again);
    return text;
}

char* CString::copyAsChar() const {
    return qx::copyText(c_str());
}

bool CString::isAscii() const {
    return std::all_of(begin(), end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

int CString::compareNoCase(std::string_view other) const {
    const size_t common = std::min(size(), other.size());
    for (size_t i = 0; i < common; ++i) {
        const int difference =
            static_cast<unsigned char>(lower((*this)[i])) - static_cast<unsigned char>(lower(other[i]));
        if (difference) return difference;
    }
    return size() == other.size() ? 0 : size() < other.size() ? -1 : 1;
}

CString CString::toLowerCase() const {
    CString text = *this;
    std::transform(text.begin(), text.end(), text.begin(), lower);
    return text;
}

CString CString::stripSpaces() const {
    constexpr const char* kSpaces = " \t\r\n\v\f";
    const size_t first = find_first_not_of(kSpaces);
    if (first == npos) return {};
    return substr(first, find_last_not_of(kSpaces) + 1 - first);
}

}  // namespace qxString
