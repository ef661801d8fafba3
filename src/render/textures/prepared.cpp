// What all textures have in common: placement, smearing, colour balance and overlays.
#include "render/textures/prepared.h"

#include <bit>
#include <cmath>
#include <numbers>

#include "render/textures/patterns.h"

namespace {

/// Beyond, single precision has no room left for what lies between two whole numbers.
constexpr float kFarthest = 1e6F;

/// Calls `read` with the spot as it is for textures that lie on something else than the surface's parameters.
template <class Read>
AR_Rgba readElsewhere(const AR_Spot& spot, Read read) {
    // Compares both floats with 0 at once. A negative zero has other bits and merely costs a copy.
    if (std::bit_cast<uint64_t>(spot.toEven) == 0) return read(spot);  // mostly: nothing is to be copied
    AR_Spot there = spot;
    there.toEven = {};
    return read(there);
}

/// What becomes of a colour after the pattern.
class Finish {
 public:
    explicit Finish(const AR_Preparation& with)
        : m_inverts(with.texture.invert),
          m_gain(with.texture.gain, with.object),
          m_offset(with.texture.offset, with.object),
          m_remap(with.textureOf(with.texture.colorRemap)),
          m_overlay(with.textureOf(with.texture.overlay)) {}

    // Lets Common leave out the Finish, so that neutral textures skip these steps for each sample.
    bool doesNothing() const {
        return !m_inverts && m_gain.value == AR_Rgba{1, 1, 1, 1} && m_offset.value == AR_Rgba{} &&
               !m_gain.texture && !m_offset.texture && !m_remap && !m_overlay;
    }
    // The order counts: inversion, remapping, gain, offset. Inversion also turns alpha around, and
    // the offset is added after the gain, so the gain doesn't scale it.
    AR_Rgba balanced(AR_Rgba color, float u, float v, float uWidth, float vWidth, const AR_Spot& spot) const {
        if (m_inverts) color = {255 - color[0], 255 - color[1], 255 - color[2], 1 - color[3]};
        if (m_remap) {
            const float hue = AR_rgb_to_hsv(color[0], color[1], color[2]).hue;
            color = readElsewhere(spot, [&](const AR_Spot& there) {
                // Hue picks the place across the remapping texture and alpha the height. The limit
                // keeps an alpha of 1 just inside the upper edge.
                return m_remap->at(hue / 360, std::min(color[3], 0.9999F), 0.001F, 0.001F, there, color);
            });
        }
        for (size_t i = 0; i < 4; ++i) color[i] *= m_gain.value[i];
        if (m_gain.texture) {
            const AR_Rgba gain = m_gain.texture->at(u, v, uWidth, vWidth, spot, {1, 1, 1, 1});
            // Colours of textures go up to 255 but alpha to 1, so the colours are divided to
            // become factors: 127.5 halves.
            for (size_t i = 0; i < 4; ++i) color[i] *= i < 3 ? gain[i] / 255 : gain[i];
        }
        for (size_t i = 0; i < 4; ++i) color[i] += m_offset.value[i];
        if (m_offset.texture) {
            const AR_Rgba offset = m_offset.texture->at(u, v, uWidth, vWidth, spot);
            for (size_t i = 0; i < 4; ++i) color[i] += offset[i];
        }
        return color;
    }
    /// The overlay has a place of its own, and lies also where the texture doesn't.
    AR_Rgba overlaid(AR_Rgba color, float u, float v, float uWidth, float vWidth, const AR_Spot& spot) const {
        return m_overlay ? m_overlay->at(u, v, uWidth, vWidth, spot, color) : color;
    }

 private:
    bool m_inverts;
    AR_PreparedMap m_gain, m_offset;
    std::shared_ptr<const AR_PreparedTexture> m_remap, m_overlay;
};

/// What textures of all forms are made of.
struct Common {
    explicit Common(const AR_Preparation& with, AR_PatternOwner p)
        : pattern(std::move(p)), smear(with.textureOf(with.texture.smearMap)) {
        // A bare pattern keeps its smearing but gets no Finish, whatever its record says about
        // colours.
        if (with.isBare) return;
        auto whole = std::make_unique<Finish>(with);
        if (!whole->doesNothing()) finish = std::move(whole);
    }
    AR_PatternOwner pattern;
    std::shared_ptr<const AR_PreparedTexture> smear;
    std::unique_ptr<const Finish> finish;  ///< null for colours that stay as they are
};

// ---- On surfaces

/// Where on its way through the tiles of a texture a parameter lies.
struct Tiling {
    float u, v, start;  ///< the row of a matrix
    float coverage;
    bool wraps;
    float repeat, offset;  ///< within what the texture covers

