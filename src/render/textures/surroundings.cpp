// Images that lie around the scene: on a sphere, on the sides of a cube, or taken of a mirroring ball.
#include <cmath>
#include <numbers>
#include <vector>

#include "render/textures/patterns.h"

namespace {

constexpr double kPi = std::numbers::pi;
using qxLinear::Vector;

/// These textures have y for their height where the scene has z.
Vector upright(const Vector& v) {
    // A quarter turn about x that keeps lengths: (1, 2, 3) becomes (1, 3, -2).
    return {v.x(), v.z(), -v.y()};
}

/// The image goes round once, from the bottom to the top.
class Sphere final : public AR_Pattern {
    /// Closer to it, a sample would cover so much of the image's rows that nothing of its columns was left.
    static constexpr double kNearPole = 0.1;

 public:
    Sphere(const AR_TextureMap& image, float shearU, float shearV, bool flip, const AR_Preparation& with)
        : m_image(with.textureOf(image)),
          m_blur(with.blur()),
          m_shearU(shearU),
          m_shearV(shearV),
          m_flips(flip) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba under) const override {
        if (!m_image) return under;
        const Vector& d = spot.direction;
        // For a direction of length 1 this is the cosine of its elevation: 1 at the horizon, 0
        // straight up or down.
        const double aside = std::hypot(d.x(), d.y());
        // From -0.5 straight down to 0.5 straight up, so v covers the image once from 0 to 1.
        const double height = std::atan2(d.z(), aside) / kPi;
        // Looking along -y gives 0, which puts the middle of the image there. Straight up or down
        // there is no way round to measure, and 0 is taken.
        const double way = aside > 0 ? std::atan2(d.x(), -d.y()) / (2 * kPi) : 0;
        // A row gets shorter towards the poles, so the same angle covers more of it: twice as much
        // where aside is 0.5, and at most ten times.
        const float width = m_blur(static_cast<float>(spot.angle / (2 * kPi) / std::max(kNearPole, aside)));
        auto u = static_cast<float>(height * m_shearU + way + 0.5);
        auto v = static_cast<float>(way * m_shearV + height + 0.5);
        // Zenith and ground don't meet.
        if (m_shearV == 0 && width < 0.5F) v = std::clamp(v, width, 1 - width);
        // Comes after the clamp, which is meant for the height and not for whatever becomes v.
        if (m_flips) std::swap(u, v);
        // A texture within the image gets the direction as its place, so it depends on where one
        // looks and not on the surface that was hit.
        const AR_Spot there = {.point = qxLinear::Point(d),
                               .normal = d,
                               .direction = d,
                               .size = spot.angle,
                               .angle = spot.angle};
        return m_image->at(u, v, width, width, there, under);
    }

 private:
    std::shared_ptr<const AR_PreparedTexture> m_image;
    AR_Blur m_blur;
    float m_shearU, m_shearV;
    bool m_flips;
};

