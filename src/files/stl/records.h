// The pieces of STL files: the header of binary ones, and the facet, which both forms have.
#pragma once
#include <cstdint>
#include <cstdio>

#include "base/linear/fwd.h"

/// The first 84 bytes of a binary file.
class STLheader {
 public:
    static constexpr int kTextSize = 80;

    STLheader() = default;
    /// The name makes up the text. A colour, four components from 0 to 1, is noted behind it.
    STLheader(const char* name, uint32_t numRecords, const float* colour = nullptr);

    uint32_t numRecords() const { return m_numRecords; }
    const char* text() const { return m_text; }  ///< `kTextSize` characters, without an end

    bool readBinary(std::FILE* file);
    bool writeBinary(std::FILE* file) const;

 private:
    char m_text[kTextSize] = {};
    uint32_t m_numRecords = 0;
};

/// One triangle.
class STLrecord {
 public:
    /// Programs disagree on how a facet's colour is stored: with red in the lowest bits and bit 15 clear, or with blue there
    /// and bit 15 set.
    enum class ColorFormat { RedFirst, BlueFirst };

    float normal[3] = {};
    float vertices[3][3] = {};
    uint16_t attribute = 0;

    void setColor(const float* rgb, ColorFormat format);
    void setNoColor(ColorFormat format);
    /// Turns the facet over.
    void flip();

    bool readBinary(std::FILE* file);
    bool writeBinary(std::FILE* file) const;
    bool writeAscii(std::FILE* file) const;
};
