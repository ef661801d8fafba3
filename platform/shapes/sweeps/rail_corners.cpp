#include "shapes/sweeps/rail_corners.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Point, qxLinear::Vector, nurbs::Side;

namespace {

constexpr double kHidden =
    1e-5;  ///< less than that, a cosine, is what the search beside a resting place may be off by

/// Into the plane through a corner, from the side that the frame is on. What lies ahead of its section slides back as well, unless nobody
/// sees the corner, as where a fitted ring closes: profiles that lean are to stay as they were drawn there.
Vector slidesInto(const Vector& plane, const RailFrame& frame) {
    constexpr double kSeen = 1e-3;  // radians, on this side: half of what `MC_corners_along` sees
    const double steep = dot(frame.along, plane);
    const bool isSeen = cross(frame.along, plane).length() > kSeen;
    return {-dot(frame.x, plane) / steep, -dot(frame.y, plane) / steep, isSeen ? -1. : 0.};
}

}  // namespace

double SectionReach::ahead(const Vector& slides) const {
    if (outline.empty()) return most * std::hypot(slides.x(), slides.y());
    double ahead = 0;
    for (const Vector& point : outline)
        ahead = std::max(ahead, point.x() * slides.x() + point.y() * slides.y());
    return ahead;
}

RailCorners::RailCorners(const zq_spline& rail, Frames frames, const SectionReach& reach,
                         const std::vector<double>& upright, RailWay::Turns turns)
    : m_rail(zq_bs_copy(&rail)), m_frames(std::move(frames)) {
    std::vector<double> ends = nurbs::kinks(m_rail.get(), ZQ_tol_parall);
    // Control points in one place can hide a corner.
    const double* knot = m_rail->knots.data() + m_rail->degree - 1;
    for (int i = 1; i < m_rail->spans; ++i) {
        if (!(knot[i] > knot[i - 1]) || std::ranges::count(ends, knot[i])) continue;
        const Vector in = m_frames(knot[i], Side::Left).along, out = m_frames(knot[i], Side::Right).along;
        if (dot(in, out) < 1 - kHidden) ends.push_back(knot[i]);
    }
    std::ranges::sort(ends);
    m_isEndless = m_rail->form == ZQ_FORM_PERIODIC && ends.empty();
    if (!m_isEndless) zq_bs_mek(m_rail.get(), 0);
    for (const double corner : ends) zq_bs_add_kn(corner, m_rail->degree, m_rail.get());
    ends.push_back(m_rail->end());

    double from = m_rail->start();
    for (const double to : ends) m_stretches.push_back({.from = std::exchange(from, to), .to = to});
    const bool isClosed = zq_q_bs_clsd(m_rail.get()) == 1;
    for (size_t i = isClosed ? 0 : 1; i < m_stretches.size(); ++i) {
        Stretch &behind = m_stretches[i], &before = m_stretches[i ? i - 1 : m_stretches.size() - 1];
        const RailFrame in = m_frames(before.to, Side::Left), out = m_frames(behind.from, Side::Right);
        Vector plane = in.along + out.along;
        const bool isCorner = dot(in.along, out.along) < ZQ_tol_parall;
        if (!isCorner || !plane.normalize()) continue;
        before.atEnd = slidesInto(plane, in), behind.atStart = slidesInto(plane, out);
    }
    if (isClosed) slideOverSeam(reach);
    standUprightAtJoints(reach);
    for (const double place : upright)
        if (!standUpright(place, reach)) m_crowded.push_back(place);
    if (turns == RailWay::Evenly) slideEvenly(reach);
    for (Stretch& stretch : m_stretches)
        if (!stretch.isSmooth() && isStraight(stretch))
            stretch.start = frameAt(stretch, stretch.from).origin,
            stretch.way = frameAt(stretch, stretch.to).origin - stretch.start;
}

bool RailCorners::isStraight(const Stretch& stretch) const {
    if (m_rail->degree == 1) return true;
    constexpr int kInSpan = 3;
    constexpr double kStraight = 1e-7;  // radians
    std::optional<Vector> first;
    const double* knot = m_rail->knots.data() + m_rail->degree - 1;
    const int start = static_cast<int>(std::lower_bound(knot, knot + m_rail->spans, stretch.from) - knot);
    for (int i = start; i < m_rail->spans && knot[i] < stretch.to; ++i)
        for (int k = 0; k < kInSpan && knot[i + 1] > knot[i]; ++k) {
            const Vector along = frameAt(stretch, std::lerp(knot[i], knot[i + 1], (k + 0.5) / kInSpan)).along;
            if (cross(first ? *first : along, along).length() > kStraight) return false;
            first = first ? first : along;
        }
    return true;
}

