// Fillets whose contact line on one side is given.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/fitting/function_fit.h"
#include "shapes/fillets/fillet_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// For each place on the given contact line, ballAt finds the one ball that touches the first side
// there and the second side somewhere else, so its radius follows from the faces. stretches tells
// where along the line such balls exist, build fits one surface per stretch through the sections
// that sectionAt makes from them, and contacts traces the feet on the second side.
class LedFillet {
 public:
    LedFillet(const Joint& line, bool isTurned, const FaceSide& second, const FilletOptions& options)

        : m_line(line),
          m_sign(isTurned ? -1 : 1),
          m_second(second),
          m_options(options),
          m_degree(MS_section_degree(options.order)) {
        m_all.resize(second.count());
        std::iota(m_all.begin(), m_all.end(), 0);
    }

    std::vector<SurfaceFillet> run() {
        std::vector<SurfaceFillet> fillets;
        for (const auto& [from, to] : stretches()) {
            SurfaceFillet fillet = build(from, to);
            if (fillet.surface) fillets.push_back(std::move(fillet));
        }
        return fillets;
    }

 private:
    struct Ball {
        JointGround ground;
        FaceSide::Place place;
        Foot foot;
        double radius;
    };

    // Repeats two steps until the radius settles: drop a foot from the centre to the second side,
    // then take the radius of the ball that touches both the first side at its place and the
    // tangent plane at that foot.
    std::optional<Ball> ballAt(double share) const {
        auto ground =
            m_line.at(share, static_cast<JointOrder>(std::max(m_options.order, SectionOrder::Tangent)));
        if (!ground) return std::nullopt;
        ground->normal *= m_sign;
        // With radius 0 the first centre is the place on the line, so the first foot is simply the
        // nearest point of the second side.
        Ball ball{*ground, {}, {}, 0};  // from the place itself: nobody has told a size
        constexpr int kMostSteps = 50;
        double change = 0;
        for (int i = 0; i < kMostSteps; ++i) {
            const Point centre = ground->place + ball.radius * ground->normal;
            const auto place = m_second.nearestOf(m_all, centre);
            if (!place || !m_second.footAt(place->face, place->uv, ball.foot)) return std::nullopt;
            ball.place = *place;
            // As large as a ball between both tangent planes.
            const double open = 1 - dot(ground->normal, ball.foot.normal);
            // The centre p + r n has to be r away from the plane through foot f with normal m, so
            // r = (p - f)·m / (1 - n·m). For a floor with n = (0,0,1), a wall x = 0 with m =
            // (1,0,0) and p = (2,0,0), that gives 2 / 1 = 2; the next round finds the foot (0,0,2)
            // and 2 again, and the loop ends.
            const double radius = dot(ground->place - ball.foot.at, ball.foot.normal) / open;
            // Normals that are nearly the same leave no finite ball, and a radius that isn't
            // positive means the place lies behind the plane. Written as negations, the tests turn
            // down NaN from the division as well.
            if (!(open > 1e-9) || !(radius > 0) || !std::isfinite(radius)) return std::nullopt;
            change = std::abs(radius - ball.radius);
            ball.radius = radius;
            if (change < 1e-11 * radius) break;
        }
        // At a joint of faces it may go to and fro between both.
        const bool isThere = change <= m_options.angle * m_options.angle * ball.radius;
        // Leaving the loop without settling is accepted only if the last change is within the
        // square of the angle tolerance, relative to the radius.
        return isThere && isOn(ball) ? std::optional(ball) : std::nullopt;
    }
    /// From the foot of a perpendicular
    static Vector offFoot(const Ball& ball) {
        // Zero when the centre stands exactly one radius above the foot along its normal;
        // otherwise it points from the foot to where the centre really lies off that
        // perpendicular.
        const Point centre = ball.ground.place + ball.radius * ball.ground.normal;
        return (centre - ball.foot.at) - ball.radius * ball.foot.normal;
    }
    /// The nearest place has to be the foot of a perpendicular, not one on an edge that shows.
    bool isOn(const Ball& ball) const {
        const Vector off = offFoot(ball);
        // What is next to nothing as a gap may turn a small ball.
        const double least = 1e-7 * ball.radius,
                     hair = 0.01 * std::min(m_options.gap, m_options.angle * ball.radius);
        // With gap 0.01, angle 0.02 and radius 0.1 the foot may be off by 0.01 * min(0.01, 0.002)
        // = 0.00002. isOnJoint divides by the length of `off`, which is above zero here because it
        // is asked only after this first test has failed.
        return (off.length() < std::max(least, hair) || isOnJoint(ball, off)) &&
               ball.foot.hasRoomFor(ball.radius) &&
               m_second.beyond(ball.place.face, ball.place.uv, ball.foot, {}) < 1e-7;
    }
    /// Where faces turn by so little that they count as smooth, the nearest place stays for a moment. At the side's end nothing is ahead.
    bool isOnJoint(const Ball& ball, const Vector& off) const {
        constexpr double kStep = 1e-3, kNext = 0.1;  // of the radius; of the step
        const double step = kStep * ball.radius;
        if (off.length() > m_options.angle * ball.radius) return false;
        // Looks a little further the way the centre leans. For radius 2 the step is 0.002, and a
        // place of the side within 0.0002 of there shows that the side goes on.
        const auto next = m_second.nearestOf(m_all, ball.foot.at + step / off.length() * off);
        return next && next->distance < kNext * step;
    }