    Tiling(float alongU, float alongV, float shift, float part, float translate, bool wrap, float times,
           float more)
        : coverage(part > 0 ? part : std::numeric_limits<float>::quiet_NaN()),
          wraps(wrap),
          repeat(times),
          offset(more) {
        // A coverage that isn't above 0 was made not-a-number, which spreads to the whole row.
        // isWindow is then true and `enter` refuses every place, so nothing shows.
        u = alongU / coverage, v = alongV / coverage, start = (shift - translate) / coverage;
        if (isWindow()) return;
        // Without a window, repeat and offset go into the row, and `at` gives the final place in
        // one step. Windows keep them apart, because `enter` must first test the place within the
        // covered part.
        u *= repeat, v *= repeat, start = start * repeat + offset;
        repeat = 1, offset = 0;
    }
    /// Covers a part of the surface at most.
    bool isWindow() const { return !wraps || !(coverage >= 1); }
    float at(float atU, float atV) const { return u * atU + v * atV + start; }
    /// False outside of what is covered.
    bool enter(float& place) const {
        // Takes off whole turns of the surface. With coverage 0.5, a place of 2.5 is the parameter
        // 1.25; one turn is 2, which leaves 0.5, inside. A place of 3.2 leaves 1.2, outside.
        if (wraps) place -= std::floor(place * coverage) / coverage;
        // Written as a negation so that not-a-number is refused too.
        if (!(place >= 0 && place <= 1)) return false;
        place = place * repeat + offset;
        return true;
    }
};

float below(float x) {
    // The cast rounds towards 0, so negative fractions need a step down: -0.3 gives 0, then -1.
    // Places must fit an int, which the tests against kFarthest in OnSurface ensure.
    const auto whole = static_cast<float>(static_cast<int>(x));
    return whole > x ? whole - 1 : whole;
}
/// 1 for odd numbers, 0 for even ones.
float oddness(float whole) {
    return static_cast<float>(static_cast<int>(whole) & 1);
}

class OnSurface final : public AR_PreparedTexture {
 public:
    OnSurface(const AR_Preparation& with, AR_PatternOwner pattern)
        : OnSurface(with, std::move(pattern), with.texture,
                    with.texture.rotate * std::numbers::pi_v<float> / 180) {}

    AR_Rgba at(float u, float v, float uWidth, float vWidth, const AR_Spot& spot,
               AR_Rgba under) const override {
        // Also catches not-a-number, for which the comparisons are false.
        if (!(std::abs(u) < kFarthest && std::abs(v) < kFarthest)) return under;
        // The shifted parameters serve this texture's own placement. Smear, balance and overlay
        // get the plain u and v with the same spot, as they may add the shift themselves.
        const float ownU = m_goesByLength ? u + spot.toEven[0] : u;
        const float ownV = m_goesByLength ? v + spot.toEven[1] : v;
        // The end of a surface belongs to its last tile.
        const float insideU = ownU == 1 ? kAlmostOne : ownU, insideV = ownV == 1 ? kAlmostOne : ownV;
        float x = m_u.at(insideU, insideV), y = m_v.at(insideU, insideV);
        // `enter` changes x and y as it tests them. Outside the window the overlay can still show,
        // over what lies below.
        if (m_hasWindow && !((!m_u.isWindow() || m_u.enter(x)) && (!m_v.isWindow() || m_v.enter(y))))
            return m_common.finish ? m_common.finish->overlaid(under, u, v, uWidth, vWidth, spot) : under;
        // A second test, because repeats and small coverages can carry a place far out, and
        // `below` casts to int.
        if (!(std::abs(x) < kFarthest && std::abs(y) < kFarthest)) return under;

        const float row = below(y);
        // Comes before the column is found, because the shift can change it: in row 1, x = 0.7
        // becomes 1.2 and lies in column 1.
        x += m_staggers * oddness(row);
        const float column = below(x);
        // Odd tiles run backwards if mirrored: 1.2 becomes 1 + |1 - 0.2| = 1.8. In even tiles, or
        // without mirroring, the place stays. At the start of an odd tile the limit gives 1.9999
        // instead of 2.
        x = column + std::min(std::abs(m_mirrors * oddness(column) - (x - column)), m_tileEnds);
        y = row + std::min(std::abs(m_mirrors * oddness(row) - (y - row)), m_tileEnds);
        if (m_common.smear) smear(x, y, m_common.smear->at(u, v, uWidth, vWidth, spot));

        // Turns widths on the surface into widths on the pattern: with a repeat of 4, a sample
        // covers four times as much of a tile. The larger way counts.
        const float width = std::max(uWidth * m_uScale, vWidth * m_vScale);
        const AR_Rgba color = readElsewhere(
            spot, [&](const AR_Spot& there) { return m_common.pattern->at(x, y, width, there, under); });
        if (!m_common.finish) return color;
        return m_common.finish->overlaid(m_common.finish->balanced(color, u, v, uWidth, vWidth, spot), u, v,
                                         uWidth, vWidth, spot);
    }

