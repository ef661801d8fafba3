// How the pixels of a bitmap lie in memory.
#pragma once
#include "vorel/export.h"

namespace qxGR {

/// Rows begin at addresses that the alignment divides, so a row of the buffer may be longer than its data.
class VOREL_API Bitmap {
 public:
    /// Whether the buffer is as large as these pixels need, or may have more room. Only kept: the measures are the same.
    enum CapacityMode : int { kExactCapacity = 0, kSpareCapacity = 1 };

    /// Numbers below 1 count as 1.
    Bitmap(int width, int height, int bitsPerPixel, int alignmentBytes = 4,
           CapacityMode capacity = kExactCapacity);

    int getAlignmentBytes() const;
    int getAlignmentBits() const;
    int getDataWidthBits() const;
    int getDataHeight() const;
    int getDataWidthBytes() const;
    int getBufWidthBytes() const;
    int getBufHeightBytes() const;  ///< how many rows it has room for
    int getBufWidthBits() const;
    CapacityMode getCapacityMode();

 private:
    int m_alignmentBytes, m_dataWidthBits, m_dataHeight, m_bufWidthBytes;
    CapacityMode m_capacity;
};

}  // namespace qxGR
