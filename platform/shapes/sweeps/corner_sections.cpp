/*
 * Computes the control points of a section that is swept along a rail with corners, where the rail
 * bends up to a corner and the points must slide along that bend to meet those of the other side.
 * Construction finds the stretches concerned, measures the rail by length, and picks one place on
 * the section for each control point, together with its slides into both ends of each bent
 * stretch. The section is refined until what lies between these places is near enough as well. For
 * a parameter, the places are then put into space and a stored matrix turns them into control
 * points. That matrix, the places and the section belong together and change together. Without
 * places, the points simply follow the frame of the corners.
 */
#include "shapes/sweeps/corner_sections.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/sweeps/rail_way.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

namespace {

/// About the vector, by its length.
Vector turnedBy(const Vector& v, const Vector& turn) {
    const double angle = turn.length();
    if (!(angle > 0)) return v;
    const Vector axis = turn / angle;
    // The part of v along the axis stays and the rest goes round: (1, 0, 0) turned by (0, 0, pi/2)
    // becomes (0, 1, 0).
    return v * std::cos(angle) + cross(axis, v) * std::sin(angle) +
           axis * (dot(axis, v) * (1 - std::cos(angle)));
}

}  // namespace

CornerSections::CornerSections(const RailCorners& corners, const zq_spline& profile, PointsAt pointsAt,
                               double tolerance, bool isHeld)
    : m_corners(corners),
      m_pointsAt(std::move(pointsAt)),
      m_profile(profile),
      m_isRing(zq_q_bs_clsd(&profile) != 0),
      m_section(zq_bs_copy(&profile)),
      m_rail(zq_bs_copy(&corners.rail())) {
    findBends();
    if (std::ranges::none_of(m_stretches, &Stretch::isBent)) return;
    // Sliding round the section needs one without kinks. A ring's seam is asked about separately,
    // as a corner may hide where it begins.
    const bool isSmooth = nurbs::kinks(&profile, ZQ_tol_parall).empty() &&
                          !(m_isRing && MC_begins_at_corner(profile, ZQ_tol_parall));
    for (Stretch& stretch : m_stretches) std::ranges::fill(stretch.goesRound, isSmooth);
    const bool isMeasured = measure();
    // A held section must keep the profile's own control points, so nothing is fitted, but how far
    // off that leaves it is still worked out below.
    if (isMeasured && !isHeld && fitSection(tolerance)) {
        for (const Place& place : m_places)
            for (const Slide& slide : place.slides) m_off = std::max(m_off, slide.over.length());
        return;
    }
    // Then as if there were no bend.
    if (isMeasured) m_off = offStraightOn();
    // The attempt may have left places behind, raised the rail's degree and refined the section.
    // `at` decides by whether there are places, so all three have to go back together.
    m_places.clear();
    m_section.reset(zq_bs_copy(&profile)), m_rail.reset(zq_bs_copy(&corners.rail()));
}

bool CornerSections::isOff(double tolerance) const {
    constexpr double kSeen = 0.01;  // of the section's size
    double size = 0;
    for (const Stretch& stretch : m_stretches)
        for (const auto& points : stretch.points)
            for (const Vector& point : points) size = std::max(size, std::hypot(point.x(), point.y()));
    // For a section that reaches 50 from the rail and a tolerance of 0.01, the limit is 0.5.
    return m_off > std::max(tolerance, kSeen * size);
}

/// Points that slide along the tangent leave the bend.
double CornerSections::offStraightOn() const {
    double most = 0;
    for (size_t i = 0; i < m_stretches.size(); ++i)
        for (const bool atEnd : {false, true})
            for (const Vector& point : m_stretches[i].points[atEnd]) {
                const double by = dot(slidesOf(i, atEnd), Vector(point.x(), point.y(), 0));
                // The height of a shallow arc over its tangent, by² / 2 times the curvature: a
                // slide of 2 on a radius of 100 is off by 4 / 2 * 0.01 = 0.02.
                most = std::max(most, by * by / 2 * m_stretches[i].ahead[atEnd].bend.length());
            }
    return most;
}

