// The lines of a file as records of 80 columns, and files whose lines are others.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "files/iges/lines.h"

namespace iges {

constexpr size_t kRecord = 80, kField = 8;
constexpr size_t kParameters = 64;  ///< columns; the number of the entity follows

/// Blanks before and behind it don't count. Nothing for other letters.
std::optional<int> integerIn(std::string_view field);
std::string_view trimmed(std::string_view text);
std::string_view trimmedBehind(std::string_view text);

/// Their lines end as the first one does, or follow each other at once.
class Records {
 public:
    explicit Records(std::string_view text);
    std::string_view operator[](size_t i) const { return m_text.substr(i * m_stride, kRecord); }
    size_t size() const { return m_count; }
    char sectionOf(size_t i) const { return i < size() ? m_text[i * m_stride + kData] : '\0'; }

    /// The first record behind those of a section; `none` where one of them is missing, or out of order.
    size_t endOf(char section, size_t from) const;
    static constexpr size_t none = SIZE_MAX;
    /// That one.
    size_t firstWrong(char section, size_t from) const;

    /// For those who want to mend the file: how far it was read, and what comes next.
    std::string tellUpTo(size_t record) const;

    /// The data of several, one behind the other.
    void join(size_t from, size_t to, size_t columns, std::string& text) const;

 private:
    const std::string_view m_text;
    size_t m_stride, m_count;
};

/// Some files have lines of any length up to the directory: their last line tells how many. Nothing where it doesn't.
std::optional<std::string_view> withoutFreeLines(std::string_view text);
/// Lines that are too long or too short, or counted wrong, as records. Nothing where entities are missing.
std::optional<std::string> asRecords(std::string_view text);

/// Columns count letters, and those beyond ASCII have several bytes in UTF-8. While such a file is read, each is a single byte.
class Letters {
 public:
    std::string shortened(std::string_view text);
    void restore(std::string& text) const;

 private:
    char byteFor(std::string_view letter);
    std::vector<std::string> m_letters;
};

}  // namespace iges
