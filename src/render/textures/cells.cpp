// Solid textures of grains that touch: granite, leather and rock.
#include <array>
#include <cmath>

#include "render/textures/noise.h"
#include "render/textures/solid.h"

namespace {

// A coordinate that leaves the cube on one side comes in again on the other, so the edges of the
// repeated cubes meet without a seam.
constexpr int kSide = 20;          // of the cube of spots that repeats
// Spot n reads the numbers n to n + 5, so the table is a little longer than 20 * 20 * 20. Without
// the extra ones the last spots would read past its end.
constexpr int kNumbersOfSpot = 6;  // a spot shares all but the first with the spots behind it

struct Spots {
    Spots() {
        AR_JitterRow row;
        for (float& number : numbers) number = 2 * row.next() - 1;
    }
    std::array<float, kSide * kSide * kSide + kNumbersOfSpot> numbers;  ///< -1 to 1
};
const Spots& spots() {
    // Built on the first call and kept until the program ends, so the bare pointers that the
    // patterns hold stay valid. They share this one table.
    static const Spots all;
    return all;
}

/// How strong the spots around a place are there.
struct Strengths {
    float first = 0, second = 0;  ///< the two strongest
    float strongestKind = 0;      ///< -1 to 1
    std::array<float, 3> sums{};  ///< of three kinds
};

/// Soft spots at random places, one for each cell of a lattice.
template <class Record>
class CellPattern : public AR_SolidPattern {
 protected:
    // The lattice repeats after 20 cells, which is 4 * cellSize: a cellSize of 1 gives cells of
    // 0.2 and a period of 4. The lower bounds keep the later divisions away from zero; a threshold
    // of 1 leaves 1e-4 to divide by.
    explicit CellPattern(const Record& t)
        : m_t(t),
          m_threshold(std::max(1e-4F, 1 - t.threshold)),
          m_cellSize(std::max(1e-4F, 4 * t.cellSize) / kSide),
          m_spots(spots().numbers.data()) {}

    // Adds up the spots of the 27 cells around the place. With randomness up to 1 a centre stays
    // in its own cell, so one from two cells away is at least a cell off. The search is therefore
    // complete while the reach of a spot, the root of density / 2 in cells, is at most 1. Callers
    // that need no kinds leave out the ends, because coverOf adds up the three sums anyway.
    Strengths strengthsAt(const qxLinear::Point& at, float end1 = 1, float end2 = 1) const {
        int cell[3];
        float behind[3];
        for (int i = 0; i < 3; ++i) {
            const double place = at[i] / m_cellSize, whole = std::floor(place);
            // Wrapped while it is still a double, so that far places do not overflow the int. The
            // floor keeps it from being negative: cell -1 becomes -1 + 20 = 19.
            cell[i] = static_cast<int>(whole - kSide * std::floor(whole / kSide));
            behind[i] = static_cast<float>(place - whole);
        }
        Strengths result;
        const float spread = m_t.randomness / 2, spotty = m_t.spottyness / 2;
        for (int k = -1; k <= 1; ++k)
            for (int j = -1; j <= 1; ++j)
                for (int i = -1; i <= 1; ++i) {
                    const float* spot = m_spots + (cell[0] + i + kSide) % kSide +
                                        kSide * ((cell[1] + j + kSide) % kSide) +
                                        kSide * kSide * ((cell[2] + k + kSide) % kSide);
                    // The centre lies in the middle of its cell, moved by at most randomness / 2
                    // to either side: with 0.4 it is between 0.3 and 0.7.
                    const float x = behind[0] - static_cast<float>(i) - (spot[0] * spread + 0.5F);
                    const float y = behind[1] - static_cast<float>(j) - (spot[1] * spread + 0.5F);
                    const float z = behind[2] - static_cast<float>(k) - (spot[2] * spread + 0.5F);
                    // The squared distance as a share of the squared reach: 0 at the centre, 1 at
                    // the rim.
                    const float away = (x * x + y * y + z * z) * 2 / m_t.density;
                    // From 1 - spottyness to 1, so without spottyness the spots are equally
                    // strong.
                    const float size = spot[4] * spotty + (1 - spotty);
                    // Negated so that a NaN is skipped as well, which a density of 0 gives at the
                    // very centre.
                    if (!(away < 1) || size <= 0) continue;
                    const float strength = (1 - std::sqrt(away)) * (spot[3] * spotty + 0.5F) * size;
                    result.sums[spot[5] < end1 ? 0 : spot[5] < end2 ? 1 : 2] += strength;
                    // A spot as strong as the first goes to the other branch and becomes the
                    // second. The difference is then 0, on which the creases rely.
                    if (strength > result.first) {
                        result.second = result.first;
                        result.first = strength;
                        result.strongestKind = spot[5];
                    } else {
                        result.second = std::max(result.second, strength);
                    }
                }
        return result;
    }
    /// How far a spot covers what is between them. Where two are equally strong there is a crease.
    float coverOf(const Strengths& s) const {
        const float strength = m_t.creases ? s.first - s.second : s.sums[0] + s.sums[1] + s.sums[2];
        // With a threshold of 0.75 the divisor is 0.25: a strength of 0.1 covers 0.4 of the place,
        // and from 0.25 on it is covered fully.
        return std::min(strength / m_threshold, 1.0F);
    }