/// False where points don't come to a corner.
bool CornerSections::fitSection(double tolerance) {
    constexpr int kMostRounds = 5;
    constexpr double kPart = 0.1;  // the way along the rail needs the rest
    for (int round = 1;; ++round) {
        // Each success of `goStraightOn` takes a bend away for good, so this comes to an end. It
        // returns false when the corner that was missed is straight already.
        while (!choosePlaces())
            if (!goStraightOn()) return false;
        // The fifth round is taken as it is, and without a tolerance the first one. After `refine`
        // the places have to be chosen anew, as they hang on the section's knots.
        if (!(tolerance > 0) || round == kMostRounds || mostOff() <= kPart * tolerance) return true;
        refine();
    }
}

// ---- Along the rail

const Vector& CornerSections::slidesOf(size_t stretch, bool atEnd) const {
    // The dot product with a section's point tells how far that point moves along the rail at this
    // end. Where z is 0, the code below takes it that no corner is there.
    const RailCorners::Stretch& its = m_corners.stretches()[stretch];
    return atEnd ? its.atEnd : its.atStart;
}

size_t CornerSections::beside(size_t stretch, bool atEnd) const {
    const size_t count = m_stretches.size();
    // Adding count - 1 steps back without falling below zero: of four stretches, the one before 0
    // is 3.
    return (stretch + (atEnd ? 1 : count - 1)) % count;
}

void CornerSections::findBends() {
    std::vector<char> bent;
    for (const RailCorners::Stretch& stretch : m_corners.stretches())
        bent.push_back(!stretch.isSmooth() && !(stretch.way.length2() > 0));
    m_stretches.resize(bent.size());
    for (size_t i = 0; i < bent.size(); ++i) {
        m_stretches[i].isBent = bent[i];
        // A straight stretch has to meet its bent neighbour, so it is treated as bent too. The
        // first findings stay in `bent`, which lets this spread by one neighbour only: 0, 1, 0, 0
        // becomes 1, 1, 1, 0 if all of them slide.
        for (const bool atEnd : {false, true})
            m_stretches[i].isBent |=
                RailCorners::Stretch::isSeen(slidesOf(i, atEnd)) && bent[beside(i, atEnd)];
    }
    // Both are parts of one stretch between two corners, which the seam merely cuts.
    if (Stretch& first = m_stretches.front(), &last = m_stretches.back(); slidesOverSeam())
        first.isBent = last.isBent = first.isBent || last.isBent;
}

/// A ring begins close to a corner, but not in one.
bool CornerSections::slidesOverSeam() const {
    const Vector& slides = slidesOf(0, false);
    return slides.z() == 0 && RailCorners::Stretch::isSeen(slides);
}

/// False where the rail rests, or sections don't stand across it: both sides of a corner would pass each other.
bool CornerSections::measure() {
    // Parabolas can't slide along a bend without creases.
    constexpr int kSmooth = 3, kInSpan = 8;
    if (m_rail->degree < kSmooth) zq_set_deg_bs(m_rail.get(), kSmooth);
    m_ways.emplace(*m_rail);
    const nurbs::SplineView rail(*m_rail);
    // The speed may jump at a knot, so each part asks for it on its own side.
    const auto speedAt = [&](double t, Side side) {
        Vector derivatives[2];
        nurbs::evaluate(rail, t, 1, derivatives[0].data(), side);
        return derivatives[1].length();
    };
    const double* const knot = m_rail->knots.data() + m_rail->degree - 1;
    for (int i = 0; i < m_rail->spans; ++i)
        for (int k = 0; k < kInSpan && knot[i + 1] > knot[i]; ++k) {
            const double t = std::lerp(knot[i], knot[i + 1], double(k) / kInSpan),
                         next = std::lerp(knot[i], knot[i + 1], double(k + 1) / kInSpan),
                         way = m_ways->wayTo(t), length = m_ways->wayTo(next) - way;
            const double speeds[] = {speedAt(t, Side::Right), speedAt(next, Side::Left)};
            constexpr double kRests = 1e-3;
            // At an even speed both sides are equal but for the factor. A part with no length
            // fails too, which keeps the divisions by speed and by length below from zero.
            if (!(std::min(speeds[0], speeds[1]) * (next - t) > kRests * length)) return false;
            m_parts.push_back({way, length, t, next - t, {length / speeds[0], length / speeds[1]}});
        }
    for (size_t i = 0; i < m_stretches.size(); ++i) {
        const RailCorners::Stretch& stretch = m_corners.stretches()[i];
        m_stretches[i].points[0] = m_pointsAt(stretch.from),
        m_stretches[i].points[1] = m_pointsAt(stretch.to);
        for (const bool atEnd : {false, true}) {
            m_stretches[i].ahead[atEnd] = aheadOf(i, atEnd);
            const double end = atEnd ? stretch.to : stretch.from;
            constexpr double kAcross = 1e-6;  // radians
            const Vector way = MC_way_beside(*m_rail, end, atEnd ? Side::Left : Side::Right);
            // The cross product of two directions of length 1 is the sine of the angle between
            // them, close to the angle itself when this small.
            if (cross(way, m_stretches[i].ahead[atEnd].frame.along).length() > kAcross) return false;
        }
    }
    return true;
}

