// The lines of a file: 72 columns of data, the letter of the section, and the number of the line in it.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace iges {

constexpr size_t kLine = 81;  ///< with its end
constexpr size_t kData = 72;

/// Adds an empty line, which has no number yet, and answers where it begins.
char* addLine(std::string& lines, char section);
/// Writes a number so that it ends there. What is before has to be blank.
void putBefore(char* end, int value);
void numberLines(std::string& lines, int first);
inline int countLines(const std::string& lines) {
    return static_cast<int>(lines.size() / kLine);
}

/// Adds a line with one text on it, as the first section has them.
void addStartLine(std::string& lines, std::string_view text);

/// Parameters of text and numbers, for the global section.
class GlobalText {
 public:
    void put(std::string_view text);  ///< with its length in front; nothing for an empty one
    void put(int value) { putNumber(std::to_string(value)); }
    void put(double value, int digits);
    /// The lines, once everything is there.
    std::string finish();

 private:
    void putNumber(const std::string& text);
    void putCharacters(std::string_view text);
    void endLine();

    std::string m_lines, m_line;
};

}  // namespace iges