class Cube final : public AR_Pattern {
 public:
    Cube(const AR_CubeTexture& t, const AR_Preparation& with)
        : m_sides{{{with.sideOf(t.left), with.sideOf(t.right)},
                   {with.sideOf(t.bottom), with.sideOf(t.top)},
                   {with.sideOf(t.front), with.sideOf(t.back)}}},
          m_isFinite(t.finiteSize),
          m_blur(with.blur()) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        const Vector d = upright(spot.direction);
        // A finite cube reaches kHalfSide from the origin each way; scaled down, its sides lie at
        // -1 and 1. An infinite one is seen from its centre wherever the surface is.
        const Vector from = m_isFinite ? upright(Vector(spot.point)) / kHalfSide : Vector();
        // Being strictly inside ensures that each side the direction points to lies ahead, at a
        // positive distance.
        if (!(std::max({std::abs(from.x()), std::abs(from.y()), std::abs(from.z())}) < 1)) return {};
        // From the centre, a side is 2 wide at distance 1, so an angle covers about half of it as
        // a share of the side, and a quarter to either side of the middle.
        const float half = std::clamp(m_blur(static_cast<float>(spot.angle / 4)), 1e-4F, 0.499F);
        const AR_Spot there = {.point = qxLinear::Point(spot.direction),
                               .normal = spot.direction,
                               .direction = spot.direction,
                               .angle = spot.angle};
        // Where the sample lies on several sides, each counts by what it has of it.
        AR_Rgba sum{};
        float covered = 0;
        for (int axis = 0; axis < 3; ++axis) {
            // Nearly parallel to these sides, the hit would be very far off, and the division
            // could meet 0.
            if (std::abs(d[axis]) <= 0.01) continue;
            const bool isPositive = d[axis] > 0;
            const AR_Pattern* image = m_sides[size_t(axis)][isPositive].get();
            if (!image) continue;
            const double side = isPositive ? 1 : -1;
            // Goes along the direction to the plane of the side. From 0.5 with a component of 0.5,
            // side 1 is reached after (1 - 0.5) / 0.5 = 1.
            const Vector hit = from + d * ((side - from[axis]) / d[axis]);
            const auto [u, v] = placeOn(axis, side, hit);
            // Clips the sample's square to the side. With half 0.1 and u 0.95, the part from 0.85
            // to 1 remains; at u 1.2 the left end lies beyond the right one and the side drops
            // out.
            const float left = std::max(0.0F, u - half), right = std::min(1.0F, u + half);
            const float low = std::max(0.0F, v - half), high = std::min(1.0F, v + half);
            if (left >= right || low >= high) continue;
            const float share = (right - left) * (high - low);
            const AR_Rgba color = image->at((left + right) / 2, (low + high) / 2,
                                            std::max(right - left, high - low), there, {});
            for (size_t i = 0; i < 3; ++i) sum[i] += color[i] * share;
            covered += share;
        }
        // Parts that fell on no image are left out of the mean instead of darkening it. If there
        // was none at all, the sum stays 0.
        if (covered > 0)
            for (float& channel : sum) channel /= covered;
        return AR_withBrightness(sum);
    }

 private:
    static constexpr double kHalfSide = 2;

    /// On each side, u and v run from 0 to 1 as one sees it from within.
    static std::array<float, 2> placeOn(int axis, double side, const Vector& hit) {
        // The signs turn u round between opposite sides; otherwise one of each pair would appear
        // mirrored from within.
        const double u = axis == 0 ? side * hit.z() : axis == 1 ? hit.x() : -side * hit.x();
        const double v = axis == 1 ? side * hit.z() : hit.y();
        return {static_cast<float>((1 + u) / 2), static_cast<float>((1 + v) / 2)};
    }

    std::array<std::array<AR_PatternOwner, 2>, 3> m_sides;  ///< along each axis, the negative one first
    bool m_isFinite;
    AR_Blur m_blur;
};

// ---- Sequences

std::string withoutFrame(const std::string& name) {
    const size_t end = name.find_last_not_of("0123456789");
    // "wall.12" becomes "wall", while "wall12" and a name of digits alone stay as they are.
    return end != std::string::npos && name[end] == '.' ? name.substr(0, end) : name;
}

