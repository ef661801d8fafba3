/*
 * Builds lines of fixed width in one string, so that a line's place and number follow from the
 * string's size alone. GlobalText fills one line at a time, and finish ends the parameters, adds
 * the last line and numbers them all.
 */
#include "files/iges/lines.h"

#include <algorithm>
#include <charconv>

#include "files/translation/numbers.h"

namespace iges {

char* addLine(std::string& lines, char section) {
    lines.append(kLine, ' ');
    char* const line = &lines[lines.size() - kLine];
    line[kData] = section;
    line[kLine - 1] = '\n';
    return line;
}

void putBefore(char* end, int value) {
    char digits[16];
    const char* const last = std::to_chars(digits, digits + sizeof digits, value).ptr;
    // Right-aligned: 42 fills the two columns before end and leaves the blanks in front.
    std::copy_backward(static_cast<const char*>(digits), last, end);
}

void numberLines(std::string& lines, int first) {
    for (size_t at = kLine; at <= lines.size(); at += kLine) putBefore(&lines[at - 1], first++);
}

void addStartLine(std::string& lines, std::string_view text) {
    char* const line = addLine(lines, 'S');
    std::copy_n(text.begin(), std::min(text.size(), kData), line);
    putBefore(line + kLine - 1, countLines(lines));
}

void GlobalText::endLine() {
    std::copy(m_line.begin(), m_line.end(), addLine(m_lines, 'G'));
    m_line.clear();
}

void GlobalText::putNumber(const std::string& text) {
    if (m_line.size() + text.size() + 1 > kData) endLine();
    m_line += text + ',';
}

void GlobalText::put(double value, int digits) {
    char number[kLongestNumber];
    putNumber({number, DT_formatNumber(number, value, digits)});
}

/// The length stays on one line with what tells that it is one. The text itself may run on.
void GlobalText::put(std::string_view text) {
    const std::string length = std::to_string(text.size()) + 'H';
    // One column has to stay free for the first character: at 70, "5H" would fill the line, so a
    // new one begins.
    if (m_line.size() + length.size() >= kData) endLine();
    if (!text.empty()) m_line += length;
    putCharacters(text);
    putCharacters(",");
}

void GlobalText::putCharacters(std::string_view text) {
    for (const char c : text) {
        if (m_line.size() == kData) endLine();
        m_line += c;
    }
}

std::string GlobalText::finish() {
    // The last comma becomes the end of the section, so something has to have been put before.
    m_line.back() = ';';
    endLine();
    numberLines(m_lines, 1);
    return std::move(m_lines);
}

}  // namespace iges
