/*
 * Splits surfaces at creases, inner poles and, on request, smooth joints, and merges branches
 * found between the pieces into longer ones. The constructor gathers cuts for u and v, then
 * divides a copy of the surface across u and each strip across v. The joining works in place on a
 * header and compares the parameters of branch points with those same cuts to tell where a branch
 * meets an edge. It drops doubles first, then touches at branch ends, and only then chains what is
 * left end to end.
 */
#include "nurbs/meeting/smooth_parts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <list>
#include <numeric>
#include <span>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/meeting/arcs.h"
#include "nurbs/meeting/locus.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"

namespace nurbs {

namespace {

/// By halves, so that nothing is copied often. `cuts` has both ends.
void cutUp(ZqOwned<zq_surface> surface, bool v, std::span<const double> cuts,
           std::vector<ZqOwned<zq_surface>>& parts) {
    if (cuts.size() == 2) return parts.push_back(std::move(surface));
    // Both halves keep the middle cut as a border: of cuts 0, 1, 2, 3 the first goes on with 0, 1,
    // 2 and the second with 2, 3. The lower half is done first, so parts come out in rising order.
    // A call needs at least two cuts to come to an end.
    const size_t middle = cuts.size() / 2;
    // The copy has to be taken before the original is cut down to its own half.
    ZqOwned<zq_surface> behind(zq_copy(surface.get()));
    partIn(*surface, v, cuts.front(), cuts[middle]);
    partIn(*behind, v, cuts[middle], cuts.back());
    cutUp(std::move(surface), v, cuts.first(middle + 1), parts);
    cutUp(std::move(behind), v, cuts.subspan(middle), parts);
}

/// Values of v, or u, inside the surface where it shrinks to a point, as a ring that passes through itself does on its axis: the other
/// parameter moves places there the other way round.
std::vector<double> innerPoles(const zq_surface& surface, bool v) {
    const SurfaceView view(surface);
    const zq_surface::Direction &along = v ? surface.v : surface.u, &across = v ? surface.u : surface.v;
    // Gives the place at `t` and a share of the way across, with the first derivative by the other
    // parameter. That derivative vanishes at a pole and points the other way behind it.
    const auto at = [&](double t, double share) {
        std::array<Vector3, 3> d = {};
        const double other = std::lerp(across.start(), across.end(), share);
        evaluate(view, v ? other : t, v ? t : other, 1, d[0].data());
        return std::pair{d[0], d[v ? 1 : 2]};
    };
    // A derivative that turns round at one share proves no pole yet: nine places across must
    // coincide. What still counts as equal grows with the coordinates and with the distance from
    // the surface's start.
    const auto isPole = [&](double t) {
        constexpr int kSteps = 8;
        const auto [first, move] = at(t, 0);
        double size = 0;
        for (int i = 1; i <= kSteps; ++i)
            size = std::max(size, length(at(t, static_cast<double>(i) / kSteps).first - first));
        return size <= 1e-12 * (length(first) + length(first - at(along.start(), 0).first));
    };
    std::vector<double> poles;
    // So many samples fall on each span, six for a cubic, all halfway across the other direction.
    const int steps = 2 * along.degree;
    double from = along.start();
    Vector3 last = at(from, 0.5).second;
    for (int span = along.degree - 1; span < along.degree - 1 + along.spans; ++span)
        for (int i = 1; i <= steps; ++i) {
            double to = std::lerp(along.knots[span], along.knots[span + 1], static_cast<double>(i) / steps);
            const Vector3 next = at(to, 0.5).second;
            // Skipping leaves `from` and `last` at the sample before, so a pole right on a sample
            // is still enclosed by the next one. If `last` is zero, the first derivative that is
            // not takes its place without a search.
            if (length(next) <= 1e-6 * length(last)) continue;  // on a pole, perhaps: the next one tells
            // The halving below moves `to`, but the next sample has to start from here.
            const double after = to;
            if (dot(last, next) < 0) {
                // The derivative at `from` keeps pointing the way of `last`, and at `to` it does
                // not, so the turn stays between them.
                for (int halvings = 0; halvings < 60; ++halvings) {
                    const double middle = 0.5 * (from + to);
                    (dot(last, at(middle, 0.5).second) > 0 ? from : to) = middle;
                }
                // A pole on the border needs no cut: it would only split off a part without width.
                const bool isInside = to > along.start() + ZQ_tol_knot && to < along.end() - ZQ_tol_knot;
                if (isInside && isPole(to)) poles.push_back(to);
            }
            from = after, last = next;
        }
    return poles;
}

// Finds inner knots repeated as often as the degree, each at its last repeat. For a cubic with
// knots 0 0 0 1 1 1 2 2 2 and four spans, `i` runs from 3 to 5, and only knots[5] equals knots[3],
// which gives 1. In degree 1 each knot would equal itself, so that is left out.
std::vector<double> jointsOf(const zq_surface::Direction& direction) {
    std::vector<double> joints;
    const int degree = direction.degree;
    for (int i = degree; i < degree - 1 + direction.spans && degree > 1; ++i)
        if (direction.knots[i] == direction.knots[i - degree + 1]) joints.push_back(direction.knots[i]);
    return joints;
}

}  // namespace

SmoothParts::SmoothParts(const zq_surface& surface, bool atJoints) {
    for (const bool v : {false, true}) {
        const zq_surface::Direction& direction = v ? surface.v : surface.u;
        cuts[v] = creases(surface, v);
        for (const auto& others :
             {innerPoles(surface, v), atJoints ? jointsOf(direction) : std::vector<double>()})
            cuts[v].insert(cuts[v].end(), others.begin(), others.end());
        // The test for doubles takes the difference without its sign, so it holds only for sorted
        // values.
        std::ranges::sort(cuts[v]);
        const auto isSame = [](double a, double b) { return b - a <= ZQ_tol_knot; };
        cuts[v].erase(std::ranges::unique(cuts[v], isSame).begin(), cuts[v].end());
        // The ends come in after doubles are gone, so that they stay exactly the surface's own.
        cuts[v].insert(cuts[v].begin(), direction.start());
        cuts[v].push_back(direction.end());
    }
    // Leaves `parts` empty, which is how `isWhole` knows a surface without inner cuts.
    if (cuts[0].size() == 2 && cuts[1].size() == 2) return;
    std::vector<ZqOwned<zq_surface>> strips;
    cutUp(ZqOwned<zq_surface>(zq_copy(&surface)), false, cuts[0], strips);
    // Parts lie strip by strip: with two strips in u and three pieces in v, 0 to 2 belong to the
    // first strip and 3 to 5 to the second.
    for (ZqOwned<zq_surface>& strip : strips) cutUp(std::move(strip), true, cuts[1], parts);
}

namespace {

// Numbers the four parameters of a point from 0 to 3: u and v on the first surface, then on the
// second. `m_cuts` has the same order and only points to the cuts, so both SmoothParts must
// outlive this object.
class Joining {
 public:
    Joining(zq_Hsegs& header, const SmoothParts& first, const SmoothParts& second)
        : m_header(header), m_cuts{&first.cuts[0], &first.cuts[1], &second.cuts[0], &second.cuts[1]} {}

