// Wood: rings of growth with spots of grain among them.
#include <cmath>
#include <vector>

#include "images/sampled.h"
#include "render/textures/noise.h"
#include "render/textures/solid.h"

namespace {

constexpr int kRings = 10000, kRingsOfUnit = 512, kGrainSide = 256;

/// The colours from the middle outwards, as running sums: the mean over any stretch takes two reads.
class Rings {
 public:
    Rings(const AR_WoodTexture& t, AR_JitterRow& random) {
        // The width of a full-grown layer in rings: a layerSize of 0.05 makes 25.6. The lower
        // bounds here and below keep the divisions by layer, age and spread from meeting a zero.
        const float layer = std::max(t.layerSize, 1e-5F) * kRingsOfUnit;
        const float age = std::max(t.age, 1e-6F), spread = std::max(t.veinSpread, 0.01F);
        m_sums.reserve(kRings + 1);
        m_sums.push_back({});
        const auto add = [&](float vein) {
            const AR_Rgba color = AR_mix(AR_plain(t.fillerColor), AR_plain(t.veinColor), vein);
            Sum sum = m_sums.back();
            for (size_t i = 0; i < 3; ++i) sum[i] += color[i];
            m_sums.push_back(sum);
        };
        // Each layer begins dark and fades. The first ones are thin.
        const auto isFull = [&] { return m_sums.size() > kRings; };
        double begin = 0;
        const int layers = static_cast<int>(10 * kRingsOfUnit / layer);
        for (int i = 0; i <= layers && !isFull(); ++i) {
            // Layer 0 has no width, since exp(0) is 1. With an age of 10, layer 10 has reached 1 -
            // 1/e, some 63 percent of the full width, before its random share is added.
            const double width = (1 - std::exp(-i / age)) * layer * (random.next() * t.randomness + 1);
            // The condition itself sets j, the number of colours so far, so each pass adds the
            // next ring. A layer without width adds none, which also keeps the division by width
            // from being reached.
            for (size_t j; j = m_sums.size() - 1, j <= begin + width && width > 0 && !isFull();)
                add(static_cast<float>(std::exp(-(double(j) - begin) / width / spread)));
            begin += width;
        }
        while (!isFull()) add(0);
    }
    // Needs a stretch that isn't empty, as it divides by its length. The caller passes one that is
    // at least a ring wide.
    AR_Rgba mean(double from, double to) const {
        const Sum a = upTo(from), b = upTo(to);
        AR_Rgba color{};
        for (size_t i = 0; i < 3; ++i) color[i] = static_cast<float>((b[i] - a[i]) / (to - from));
        return color;
    }

 private:
    using Sum = std::array<double, 3>;
    /// What lies inside the middle or beyond the last ring goes on as the ring next to it.
    Sum upTo(double place) const {
        // The upper bound is one less than kRings because i + 1 is read too. A place outside the
        // table continues the nearest ring in a straight line: from -0.5 to 0.5 the sums are -c/2
        // and c/2, so the mean is the first colour c.
        const auto i = static_cast<size_t>(std::clamp(std::floor(place), 0.0, kRings - 1.0));
        Sum sum = m_sums[i];
        for (size_t j = 0; j < 3; ++j) sum[j] += (m_sums[i + 1][j] - sum[j]) * (place - double(i));
        return sum;
    }
    // Entry i is the sum of the first i colours, hence the zero at the start and one entry more
    // than there are rings.
    std::vector<Sum> m_sums;
};

// Scatters one spot in each cell of a square grid, moved at random from the cell's corner. A
// spacing of 0.25 gives 4 by 4 cells of 64 pixels each; one above 1 gives no grain at all.
SampledImage paintGrain(float spacing, AR_JitterRow& random) {
    std::vector<float> spots(kGrainSide * kGrainSide);
    const double step = std::max(spacing, 0.002F);
    const int across = static_cast<int>(1 / step);
    for (int i = 0; i < across; ++i)
        for (int j = 0; j < across; ++j) {
            const double x = (random.next() + i) * step * kGrainSide,
                         y = (random.next() + j) * step * kGrainSide;
            const int column = static_cast<int>(x), row = static_cast<int>(y);
            const auto right = static_cast<float>(x - column), up = static_cast<float>(y - row);
            // A spot is shared among four pixels by nearness, and the shares add up to 1: at x =
            // 10.25, column 10 gets 0.75 and column 11 gets 0.25. The remainders carry spots
            // across the edge to the opposite side, so the image repeats without a seam.
            const auto add = [&](int atX, int atY, float share) {
                float& spot = spots[static_cast<size_t>(atY % kGrainSide * kGrainSide + atX % kGrainSide)];
                spot = std::min(spot + share, 1.0F);
            };
            add(column, row, (1 - right) * (1 - up));
            add(column + 1, row, right * (1 - up));
            add(column, row + 1, (1 - right) * up);
            add(column + 1, row + 1, right * up);
        }
    DecodedImage image{.width = kGrainSide, .height = kGrainSide, .channels = 4, .pixels = {}};
    // All four channels get the same value; Wood::at reads the last one.
    for (const float spot : spots)
        image.pixels.insert(image.pixels.end(), 4, static_cast<unsigned char>(255 * spot + 0.5F));
    return SampledImage(std::move(image));
}

class Wood final : public AR_SolidPattern {
 public:
    explicit Wood(const AR_WoodTexture& t) : Wood(t, AR_JitterRow()) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const qxLinear::Point at(spot.point.x(), spot.point.y(), -spot.point.z());
        double x = at.x() * m_t.scale[0] + m_t.offset[0], y = at.y() * m_t.scale[1] + m_t.offset[1];
        const double levels = m_noise.levels(spot.size * m_noise.finest());
        if (m_t.xAmplitude != 0) x += m_t.xAmplitude * m_noise.damping() * m_noise.moved(at, levels, 0);
        if (m_t.yAmplitude != 0) y += m_t.yAmplitude * m_noise.damping() * m_noise.moved(at, levels, 0.5);
        // Brings both into the range from 0 to 1, so -0.25 becomes 0.75 and the wood repeats with
        // every unit.
        x -= std::floor(x), y -= std::floor(y);

        const double size = spot.size * std::max(std::abs(m_t.scale[0]), std::abs(m_t.scale[1]));
        const double ring = kRingsOfUnit * std::hypot(x - m_t.centerU, y - m_t.centerV);
        // At least one ring wide, so that mean() has a stretch to divide by. A size of 0.01 covers
        // 5.12 rings, 2.56 to either side.
        const double half = std::max(kRingsOfUnit * size, 1.0) / 2;
        const float grain =
            m_grain.at(static_cast<float>(x), static_cast<float>(y), static_cast<float>(size))[3];
        return AR_withBrightness(AR_mix(m_rings.mean(ring - half, ring + half), AR_plain(m_t.grainColor),
                                        grain * m_t.grainContrast));
    }

 private:
    // Rings and grain draw from the same row of random numbers, one after the other. Members are
    // initialised in the order of their declaration, so moving m_grain above m_rings would change
    // both.
    Wood(const AR_WoodTexture& t, AR_JitterRow random)
        : m_t(t), m_noise(t.noise), m_rings(t, random), m_grain(paintGrain(t.grainSpacing, random)) {}

    AR_WoodTexture m_t;
    AR_NoiseSum m_noise;
    Rings m_rings;
    SampledImage m_grain;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_WoodTexture& record, const AR_Preparation&) {
    return record.layerSize > 0 ? std::make_unique<Wood>(record) : nullptr;
}
