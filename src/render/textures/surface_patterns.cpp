// Patterns of lines, squares, bumps and noise on surfaces.
#include <cmath>

#include "render/textures/noise.h"
#include "render/textures/patterns.h"
#include "render/textures/waves.h"

namespace {

// Stays within the tile for negative places too: -0.25 becomes 0.75.
float part(float x) {
    return x - std::floor(x);
}

class Bulge final : public AR_Pattern {
 public:
    explicit Bulge(const AR_BulgeTexture& t) : m_t(t) {}
    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        return AR_grey(bump(part(u), m_t.uWidth) * bump(part(v), m_t.vWidth));
    }

 private:
    static float bump(float place, float border) {
        const float at = 2 * place;
        // The wave's argument runs from 0 at one border to 0.5 at the other and is 0.25 in the
        // middle. With a border of 1 or more no place passes the test, so the division by 1 -
        // border never meets 0.
        return at > border && at < 2 - border ? AR_wave(0.25F * (at - border) / (1 - border)) : 0;
    }
    AR_BulgeTexture m_t;
};

class Checker final : public AR_Pattern {
 public:
    Checker(const AR_CheckerTexture& t, AR_Blur blur) : m_t(t), m_blur(blur) {}
    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        u = part(u), v = part(v);
        // Distances are measured in squares, two to each tile, so the blur is doubled to match.
        // Its lower limit avoids 0 / 0 on an edge.
        const float blur = std::max(2 * m_blur(width), 1e-8F), edge = std::min(fromEdge(u), fromEdge(v));
        // Towards the edges, and where squares are smaller than the sample, both colours become their mean.
        const float sharpness = m_t.contrast * std::min(edge / blur, 1.0F) * std::clamp(2 - blur, 0.0F, 1.0F);
        const float own = (1 + sharpness) / 2;
        // Both coordinates in the same half of the tile make a square of the first colour. The mix
        // takes the share of the second one, hence 1 - own.
        const bool isFirst = (u <= 0.5F) == (v <= 0.5F);
        return AR_withBrightness(AR_mix(AR_plain(m_t.color1), AR_plain(m_t.color2), isFirst ? 1 - own : own));
    }

 private:
    static float fromEdge(float place) {
        const float inSquare = part(2 * place);
        return std::min(inSquare, 1 - inSquare);
    }
    AR_CheckerTexture m_t;
    AR_Blur m_blur;
};

class Grid final : public AR_Pattern {
 public:
    Grid(const AR_GridTexture& t, AR_Blur blur) : m_t(t), m_blur(blur) {}
    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        // A blur above 1 would reach past the three tiles that filledPart looks at.
        const float blur = std::clamp(m_blur(2 * width), 1e-8F, 1.0F);
        const float filled = filledPart(part(u), m_t.uWidth, blur) * filledPart(part(v), m_t.vWidth, blur);
        // Contrast spreads the share around one half: 0 gives an even mix everywhere, 1 leaves it
        // as it is. Above 1 the share can leave the range from 0 to 1, which is why negative
        // channels are cut off below.
        const float line = 0.5F - (filled - 0.5F) * m_t.contrast;
        AR_Rgba color = AR_mix(AR_plain(m_t.fillerColor), AR_plain(m_t.lineColor), line);
        for (float& channel : color) channel = std::max(channel, 0.0F);
        return AR_withBrightness(color);
    }

 private:
    /// How much of the stretch lies between the lines.
    static float filledPart(double middle, float line, float blur) {
        const double from = middle - blur / 2, to = middle + blur / 2, half = line / 2;
        double filled = 0;
        for (int i = -1; i <= 1; ++i)
            filled += std::max(0.0, std::min(to, i + 1 - half) - std::max(from, i + half));
        return static_cast<float>(filled / blur);
    }
    AR_GridTexture m_t;
    AR_Blur m_blur;
};

// ---- Noise

class Noise final : public AR_Pattern {
 public:
    explicit Noise(const AR_NoiseTexture& t) : m_t(t) {}
    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        const float noise = m_t.animated ? AR_noise3(u, v, m_t.time) : AR_noise2(u, v);
        return AR_grey(std::clamp((noise * m_t.amplitude + 1) / 2 + m_t.threshold, 0.0F, 1.0F));
    }

 private:
    AR_NoiseTexture m_t;
};

