#include "vorel/bitmap.h"

#include <algorithm>
#include <cstdint>
#include <limits>

namespace qxGR {

/// Rows too long for a number count as the longest there is.
static int fitting(int64_t bits) {
    return static_cast<int>(std::min<int64_t>(bits, std::numeric_limits<int>::max()));
}

Bitmap::Bitmap(int width, int height, int bitsPerPixel, int alignmentBytes, CapacityMode capacity)
    : m_alignmentBytes(std::max(alignmentBytes, 1)),
      m_dataWidthBits(fitting(int64_t{std::max(width, 1)} * std::max(bitsPerPixel, 1))),
      m_dataHeight(std::max(height, 1)),
      m_capacity(capacity) {
    const int64_t rows = (int64_t{getDataWidthBytes()} + m_alignmentBytes - 1) / m_alignmentBytes;
    m_bufWidthBytes = fitting(rows * m_alignmentBytes);
}

int Bitmap::getAlignmentBytes() const {
    return m_alignmentBytes;
}
int Bitmap::getAlignmentBits() const {
    return fitting(int64_t{8} * m_alignmentBytes);
}
int Bitmap::getDataWidthBits() const {
    return m_dataWidthBits;
}
int Bitmap::getDataHeight() const {
    return m_dataHeight;
}
int Bitmap::getDataWidthBytes() const {
    return static_cast<int>((int64_t{m_dataWidthBits} + 7) / 8);
}
int Bitmap::getBufWidthBytes() const {
    return m_bufWidthBytes;
}
int Bitmap::getBufHeightBytes() const {
    return m_dataHeight;
}
int Bitmap::getBufWidthBits() const {
    return fitting(int64_t{8} * m_bufWidthBytes);
}
Bitmap::CapacityMode Bitmap::getCapacityMode() {
    return m_capacity;
}

}  // namespace qxGR
