/*
 * Cuts given curves at their kinks and joins those that run smoothly on into each other, so that
 * later work sees long smooth sources, then leads edges found on these back to the given curves.
 * The constructor cuts, `joinPieces` links the ends that `partners` has paired, and `settle`
 * translates an edge afterwards. `sources` and `origins` go by the same index throughout, and an
 * origin tells which stretch of a given curve a piece is. New curves belong to `m_parts`, to which
 * the sources merely point.
 */
#include "shapes/networks/smooth_sources.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "base/box_tree.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/segments.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// One end of a source, by its number: even ones are where it starts.
using End = size_t;
// The largest number there is, as the type has no sign. It has to be tested before an end is
// halved to find its source.
constexpr End kNone = -1;

// Derivatives follow the curve's own direction: at an odd end they point out of it, at an even one
// into it.
std::array<Vector, 4> derivativesOf(const std::vector<Source>& sources, End end) {
    const zq_spline& curve = *sources[end / 2].curve;
    return derivativesAt(curve, end % 2 ? curve.end() : curve.start());
}
Point placeOf(const std::vector<Source>& sources, End end) {
    return Point(derivativesOf(sources, end)[0]);
}

constexpr double kSmooth = 1e-4, kEven = 1e-3;
constexpr double kFlat = 100;  // a radius of more lengths counts as that

// The diagonal of its box, a rough scale for what counts as flat and not the length along the
// curve.
double lengthOf(const zq_spline& curve) {
    zq_mmbox box;
    return zq_box_get(&curve, &box) == 0 ? zq_v_dist(box.min, box.max, 3) : 0;
}

/// As one smooth curve does that was cut there: what only touches in its direction stays two.
bool runsOn(const std::vector<Source>& sources, End one, End other) {
    const Source &a = sources[one / 2], &b = sources[other / 2];
    if (a.isCrease != b.isCrease || a.isTangent != b.isTangent) return false;
    const double length = lengthOf(*a.curve);
    const auto in = derivativesOf(sources, one), out = derivativesOf(sources, other);
    // Two starts or two ends meet head on, so one of the curves has to be thought of as reversed:
    // its direction and its bend both change sign.
    const double speed[] = {in[1].length(), out[1].length()}, sign = one % 2 == other % 2 ? -1 : 1;
    const Vector turn = sign * out[1] / speed[1] - in[1] / speed[0],
                 bends[] = {cross(in[1], in[2]) / std::pow(speed[0], 3),
                            sign * cross(out[1], out[2]) / std::pow(speed[1], 3)};
    return turn.length() < kSmooth &&
           (bends[1] - bends[0]).length() <=
               kEven * std::max(bends[0].length() + bends[1].length(), 1 / (kFlat * length)) &&
           bendAsOne(a.neighbour, b.neighbour, placeOf(sources, one), length);
}

// `one` and `other` number sources here, not ends.
bool isCrossed(const std::vector<Source>& sources, const Point& place, size_t one, size_t other, double gap) {
    for (size_t i = 0; i < sources.size(); ++i) {
        double t[2];
        if (i != one && i != other && zq_pt_on_bs_eps(place.data(), sources[i].curve, 2 * gap, t) > 0)
            return true;
    }
    return false;
}

/// Of each end the one that goes on there.
std::vector<End> partners(const std::vector<Source>& sources, double gap) {
    std::vector<End> all(2 * sources.size(), kNone);
    std::vector<Point> places;
    std::vector<qx::Box> boxes;
    for (End end = 0; end < all.size(); ++end) {
        const Point& at = places.emplace_back(placeOf(sources, end));
        // Boxes reach one way from their places, and two of them overlap where no coordinate
        // differs by more than the gap. That finds candidates; the distance is tested after it.
        boxes.emplace_back(at, at + Vector(gap, gap, gap));
    }
    const auto touch = [](const qx::Box& a, const qx::Box& b) { return a.overlaps(b); };
    qx::BoxTree(boxes).forPairs(touch, [&](int one, int other) {
        // Much nearer than the gap: ends that are merely close stay apart. Both ends of one source
        // aren't paired either, and a third source passing there keeps the junction open. That
        // test goes through all sources, so it comes last.
        const double near = exactGap(gap, *sources[one / 2].curve) / 10;
        if (one / 2 != other / 2 && distance(places[one], places[other]) < near &&
            runsOn(sources, one, other) && !isCrossed(sources, places[one], one / 2, other / 2, gap))
            all[one] = other, all[other] = one;
    });
    return all;
}

}  // namespace