/// How many noises, each twice as fine as the last, a sample leaves room for.
float levelsOf(float blur) {
    constexpr float kCells = 32;
    // A blur of 1/256 gives 32 / 256 = 1/8 and thus 3 levels. The cap of 0.5 means that at least
    // one level is left however large the blur, and the lower limit keeps the logarithm finite.
    return -std::log2(std::min(0.5F, kCells * std::max(blur, 1e-8F)));
}

/// Calls `add(frequency, share, index)` for each of them. The last one counts by its fraction.
template <class Add>
void eachLevel(float levels, Add add) {
    // Levels of 2.25 call for frequencies 1 and 2 in full and 4 with a share of 0.25, so nothing
    // jumps when the blur changes slowly. Callers rely on the order from coarse to fine, as they
    // lower their amplitude within each call. Levels must not be negative.
    const int whole = static_cast<int>(levels);
    double frequency = 1;
    for (int i = 0; i < whole; ++i, frequency *= 2) add(frequency, 1.0F, i);
    const float rest = levels - static_cast<float>(whole);
    if (rest > 0) add(frequency, rest, whole);
}

class Fractal final : public AR_Pattern {
 public:
    Fractal(const AR_FractalTexture& t, AR_Blur blur) : m_t(t), m_blur(blur) {}
    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        constexpr float kMost = 40;  // finer noise has no digits left
        // The record's maximum is applied last and so beats both its minimum and what the blur
        // suggests.
        const float levels = std::min(std::max(levelsOf(m_blur(width)), m_t.levelMin), m_t.levelMax);
        float sum = 0, amplitude = m_t.amplitude;
        eachLevel(std::clamp(levels, 0.0F, kMost), [&](double frequency, float share, int) {
            // Time is multiplied by the frequency as well, so finer noises also change faster.
            const float noise = m_t.animated ? AR_noise3(frequency * u, frequency * v, frequency * m_t.time)
                                             : AR_noise2(frequency * u, frequency * v);
            sum += noise * amplitude * share;
            amplitude *= m_t.ratio;
        });
        return AR_grey(std::min((sum + 1) / 2 + m_t.threshold, 1.0F));
    }

 private:
    AR_FractalTexture m_t;
    AR_Blur m_blur;
};

/// Snow lies where the ground isn't steep.
class Mountain final : public AR_Pattern {
 public:
    Mountain(const AR_MountainTexture& t, AR_Blur blur)
        : m_t(t),
          m_blur(blur),
          m_steepest(std::max(0.0F, (t.snowAltitude - 0.5F) * t.snowDropoff) + t.snowMaxSlope) {}

    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        // Both passes below share these levels, since slope and height must come from the same
        // noises.
        const float levels = std::clamp(levelsOf(m_blur(width)), 0.0F, std::clamp(m_t.levelMax, 0.0F, 40.0F));
        float along = 0, across = 0, amplitude = m_t.amplitude;
        eachLevel(levels, [&](double frequency, float share, int i) {
            // The offsets must equal those of the height pass, or rock would appear where the
            // visible ground is flat. They also keep the noises from lining up at the origin.
            const auto [x, y] = AR_noise2_gradient(frequency * u + 0.1 * i, frequency * v + 0.03 * i);
            along += x * amplitude * share;
            across += y * amplitude * share;
            amplitude *= m_t.boundaryRoughness;
        });
        // Rock or snow has to be settled before the height is summed, because it decides how
        // quickly the finer noises weaken there.
        const bool isRock = (along * along + across * across) / 2 > m_steepest;
        float height = 0;
        amplitude = m_t.amplitude;
        eachLevel(levels, [&](double frequency, float share, int i) {
            height += AR_noise2(frequency * u + 0.1 * i, frequency * v + 0.03 * i) * amplitude * share;
            amplitude *= isRock ? m_t.rockRoughness : m_t.snowRoughness;
        });
        AR_Rgba color = AR_plain(isRock ? m_t.rockColor : m_t.snowColor);
        // Alpha carries the height rather than opacity: level ground at height 0 gives 0.5.
        color[3] = (height + 1) / 2;
        return color;
    }

 private:
    AR_MountainTexture m_t;
    AR_Blur m_blur;
    float m_steepest;
};

// ---- Cloth

class Cloth final : public AR_Pattern {
 public:
    explicit Cloth(const AR_ClothTexture& t) : m_t(t) {}

    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        double x = u, y = v;
        if (m_t.randomness != 0) {
            x += m_t.randomness * AR_noise2(u / 22.0, v / 24.0);
            y += m_t.randomness * AR_noise2(u / 23.0, v / 23.0);
        }
        // Kept aside until x has been moved, so that both waves start from the unwaved
        // coordinates.
        const double wavedY = y + AR_sineOf(x) * m_t.vWave;
        x -= AR_sineOf(y) * m_t.uWave;
        y = wavedY;

