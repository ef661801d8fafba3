// Files that were compressed for a disk that was full: those with ".Z" behind their names.
#pragma once
#include <optional>
#include <string>

bool isPacked(const std::string& bytes);
/// Nothing for what is damaged, and for more than `most` bytes.
std::optional<std::string> unpack(const std::string& bytes, size_t most);