double CornerSections::parameterAt(double way) const {
    // Takes the last part that begins no later than `way`, or the first one if there is none; this
    // needs at least one part.
    const Part& part = std::partition_point(m_parts.begin() + 1, m_parts.end(),
                                            [&](const Part& its) { return its.way <= way; })[-1];
    const double x = std::clamp((way - part.way) / part.length, 0., 1.), y = 1 - x;
    // A cubic that meets the rail's speed at both ends of the part. With way 10, length 4, t 2,
    // range 1 and both slopes 1, a way of 11 gives x = 0.25 and 2 + 0.15625 + 0.09375 = 2.25.
    return part.t + part.range * x * x * (3 - 2 * x) + x * y * (part.slopes[0] * y - part.slopes[1] * x);
}

CornerSections::Ahead CornerSections::aheadOf(size_t stretch, bool atEnd) const {
    const RailCorners::Stretch& its = m_corners.stretches()[stretch];
    const double end = atEnd ? its.to : its.from;
    Vector derivatives[3];
    nurbs::evaluate(nurbs::SplineView(*m_rail), end, 2, derivatives[0].data(),
                    atEnd ? Side::Left : Side::Right);
    const double speed = derivatives[1].length();
    Ahead ahead{m_ways->wayTo(end), m_corners.frameAt(its, end), {}, {}};
    // Points along the axis of the circle that fits the rail here, and is as long as one over its
    // radius.
    if (speed > 0) ahead.bend = cross(derivatives[1], derivatives[2]) / (speed * speed * speed);
    // All three directions turn about one axis.
    constexpr double kBeside = 1e-4;
    // The sign puts both looks inside the stretch: back from its end, on from its start.
    const double length = m_ways->wayTo(its.to) - m_ways->wayTo(its.from),
                 step = (atEnd ? kBeside : -kBeside) * length;
    const RailFrame near = m_corners.frameAt(its, m_ways->parameterAt(ahead.way - step)),
                    far = m_corners.frameAt(its, m_ways->parameterAt(ahead.way - 2 * step));
    for (const auto direction : {&RailFrame::x, &RailFrame::y, &RailFrame::along}) {
        // Three values on one side give the change over twice the step. For a turn w, the cross
        // products of the three directions with their changes per length add up to 2w, hence the
        // division by 4 * step.
        const Vector change = ahead.frame.*direction * 3 - near.*direction * 4 + far.*direction;
        ahead.turn += cross(ahead.frame.*direction, change) / (4 * step);
    }
    return ahead;
}

RailFrame CornerSections::Ahead::at(double by) const {
    RailFrame made{frame.origin, turnedBy(frame.along, turn * by), turnedBy(frame.x, turn * by),
                   turnedBy(frame.y, turn * by)};
    const double bent = bend.length();
    constexpr double kStraight = 1e-9;
    // Goes on along the circle. With a radius of 100 and a quarter of it, about 157, the origin
    // moves 100 ahead and 100 towards the middle. Nearly straight ones would divide by almost
    // zero, so they move along the tangent.
    if (std::abs(bent * by) > kStraight)
        made.origin += frame.along * (std::sin(bent * by) / bent) +
                       cross(bend, frame.along) * ((1 - std::cos(bent * by)) / (bent * bent));
    else
        made.origin += frame.along * by;
    return made;
}

RailFrame CornerSections::frameOn(size_t stretch, double way) const {
    const auto& [before, behind] = m_stretches[stretch].ahead;
    const bool isBehind = way > behind.way;
    // Inside the stretch the rail itself counts. Beyond a corner the other side's rail must not be
    // used: this side goes on as it was bent at its end, so that both can cut each other.
    if (way >= before.way && !isBehind)
        return m_corners.frameAt(m_corners.stretches()[stretch], parameterAt(way));
    const double beyond = way - (isBehind ? behind : before).way;
    const Vector& slides = slidesOf(stretch, isBehind);
    // A ring that begins between two corners goes on at its other end.
    if (slides.z() == 0 && slides.length2() > 0) {
        const size_t next = beside(stretch, isBehind);
        // What lies 3 beyond the end of the last stretch lies 3 beyond the start of the first one.
        return frameOn(next, m_stretches[next].ahead[!isBehind].way + beyond);
    }
    return (isBehind ? behind : before).at(beyond);
}

