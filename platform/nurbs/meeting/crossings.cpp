/*
 * Parts a branch of the intersection of two surfaces where another branch crosses it, and makes
 * each part run along the product of the normals. At a crossing the surfaces touch, and the
 * product turns against a way that goes straight on. partedAtCrossings() walks the points, watches
 * for that change of side, and has Crossings find the exact place between the two points around
 * it.
 */
#include "nurbs/meeting/crossings.h"

#include <optional>

namespace nurbs {
namespace {

using Point = zq_xseg::Point;

class Crossings {
 public:
    Crossings(const SurfacePair& pair, const Ridge& ridge) : m_pair(pair), m_ridge(ridge) {}

    /// On an edge or a seam that leads through a crossing, rounding alone would tell where a branch ends.
    void endExactly(Point& end) const {
        const PairPlace x = placeOf(end);
        const Locus::Frame frame = m_pair.frameAt(x);
        // The sine grows from 0 at the crossing by about this rate, so the test compares
        // distances: with a rate of 0.5, an end at which the sine is above half of near() stays as
        // it is.
        if (frame.sine > near() * std::abs(m_pair.partingAt(x).rates[0])) return;
        PairPlace from = m_pair.from(), to = m_pair.to();
        // A parameter on its border is pinned there, so that the end can't leave the edge or seam.
        for (int i = 0; i < 4; ++i)
            if (x[i] == from[i] || x[i] == to[i]) from[i] = to[i] = x[i];
        const auto crossing = crossingAt(x, from, to, vectorOf(end.direction));
        if (crossing && length(vectorOf(crossing->place) - frame.place) <= near()) end = *crossing;
    }

    /// The crossing between two points of a branch.
    std::optional<Point> between(const Point& a, const Point& b) const {
        const PairPlace from = placeOf(a), to = placeOf(b);
        const double before = m_pair.frameAt(from).sine, behind = m_pair.frameAt(to).sine;
        PairPlace x;
        // The sine is taken to fall and rise evenly: 0.1 before and 0.3 behind put the first guess
        // at a quarter of the way.
        for (int i = 0; i < 4; ++i) x[i] = std::lerp(from[i], to[i], before / (before + behind));
        const Vector3 chord = vectorOf(b.place) - vectorOf(a.place), way = unit(chord);
        const auto crossing = crossingAt(x, m_pair.from(), m_pair.to(), way);
        if (!crossing) return {};
        // The climb may end at another crossing; only one strictly between the two points counts.
        const double run = dot(vectorOf(crossing->place) - vectorOf(a.place), way);
        return run > 0 && run < length(chord) ? crossing : std::nullopt;
    }

    /// Of the normals' product, along the branch. 0 where it tells nothing.
    int sideOf(const Point& point) const {
        const Locus::Frame frame = m_pair.frameAt(placeOf(point));
        if (!frame.crosses()) return 0;
        return dot(frame.direction, vectorOf(point.direction)) < 0 ? -1 : 1;
    }

 private:
    double near() const { return kSamePlace * m_pair.tolerance(); }

    std::optional<Point> crossingAt(PairPlace x, const PairPlace& from, const PairPlace& to,
                                    const Vector3& about) const {
        if (!(m_ridge.climb(x, from, to) <= m_pair.tolerance())) return {};
        const auto [directions, rates] = m_pair.partingAt(x);
        // The gap goes like rates[0] * s * s + rates[1] * t * t along the two directions, and is 0
        // on two lines only if the signs differ. Rates of 4 and -1 give t = 2 * s or -2 * s.
        if (!(rates[0] * rates[1] < 0)) return {};
        // On a saddle the surfaces don't part in two directions.
        const Vector3 aside = std::sqrt(-rates[0] / rates[1]) * directions[1];
        Vector3 way = unit(directions[0] + aside);
        const Vector3 other = unit(directions[0] - aside);
        if (std::abs(dot(other, about)) > std::abs(dot(way, about))) way = other;
        return m_pair.pointAt(m_pair.frameAt(x), dot(way, about) < 0 ? -1 * way : way);
    }

    const SurfacePair& m_pair;
    const Ridge& m_ridge;
};

/// What lies on one side, and how long it is: negative where it runs against the normals' product.
struct Part {
    std::vector<Point> points;
    double length = 0;
};

}  // namespace

std::vector<zq_xseg> partedAtCrossings(const SurfacePair& pair, const Ridge& ridge, zq_xseg branch) {
    const Crossings crossings(pair, ridge);
    std::vector<Point>& points = branch.points;
    if (!branch.closed) crossings.endExactly(points.front()), crossings.endExactly(points.back());
    std::vector<Part> parts(1);
    size_t known = 0;  // the last point whose side is
    int last = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        const int side = crossings.sideOf(points[i]);
        const auto crossing = side * last < 0 ? crossings.between(points[known], points[i]) : std::nullopt;
        if (crossing) {
            // Points without a side since the last known one make way for the crossing: with known
            // = 4 and i = 7, points 5 and 6 go. The crossing then ends this part and starts the
            // next.
            parts.back().points.resize(parts.back().points.size() - (i - known - 1));
            parts.back().points.push_back(*crossing);
            parts.push_back({{*crossing}});
        }
        parts.back().points.push_back(points[i]);
        if (side == 0) continue;
        // Lengths decide, not single points: 3 along the product and 0.2 against it leave the part
        // as it runs.
        parts.back().length += side * length(vectorOf(points[i].place) - vectorOf(points[known].place));
        known = i, last = side;
    }
    if (branch.closed && parts.size() > 1) {
        // The start of a closed branch is no crossing, so the last part goes on into the first,
        // without the point they share. Parts A, B, C become C with A, and B, all open.
        Part& first = parts.front();
        parts.back().points.insert(parts.back().points.end(), first.points.begin() + 1, first.points.end());
        first.points = std::move(parts.back().points);
        parts.pop_back();
        branch.closed = false;
    }
    std::vector<zq_xseg> all;
    for (Part& part : parts) {
        if (part.length < 0) turnRound(part.points);
        zq_xseg& its = all.emplace_back();
        its.points = std::move(part.points), its.closed = branch.closed;
    }
    return all;
}

}  // namespace nurbs