    void run() {
        // Each segment is compared with those already kept, so the first of several equal ones
        // stays.
        for (zq_xseg& segment : m_header.segments)
            if (!isKnown(segment)) m_found.push_back(std::move(segment));
        // Waits until all segments are in the list, since the longer one may come after the
        // shorter.
        std::erase_if(m_found, [this](const zq_xseg& segment) { return isEndOfLonger(segment); });
        // This has to happen before joining, while the places where branches stop at an edge are
        // still ends of segments.
        auto& touches = m_header.touches;
        // What a branch ends in on one side of an edge may look like a touch from the other.
        std::erase_if(touches, [&](const zq_xtouch& t) {
            return std::ranges::any_of(m_found, [&](const zq_xseg& s) {
                return isNear(t.point, s.points.front().place) || isNear(t.point, s.points.back().place);
            });
        });
        // Only later segments need a look: an earlier one is left when it is closed or nothing in
        // the list continues it.
        for (auto segment = m_found.begin(); segment != m_found.end(); ++segment)
            while (extend(segment)) {
            }
        m_header.segments.assign(std::move_iterator(m_found.begin()), std::move_iterator(m_found.end()));
        for (size_t i = 0; i < touches.size(); ++i)
            touches.erase(
                std::remove_if(touches.begin() + static_cast<ptrdiff_t>(i) + 1, touches.end(),
                               [&](const zq_xtouch& t) { return isNear(t.point, touches[i].point); }),
                touches.end());
    }

