// Texts. Inside the library they are UTF-8; wide text is made where the interface or a file asks for it.
#pragma once
#include <cstdarg>
#include <string>
#include <string_view>
#include <utility>

namespace strUtil {

/// Broken UTF-8 never fails: each damaged sequence becomes one replacement character (U+FFFD).
std::wstring toWString(std::string_view utf8);
std::string toUtf8(std::wstring_view wide);

}  // namespace strUtil

namespace qxString {

/// A std::string with the names the library calls, and made from a null pointer as an empty text.
class CString : public std::string {
 public:
    using std::string::string;
    CString() = default;
    CString(const char* text) : std::string(text ? text : "") {}
    CString(std::string text) : std::string(std::move(text)) {}

    [[nodiscard, gnu::format(printf, 1, 2)]] static CString format(const char* format, ...);
    [[nodiscard]] static CString vformat(const char* format, va_list arguments);

    const char* asChar() const { return c_str(); }
    /// A copy that the caller frees with MA_free.
    [[nodiscard]] char* copyAsChar() const;

    bool isEmpty() const { return empty(); }
    bool isAscii() const;

    /// Upper and lower case count as equal for the letters A to Z only, whatever the locale.
    int compareNoCase(std::string_view other) const;
    [[nodiscard]] CString toLowerCase() const;
    /// Without the white space at both ends.
    [[nodiscard]] CString stripSpaces() const;
};

/// Text that callers may hand over, or ask for, in wide characters.
class IString : public CString {
 public:
    using CString::CString;
    IString() = default;
    IString(CString text) : CString(std::move(text)) {}
    IString(const wchar_t* wide) : CString(wide ? strUtil::toUtf8(wide) : std::string()) {}
    IString(const std::wstring& wide) : CString(strUtil::toUtf8(wide)) {}

    std::wstring asWChar() const { return strUtil::toWString(*this); }
};

/// The order of sorted names: by bytes, as std::map and std::set keep these strings by themselves.
inline bool less(std::string_view a, std::string_view b) {
    return a < b;
}
inline bool greater(std::string_view a, std::string_view b) {
    return a > b;
}
inline bool equal(std::string_view a, std::string_view b) {
    return a == b;
}

}  // namespace qxString

template <>
struct std::hash<qxString::CString> : std::hash<std::string> {};
template <>
struct std::hash<qxString::IString> : std::hash<std::string> {};
