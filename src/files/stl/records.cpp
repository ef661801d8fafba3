#include "files/stl/records.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

using namespace std::string_view_literals;

namespace {

/// Numbers in files have their lowest byte first. On such machines this does nothing.
template <class Number>
Number littleEndian(Number value) {
    if constexpr (std::endian::native == std::endian::little) return value;
    char bytes[sizeof value];
    std::memcpy(bytes, &value, sizeof value);
    std::reverse(bytes, bytes + sizeof bytes);
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

/// A share of the largest value, from 0 up to that.
int partOf(float share, int largest) {
    return std::clamp(static_cast<int>(std::clamp(share, 0.0f, 1.0f) * float(largest) + 0.001f), 0, largest);
}

constexpr int kFloats = 12;
constexpr size_t kRecordSize = kFloats * sizeof(float) + sizeof(uint16_t);

}  // namespace

STLheader::STLheader(const char* name, uint32_t numRecords, const float* colour) : m_numRecords(numRecords) {
    constexpr char kColour[] = "COLOR=";
    constexpr size_t kColourSize = sizeof kColour - 1 + 4;
    std::fill_n(m_text, kTextSize, ' ');
    const size_t length = name ? std::min<size_t>(std::strlen(name), kTextSize) : 0;
    std::copy_n(name, length, m_text);
    if (!colour) return;
    char* at = std::copy_n(kColour, sizeof kColour - 1, m_text + std::min(length, kTextSize - kColourSize));
    for (int i = 0; i < 4; ++i) *at++ = static_cast<char>(partOf(colour[i], 255));
}

bool STLheader::readBinary(std::FILE* file) {
    uint32_t count = 0;
    if (!file || std::fread(m_text, kTextSize, 1, file) != 1 ||
        std::fread(&count, sizeof count, 1, file) != 1)
        return false;
    m_numRecords = littleEndian(count);
    return true;
}

bool STLheader::writeBinary(std::FILE* file) const {
    const uint32_t count = littleEndian(m_numRecords);
    return file && std::fwrite(m_text, kTextSize, 1, file) == 1 &&
           std::fwrite(&count, sizeof count, 1, file) == 1;
}

// ---- Facets

void STLrecord::setNormal(const float* direction) {
    if (direction) std::copy_n(direction, 3, normal);
}
void STLrecord::setNormal(const double* direction) {
    if (!direction) return;
    for (int c = 0; c < 3; ++c) normal[c] = static_cast<float>(direction[c]);
}
void STLrecord::setNormal(const float* direction, const float* matrix) {
    if (!direction || !matrix) return;
    double turned[3], length = 0;
    for (int c = 0; c < 3; ++c) {
        turned[c] = 0;
        for (int k = 0; k < 3; ++k) turned[c] += double(direction[k]) * matrix[3 * k + c];
        length = std::hypot(length, turned[c]);
    }
    for (int c = 0; c < 3; ++c) normal[c] = static_cast<float>(length > 0 ? turned[c] / length : 0);
}
void STLrecord::setNormal(const double* direction, const float* matrix) {
    if (!direction) return;
    const float single[] = {float(direction[0]), float(direction[1]), float(direction[2])};
    setNormal(single, matrix);
}

void STLrecord::setVertex(int index, const float* point, const float* matrix) {
    if (index < 0 || index > 2 || !point || !matrix) return;
    for (int c = 0; c < 3; ++c) {
        double moved = matrix[9 + c];
        for (int k = 0; k < 3; ++k) moved += double(point[k]) * matrix[3 * k + c];
        vertices[index][c] = static_cast<float>(moved);
    }
}
void STLrecord::setVertex(int index, const float* point, const double* scale, float factor) {
    if (index < 0 || index > 2 || !point || !scale) return;
    for (int c = 0; c < 3; ++c) vertices[index][c] = static_cast<float>(point[c] * scale[c] * factor);
}

void STLrecord::setColor(const float* rgb, ColorFormat format) {
    if (!rgb) return;
    const int red = partOf(rgb[0], 31), green = partOf(rgb[1], 31), blue = partOf(rgb[2], 31);
    const bool redFirst = format == ColorFormat::RedFirst;
    attribute = static_cast<uint16_t>(redFirst ? red | green << 5 | blue << 10
                                               : 0x8000 | blue | green << 5 | red << 10);
}
void STLrecord::setNoColor(ColorFormat format) {
    attribute = format == ColorFormat::RedFirst ? 0xFFFF : 0;
}

void STLrecord::flip() {
    for (float& value : normal) value = -value;
    std::swap(vertices[0], vertices[2]);
}

bool STLrecord::readBinary(std::FILE* file) {
    char bytes[kRecordSize];
    if (!file || std::fread(bytes, kRecordSize, 1, file) != 1) return false;
    float numbers[kFloats];
    std::memcpy(numbers, bytes, sizeof numbers);
    for (float& number : numbers) number = littleEndian(number);
    std::memcpy(normal, numbers, sizeof normal);
    std::memcpy(vertices, numbers + 3, sizeof vertices);
    std::memcpy(&attribute, bytes + sizeof numbers, sizeof attribute);
    attribute = littleEndian(attribute);
    return true;
}

bool STLrecord::writeBinary(std::FILE* file) const {
    float numbers[kFloats];
    std::memcpy(numbers, normal, sizeof normal);
    std::memcpy(numbers + 3, vertices, sizeof vertices);
    for (float& number : numbers) number = littleEndian(number);
    const uint16_t word = littleEndian(attribute);
    char bytes[kRecordSize];
    std::memcpy(bytes, numbers, sizeof numbers);
    std::memcpy(bytes + sizeof numbers, &word, sizeof word);
    return file && std::fwrite(bytes, kRecordSize, 1, file) == 1;
}

namespace {

/// A line with a keyword and three numbers. Each has the digits that tell it from its neighbours, and a point whatever the
/// user's language is.
char* writeLine(char* at, std::string_view keyword, const float* numbers) {
    constexpr int kLongestNumber = 16;
    at = std::ranges::copy(keyword, at).out;
    for (int k = 0; k < 3; ++k) {
        *at++ = ' ';
        at = std::to_chars(at, at + kLongestNumber, numbers[k]).ptr;
    }
    *at++ = '\n';
    return at;
}

}  // namespace

bool STLrecord::writeAscii(std::FILE* file) const {
    char text[400];
    char* end = writeLine(text, "  facet normal", normal);
    end = std::ranges::copy("    outer loop\n"sv, end).out;
    for (const auto& vertex : vertices) end = writeLine(end, "      vertex", vertex);
    end = std::ranges::copy("    endloop\n  endfacet\n"sv, end).out;
    return file && std::fwrite(text, end - text, 1, file) == 1;
}