 private:
    // The largest float below 1. With a repeat of 4 it leads just below 4, into the last tile,
    // where 1 itself would begin a fifth.
    static constexpr float kAlmostOne = 1 - std::numeric_limits<float>::epsilon() / 2;

    // The two rows turn the surface around its middle. At 90 degrees they give u' = 1 - v and v' =
    // u, and 0.5, 0.5 stays where it is. m_common comes last, as it takes the pattern over.
    OnSurface(const AR_Preparation& with, AR_PatternOwner pattern, const AR_TextureInfo& t, float angle)
        : m_u(std::cos(angle), -std::sin(angle), 0.5F - 0.5F * std::cos(angle) + 0.5F * std::sin(angle),
              t.uCoverage, t.uTranslate, t.uWrap, t.uRepeat, t.uOffset),
          m_v(std::sin(angle), std::cos(angle), 0.5F - 0.5F * std::cos(angle) - 0.5F * std::sin(angle),
              t.vCoverage, t.vTranslate, t.vWrap, t.vRepeat, t.vOffset),
          m_hasWindow(m_u.isWindow() || m_v.isWindow()),
          m_goesByLength(t.chordLength),
          m_staggers(t.stagger ? 0.5F : 0),
          m_mirrors(t.mirror),
          m_tileEnds(t.mirror ? 0.9999F : 1),
          m_uScale(std::abs(t.uRepeat / t.uCoverage)),
          m_vScale(std::abs(t.vRepeat / t.vCoverage)),
          m_common(with, std::move(pattern)) {}

    static void smear(float& u, float& v, const AR_Rgba& by) {
        const AR_Hsv way = AR_rgb_to_hsv(by[0] / 255, by[1] / 255, by[2] / 255);
        // Hue times saturation gives the direction and brightness the distance, up to one tile.
        // Black moves nothing, while white, without saturation, moves v by 1.
        const float angle = way.hue * std::numbers::pi_v<float> * way.saturation / 180;
        u += std::sin(angle) * way.value;
        v += std::cos(angle) * way.value;
    }

    Tiling m_u, m_v;
    bool m_hasWindow, m_goesByLength;
    float m_staggers, m_mirrors;  ///< 0 for those that don't
    float m_tileEnds;             ///< what ends a mirrored tile must not begin the next one
    float m_uScale, m_vScale;
    Common m_common;
};

// ---- In space

/// Where a texture stands, and how long a unit is there.
struct Place {
    explicit Place(const AR_TextureInfo& texture) {
        const auto* ball = texture.data.as<AR_BallTexture>();
        // Leaves toWorld at its default and the unit at 1.
        if (ball && ball->eyeSpace) return;  // goes with whoever looks
        toWorld = texture.placeInWorld();
        constexpr double kFlat = 1e-6, kThin = 1e-3;
        const double lengths[] = {toWorld.axis(0).length(), toWorld.axis(1).length(),
                                  toWorld.axis(2).length()};
        // The lower limit keeps this above 0 even if no axis has a length, so flat axes still get
        // some.
        const double longest = std::max({lengths[0], lengths[1], lengths[2], kFlat});
        double product = 1, count = 0;
        // The unit is the geometric mean of the axes that aren't flat. Lengths of 2, 8 and 0 give
        // 4, and the flat axis becomes 0.008 long.
        for (int i = 0; i < 3; ++i)
            if (lengths[i] > kFlat * longest)
                product *= lengths[i], ++count;
            else
                thicken(i, longest * kThin);
        if (count > 0) unit = std::pow(product, 1 / count);
    }

    qxLinear::AffineMatrix toWorld;
    double unit = 1;

 private:
    /// Axes that are scaled to nothing get some length back: what is projected along them is still there.
    void thicken(int axis, double length) {
        // Perpendicular to the other two, so that the matrix can be inverted. If those are
        // parallel or have no length, the cross product gives no direction and the coordinate axis
        // stands in.
        qxLinear::Vector across = cross(toWorld.axis((axis + 1) % 3), toWorld.axis((axis + 2) % 3));
        if (!across.normalize()) across = qxLinear::Vector::axis(axis);
        for (int i = 0; i < 3; ++i) toWorld[axis][i] = across[i] * length;
    }
};

class InSpace final : public AR_PreparedTexture {
 public:
    InSpace(const AR_Preparation& with, AR_PatternOwner pattern)
        : InSpace(with, std::move(pattern), Place(with.texture)) {}