/// The images from the first frame to the last. They are found by their numbers; the list of the texture may be another.
std::vector<AR_PatternOwner> framesOf(const AR_VolumeTexture& t, const AR_Preparation& with, int most) {
    std::vector<AR_PatternOwner> frames;
    const AR_TextureInfo* first = t.images.empty() ? nullptr : t.images[0].texture.get();
    const auto* file = first ? first->data.as<AR_FileTexture>() : nullptr;
    // The first image must be a file, as the names of all frames derive from its name. An empty
    // list tells the callers that there is nothing to show.
    if (!file || t.from < 1 || t.to > int(AR_VolumeTexture::kMostImages)) return frames;
    const std::string base = withoutFrame(file->image);
    if (base.empty()) return frames;
    // If the range ends before it starts, the first frame is still loaded: from 3 to 1 gives frame
    // 3 alone.
    for (int i = t.from; i <= std::max(t.from, t.to) && std::ssize(frames) < most; ++i) {
        AR_FileTexture frame;
        frame.image = base + '.' + std::to_string(i);
        // A frame that is also in the texture's list keeps the filter set there; the others have
        // the default one.
        for (const AR_TextureMap& map : t.images) {
            const auto* own = map.texture ? map.texture->data.as<AR_FileTexture>() : nullptr;
            if (own && own->image == frame.image) frame.filter = own->filter;
        }
        // Added even if the pattern is null, so that positions keep matching frame numbers.
        // colorOfFrame deals with the null ones.
        frames.push_back(AR_pattern(frame, {*first, with.object}));
    }
    return frames;
}

AR_Rgba colorOfFrame(const AR_PatternOwner& frame, float u, float v, float width) {
    // Red with alpha 0.3 stands for a missing frame, and for what lies under one that lets it
    // through.
    constexpr AR_Rgba kMissing = {255, 0, 0, 0.3F};
    return AR_withBrightness(frame ? frame->at(u, v, width, {}, kMissing) : kMissing);
}

class Volume final : public AR_Pattern {
 public:
    explicit Volume(AR_PatternOwner frame) : m_frame(std::move(frame)) {}
    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        return colorOfFrame(m_frame, u, v, width);
    }

 private:
    AR_PatternOwner m_frame;
};

/// Slices through space. Each is as wide as all of them together are high, and above the last one they begin anew.
class Stack final : public AR_Pattern {
 public:
    Stack(std::vector<AR_PatternOwner> slices, double scale) : m_slices(std::move(slices)), m_scale(scale) {}

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba) const override {
        // How many slices the sample reaches through, at most one full round. The slices must not
        // be empty, since everything below divides by their count.
        const auto count = double(m_slices.size()), covered = std::min(spot.size * std::abs(m_scale), count);
        const auto shareOf = [&](double place) {
            // One round is count / scale units long. With 4 slices and scale 2 that is 2 units: z
            // 0.75 gives 0.375, hence slice 1, and z -0.25 wraps to 0.875, hence slice 3.
            const double rounds = place * m_scale / count;
            return rounds - std::floor(rounds);
        };
        const auto u = float(shareOf(spot.point.x())), v = float(shareOf(spot.point.y()));
        // Samples that cover several slices show their mean.
        constexpr double kMostReads = 16;
        const int reads = covered > 1 ? int(std::min(std::ceil(covered), kMostReads)) : 1;
        AR_Rgba sum{};
        for (int i = 0; i < reads; ++i) {
            // Spreads the reads evenly about the place: two reads over 2 slices at scale 1 lie at
            // -0.5 and 0.5. A scale of 0 makes covered 0 and leaves a single read, so it is never
            // divided by.
            const double above = reads > 1 ? ((i + 0.5) / reads - 0.5) * covered / m_scale : 0;
            // For a tiny negative place, rounding can make the share exactly 1, which would index
            // past the last slice.
            const double slice = std::min(shareOf(spot.point.z() + above) * count, count - 1);
            const AR_Rgba color = colorOfFrame(m_slices[size_t(slice)], u, v, float(covered / count));
            for (size_t k = 0; k < 4; ++k) sum[k] += color[k] / float(reads);
        }
        return sum;
    }

 private:
    std::vector<AR_PatternOwner> m_slices;
    double m_scale;  ///< slices for each unit
};

// ---- Balls

/// Turns x towards z.
void turn(double& x, double& z, double degrees) {
    const double angle = qxLinear::toRadians(degrees), c = std::cos(angle), s = std::sin(angle);
    // Held back because z still needs the old x. At 90 degrees, (1, 0) becomes (0, 1).
    const double turned = c * x - s * z;
    z = c * z + s * x;
    x = turned;
}