    Record m_t;
    float m_threshold;

 private:
    double m_cellSize;
    const float* m_spots;
};

class Leather final : public CellPattern<AR_LeatherTexture> {
 public:
    explicit Leather(const AR_LeatherTexture& t) : CellPattern(t) {}
    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const float cover = coverOf(strengthsAt(spot.point));
        AR_Rgba color = AR_mix(AR_plain(m_t.creaseColor), AR_plain(m_t.cellColor), cover);
        // AR_plain gives no alpha, so it is set here: 0 in a crease, 1 on a full cell.
        color[3] = cover;
        return color;
    }
};

class Granite final : public CellPattern<AR_GraniteTexture> {
 public:
    explicit Granite(const AR_GraniteTexture& t)
        : CellPattern(t),
          m_end1(shareOf(0.333F)),
          m_end2(shareOf(0.666F)),
          m_colors{AR_plain(t.color1), AR_plain(t.color2), AR_plain(t.color3)} {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const Strengths strengths = strengthsAt(spot.point, m_end1, m_end2);
        const AR_Rgba filler = AR_plain(m_t.fillerColor);
        if (m_t.creases) {
            // With creases the strongest spot alone gives the colour; the second only lowers the
            // cover.
            const float kind = strengths.strongestKind, cover = coverOf(strengths);
            AR_Rgba color = AR_mix(filler, m_colors[kind < m_end1 ? 0 : kind < m_end2 ? 1 : 2], cover);
            color[3] = cover;
            return color;
        }
        AR_Rgba color{};
        float cover = 0;
        for (size_t i = 0; i < 3; ++i) {
            // Each kind is capped by itself, so the shares can add up to more than 1.
            const float share = std::min(strengths.sums[i] / m_threshold, 1.0F);
            for (size_t j = 0; j < 3; ++j) color[j] += share * m_colors[i][j];
            cover += share;
        }
        // The filler takes what the kinds leave: shares of 0.5 and 0.3 leave it 0.2. Beyond a full
        // cover the bound keeps it from being subtracted.
        for (size_t j = 0; j < 3; ++j) color[j] += std::max(1 - cover, 0.0F) * filler[j];
        color[3] = cover;
        return color;
    }

 private:
    // Reads m_t, which the base class has set before m_end1 and m_end2 are initialized. A mixRatio
    // of 0.5 gives the exponent 1 and the ends 0.333 and 0.666; 0 gives the exponent 0 and moves
    // both ends to 1. The cap at 0.99 avoids a division by zero.
    float shareOf(float part) const {
        const float mix = std::min(0.99F, m_t.mixRatio);
        return std::pow(part, mix / (1 - mix));
    }