bool bendAsOne(const zq_surface* one, const zq_surface* other, const Point& place, double length) {
    // Two that are both missing count as the same; one missing alone doesn't.
    if (one == other || !one || !other) return one == other;
    std::optional<JointGround> grounds[2];
    for (const bool second : {false, true}) {
        double uv[2];
        const zq_surface& its = second ? *other : *one;
        if (zq_cls_pt_srf(&its, place.data(), uv) == 1)
            grounds[second] = groundOn(its, uv, JointOrder::Curvature);
        if (!grounds[second]) return false;
    }
    const auto& [a, b] = grounds;
    if (cross(a->normal, b->normal).length() > kSmooth) return false;
    // Normals may point against each other, as faces can be turned either way. One height is then
    // looked at from behind, or equal bends would seem opposite.
    const SurfaceHeight height = dot(a->normal, b->normal) < 0 ? b->height.fromBehind() : b->height;
    const double most = kEven * std::max({a->height.strongest(), height.strongest(), 1 / (kFlat * length)});
    const Vector x = a->normal.orthogonalVector(), y = cross(a->normal, x);
    return std::ranges::all_of(std::array{x, y}, [&](const Vector& way) {
        return (a->height.second(way) - height.second(way)).length() <= most;
    });
}

void takeStretches(Edge& whole, const Edge& one, const Edge& other) {
    // Shares of a ring start again at 1, so the distance is taken without whole turns: from 1 to 0
    // is none.
    const auto off = [](const Edge& a, const Edge& b) { return std::abs(std::remainder(b.from - a.to, 1)); };
    const bool isFirst = off(one, other) <= off(other, one);
    whole.from = isFirst ? one.from : other.from;
    // This may pass 1: 0.8 to 1 and 0 to 0.3 become 0.8 to 1.3.
    whole.to = whole.from + (one.to - one.from) + (other.to - other.from);
}

SmoothSources::SmoothSources(const std::vector<Source>& whole, double gap) {
    for (size_t i = 0; i < whole.size(); ++i) {
        const zq_spline& curve = *whole[i].curve;
        const int number = static_cast<int>(i);
        std::vector<double> cuts = nurbs::kinks(&curve, kRunsOn);
        // The end closes the last piece. Without kinks the list stays empty, and the given curve
        // is used uncopied, so its owner has to keep it.
        if (!cuts.empty()) cuts.push_back(curve.end());
        double from = curve.start();
        for (const double to : cuts) {
            m_parts.emplace_back(MC_bs_segment(from, to, &curve));
            sources.push_back(
                {m_parts.back().get(), whole[i].neighbour, whole[i].isCrease, whole[i].isTangent});
            const double length = curve.end() - curve.start();
            // By shares of the parameters: a curve from 0 to 10 with a kink at 4 gives 0 to 0.4
            // and 0.4 to 1.
            origins.push_back({{number, (from - curve.start()) / length, (to - curve.start()) / length}});
            from = to;
        }
        if (cuts.empty()) sources.push_back(whole[i]), origins.push_back({{number, 0, 1}});
    }
    joinPieces(gap);
}

