// Pictures that are read at any place and with any blur: for textures.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "base/os/file_memory.h"
#include "images/decode.h"

/// A picture with smaller copies of itself. Nothing of it changes, so that all threads can read at once.
class SampledImage {
 public:
    /// Pictures without alpha get their brightness for it.
    explicit SampledImage(DecodedImage image);

    int width() const { return m_copies.back().width; }
    int height() const { return m_copies.back().height; }
    size_t byteSize() const { return m_count * sizeof(*m_pixels); }

    /// Red, green and blue from 0 to 255, alpha from 0 to 1. The picture fills the unit square, v goes up, and each pixel has its colour in
    /// its middle. `blur` is how much of the square counts. Where an edge wraps, the opposite one follows behind it.
    std::array<float, 4> at(float u, float v, float blur, bool wrapsU = true, bool wrapsV = true) const;
    /// The one pixel that lies there.
    std::array<float, 4> pixelAt(float u, float v) const;

 private:
    struct Copy {
        int width, height;
        size_t first;  ///< of its pixels
    };
    struct Reader;
    struct Mix {
        size_t copy;
        float larger;  ///< how much of the next larger one counts
    };
    Mix mixFor(float blur) const;
    void planCopies(int width, int height);
    void takeRoom();
    void fill(const Copy& to, const Copy& from);

    size_t m_count = 0;  ///< pixels of all copies
    uint32_t* m_pixels = nullptr;
    /// Where they lie: the one or the other.
    std::vector<uint32_t> m_memory;
    qx::FileMemory m_file;
    /// The longer side of each is a power of two, up to the picture itself, which comes last. The shorter side of the picture
    /// stays until the longer one has come down to it: a blur is then as wide across as it is high.
    std::vector<Copy> m_copies;
    float m_longerSide = 1;
    float m_lastStep = 1;  ///< how much shorter than a doubling the way from the last copy to the picture is
};