        // There are two threads to a unit each way, so the doubled coordinates number them. The
        // numbers serve only to pick noise for each thread.
        const auto column = static_cast<int64_t>(2 * x), row = static_cast<int64_t>(-2 * y);
        float first = static_cast<float>(x - std::floor(x)), second = static_cast<float>(y - std::floor(y));
        float firstWidth = m_t.uThreadWidth, secondWidth = m_t.vThreadWidth;
        if (m_t.widthSpread != 0) {
            // The thread's number sets where in the noise it starts, and the slow drift along its
            // length varies its width a little on the way.
            firstWidth += spread(AR_noise_table_value(column) + y / 123.5, m_t.widthSpread);
            secondWidth += spread(AR_noise_table_value(100 - row) + x / 123.5, m_t.widthSpread);
        }
        // Every other crossing has the other thread on top.
        const bool isOther = (first >= 0.5F) != (second >= 0.5F);
        // After the swap, the thread on top is always the second one, and the shading below needs
        // to know only one kind of crossing.
        if (isOther) std::swap(first, second), std::swap(firstWidth, secondWidth);

        const float along = part(2 * first), across = part(2 * second);
        const float firstHalf = firstWidth / 2, secondHalf = secondWidth / 2;
        const auto square = [](float a) { return a * a; };
        float shade;
        bool isU = isOther;
        if (across <= secondWidth) {
            // The top thread: the first term is 0 on its axis and 1 at its borders, the second
            // grows away from the middle of the crossing. With a width of 0.8, across 0.4 and
            // along at firstHalf, the shade is 0 and the thread fully lit.
            shade = 0.75F * (square((across - secondHalf) / secondHalf) + square(along - firstHalf));
        } else if (along <= firstWidth) {
            // The thread beneath, seen beside the top one. Its brightest place is the next
            // crossing, centred at 1 + secondHalf, where it comes up; it darkens as it dips under
            // this one.
            shade = 0.75F * (square((along - firstHalf) / firstHalf) + square(across - 1 - secondHalf));
            isU = !isOther;
        } else {
            shade = 1;
        }
        const AR_Rgba gap = AR_plain(m_t.gapColor);
        // The negation also catches a thread of width 0, whose shade can be 0 / 0.
        if (!(shade < 1)) return AR_withBrightness(gap);
        float light = 1 - shade;
        if (m_t.brightnessSpread != 0) {
            const double thread =
                isU ? AR_noise_table_value(column) + y / 100 : AR_noise_table_value(1000 - row) + x / 100;
            light *= 1 + spread(thread, m_t.brightnessSpread);
        }
        // The spread can raise the light above 1, which would overshoot the thread's colour.
        return AR_withBrightness(
            AR_mix(gap, AR_plain(isU ? m_t.uThreadColor : m_t.vThreadColor), std::min(light, 1.0F)));
    }

 private:
    static float spread(double place, float most) {
        return static_cast<float>((AR_noise1(place) - 0.5) * most);
    }
    AR_ClothTexture m_t;
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_BulgeTexture& record, const AR_Preparation&) {
    return std::make_unique<Bulge>(record);
}
AR_PatternOwner AR_pattern(const AR_CheckerTexture& record, const AR_Preparation& with) {
    return std::make_unique<Checker>(record, with.blur());
}
// Takes no blur, as its threads are drawn the same whatever the sample's width.
AR_PatternOwner AR_pattern(const AR_ClothTexture& record, const AR_Preparation&) {
    return std::make_unique<Cloth>(record);
}
AR_PatternOwner AR_pattern(const AR_FractalTexture& record, const AR_Preparation& with) {
    return std::make_unique<Fractal>(record, with.blur());
}
AR_PatternOwner AR_pattern(const AR_GridTexture& record, const AR_Preparation& with) {
    return std::make_unique<Grid>(record, with.blur());
}
AR_PatternOwner AR_pattern(const AR_MountainTexture& record, const AR_Preparation& with) {
    return std::make_unique<Mountain>(record, with.blur());
}
AR_PatternOwner AR_pattern(const AR_NoiseTexture& record, const AR_Preparation&) {
    return std::make_unique<Noise>(record);
}
