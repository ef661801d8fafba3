#include "images/sampled.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

using Float4 = float __attribute__((vector_size(16)));
using Int4 = int __attribute__((vector_size(16)));
using Short8 = short __attribute__((vector_size(16)));
using Byte16 = unsigned char __attribute__((vector_size(16)));
using Byte4 = unsigned char __attribute__((vector_size(4)));

constexpr Float4 kUnits = {1, 1, 1, 1 / 255.0F};  // alpha runs to 1

/// Four bytes as numbers. Compilers know the two steps as single instructions, and take ten for a plain conversion.
Float4 colorOf(uint32_t pixel) {
    const auto bytes = std::bit_cast<Byte16>(Int4{static_cast<int>(pixel), 0, 0, 0});
    const Byte16 pairs =
        __builtin_shufflevector(bytes, Byte16{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
    const Short8 numbers =
        __builtin_shufflevector(std::bit_cast<Short8>(pairs), Short8{}, 0, 8, 1, 9, 2, 10, 3, 11);
    return __builtin_convertvector(std::bit_cast<Int4>(numbers), Float4);
}
uint32_t pixelOf(Float4 color) {
    return std::bit_cast<uint32_t>(__builtin_convertvector(color + 0.5F, Byte4));
}

/// Calls `add(i, overlap)` with each pixel that a new one of a shorter row or column covers, and how much of it.
template <class Add>
void eachCovered(int index, double scale, int count, Add add) {
    const double begin = index * scale, end = std::min<double>(count, (index + 1) * scale);
    for (int i = int(begin); i < end; ++i)
        add(size_t(i), float(std::min<double>(i + 1, end) - std::max<double>(i, begin)));
}

void setAlphaToBrightness(std::vector<unsigned char>& pixels) {
    for (size_t i = 0; i + 3 < pixels.size(); i += 4)
        pixels[i + 3] =
            static_cast<unsigned char>((30 * pixels[i] + 59 * pixels[i + 1] + 11 * pixels[i + 2] + 50) / 100);
}

/// What lies behind the whole number, from 0 to 1. Places further out than any texture repeats count as 0.
float inTile(float place) {
    constexpr float kFarthest = 1e9F;
    if (!(std::abs(place) < kFarthest)) return 0;
    const float part = place - float(int(place));
    return part < 0 ? part + 1 : part;
}

struct Pair {
    size_t first, second;
    float share;  ///< of the second
};
/// The two pixels of a row or column between whose middles the place lies.
inline Pair pixelsAround(float place, int count, bool wraps) {
    const float middle = place * float(count) - 0.5F, whole = std::floor(middle);
    const int last = count - 1, first = std::min(int(whole), last), second = first + 1;
    return {size_t(first >= 0 ? first
                   : wraps    ? last
                              : 0),
            size_t(second <= last ? second
                   : wraps        ? 0
                                  : last),
            middle - whole};
}

}  // namespace

struct SampledImage::Reader {
    const SampledImage& image;
    float u, v;
    bool wrapsU, wrapsV;

    [[gnu::always_inline]] Float4 read(size_t copy) const {
        const Copy& from = image.m_copies[copy];
        const Pair columns = pixelsAround(u, from.width, wrapsU), rows = pixelsAround(v, from.height, wrapsV);
        const uint32_t* pixels = image.m_pixels + from.first;
        const auto along = [&](size_t row) {
            const uint32_t* start = pixels + row * size_t(from.width);
            const Float4 first = colorOf(start[columns.first]);
            return first + (colorOf(start[columns.second]) - first) * columns.share;
        };
        const Float4 first = along(rows.first);
        return first + (along(rows.second) - first) * rows.share;
    }
};

SampledImage::SampledImage(DecodedImage image) {
    if (image.channels == 1 || image.channels == 3) setAlphaToBrightness(image.pixels);
    planCopies(image.width, image.height);
    takeRoom();
    std::memcpy(m_pixels, image.pixels.data(), image.pixels.size());
    image.pixels = {};
    for (size_t i = 1; i < m_copies.size(); ++i) fill(m_copies[i], m_copies[i - 1]);
    std::ranges::reverse(m_copies);
}

/// The largest first.
void SampledImage::planCopies(int width, int height) {
    int longer = std::max(width, height);
    m_longerSide = float(longer);
    if (longer > 1) {
        const float below = float(std::bit_floor(unsigned(longer - 1)));
        m_lastStep = below / (m_longerSide - below);
    }
    for (Copy copy{width, height, 0};;
         copy = {std::min(copy.width, longer), std::min(copy.height, longer), m_count}) {
        m_copies.push_back(copy);
        m_count += size_t(copy.width) * size_t(copy.height);
        if (longer <= 1) return;
        longer = int(std::bit_floor(unsigned(longer - 1)));
    }
}

void SampledImage::takeRoom() {
    constexpr size_t kLarge = 64 << 20;  // bytes
    if (byteSize() >= kLarge && m_file.take(byteSize())) {
        m_pixels = static_cast<uint32_t*>(m_file.data());
        return;
    }
    m_memory.resize(m_count);
    m_pixels = m_memory.data();
}

/// Each pixel is the mean of those that it covers.
void SampledImage::fill(const Copy& to, const Copy& from) {
    const double across = double(from.width) / to.width, down = double(from.height) / to.height;
    std::vector<Float4> row;
    uint32_t* pixel = m_pixels + to.first;
    for (int i = 0; i < to.height; ++i) {
        row.assign(size_t(to.width), Float4{});
        eachCovered(i, down, from.height, [&](size_t old, float height) {
            const uint32_t* pixels = m_pixels + from.first + old * size_t(from.width);
            for (int j = 0; j < to.width; ++j)
                eachCovered(j, across, from.width, [&](size_t at, float width) {
                    row[size_t(j)] += colorOf(pixels[at]) * (width * height);
                });
        });
        for (const Float4& sum : row) *pixel++ = pixelOf(sum / float(across * down));
    }
}

inline SampledImage::Mix SampledImage::mixFor(float blur) const {
    // As many pixels as the copy should have along its longer side.
    const float pixels = 1 / blur;
    if (!(blur > 0 && pixels < m_longerSide)) return {m_copies.size() - 1, 0};
    if (pixels <= 1) return {0, 0};
    // The exponent of the number says which copy it is, and the rest how much of the next larger one counts.
    const auto bits = std::bit_cast<uint32_t>(pixels);
    const size_t copy = (bits >> 23) - 127;
    float share = std::bit_cast<float>((bits & 0x7FFFFF) | 0x3F800000) - 1;
    if (copy + 2 == m_copies.size()) share *= m_lastStep;
    // Near a copy's own size it does alone.
    share = (share - 0.1F) * 1.25F;
    return share < 1 ? Mix{copy, std::max(share, 0.0F)} : Mix{copy + 1, 0};
}

std::array<float, 4> SampledImage::at(float u, float v, float blur, bool wrapsU, bool wrapsV) const {
    const Reader reader{*this, inTile(u), 1 - inTile(v), wrapsU, wrapsV};
    const Mix mix = mixFor(blur);
    Float4 color = reader.read(mix.copy);
    if (mix.larger > 0) color += (reader.read(mix.copy + 1) - color) * mix.larger;
    return std::bit_cast<std::array<float, 4>>(color * kUnits);
}

std::array<float, 4> SampledImage::pixelAt(float u, float v) const {
    const auto place = [](float at, int count) {
        return size_t(std::min(int(inTile(at) * float(count)), count - 1));
    };
    const size_t row = size_t(height()) - 1 - place(v, height());
    return std::bit_cast<std::array<float, 4>>(
        colorOf(m_pixels[m_copies.back().first + row * size_t(width()) + place(u, width())]) * kUnits);
}