 private:
    using Point = zq_xseg::Point;

    bool isNear(const double* a, const double* b) const {
        return zq_v_dist(a, b, 3) <= 4 * m_header.tolerance;
    }
    static double parameter(const Point& p, int i) { return i < 2 ? p.uv1[i] : p.uv2[i - 2]; }
    static bool isSame(double a, double b) { return std::abs(a - b) <= ZQ_tol_knot; }
    bool isOnCut(const Point& p, int i) const {
        return std::ranges::any_of(*m_cuts[i], [&](double cut) { return isSame(parameter(p, i), cut); });
    }
    // The surface's own borders are left out, so nothing is joined across them.
    bool isOnEdge(const Point& p, int i) const {
        const double t = parameter(p, i);
        return isOnCut(p, i) && !isSame(t, m_cuts[i]->front()) && !isSame(t, m_cuts[i]->back());
    }
    // Borders count here, unlike in `isOnEdge`, because a branch along a seam is found twice as
    // well.
    bool isAlongCut(const zq_xseg& segment) const {
        const Point& start = segment.points.front();
        for (int i = 0; i < 4; ++i)
            if (isOnCut(start, i) && std::ranges::all_of(segment.points, [&](const Point& p) {
                    return isSame(parameter(p, i), parameter(start, i));
                }))
                return true;
        return false;
    }
    /// Whether the other one has the place after a share of a segment.
    bool hasPlace(const zq_xseg& segment, double share, const zq_xseg& other) const {
        double domain[2], t;
        zq_domain(segment.space, domain);
        const Vector3 place = CurveView(segment.space).at(std::lerp(domain[0], domain[1], share));
        return zq_cls_pt_crv(other.space, place.data(), &t) &&
               isNear(CurveView(other.space).at(t).data(), place.data());
    }
    /// The part on the other side of an edge has the same branch. Rings that touch in a pole have the same ends, and differ in between.
    bool isKnown(const zq_xseg& segment) const {
        if (!isAlongCut(segment)) return false;
        const double* a = segment.points.front().place;
        const double* b = segment.points.back().place;
        return std::ranges::any_of(m_found, [&](const zq_xseg& other) {
            const double* c = other.points.front().place;
            const double* d = other.points.back().place;
            // Lengths and ends, in either direction, are compared first; the search for the
            // closest point runs only for pairs that pass.
            const double lengths = segment.points.back().length - other.points.back().length;
            return isAlongCut(other) && std::abs(lengths) <= 4 * m_header.tolerance &&
                   ((isNear(a, c) && isNear(b, d)) || (isNear(a, d) && isNear(b, c))) &&
                   hasPlace(segment, 0.5, other);
        });
    }