/// Beside a straight part that is long enough, the rest of the rail can keep its sections upright.
void RailCorners::standUprightAtJoints(const SectionReach& reach) {
    std::vector<double> joints;
    for (const Stretch& stretch : m_stretches) {
        if (stretch.isSmooth() || isStraight(stretch)) continue;
        for (int i = m_rail->degree; i < m_rail->spans; ++i)
            if (const double knot = m_rail->knots[i];
                knot > stretch.from && knot < stretch.to && knot == m_rail->knots[i + m_rail->degree - 1])
                joints.push_back(knot);
    }
    for (const double joint : joints) standUpright(joint, reach);
}

/// The corners at both ends of the stretch leave enough of it on either side of the place.
bool RailCorners::hasRoom(const Point& at, const Stretch& before, const Stretch& behind,
                          const SectionReach& reach) const {
    // Outside of a corner, where there is always room, spans would become too short to be smooth.
    constexpr double kLeast = 0.1;
    const auto isFar = [&](const RailFrame& corner, const Vector& slides) {
        const double least = kLeast * reach.most * std::hypot(slides.x(), slides.y());
        return distance(at, corner.origin) >= std::max(least, reach.ahead(slides));
    };
    return isFar(m_frames(before.from, Side::Right), before.atStart) &&
           isFar(m_frames(behind.to, Side::Left), behind.atEnd * -1);
}

/// A ring may begin close to a corner, and its sections slide there as they would anywhere else.
void RailCorners::slideOverSeam(const SectionReach& reach) {
    Stretch &first = m_stretches.front(), &last = m_stretches.back();
    const Point seam = m_frames(first.from, Side::Right).origin;
    if (first.atStart.length2() > 0 || hasRoom(seam, last, first, reach)) return;
    const double before = distance(seam, m_frames(last.from, Side::Right).origin),
                 behind = distance(seam, m_frames(first.to, Side::Left).origin);
    const Vector slides = (last.atStart * behind + first.atEnd * before) / (before + behind);
    first.atStart = last.atEnd = {slides.x(), slides.y(), 0};  // nothing has to lie in a plane there
}

/// Where sections stand upright at one end. They slide faster before the corner then: halfway to what its inside has room for.
void RailCorners::slideEvenly(const SectionReach& reach) {
    for (Stretch& stretch : m_stretches) {
        if (Stretch::isSeen(stretch.atStart) == Stretch::isSeen(stretch.atEnd)) continue;
        const double length = distance(m_frames(stretch.from, Side::Right).origin,
                                       m_frames(stretch.to, Side::Left).origin),
                     ahead = reach.ahead(stretch.atStart - stretch.atEnd);
        if (length > ahead) stretch.easing = std::min(1., 2 * (length - ahead) / (length + ahead));
    }
}

/// False where corners leave no room for that.
bool RailCorners::standUpright(double at, const SectionReach& reach) {
    const double beside = 1e-9 * (m_rail->end() - m_rail->start()),
                 place = nurbs::snapToKnot(m_rail->knots, at, beside);
    const auto isInCorner = [&](const Stretch& its) {
        return (place <= its.from + beside && place >= its.from - beside && Stretch::isSeen(its.atStart)) ||
               (place <= its.to + beside && place >= its.to - beside && Stretch::isSeen(its.atEnd));
    };
    if (std::ranges::any_of(m_stretches, isInCorner)) return false;
    const auto stretch = std::ranges::find_if(m_stretches, [&](const Stretch& its) {
        return its.from + beside < place && place < its.to - beside;
    });
    if (stretch == m_stretches.end() || stretch->isSmooth()) return true;
    if (!hasRoom(m_frames(place, Side::Right).origin, *stretch, *stretch, reach)) return false;
    // There it slides otherwise all at once.
    zq_bs_add_kn(place, m_rail->degree, m_rail.get());
    const Stretch behind{.from = place, .to = stretch->to, .atStart = {}, .atEnd = stretch->atEnd};
    stretch->to = place, stretch->atEnd = {};
    m_stretches.insert(stretch + 1, behind);
    return true;
}

const RailCorners::Stretch& RailCorners::stretchAt(double t) const {
    return std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                [&](const Stretch& stretch) { return stretch.from <= t; })[-1];
}

RailFrame RailCorners::frameAt(const Stretch& stretch, double t) const {
    return m_frames(t, t >= stretch.to ? Side::Left : Side::Right);
}

/// Pieces of a straight part needn't have parameters as long as they are.
double RailCorners::shareAt(const Stretch& stretch, double t, const Point& at) const {
    const double length2 = stretch.way.length2();
    return std::clamp(length2 > 0 ? dot(at - stretch.start, stretch.way) / length2
                                  : (t - stretch.from) / (stretch.to - stretch.from),
                      0., 1.);
}

Vector RailCorners::slidesAt(const Stretch& stretch, double t, const Point& at) const {
    const auto [start, end] = stretch.slidAt(shareAt(stretch, t, at));
    return stretch.atStart * start + stretch.atEnd * end;
}