    float m_end1, m_end2;
    std::array<AR_Rgba, 3> m_colors;
};

class Rock final : public AR_SolidPattern {
 public:
    // The bounds matter to at(), which divides by the grain, by the spread and by a term that
    // reaches 0 where the mix is exactly 0 or 1.
    Rock(const AR_RockTexture& t, AR_Blur blur)
        : m_t(t),
          m_blur(blur),
          m_grain(std::max(t.grainSize, 1e-5F)),
          m_mix(std::clamp(t.mixRatio, 1e-5F, 0.99999F)),
          m_spread(std::max(t.diffusion, 1e-5F)) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        int64_t cell[3];
        float behind[3];
        for (int i = 0; i < 3; ++i) {
            const double place = spot.point[i] / m_grain, whole = std::floor(place);
            cell[i] = static_cast<int64_t>(whole);
            behind[i] = static_cast<float>(place - whole);
        }
        float grain = 0;
        for (int corner = 0; corner < 8; ++corner) {
            // The three bits of the corner choose the near or far side along each axis. The eight
            // weights add up to 1, so the grain stays within the range of the corner values.
            const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
            grain += (i ? behind[0] : 1 - behind[0]) * (j ? behind[1] : 1 - behind[1]) *
                     (k ? behind[2] : 1 - behind[2]) * valueOf(cell[0] + i, cell[1] + j, cell[2] + k);
        }
        // Grains that are smaller than the sample turn into their mean.
        const float blur =
            std::clamp(m_blur(static_cast<float>(spot.size)), 1e-8F, 1.0F) / static_cast<float>(2 * m_grain);
        // The step is centred where the grain equals the mix, and the spread and the blur make it
        // softer. With a mix of 0.5 the last divisor is 1, with 0.8 it is 0.4.
        const float step =
            std::clamp((grain - m_mix) / (m_spread + blur) / (1 - 2 * std::abs(m_mix - 0.5F)), -0.5F, 0.5F);
        const float mean = 1 - m_mix;
        // Fades to the mean as the blur grows. At a blur of 2, when the blurred size is four
        // grains, nothing of the single grains is left.
        const float share = mean + std::max(0.0F, 1 - blur / 2) * (step + 0.5F - mean);
        AR_Rgba color = AR_mix(AR_plain(m_t.color2), AR_plain(m_t.color1), share);
        color[3] = share;
        return color;
    }

 private:
    /// A random number from 0 to 1 for each point of the lattice.
    static float valueOf(int64_t i, int64_t j, int64_t k) {
        // Unsigned arithmetic wraps by definition, so negative cells and overflowing products are
        // fine. The same cell has to give the same value each time, since neighbouring places
        // share corners.
        uint64_t mixed = static_cast<uint64_t>(i) * 0x9E3779B97F4A7C15U ^
                         static_cast<uint64_t>(j) * 0xC2B2AE3D27D4EB4FU ^
                         static_cast<uint64_t>(k) * 0x165667B19E3779F9U;
        mixed = (mixed ^ mixed >> 32) * 0xD6E8FEB86659FD93U;
        // 24 bits fit a float exactly, so the result stays below 1.
        return static_cast<float>((mixed ^ mixed >> 32) & 0xFFFFFF) / static_cast<float>(1 << 24);
    }

    AR_RockTexture m_t;
    AR_Blur m_blur;
    double m_grain;
    float m_mix, m_spread;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_LeatherTexture& record, const AR_Preparation&) {
    return std::make_unique<Leather>(record);
}
AR_PatternOwner AR_pattern(const AR_GraniteTexture& record, const AR_Preparation&) {
    return std::make_unique<Granite>(record);
}
AR_PatternOwner AR_pattern(const AR_RockTexture& record, const AR_Preparation& with) {
    AR_Blur blur = with.blur();
    blur.more /= 100;  // users move it from 0 to 1, and grains are as small as that
    return std::make_unique<Rock>(record, blur);
}