    AR_Rgba at(float u, float v, float uWidth, float vWidth, const AR_Spot& spot,
               AR_Rgba under) const override {
        // The copy moves into the texture's space, while `spot` stays as it came: smear, balance
        // and overlay do their own conversion from it.
        AR_Spot own = spot;
        if (m_common.smear) {
            const AR_Rgba by = m_common.smear->at(u, v, uWidth, vWidth, spot);
            const auto way = qxLinear::Vector(by[0], by[1], by[2]) / 255;
            // Textures that lie all around are read by direction, so moving the point would not
            // smear them.
            if (m_isAround)
                own.direction += way;
            else
                own.point += way;
        }
        own.point = own.point * m_inverse;
        own.normal = unit(own.normal * m_inverse);
        own.direction = unit(own.direction * m_inverse);
        // Sample sizes follow the scale: where a unit is 4 long, a size of 0.4 becomes 0.1.
        own.size *= m_scale;
        own.toEven = {};
        // Far places and not-a-number end here, without the overlay.
        if (!(qxLinear::Vector(own.point).length2() < double{kFarthest} * kFarthest)) return under;

        const Finish* const finish = m_common.finish.get();
        const float openness = m_common.pattern->opennessAt(own.point, m_wraps, m_blend);
        AR_Rgba color = under;
        // Fully open places skip the pattern; partly open ones mix its balanced colour with what
        // lies below.
        if (openness < 1) {
            color = m_common.pattern->at(u, v, std::max(uWidth, vWidth), own, under);
            if (finish) color = finish->balanced(color, u, v, uWidth, vWidth, spot);
            if (openness > 0) color = AR_mix(color, under, openness);
        }
        return finish ? finish->overlaid(color, u, v, uWidth, vWidth, spot) : color;
    }

 private:
    InSpace(const AR_Preparation& with, AR_PatternOwner pattern, const Place& place)
        : m_inverse(place.toWorld.inverse().value_or(qxLinear::AffineMatrix())),
          m_scale(1 / place.unit),
          m_isAround(with.texture.kind().form == AR_TextureForm::Environment),
          m_wraps(with.texture.wrap),
          m_blend(with.texture.blend),
          m_common(with, std::move(pattern)) {}

    // Vectors without a length become zero vectors.
    static qxLinear::Vector unit(qxLinear::Vector v) { return v.normalize() ? v : qxLinear::Vector(); }

    qxLinear::AffineMatrix m_inverse;
    double m_scale;
    bool m_isAround, m_wraps;
    float m_blend;
    Common m_common;
};

AR_PatternOwner patternOf(const AR_Preparation& with) {
    return with.texture.data.visit([&](const auto& record) { return AR_pattern(record, with); });
}

}  // namespace

std::shared_ptr<const AR_PreparedTexture> AR_prepare(const AR_TextureInfo& texture, std::string_view object) {
    if (!texture.active) return nullptr;
    const AR_Preparation with{texture, object};
    AR_PatternOwner pattern = patternOf(with);
    // Without a pattern the overlay takes the texture's place, and the result is null if there is
    // none either.
    if (!pattern) return with.textureOf(texture.overlay);
    if (texture.isInSpace()) return std::make_shared<InSpace>(with, std::move(pattern));
    return std::make_shared<OnSurface>(with, std::move(pattern));
}

std::shared_ptr<const AR_PreparedTexture> AR_prepare_parameters(const AR_TextureInfo& projection) {
    const auto* record = projection.data.as<AR_ProjectionTexture>();
    if (!record) return nullptr;
    // Bare: the parameters a projection yields are not colours, so gain, offset and overlay must
    // not touch them.
    const AR_Preparation with{projection, {}, true};
    return std::make_shared<InSpace>(with, AR_parameters_of(*record, with));
}

// `texture` is also null for one that is switched off, and users then have just `value`.
AR_PreparedMap::AR_PreparedMap(const AR_TextureType& map, std::string_view object)
    : value(map.value), texture(map.texture ? AR_prepare(*map.texture.get(), object) : nullptr) {}

AR_PatternOwner AR_Preparation::sideOf(const AR_TextureType& map) const {
    const AR_TextureInfo* side = map.texture.get();
    // Returns the pattern itself, not wrapped in OnSurface or InSpace, which is what leaves the
    // placement out.
    return side && side->active ? patternOf({*side, object, true}) : nullptr;
}