class Ball final : public AR_Pattern {
 public:
    Ball(const AR_BallTexture& t, const AR_Preparation& with)
        : m_t(t),
          m_walls{{{t.left, t.right}, {t.bottom, t.top}, {t.back, t.front}}},
          m_hasRoom(t.skyRadius != 0 || t.top != 0 || t.bottom != 0 || t.left != 0 || t.right != 0 ||
                    t.front != 0 || t.back != 0),
          m_blur(with.blur()) {
        m_t.image = {};
        const AR_TextureInfo* image = t.image.texture.get();
        // Only an active volume becomes a turntable. Exactly one of m_frames and m_image is
        // filled, and at tells the modes apart by whether there are frames.
        const auto* volume = image && image->active ? image->data.as<AR_VolumeTexture>() : nullptr;
        if (volume)
            m_frames = framesOf(*volume, with, int(AR_VolumeTexture::kMostImages));
        else
            m_image = with.textureOf(t.image);
    }

    AR_Rgba at(float, float, float, const AR_Spot& spot, AR_Rgba under) const override {
        if (!m_image && m_frames.empty()) return under;
        Vector d = m_t.eyeSpace ? spot.direction : upright(spot.direction);
        // In eye space neither the room nor the place of the surface plays a part.
        if (!m_t.eyeSpace && (m_hasRoom || !m_t.reflect)) {
            const Vector from = upright(Vector(spot.point)) - Vector(0, m_t.heightOffset, 0);
            if (!m_t.reflect)
                d = from.length2() > 0 ? from : d;
            else if (!hitRoom(from, d))
                return {255, under[1], under[2], under[3]};
        }
        // Taken before the length is lost: a texture within the image gets the wall's point, while
        // the ball needs a direction of length 1.
        const Vector seen = d;  // on the wall, if there is one
        d.normalize();
        size_t frame = 0;
        double angle = m_t.inclination;
        // Also changes the angle, so it must run before the turns below.
        if (!m_frames.empty()) frame = frameFrom(spot, angle);
        double x = d.x(), y = d.y(), z = d.z();
        turn(x, z, angle);
        turn(y, z, m_t.elevation);
        // The ball's normal where it mirrors this direction to a viewer on +z lies halfway between
        // the two. Direction (0, 0, 1) hits the middle, u = v = 0.5; (1, 0, 0) gives a normal of
        // (0.71, 0, 0.71) and u 0.85. Directions close to -z crowd at the rim.
        Vector half(x, y, z + 1);
        if (!half.normalize()) half = {};
        const auto u = static_cast<float>((half.x() + 1) / 2), v = static_cast<float>((half.y() + 1) / 2);
        // The normal turns by half the angle, and u by half of that, hence the quarter. Towards
        // the rim the image is squeezed, so the sample covers more of it; the lower limit avoids a
        // division by 0.
        const float width = m_blur(static_cast<float>(spot.angle / 4 / std::clamp(2 * half.z(), 0.01, 1.0)));
        if (!m_frames.empty()) return colorOfFrame(m_frames[frame], u, v, width);
        const AR_Spot there = {.point = qxLinear::Point(seen),
                               .normal = half,
                               .direction = half,
                               .size = spot.angle,
                               .angle = spot.angle};
        return m_image->at(u, v, width, width, there, under);
    }

