// Entities as the sections of a file.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "files/iges/entity_list.h"

namespace iges {

enum class Outcome { Written, TooLong, NotWritten };

/// Puts the file in the place of the one that is there, or leaves that as it is. The lists know their places. No section can
/// have more than 9,999,999 lines.
Outcome writeFile(const std::string& path, const std::string& start, const std::string& global,
                  const std::vector<std::unique_ptr<EntityList>>& lists);

}  // namespace iges
