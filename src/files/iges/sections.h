// The lines of a file: 72 columns of data, the letter of the section, and the number of the line in it.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "files/iges/entity_list.h"

namespace iges {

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

/// Adds a line with one text on it, as the first section has them.
void addStartLine(std::string& lines, std::string_view text);

enum class Outcome { Written, TooLong, NotWritten };

/// Puts the file in the place of the one that is there, or leaves that as it is. The lists know their places and lose their
/// parameters. No section can have more than 9,999,999 lines.
Outcome writeFile(const std::string& path, const std::string& start, const std::string& global,
                  const std::vector<std::unique_ptr<EntityList>>& lists);

}  // namespace iges
