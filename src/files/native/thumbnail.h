// The small picture of the scene in a native file's header: JPEG bytes as lines of text.
#pragma once
#include <string>
#include <vector>

class ioBufferedStreamOutput;

/// The picture for the headers written from now on, as rows of RGB bytes, the lowest row first. An empty size
/// takes it away.
void setThumbnailImage(const unsigned char* pixels, int width, int height);
/// Nothing without a picture.
void writeThumbnailBlock(ioBufferedStreamOutput& stream);

/// The JPEG bytes in a file's header, empty when there are none.
void readSceneThumbnail(const char* fileName, std::vector<unsigned char>& jpeg);

std::string encodeBase64(const std::string& bytes);
std::string decodeBase64(const std::string& text);
