/*
 * Leads sections along a rail so that they stand across a second curve, the spine. SpineSides cuts
 * both at their corners and notes which side of the spine leads each side of the rail; where no
 * orderly pairing is found, the whole spine leads. SpineFrames asks it for the side at a place of
 * the rail, drops that place onto the side and turns the frame found there towards the rail.
 * framesAcrossSpine wraps this as a function of parameter and side.
 */
#include "shapes/sweeps/spine_sides.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

namespace {

bool isRing(const zq_spline& curve) {
    return zq_q_bs_clsd(&curve) == 1;
}
bool goesRound(const zq_spline& curve) {
    constexpr double kSeen = 2e-3;  // radians, as for other corners
    return isRing(curve) && MC_turn_at_seam(curve).length() <= kSeen;
}

/// A ring with corners begins in one, so that each of its sides is in one piece.
ZqOwned<zq_spline> begunInCorner(const zq_spline& spine) {
    ZqOwned<zq_spline> begun(MC_without_rests(spine));
    const std::vector<double> corners = MC_corners_along(*begun);
    // A ring that already begins in a corner doesn't go round and keeps its start, as do open
    // curves and rings without corners.
    if (corners.empty() || !goesRound(*begun)) return begun;
    if (begun->form == ZQ_FORM_OPEN) zq_set_form_bs_value(begun.get(), ZQ_FORM_CLOSED);
    MO_bs_open_at(begun.get(), corners.front());
    return begun;
}

// Cuts at the corners between the ends: a square that begins in a corner has three of them inside,
// which makes four sides.
std::vector<ZqOwned<zq_spline>> sidesOf(const zq_spline& spine) {
    std::vector<double> ends = MC_corners_along(spine);
    ends.insert(ends.begin(), spine.start()), ends.push_back(spine.end());
    std::vector<ZqOwned<zq_spline>> sides;
    for (size_t i = 1; i < ends.size(); ++i) sides.emplace_back(zq_bs_trim(ends[i - 1], ends[i], &spine));
    return sides;
}

/// They follow each other on the spine as they do on the rail, in either direction.
bool followEachOther(const std::vector<size_t>& leads, size_t count, bool isRound) {
    const auto isStep = [&](size_t from, size_t to) {
        return to == from + 1 || (isRound && to == 0 && from + 1 == count);
    };
    // On a ring of four sides, 2, 3, 0, 1 runs ahead and 1, 0, 3, 2 runs back. A side that leads
    // twice in a row, as in 1, 1, fails both.
    bool ahead = true, back = true;
    for (size_t i = 1; i < leads.size(); ++i)
        ahead &= isStep(leads[i - 1], leads[i]), back &= isStep(leads[i], leads[i - 1]);
    return ahead || back;
}

}  // namespace

SpineSides::SpineSides(const zq_spline& rail, const zq_spline& spine)
    : m_rail(rail),
      m_spine(begunInCorner(spine)),
      m_corners(MC_corners_along(rail)),
      m_goesRound(goesRound(rail)),
      m_sides(sidesOf(*m_spine)) {
    pairSides();
    // Without a pairing the whole spine becomes the only side, so that the 0 from sideAt still
    // names one.
    if (!m_leads.empty()) return;
    m_sides.clear();
    m_sides.emplace_back(zq_bs_copy(m_spine.get()));
}

/// By what is nearest to the middle of each.
void SpineSides::pairSides() {
    if (m_corners.empty() || m_sides.size() < 2) return;
    const auto nearestTo = [&](double t) {
        const Point place = nurbs::pointAt(m_rail, t);
        size_t nearest = 0;
        double least = HUGE_VAL;
        for (size_t i = 0; i < m_sides.size(); ++i) {
            double foot = 0;
            if (zq_cls_pt_bs(m_sides[i].get(), place.data(), &foot) != 1) continue;
            const double away = distance(nurbs::pointAt(*m_sides[i], foot), place);
            if (away < least) least = away, nearest = i;
        }
        return nearest;
    };
    std::vector<double> ends = m_corners;
    ends.insert(ends.begin(), m_rail.start()), ends.push_back(m_rail.end());
    std::vector<size_t> leads;
    for (size_t i = 1; i < ends.size(); ++i) leads.push_back(nearestTo(std::midpoint(ends[i - 1], ends[i])));
    // The seam lies within a side here, so the first and last pieces are one side and the longer
    // one decides. With corners at 0.2 and 0.6 of 0 to 1, the last piece, 0.4 long, overrules the
    // first, 0.2 long, and two leads remain.
    if (m_goesRound) {
        const bool isLastLonger = ends.end()[-1] - ends.end()[-2] > ends[1] - ends[0];
        leads[0] = isLastLonger ? leads.back() : leads[0], leads.pop_back();
    }
    // A ring has to use as many sides as the spine has. An open rail may pass only some, but its
    // ends must be nearest to the same sides as its outer pieces.
    const bool areAll = isRing(m_rail) ? leads.size() == m_sides.size()
                                       : nearestTo(m_rail.start()) == leads.front() &&
                                             nearestTo(m_rail.end()) == leads.back();
    if (areAll && followEachOther(leads, m_sides.size(), isRing(*m_spine))) m_leads = std::move(leads);
}

size_t SpineSides::sideAt(double t, Side side) const {
    if (m_leads.empty()) return 0;
    const auto next =
        side == Side::Left ? std::ranges::lower_bound(m_corners, t) : std::ranges::upper_bound(m_corners, t);
    // Exactly in a corner, Left gives the side before it and Right the one after. The remainder
    // takes what lies behind the last corner of a round rail back to lead 0.
    return m_leads[static_cast<size_t>(next - m_corners.begin()) % m_leads.size()];
}

namespace {

class SpineFrames {
 public:
    SpineFrames(const zq_spline& rail, const zq_spline& spine, RailWay::Turns turns)
        : m_rail(rail),
          m_sides(rail, spine),
          m_frames(m_sides.spine()),
          m_hasSide(MC_nearest_pair(rail, spine).distance > 1e-3 * m_frames.length()) {
        for (const auto& side : m_sides.sides()) m_ways.emplace_back(*side, turns);
    }

    RailFrame at(double t, Side side) const {
        const Point at = nurbs::pointAt(m_rail, t);
        const size_t lead = m_sides.sideAt(t, side);
        const double foot = m_ways[lead].footOf(at);
        // At the end of a side the frame is taken from the left, or it would already follow the
        // next side.
        const bool isAtEnd = foot >= m_sides.sides()[lead]->end();
        RailFrame frame = m_ways[lead].eased(m_frames.at(foot, isAtEnd ? Side::Left : Side::Right), foot);
        Vector aside = at - frame.origin;
        aside -= frame.along * dot(aside, frame.along);
        // What is left of the way from spine to rail is square to the spine and becomes x. If it
        // vanishes, the eased frame keeps its own x and y.
        if (m_hasSide && aside.normalize()) frame.x = aside, frame.y = cross(frame.along, aside);
        frame.origin = at;
        return frame;
    }

 private:
    const zq_spline& m_rail;
    const SpineSides m_sides;
    const RailFrames m_frames;
    std::vector<RailWay> m_ways;  ///< of the spine's sides
    const bool m_hasSide;         ///< what winds about its spine keeps a side to it, unless both touch
};

}  // namespace

RailCorners::Frames framesAcrossSpine(const zq_spline& rail, const zq_spline& spine, RailWay::Turns turns) {
    return [frames = std::make_shared<const SpineFrames>(rail, spine, turns)](double t, Side side) {
        return frames->at(t, side);
    };
}