/// Outside of a corner, what bends away from it may never meet: then both sides go straight on. False where they do already.
bool CornerSections::goStraightOn() {
    // `placeAt` counts ends rather than stretches: 5 is the end of stretch 2.
    const size_t stretch = m_missed / 2;
    const bool atEnd = m_missed % 2;
    bool wasBent = false;
    // Both sides of the corner change at once, or they would no longer match.
    for (Ahead* const ahead :
         {&m_stretches[stretch].ahead[atEnd], &m_stretches[beside(stretch, atEnd)].ahead[!atEnd]}) {
        wasBent |= ahead->bend.length2() > 0 || ahead->turn.length2() > 0;
        ahead->bend = ahead->turn = Vector();
    }
    return wasBent;
}

/// Beyond its ends a section goes on, and a ring comes round.
Vector CornerSections::pointOn(const std::vector<Vector>& points, double u) const {
    const double start = m_profile.start(), length = m_profile.end() - start;
    // With a range from 0 to 10, -1 becomes 9.
    if (m_isRing) u -= std::floor((u - start) / length) * length;
    return PlaceOnSection(m_profile, u)(points);
}

/// From where both sides pass each other to where one cuts the other. `ways` lead along both.
bool CornerSections::slideRound(size_t stretch, bool atEnd, double u, double (&ways)[2],
                                double& round) const {
    const std::vector<Vector>& points = m_stretches[stretch].points[atEnd];
    const size_t on[] = {stretch, beside(stretch, atEnd)};
    // One side goes round by as much as the other goes back, which leaves three unknowns, both
    // ways and `round`, for the three coordinates of the gap.
    const auto placeOn = [&](int side, double way, double at) {
        const RailFrame frame = frameOn(on[side], way);
        const Vector point = pointOn(points, at);
        return frame.origin + frame.x * point.x() + frame.y * point.y();
    };
    constexpr int kMostSteps = 20;
    constexpr double kStep = 1e-5, kThere = 1e-9, kSingular = 1e-4;
    const double range = m_profile.end() - m_profile.start(), size = pointOn(points, u).length();
    for (int i = 0; i < kMostSteps; ++i) {
        const Point here = placeOn(0, ways[0], u + round), there = placeOn(1, ways[1], u - round);
        // Differences over small steps stand in for derivatives. The steps follow the section's
        // size and range, so the search works alike for small and large sections.
        const Vector off = there - here,
                     a = (placeOn(0, ways[0] + kStep * size, u + round) - here) / (kStep * size),
                     b = (placeOn(1, ways[1] + kStep * size, u - round) - there) / (kStep * size),
                     c = (placeOn(0, ways[0], u + round + kStep * range) - here +
                          (placeOn(1, ways[1], u - round + kStep * range) - there)) /
                         (kStep * range);
        if (off.length() < kThere * size) return true;
        Eigen::Matrix3d turns;
        for (int k = 0; k < 3; ++k) turns.row(k) << a[k], -b[k], c[k];
        // When the three directions lie almost in one plane, the next step would run far away;
        // compared with their lengths, this doesn't depend on the scale.
        if (!(std::abs(turns.determinant()) > kSingular * a.length() * b.length() * c.length())) return false;
        const Eigen::Vector3d moves = turns.inverse() * Eigen::Vector3d(off.data());
        ways[0] += moves[0], ways[1] += moves[1], round += moves[2];
    }
    return false;
}

