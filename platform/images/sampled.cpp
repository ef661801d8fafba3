#include "images/sampled.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

using Float4 = float __attribute__((vector_size(16)));
using Byte4 = unsigned char __attribute__((vector_size(4)));

Float4 colorOf(uint32_t pixel) {
    return __builtin_convertvector(std::bit_cast<Byte4>(pixel), Float4);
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

struct Pair {
    size_t first, second;
    float share;  ///< of the second
};
/// The two pixels of a row or column between whose middles the place lies.
Pair pixelsAround(float place, int count, bool wraps) {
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

    Float4 read(size_t copy) const {
        const Copy& from = image.m_copies[copy];
        const Pair columns = pixelsAround(u, from.width, wrapsU), rows = pixelsAround(v, from.height, wrapsV);
        const uint32_t* pixels = image.m_pixels.data() + from.first;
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
    m_pixels.resize(image.pixels.size() / 4);
    std::memcpy(m_pixels.data(), image.pixels.data(), image.pixels.size());
    image.pixels = {};
    m_copies = {{image.width, image.height, 0}};
    addSmallerCopies();
}

void SampledImage::addSmallerCopies() {
    int longer = std::max(width(), height());
    m_longerSide = float(longer);
    if (longer > 1) {
        const float below = float(std::bit_floor(unsigned(longer - 1)));
        m_lastStep = below / (m_longerSide - below);
    }
    std::vector<Float4> row;
    while (longer > 1) {
        longer = int(std::bit_floor(unsigned(longer - 1)));
        const Copy from = m_copies.back();
        const Copy to{std::min(from.width, longer), std::min(from.height, longer), m_pixels.size()};
        m_pixels.resize(to.first + size_t(to.width) * size_t(to.height));
        const double across = double(from.width) / to.width, down = double(from.height) / to.height;
        uint32_t* pixel = m_pixels.data() + to.first;
        for (int i = 0; i < to.height; ++i) {
            row.assign(size_t(to.width), Float4{});
            eachCovered(i, down, from.height, [&](size_t old, float height) {
                const uint32_t* pixels = m_pixels.data() + from.first + old * size_t(from.width);
                for (int j = 0; j < to.width; ++j)
                    eachCovered(j, across, from.width, [&](size_t at, float width) {
                        row[size_t(j)] += colorOf(pixels[at]) * (width * height);
                    });
            });
            for (const Float4& sum : row) *pixel++ = pixelOf(sum / float(across * down));
        }
        m_copies.push_back(to);
    }
    std::ranges::reverse(m_copies);
    m_pixels.shrink_to_fit();
}

std::array<float, 4> SampledImage::at(float u, float v, float blur, bool wrapsU, bool wrapsV) const {
    const Reader reader{*this, u - std::floor(u), 1 - (v - std::floor(v)), wrapsU, wrapsV};
    // As many pixels as the copy should have along its longer side.
    const float pixels = 1 / blur;
    if (!(blur > 0 && pixels < m_longerSide))
        return std::bit_cast<std::array<float, 4>>(reader.read(m_copies.size() - 1));
    if (pixels <= 1) return std::bit_cast<std::array<float, 4>>(reader.read(0));
    const auto copy = size_t(std::ilogb(pixels));
    float share = pixels / float(1U << copy) - 1;  // of the next larger one
    if (copy + 2 == m_copies.size()) share *= m_lastStep;
    // Near a copy's own size it does alone.
    share = std::clamp((share - 0.1F) * 1.25F, 0.0F, 1.0F);
    if (share == 0) return std::bit_cast<std::array<float, 4>>(reader.read(copy));
    if (share == 1) return std::bit_cast<std::array<float, 4>>(reader.read(copy + 1));
    const Float4 blurred = reader.read(copy);
    return std::bit_cast<std::array<float, 4>>(blurred + (reader.read(copy + 1) - blurred) * share);
}

std::array<float, 4> SampledImage::pixelAt(float u, float v) const {
    const auto place = [](float at, int count) {
        return size_t(std::min(int((at - std::floor(at)) * float(count)), count - 1));
    };
    const size_t row = size_t(height()) - 1 - place(v, height());
    return std::bit_cast<std::array<float, 4>>(
        colorOf(m_pixels[m_copies.back().first + row * size_t(width()) + place(u, width())]));
}
