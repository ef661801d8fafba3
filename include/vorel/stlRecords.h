// The pieces of STL files, for programs that write their own facet by facet: the header of binary ones, and the facet, which both forms
// have. VoStlExt writes what a scene shows.
//
//     STLheader("bracket", 2).writeBinary(file);
//     STLrecord facet;
//     for (int i = 0; i < 3; ++i) facet.setVertex(i, corners[i], toMillimetres);
//     facet.writeBinary(file);
#pragma once
#include <cstdint>
#include <cstdio>

#include "vorel/export.h"

/// The first 84 bytes of a binary file.
class VOREL_API STLheader {
 public:
    static constexpr int kTextSize = 80;

    STLheader() = default;
    /// The name makes up the text. A colour, four components from 0 to 1, is noted behind it.
    STLheader(const char* name, uint32_t numRecords, const float* colour = nullptr);

    uint32_t numRecords() const { return m_numRecords; }
    const char* text() const { return m_text; }  ///< `kTextSize` characters, without an end

    // False for null, and when not all of it could be read or written.
    bool readBinary(std::FILE* file);
    bool writeBinary(std::FILE* file) const;

 private:
    char m_text[kTextSize] = {};
    uint32_t m_numRecords = 0;
};

/// One triangle. Points and normals are three numbers each. A matrix is twelve: three rows by which x, y and z are multiplied, and the
/// translation. Null changes nothing.
class VOREL_API STLrecord {
 public:
    /// Programs disagree on how a facet's colour is stored: with red in the lowest bits and bit 15 clear, or with blue there
    /// and bit 15 set.
    enum class ColorFormat { RedFirst, BlueFirst };

    float normal[3] = {};
    float vertices[3][3] = {};
    uint16_t attribute = 0;

    void setNormal(const float* direction);
    void setNormal(const double* direction);
    /// Of length 1 behind the matrix.
    void setNormal(const float* direction, const float* matrix);
    void setNormal(const double* direction, const float* matrix);
    /// Vertices are 0 to 2; others change nothing.
    void setVertex(int index, const float* point, const float* matrix);
    /// Each coordinate by its own scale, and all by the factor.
    void setVertex(int index, const float* point, const double* scale, float factor);

    void setColor(const float* rgb, ColorFormat format);
    void setNoColor(ColorFormat format);
    /// Turns the facet over.
    void flip();

    // As those of the header.
    bool readBinary(std::FILE* file);
    bool writeBinary(std::FILE* file) const;
    /// The lines from "facet" to "endfacet".
    bool writeAscii(std::FILE* file) const;
};