std::optional<CornerSections::Slide> CornerSections::slideInto(size_t stretch, bool atEnd, double u) const {
    const Vector point = PlaceOnSection(m_profile, u)(m_stretches[stretch].points[atEnd]);
    const Vector flat(point.x(), point.y(), 0), &slides = slidesOf(stretch, atEnd);
    const double size = flat.length();
    // With no corner at this end the first estimate is the answer. A point on the rail itself has
    // no size to measure steps by.
    if (slides.z() == 0 || !(size > ZQ_tol_dist10)) return Slide{dot(slides, flat), 0, {}};
    const size_t next = beside(stretch, atEnd);
    const double start = m_stretches[stretch].ahead[atEnd].way;
    double own = start + dot(slides, flat),
           others = m_stretches[next].ahead[!atEnd].way + dot(slidesOf(next, !atEnd), flat);
    const auto placeOn = [&](size_t on, double way) {
        const RailFrame frame = frameOn(on, way);
        return frame.origin + frame.x * flat.x() + frame.y * flat.y();
    };
    constexpr int kMostSteps = 30;
    constexpr double kStep = 1e-5, kThere = 1e-6, kPast = 0.2;
    for (int i = 0; i < kMostSteps; ++i) {
        const Point here = placeOn(stretch, own), there = placeOn(next, others);
        const Vector off = there - here, a = (placeOn(stretch, own + kStep * size) - here) / (kStep * size),
                     b = (placeOn(next, others + kStep * size) - there) / (kStep * size);
        // To where both lines are nearest to each other.
        const double aa = a.length2(), bb = b.length2(), ab = dot(a, b), area = aa * bb - ab * ab;
        constexpr double kAlong = 1e-8;
        // `area` is aa * bb times the squared sine of the angle between both lines, so below a
        // sine of 1e-4 they count as parallel and have no nearest place.
        if (!(area > kAlong * aa * bb)) return std::nullopt;
        const double move = (dot(a, off) * bb - dot(b, off) * ab) / area,
                     othersMove = (dot(a, off) * ab - dot(b, off) * aa) / area;
        own += move, others += othersMove;
        if (std::abs(move) + std::abs(othersMove) > kThere * size) continue;
        const RailFrame frame = frameOn(stretch, own);
        const Vector past = placeOn(next, others) - placeOn(stretch, own);
        // Lines that pass each other by more than a fifth of the point's distance from the rail
        // don't come to a corner.
        if (past.length() > kPast * size) return std::nullopt;
        // Copies, because `slideRound` changes them even when it fails; the result below still
        // needs the nearest places.
        double ways[] = {own, others}, round = 0;
        if (m_stretches[stretch].goesRound[atEnd] && past.length() > kThere * size &&
            slideRound(stretch, atEnd, u, ways, round))
            return Slide{ways[0] - start, round, {}};
        // This side covers half of the gap that is left, given in its own frame. The other side
        // does the same from its end, and they meet in the middle.
        return Slide{own - start, 0,
                     Vector(dot(past, frame.x), dot(past, frame.y), dot(past, frame.along)) / 2};
    }
    return std::nullopt;
}

// ---- Across

void CornerSections::refine() {
    constexpr int kSmooth = 3;
    // The degree comes first and takes up a whole round; spans are halved from the next one on.
    if (m_section->degree < kSmooth) {
        zq_set_deg_bs(m_section.get(), kSmooth);
        return;
    }
    // A copy, as adding knots changes the ones that are being walked through.
    const std::vector<double> knots(m_section->knots.begin() + m_section->degree - 1,
                                    m_section->knots.end() - m_section->degree + 1);
    for (size_t i = 1; i < knots.size(); ++i)
        if (knots[i] > knots[i - 1]) zq_bs_add_kn(std::midpoint(knots[i - 1], knots[i]), 1, m_section.get());
}

std::optional<CornerSections::Place> CornerSections::placeAt(double u) {
    // The slide of an end is at 2 * stretch + atEnd. Those of stretches that aren't bent stay
    // zero.
    Place place{u, {m_profile, u}, std::vector<Slide>(2 * m_stretches.size())};
    for (size_t i = 0; i < place.slides.size(); ++i) {
        const Stretch& stretch = m_stretches[i / 2];
        if (!stretch.isBent) continue;
        const auto slide = slideInto(i / 2, i % 2, u);
        if (!slide) {
            m_missed = i;
            return std::nullopt;
        }
        place.slides[i] = *slide;
    }
    if (Stretch& first = m_stretches.front(), &last = m_stretches.back(); first.isBent && slidesOverSeam()) {
        // From corner to corner, as if the ring began elsewhere.
        const double before = last.ahead[1].way - last.ahead[0].way,
                     behind = first.ahead[1].way - first.ahead[0].way, share = before / (before + behind);
        const Slide &from = place.slides[place.slides.size() - 2], &to = place.slides[1];
        place.slides.front() =
            place.slides.back() = {std::lerp(from.by, to.by, share), std::lerp(from.round, to.round, share),
                                   from.over * (1 - share) + to.over * share};
    }
    return place;
}