    std::vector<std::pair<double, double>> stretches() const {
        constexpr int kParts = 200;
        std::vector<std::pair<double, double>> found;
        // Right beyond the side's end the foot would stand still.
        const auto rests = [&](const std::optional<Ball>& ball) {
            // Stricter than isOn: a ball that passes there only by tolerance counts as resting, so
            // that the border is set where the foot still is a true perpendicular.
            return !ball || offFoot(*ball).length() > 1e-7 * ball->radius;
        };
        // `good` is a share that fits and `bad` its neighbour that doesn't, on either side. Forty
        // halvings narrow one part of the line to rounding, and the end that fits is returned.
        const auto border = [&](double good, double bad) {
            for (int i = 0; i < 40; ++i) {
                const double middle = std::midpoint(good, bad);
                (rests(ballAt(middle)) ? bad : good) = middle;
            }
            return good;
        };
        bool isOpen = false;
        for (int i = 0; i <= kParts; ++i) {
            const double share = double(i) / kParts, last = double(i - 1) / kParts;
            const bool fits = ballAt(share).has_value();
            // If share 0.3 is the first to fit, the start is sought between 0.3 and 0.295. The
            // very first share has none before it, so its stretch starts at exactly 0, which build
            // compares with.
            if (fits && !isOpen) found.push_back({i ? border(share, last) : 0, share});
            if (fits) found.back().second = share;
            if (!fits && isOpen) found.back().second = border(last, share);
            isOpen = fits;
        }
        // A stretch of next to no length gives no surface to fit.
        std::erase_if(found, [](const auto& stretch) { return !(stretch.second - stretch.first > 1e-6); });
        return found;
    }

    /// Beyond its end the ball would leave the second side. Else it has stopped for want of room.
    bool endsWithSide(double share, double inwards) const {
        constexpr double kBack = 1e-3, kStep = 1e-3;  // of the line; of the radius
        // `inwards` is the signed length of the stretch, so for 0.2 to 0.7 the end at 0.7 is
        // compared with the ball at 0.6995, and the start at 0.2 with the one at 0.2005.
        const auto ball = ballAt(share), before = ballAt(share + kBack * inwards);
        if (!ball || !before) return false;
        Vector ahead = ball->foot.at - before->foot.at;
        if (!ahead.normalize()) return false;
        const Vector aside = cross(ball->foot.normal, ahead);
        const auto isOff = [&](double further, double beside) {
            const auto by = ball->foot.along(kStep * ball->radius * (further * ahead + beside * aside));
            const double uv[] = {ball->place.uv[0] + by[0], ball->place.uv[1] + by[1]};
            return m_second.beyond(ball->place.face, uv, ball->foot, ahead) > 1e-7;
        };
        // A border that runs along the way is the top of a wall that is too low.
        constexpr double kSlant = 3;
        // Straight ahead has to be off the side, while places three steps back and one to either
        // side are still on it. A border at less than about 18 degrees to the way fails that.
        return isOff(1, 0) && !isOff(-kSlant, 1) && !isOff(-kSlant, -1);
    }