 private:
    /// Moves the direction's end to the wall that the ray meets first. False from outside of the room.
    bool hitRoom(const Vector& from, Vector& d) const {
        double way = 1e7;
        if (m_t.skyRadius != 0) {
            // Solves for where the ray leaves a sphere about the room's centre, with d of length
            // 1. From (60, 0, 0) along x and radius 100, inside is 10000 and the way 100 - 60 =
            // 40. A negative value means that the ray misses the sphere.
            const double along = dot(d, from);
            const double inside = along * along - from.length2() + double{m_t.skyRadius} * m_t.skyRadius;
            if (inside < 0) return false;
            way = std::sqrt(inside) - along;
        }
        bool isHit = m_t.skyRadius != 0;
        for (int axis = 0; axis < 3; ++axis) {
            // Only the wall that the ray heads for matters. A ray parallel to a pair of walls
            // meets neither and is treated as if they were absent.
            const double distance = d[axis] == 0 ? 0 : m_walls[size_t(axis)][d[axis] > 0];
            if (distance == 0) continue;
            const double wall = std::copysign(distance, d[axis]);
            const double toWall = (wall - from[axis]) / d[axis];
            // The wall ahead lies behind the point, so the point is already past it. From 3 with a
            // wall at 5 and a component of 0.5, the way would be 4; from 6 it is negative.
            if (toWall < 0) return false;
            way = std::min(way, toWall);
            isHit = true;
        }
        // With only some walls set, a ray may meet none; the direction then stays as it was and
        // still counts as seen.
        if (isHit) d = from + d * way;
        return true;
    }
    /// The image from the side on which the viewer stands. The rest of the way round is left to the angle.
    size_t frameFrom(const AR_Spot& spot, double& angle) const {
        // The direction mirrored at the surface. Only its turn about the scene's vertical axis
        // picks the frame.
        const Vector view = spot.direction - spot.normal * (2 * dot(spot.normal, spot.direction));
        double turns = (std::atan2(view.x(), view.y()) + kPi) / (2 * kPi);
        if (!m_t.reflect) turns = 1 - turns;
        const size_t count = m_frames.size(),
                     step = static_cast<size_t>((turns - std::floor(turns)) * double(count));
        // The chosen frame already accounts for whole steps. With 36 frames and half a turn, step
        // is 18, the angle loses 180 degrees and frame 17 is taken, as frames count backwards.
        angle -= 360 * double(step) / double(count);
        // The limit guards against a product rounded up to the count, which would wrap below 0.
        return count - std::min(step, count - 1) - 1;
    }

    AR_BallTexture m_t;
    std::array<std::array<double, 2>, 3> m_walls;  ///< along each axis, the negative one first
    bool m_hasRoom;
    AR_Blur m_blur;
    std::shared_ptr<const AR_PreparedTexture> m_image;
    std::vector<AR_PatternOwner> m_frames;  ///< of a turntable, in place of the image
};

}  // namespace

AR_PatternOwner AR_pattern(const AR_SphereTexture& record, const AR_Preparation& with) {
    return std::make_unique<Sphere>(record.image, record.shearU, record.shearV, record.flip, with);
}
AR_PatternOwner AR_pattern(const AR_GeometricTexture& record, const AR_Preparation& with) {
    // The plain sphere: no shear and no flip, so the clamp at the poles applies.
    return std::make_unique<Sphere>(record.image, 0.0F, 0.0F, false, with);
}
AR_PatternOwner AR_pattern(const AR_CubeTexture& record, const AR_Preparation& with) {
    return std::make_unique<Cube>(record, with);
}
AR_PatternOwner AR_pattern(const AR_VolumeTexture& record, const AR_Preparation& with) {
    // Without a stack only the first frame is ever shown, so no more are loaded.
    std::vector<AR_PatternOwner> frames =
        framesOf(record, with, record.isStack ? int(AR_VolumeTexture::kMostImages) : 1);
    // Must come before both uses below: a stack divides by the count, and a volume takes the first
    // frame.
    if (frames.empty()) return nullptr;
    if (record.isStack) return std::make_unique<Stack>(std::move(frames), double{record.stackScale});
    return std::make_unique<Volume>(std::move(frames[0]));
}
AR_PatternOwner AR_pattern(const AR_BallTexture& record, const AR_Preparation& with) {
    return std::make_unique<Ball>(record, with);
}