void SmoothSources::settle(Edge& edge, size_t source) const {
    const std::vector<Origin>& its = origins[source];
    std::optional<Edge> found;
    const bool isAll = its.size() == 1;
    std::vector<Origin> round = its;  // a ring's edges go on over its seam
    for (Origin next : its) {
        next.start += 1, next.end += 1;
        if (!isAll) round.push_back(next);
    }
    for (const Origin& origin : round) {
        const double from = isAll ? edge.from : std::max(edge.from, origin.start),
                     to = isAll ? edge.to : std::min(edge.to, origin.end);
        // All given curves the edge runs along are noted here, before the next line passes over
        // those with a higher number.
        if (to - from > kSamePlace * (origin.end - origin.start)) edge.curves.insert(origin.number);
        // The lowest number wins, whatever order the pieces were joined in.
        if ((!isAll && to - from < kSamePlace) || (found && found->source < origin.number)) continue;
        const auto onCurve = [&](double share) {
            return origin.from +
                   (share - origin.start) / (origin.end - origin.start) * (origin.to - origin.from);
        };
        Edge stretch;
        // A piece joined backwards has from > to. If it fills 0.5 to 1 and runs from 1 to 0, an
        // edge from 0.6 to 0.75 lies at 0.8 and 0.5, so these are swapped.
        std::tie(stretch.from, stretch.to) = std::minmax({onCurve(from), onCurve(to)});
        stretch.source = origin.number;
        // Given as a copy, as `stretch` is also written to: its new start would spoil the length
        // still to be read.
        if (found && found->source == origin.number) takeStretches(stretch, Edge(stretch), *found);
        found = stretch;
    }
    edge.source = its[0].number;
    if (found) edge.source = found->source, edge.from = found->from, edge.to = found->to;
}

void SmoothSources::joinPieces(double gap) {
    const std::vector<End> next = partners(sources, gap);
    std::vector<char> isGone(sources.size()), isDone(sources.size());
    std::vector<End> firsts;
    // Open ends go first, so a chain is walked from one end to the other and not begun in its
    // middle.
    for (End end = 0; end < next.size(); ++end)
        if (next[end] == kNone) firsts.push_back(end);
    for (End end = 0; end < next.size(); end += 2) firsts.push_back(end);  // what is left then are rings
    for (const End first : firsts) {
        // Nothing follows at the far end of this source, so it stays as it is.
        if (isDone[first / 2] || next[first ^ 1] == kNone) continue;
        ZqOwned<zq_spline> whole;
        std::vector<Origin> its;
        // `start` is where a source is entered and `start ^ 1` where it is left, whose partner is
        // where the next one is entered. A ring stops at its first source, which is done by then.
        for (End start = first; start != kNone && !isDone[start / 2]; start = next[start ^ 1]) {
            const size_t i = start / 2;
            const zq_spline& curve = *sources[i].curve;
            ZqOwned<zq_spline> piece(MC_bs_segment(curve.start(), curve.end(), &curve));
            Origin origin = origins[i][0];
            if (start % 2) zq_bs_dir_rev(piece.get()), std::swap(origin.from, origin.to);
            origin.start = whole ? whole->end() : 0;
            // Pieces get parameters as long as they are, one behind the other: lengths of 3 and 1
            // give 0 to 3 and 3 to 4, and as shares in the end 0 to 0.75 and 0.75 to 1.
            origin.end = origin.start + EvenSpeed(*piece).length();
            zq_bs_chv_ln(piece.get(), origin.start, origin.end);
            its.push_back(origin);
            // The first source stands for the whole chain, so other neighbours are gathered there.
            if (sources[i].neighbour != sources[first / 2].neighbour)
                sources[first / 2].nextNeighbours.push_back(sources[i].neighbour);
            isGone[i] = i != first / 2, isDone[i] = true;
            if (whole) {
                Vertex& joint = joints.emplace_back();
                joint.at = placeOf(sources, start), joint.sources = {its.end()[-2].number, origin.number};
                zq_bs_tmerge(whole.get(), piece.get());
            } else {
                whole = std::move(piece);
            }
        }
        // The first end has a partner just in a ring, which has one joint more, where it closes.
        if (next[first] != kNone) {
            Vertex& joint = joints.emplace_back();
            joint.at = placeOf(sources, first), joint.sources = {its.back().number, its.front().number};
        }
        for (Origin& origin : its) origin.start /= whole->end(), origin.end /= whole->end();
        // Replaced after the walk, since `placeOf` still needs the old curve for the joints.
        sources[first / 2].curve = m_parts.emplace_back(std::move(whole)).get();
        origins[first / 2] = std::move(its);
    }
    // Both lists lose the same places, or `settle` would read the origins of another source. The
    // counters are captured by reference, so they go on even if the predicate is copied.
    size_t source = 0, origin = 0;
    std::erase_if(sources, [&](const Source&) { return isGone[source++]; });
    std::erase_if(origins, [&](const auto&) { return isGone[origin++]; });
}

}  // namespace curvenet
