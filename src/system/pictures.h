// Pictures that the library computes, as image files.
#pragma once
#include <string>

/// Programs may give addresses, such as "file:///...". Others than those of local files stay as they are.
std::string localPath(const std::string& address);

/// Writes pixels of four bytes each: red, green, blue and one that doesn't travel; the highest row comes first. The
/// file is there as a whole or not at all. Exact pictures are PNG, others JPEG. 1 on success, else 0.
int writeImageFile(const std::string& path, int width, int height, const unsigned char* pixels, bool exact);

/// Puts a file there that is whole, or says that it couldn't: on the error stream, too. No bytes are none.
bool saveWhole(const std::string& path, const std::string& bytes);
/// All bytes of a file; none where it can't be read.
std::string readWhole(const std::string& path);