    /// Beside a tip all parts that end there lie together. So each of them meets what comes to it, though that only goes on over one.
    bool isEndOfLonger(const zq_xseg& segment) const {
        return isAlongCut(segment) && std::ranges::any_of(m_found, [&](const zq_xseg& other) {
                   // The difference must exceed the tolerance, which also keeps a segment from
                   // matching itself.
                   const double longer = other.points.back().length - segment.points.back().length;
                   return isAlongCut(other) && longer > 4 * m_header.tolerance &&
                          std::ranges::all_of(std::array{0.0, 0.5, 1.0},
                                              [&](double share) { return hasPlace(segment, share, other); });
               });
    }

    // For a range from 0 to 1, parameters 0 and 1 on two sides of a seam differ by 1, far above
    // the 0.01 allowed.
    bool leaps(const Point& a, const Point& b, int i) const {
        return std::abs(parameter(a, i) - parameter(b, i)) > 0.01 * (m_cuts[i]->back() - m_cuts[i]->front());
    }
    /// Both lie on one edge, and not on two sides of a seam or a pole of either surface.
    bool isJoint(const Point& a, const Point& b) const {
        constexpr int kAll[] = {0, 1, 2, 3};
        if (!isNear(a.place, b.place) || std::ranges::any_of(kAll, [&](int i) { return leaps(a, b, i); }))
            return false;
        return std::ranges::any_of(
            kAll, [&](int i) { return isOnEdge(a, i) && isSame(parameter(a, i), parameter(b, i)); });
    }

    /// Joins another one, which goes, to a segment's end or start. False when none continues it.
    bool extend(std::list<zq_xseg>::iterator segment) {
        std::vector<Point>& points = segment->points;
        segment->closed |= points.size() > 2 && isJoint(points.back(), points.front());
        if (segment->closed) return false;
        for (auto other = std::next(segment); other != m_found.end(); ++other) {
            if (other->closed || other->tangent != segment->tangent) continue;
            const Point &first = other->points.front(), &last = other->points.back();
            // Turns both so that the joint lies at the end of this segment and the start of the
            // other, the only arrangement that `append` takes.
            if (isJoint(points.front(), first) || isJoint(points.front(), last)) reverse(*segment);
            if (isJoint(points.back(), last)) reverse(*other);
            if (!isJoint(points.back(), other->points.front())) continue;
            append(*segment, *other);
            m_found.erase(other);
            return true;
        }
        return false;
    }

    static void append(zq_xseg& segment, zq_xseg& other) {
        const double length = segment.points.back().length;
        // Lengths run on from the end of the first piece. The first point of the added piece is
        // kept, so the joint appears twice.
        for (Point& p : other.points) p.length += length, segment.points.push_back(p);
        zq_curve* const own[] = {segment.curve1, segment.curve2, segment.space};
        zq_curve* const more[] = {other.curve1, other.curve2, other.space};
        for (int i = 0; i < 3; ++i) {
            double before[2], added[2];
            // The added curve is moved to start where the own one ends: after 0 to 2, a piece from
            // 5 to 6 becomes 2 to 3.
            zq_domain(own[i], before), zq_domain(more[i], added);
            zq_crv_chv_ln(more[i], before[1], before[1] + added[1] - added[0]);
            zq_crv_combine(own[i], more[i]);
        }
    }

    zq_Hsegs& m_header;
    // A list, because `extend` erases other elements while `run` holds an iterator to the current
    // one.
    std::list<zq_xseg> m_found;
    const std::vector<double>* const m_cuts[4];
};

}  // namespace

void reverse(zq_xseg& segment) {
    // Read before the points turn, while the last one still has the full length. Lengths 0, 1, 4
    // become 4, 1, 0 by turning and then 0, 3, 4, so they rise from zero again.
    const double length = segment.points.back().length;
    turnRound(segment.points);
    for (zq_xseg::Point& p : segment.points) p.length = length - p.length;
    for (zq_curve* curve : {segment.curve1, segment.curve2, segment.space}) zq_crv_dir_rev(curve);
}

void joinOverEdges(zq_Hsegs& header, const SmoothParts& first, const SmoothParts& second) {
    Joining(header, first, second).run();
}

}  // namespace nurbs