    bool sectionAt(double share, Point* points) const {
        const auto ball = ballAt(share);
        if (!ball) return false;
        SectionEnd ends[2];
        ends[0].at = ball->ground.place, ends[0].normal = ball->ground.normal;
        ends[1].at = ball->foot.at, ends[1].normal = ball->foot.normal;
        if (m_options.order == SectionOrder::Position)
            return MS_crowned_section(ends, m_options.crown, points);
        const Vector chord = ends[1].at - ends[0].at;
        for (const int i : {0, 1}) {
            // The chord laid into each tangent plane, turned round for the second end, so that
            // both directions point from their contact towards the other one.
            ends[i].into = (i ? -1 : 1) * (chord - dot(chord, ends[i].normal) * ends[i].normal);
            if (!ends[i].into.normalize()) return false;
        }
        if (m_options.order == SectionOrder::Tangent)
            return MS_round_section(ends, ball->radius, m_options.order, points);
        // ballAt turned only the normal, so the bend and its change, read from the ground's
        // height, need the same sign here.
        ends[0].bend = m_sign * dot(ball->ground.height.second(ends[0].into), ends[0].into);
        ends[0].change = m_sign * dot(ball->ground.height.third(ends[0].into), ends[0].into);
        ends[1].bend = ball->foot.bendAlong(ends[1].into);
        if (m_options.order == SectionOrder::CurvatureChange)
            ends[1].change =
                m_second.changeOfBend(ball->place.face, ball->place.uv, ball->foot, ends[1].into);
        return MS_curved_section(ends, m_options.form * ball->radius, m_options.order, points,
                                 m_options.bias);
    }

    SurfaceFillet build(double from, double to) const {
        const auto section = MS_empty_section(m_degree);
        // Rounding may lead beyond an end, where there is no ball.
        Sections sections{*section, [&](double share, double* points) {
                              // Room for eight control points, so a section's degree may be 7 at
                              // most.
                              Point row[8];
                              if (!sectionAt(std::clamp(share, from, to), row)) return false;
                              for (int i = 0; i <= m_degree; ++i)
                                  std::copy_n(row[i].data(), 3, points + 3 * i);
                              return true;
                          }};
        sections.from = from, sections.to = to, sections.leavesEndsExactly = true;
        SurfaceFillet fillet;
        FilletFit fit = MS_fit_fillet(remembered(std::move(sections)), m_options);
        fillet.surface = std::move(fit.surface), fillet.deviation = fit.deviation;
        fillet.curvature = fit.curvature, fillet.isRough = fit.isRough;
        // Comparing exactly is fine: stretches gives 0 and 200 / 200 = 1 unrounded when the line's
        // own ends fit. An end inside the line counts as whole only where the second side itself
        // ends.
        fillet.isWhole =
            (from == 0 || endsWithSide(from, to - from)) && (to == 1 || endsWithSide(to, from - to));
        // Index 1 is the second side. contacts gets isRough by reference and may change what the
        // fit has set.
        if (fillet.surface)
            for (FilletContact& contact : contacts(from, to, fillet.isRough))
                (contact.line ? fillet.contacts : fillet.points)[1].push_back(std::move(contact));
        return fillet;
    }

    std::vector<FilletContact> contacts(double from, double to, bool& isRough) const {
        const auto at = [&](double share) -> std::optional<FacePlace> {
            const auto ball = ballAt(std::clamp(share, from, to));
            if (!ball) return std::nullopt;
            return FacePlace{ball->place.face, {ball->place.uv[0], ball->place.uv[1]}};
        };
        return MS_fillet_contacts(
            {at, [&](int face) { return m_second[face].surface; }, from, to, m_options.gap}, isRough);
    }

    // The line, the side and the options are only referred to, so they have to outlive this
    // object.
    const Joint& m_line;
    const double m_sign;
    const FaceSide& m_second;
    const FilletOptions& m_options;
    const int m_degree;
    std::vector<int> m_all;
};

}  // namespace

std::vector<SurfaceFillet> MS_fillet_from_line(const Joint& line, bool isTurned, const FaceSide& second,
                                               const FilletOptions& options) {
    // The radius only has to be positive here; the size of each ball comes from ballAt.
    if (!line || second.count() == 0 || !(options.radius > 0)) return {};
    return LedFillet(line, isTurned, second, options).run();
}