SectionFrame RailCorners::at(double t) const {
    const Stretch& stretch = stretchAt(t);
    const RailFrame frame = frameAt(stretch, t);
    const Vector slides = slidesAt(stretch, t, frame.origin);
    // Without a corner to be seen the whole section turns into the plane there, so that both sides meet.
    const Vector turns = stretch.isSmooth() ? frame.x * slides.x() + frame.y * slides.y() : Vector();
    return {frame.origin, frame.x + frame.along * slides.x(), frame.y + frame.along * slides.y(),
            frame.along * (1 + slides.z()) - turns};
}

double RailCorners::depthOf(const RailFrame& frame, const std::vector<Vector>& points) {
    double most = 0;
    for (const Vector& v : points) most = std::max(most, std::abs(dot(v, frame.along)));
    return most;
}

/// Both sides of the corner there, if it is one.
std::optional<std::array<RailCorners::CornerSide, 2>> RailCorners::cornerAt(double t) const {
    const size_t count = m_stretches.size(), on = &stretchAt(t) - m_stretches.data();
    const Stretch& stretch = m_stretches[on];
    const double beside = 1e-9 * (m_rail->end() - m_rail->start());
    const bool begins = t <= stretch.from + beside && stretch.atStart.z() != 0,
               ends = t >= stretch.to - beside && stretch.atEnd.z() != 0;
    if (!begins && !ends) return std::nullopt;
    const Stretch &before = m_stretches[begins ? (on + count - 1) % count : on],
                  &behind = m_stretches[begins ? on : (on + 1) % count];
    return std::array{CornerSide{&before, true, m_frames(before.to, Side::Left)},
                      CornerSide{&behind, false, m_frames(behind.from, Side::Right)}};
}

/// Where the rail leans against its sections, those slide level into the corner while the surface runs along the rail. So a point that lies
/// beside the corner's plane belongs to a section that stands a little before the corner, or behind it.
Vector RailCorners::seenBeside(const CornerSide& side, const Vector& point) const {
    const auto& [stretch, atEnd, frame] = side;
    constexpr double kBeside = 1e-3, kThere = 1e-9;
    constexpr int kMostSteps = 10;
    const double corner = atEnd ? stretch->to : stretch->from, far = atEnd ? stretch->from : stretch->to,
                 near = std::lerp(corner, far, kBeside);
    const Vector way = MC_way_beside(*m_rail, corner, atEnd ? Side::Left : Side::Right),
                 slides = atEnd ? stretch->atEnd : stretch->atStart;
    const Point at = frameAt(*stretch, near).origin;
    const Vector change = (slidesAt(*stretch, near, at) - slides) / dot(at - frame.origin, way);
    const auto seen = [&](double by) {
        const Vector v = point - way * by;
        return Vector(dot(v, frame.x), dot(v, frame.y), dot(v, frame.along));
    };
    const auto aheadOfSection = [&](double by) {
        const Vector v = seen(by), slid = slides + change * by;
        return v.z() - v.x() * slid.x() - v.y() * slid.y();
    };
    const double size = point.length(), step = kBeside * size;
    double by = 0;
    for (int i = 0; i < kMostSteps; ++i) {
        const double off = aheadOfSection(by);
        if (std::abs(off) <= kThere * size) break;
        by -= off * step / (aheadOfSection(by + step) - off);
    }
    const Vector made = seen(std::isfinite(by) ? by : 0);
    return {made.x(), made.y(), 0};
}

bool RailCorners::standBetween(double t, const std::vector<Vector>& points, double tolerance) const {
    const auto corner = cornerAt(t);
    return corner && std::ranges::all_of(*corner, [&](const CornerSide& side) {
               return depthOf(side.frame, points) > tolerance;
           });
}

std::vector<Vector> RailCorners::seenFrom(double t, std::vector<Vector> points) const {
    if (const auto corner = cornerAt(t)) {
        const auto& [in, out] = *corner;
        const double depths[] = {depthOf(in.frame, points), depthOf(out.frame, points)};
        constexpr double kAcross = 0.5;  // of how far they reach beside the other side
        const bool isAcross = std::min(depths[0], depths[1]) < kAcross * std::max(depths[0], depths[1]);
        const Vector plane = in.frame.along + out.frame.along;
        for (Vector& v : points)
            v = seenBeside((isAcross ? depths[0] < depths[1] : dot(v, plane) < 0) ? in : out, v);
        return points;
    }
    const Stretch& stretch = stretchAt(t);
    RailFrame frame = frameAt(stretch, t);
    if (stretch.isSmooth()) {
        const SectionFrame section = at(t);
        frame.x = section.x, frame.y = section.y, frame.along = section.along;
    }
    for (Vector& v : points) v = {dot(v, frame.x), dot(v, frame.y), dot(v, frame.along)};
    return points;
}