/// Each control point has a place where it counts the most. False where a point doesn't come to a corner.
bool CornerSections::choosePlaces() {
    m_places.clear();
    const zq_spline& section = *m_section;
    // A periodic section repeats its first control points at the end. Only the different ones are
    // unknowns, or the matrix could not be inverted.
    const int degree = section.degree,
              count = section.form == ZQ_FORM_PERIODIC ? section.spans : section.cvCount();
    Eigen::MatrixXd shares = Eigen::MatrixXd::Zero(count, count);
    for (int i = 0; i < count; ++i) {
        const double* const knot = &section.knots[i];
        // The mean of the knots that belong to the control point. On a periodic section it may lie
        // before the start and then moves on by one round; the minimum below catches rounding at
        // the end.
        double u = std::accumulate(knot, knot + degree, 0.) / degree;
        if (u < section.start()) u += section.end() - section.start();
        auto place = placeAt(std::min(u, section.end()));
        if (!place) return false;
        const PlaceOnSection on(section, place->u);
        // Adds up, because on a short periodic section two shares may fall to the same control
        // point.
        for (int k = 0; k <= degree; ++k) shares(i, (on.first + k) % count) += on.shares[k];
        m_places.push_back(std::move(*place));
    }
    m_controls = shares.inverse();
    // A corner that has just lost its way round gives other slides, so everything is chosen again.
    // `stayInOrder` only takes such permission away, which ends the recursion.
    return m_controls.allFinite() && (stayInOrder() || choosePlaces());
}

/// Where a section runs along both sides of a corner, one may never cut the other: then points would pass their neighbours or an end. They
/// move half the way over instead. False where that is new.
bool CornerSections::stayInOrder() {
    constexpr double kMost = 0.5, kEnd = 1e-6;
    const double length = m_profile.end() - m_profile.start();
    const auto isBeyond = [&](double u) {
        return !m_isRing && (u < m_profile.start() - kEnd * length || u > m_profile.end() + kEnd * length);
    };
    bool areInOrder = true;
    for (size_t corner = 0; corner < 2 * m_stretches.size(); ++corner)
        for (size_t i = 0; i < m_places.size(); ++i) {
            const Place &its = m_places[i], &before = m_places[i ? i - 1 : 0];
            const double round = its.slides[corner].round;
            // One side adds `round` and the other subtracts it, so its growth is limited both
            // ways. Places at 2 and 3 may differ by 0.5 in it and still stay at least half their
            // distance apart. The first place is compared with itself and passes.
            if (std::abs(round - before.slides[corner].round) <= kMost * std::abs(its.u - before.u) &&
                !isBeyond(its.u + round) && !isBeyond(its.u - round))
                continue;
            const size_t stretch = corner / 2;
            const bool atEnd = corner % 2;
            m_stretches[stretch].goesRound[atEnd] = m_stretches[beside(stretch, atEnd)].goesRound[!atEnd] =
                false;
            areInOrder = false;
            break;
        }
    return areInOrder;
}

double CornerSections::shareAt(size_t stretch, double way) const {
    const auto& [before, behind] = m_stretches[stretch].ahead;
    return (way - before.way) / (behind.way - before.way);
}

/// Where a point of a section has slid to, of which the rail is so far at this place.
RailFrame CornerSections::frameOf(const Place& place, size_t stretch, double way) const {
    // The slides at both ends are blended by how far along the stretch this is, so a point reaches
    // its full slide just where the corner is.
    const auto [start, end] = m_corners.stretches()[stretch].slidAt(shareAt(stretch, way));
    return frameOn(stretch,
                   way + start * place.slides[2 * stretch].by + end * place.slides[2 * stretch + 1].by);
}

