#include "images/scale.h"

#include <algorithm>
#include <cmath>

#include "images/formats.h"

namespace {

/// How much the pixels around `first` add to a new one. The weights add up to 1.
struct Blend {
    int first;
    std::vector<float> weights;
};

/// For every new pixel of a row or column. Weights fall off evenly from the new pixel's middle, over one old pixel or, where
/// the picture gets smaller, over one new pixel.
std::vector<Blend> blendsOf(int from, int to) {
    const double step = double(from) / to, reach = std::max(step, 1.0);
    std::vector<Blend> blends(static_cast<size_t>(to));
    for (int i = 0; i < to; ++i) {
        const double middle = (i + 0.5) * step - 0.5;
        const int first = std::max(0, static_cast<int>(std::ceil(middle - reach)));
        const int last = std::min(from - 1, static_cast<int>(std::floor(middle + reach)));
        Blend& blend = blends[static_cast<size_t>(i)];
        blend.first = first;
        double sum = 0;
        for (int at = first; at <= last; ++at) {
            const double weight = std::max(0.0, 1 - std::abs(at - middle) / reach);
            blend.weights.push_back(static_cast<float>(weight));
            sum += weight;
        }
        for (float& weight : blend.weights) weight = static_cast<float>(weight / sum);
    }
    return blends;
}

}  // namespace

ScaledImage scaleImage(const unsigned char* pixels, int width, int height, double factor) {
    if (!pixels || width < 1 || height < 1 || !(factor > 0)) return {};
    const double wide = std::max(1.0, std::round(width * factor));
    const double high = std::max(1.0, std::round(height * factor));
    if (!(wide * high <= double(kMostPixels))) return {};
    ScaledImage scaled{static_cast<int>(wide), static_cast<int>(high), {}};
    scaled.pixels.resize(size_t{4} * size_t(scaled.width) * size_t(scaled.height));

    const std::vector<Blend> across = blendsOf(width, scaled.width), down = blendsOf(height, scaled.height);
    std::vector<float> row(size_t{4} * size_t(width));  // of old pixels, at the new row's height
    unsigned char* to = scaled.pixels.data();
    for (const Blend& rows : down) {
        std::ranges::fill(row, 0.0F);
        const unsigned char* from = pixels + row.size() * size_t(rows.first);
        for (const float weight : rows.weights)
            for (float& value : row) value += weight * static_cast<float>(*from++);
        for (const Blend& columns : across)
            for (int channel = 0; channel < 4; ++channel) {
                const float* value = row.data() + 4 * columns.first + channel;
                float sum = 0.5F;
                for (const float weight : columns.weights) sum += weight * *value, value += 4;
                *to++ = static_cast<unsigned char>(std::min(sum, 255.0F));
            }
    }
    return scaled;
}