Point CornerSections::pointOf(const Place& place, size_t stretch, double way,
                              const std::vector<Vector>& points) const {
    const double share = shareAt(stretch, way);
    const auto [start, end] = m_corners.stretches()[stretch].slidAt(share);
    const double round = start * place.slides[2 * stretch].round + end * place.slides[2 * stretch + 1].round;
    // Without a way round, the shares stored with the place are used again.
    const Vector point = round == 0 ? place.onProfile(points) : pointOn(points, place.u + round);
    // Only that leaves the shape: begun all at once, it would be a crease.
    const double over = share * share * (3 - 2 * share);
    // The blend begins and ends with no slope: a quarter of the way along, it is 0.0625 * 2.5,
    // about 0.16.
    const Vector at =
        point + place.slides[2 * stretch].over * (1 - over) + place.slides[2 * stretch + 1].over * over;
    // What lies ahead of its section slides back as well.
    const double back =
        point.z() * (slidesOf(stretch, false).z() * start + slidesOf(stretch, true).z() * end);
    const RailFrame frame = frameOf(place, stretch, way);
    return frame.origin + frame.x * at.x() + frame.y * at.y() + frame.along * (at.z() + back);
}

Eigen::MatrixX3d CornerSections::controlsAt(size_t stretch, double t,
                                            const std::vector<Vector>& points) const {
    Eigen::MatrixX3d places(m_places.size(), 3);
    const bool isBent = m_stretches[stretch].isBent;
    const double way = isBent ? m_ways->wayTo(t) : 0;
    const SectionFrame frame = m_corners.at(t);
    for (size_t i = 0; i < m_places.size(); ++i) {
        // Stretches without a bend go through the same places and the same matrix, so that all
        // sections have control points that belong together.
        const Point at =
            isBent ? pointOf(m_places[i], stretch, way, points) : frame(m_places[i].onProfile(points));
        places.row(i) << at.x(), at.y(), at.z();
    }
    return m_controls * places;
}

/// Beside the shape, where corners cut it and on the way there.
double CornerSections::mostOff() {
    const zq_spline& section = *m_section;
    const double *const knot = section.knots.data() + section.degree - 1,
                        step = 1e-5 * (section.end() - section.start());
    std::vector<Place> looks;
    for (int i = 0; i < section.spans; ++i)
        for (const double into : {0.15, 0.55})
            if (auto place =
                    knot[i + 1] > knot[i] ? placeAt(std::lerp(knot[i], knot[i + 1], into)) : std::nullopt)
                looks.push_back(std::move(*place));
    double most = 0;
    for (size_t i = 0; i < m_stretches.size(); ++i)
        for (const double share : {0., 0.12, 0.5, 0.88, 1.}) {
            if (!m_stretches[i].isBent) continue;
            const RailCorners::Stretch& its = m_corners.stretches()[i];
            const double t = std::lerp(its.from, its.to, share), way = m_ways->wayTo(t);
            const std::vector<Vector> points = m_pointsAt(t);
            const Eigen::MatrixX3d controls = controlsAt(i, t, points);
            const auto onSection = [&](double u) {
                const PlaceOnSection on(section, u);
                Eigen::RowVector3d at = Eigen::RowVector3d::Zero();
                for (int k = 0; k <= section.degree; ++k)
                    at += on.shares[k] * controls.row((on.first + k) % controls.rows());
                return Point(at.x(), at.y(), at.z());
            };
            for (const Place& look : looks) {
                const Point at = onSection(look.u);
                // Only the distance square to the surface counts. A point that has merely moved
                // along the section or along the rail still lies in the shape.
                Vector normal = cross(onSection(look.u + step) - at, frameOf(look, i, way).along);
                if (normal.normalize())
                    most = std::max(most, std::abs(dot(at - pointOf(look, i, way, points), normal)));
            }
        }
    return most;
}

void CornerSections::at(double t, double* out, const Vector& move) const {
    const std::vector<Vector> points = m_pointsAt(t);
    // Then the profile's own points are written, three numbers each; otherwise `out` must have
    // room for the control points of the refined section.
    if (m_places.empty()) {
        SectionFrame frame = m_corners.at(t);
        frame.origin += move;
        for (const Vector& point : points) out = std::copy_n(frame(point).data(), 3, out);
        return;
    }
    const auto& stretches = m_corners.stretches();
    // Finds the last stretch that begins no later than t, so at a joint the later one is used, and
    // before the first one the first.
    const auto next = std::partition_point(stretches.begin() + 1, stretches.end(),
                                           [&](const RailCorners::Stretch& its) { return its.from <= t; });
    const Eigen::MatrixX3d controls = controlsAt(next - stretches.begin() - 1, t, points);
    // A periodic section gets its first control points again at the end: with 5 different ones,
    // the sixth is the first.
    for (int i = 0; i < m_section->cvCount(); ++i)
        for (int c = 0; c < 3; ++c) *out++ = controls(i % controls.rows(), c) + move[c];
}
