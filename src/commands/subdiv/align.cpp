/*
 * Puts vertices of a subdivision cage onto a curve or a surface, as two commands built alike. A
 * run takes the starts through CageMoves::begin, carries them into world space, finds targets
 * there and hands them in the body's space to CageMoves::finish. As begin keeps the starts of
 * vertices that nobody else has moved, another run works from the same starts and not from its own
 * result. On a curve, vertices go to closest places or are spread as a row; on a surface, to
 * closest places or along an axis.
 */
#include "commands/subdiv/align.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <utility>

#include "base/linear/matrix.h"
#include "base/rounding.h"
#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/meeting/intersect.h"
#include "scene/places/world_matrices.h"

using qxDMD::Subdiv;
using qxGeom::kNone;
using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

const CommandRow curveRow(AlignCageToCurve::kNumber, kPlainCommand, makeCommand<AlignCageToCurve>);
const CommandRow surfaceRow(AlignCageToSurface::kNumber, kPlainCommand, makeCommand<AlignCageToSurface>);

std::vector<Point> through(std::vector<Point> points, const AffineMatrix& matrix) {
    for (Point& point : points) point = point * matrix;
    return points;
}

}  // namespace

template class CommandOf<AlignCageToCurve>;
template class CommandOf<AlignCageToSurface>;

// ---- Curves

int AlignCageToCurve::validate() const {
    return curve.empty() || parts->vertices.empty() ? -1 : CommandOf::validate();
}

namespace {

bool areJoined(const Subdiv::Cage& cage, int32_t a, int32_t b) {
    return cage.find(a, b) != kNone || cage.find(b, a) != kNone;
}
// Looks for two in succession without an edge between them. Lists of none or one hold no such pair
// and pass, so inRow returns an empty list before it needs a front.
bool isRow(const Subdiv::Cage& cage, const std::vector<int32_t>& vertices) {
    const auto areApart = [&](int32_t a, int32_t b) { return !areJoined(cage, a, b); };
    return std::ranges::adjacent_find(vertices, areApart) == vertices.end();
}

/// As edges lead from one to the next, in whichever order they were picked. As picked where that is no single row or ring.
std::vector<int32_t> inRow(const Subdiv::Cage& cage, const std::vector<int32_t>& picked) {
    if (isRow(cage, picked)) return picked;
    std::map<int32_t, std::vector<int32_t>> beside;
    for (const int32_t v : picked) beside[v];
    for (auto& [v, its] : beside)
        cage.eachFrom(v, [&](int32_t e) {
            // An edge that arrives at v is looked at as well as one that leaves, since a border
            // neighbour may have just that one. Inner neighbours turn up twice, so count keeps
            // them single.
            for (const int32_t other : {cage.to(e), cage.from(cage.previous(e))})
                if (beside.contains(other) && !std::ranges::count(its, other)) its.push_back(other);
        });
    const auto isEnd = [&](int32_t v) { return beside[v].size() < 2; };
    // The first end in the order of the picks starts the row; a ring has none and starts at the
    // first pick. With edges 2-3 and 3-4, the picks 4, 2, 3 become 4, 3, 2.
    const auto first = std::ranges::find_if(picked, isEnd);
    std::vector<int32_t> row{first == picked.end() ? picked.front() : *first};
    for (bool goesOn = true; goesOn;) {
        const std::vector<int32_t> next = beside[row.back()];
        // A third neighbour means a fork. With two at most, the walk can come back to nothing but
        // its front, so the loop ends.
        if (next.size() > 2) return picked;
        const auto isNew = [&](int32_t v) { return row.size() == 1 || v != row[row.size() - 2]; };
        const auto found = std::ranges::find_if(next, isNew);
        goesOn = found != next.end() && *found != row.front();
        if (goesOn) row.push_back(*found);
    }
    return row.size() == picked.size() ? row : picked;
}

/// Edges lead from each vertex to the next, and from the last to the first.
bool isRing(const Subdiv::Cage& cage, const std::vector<int32_t>& vertices) {
    // Two vertices would pass by the one edge between them, as last and first.
    if (vertices.size() < 3 || !areJoined(cage, vertices.back(), vertices.front())) return false;
    return isRow(cage, vertices);
}

/// Which place of a ring is the first one, and which way they follow: as near to the starts as can be, wherever these lie.
std::vector<Point> turnedTo(const std::vector<Point>& starts, const std::vector<Point>& ring) {
    const size_t count = ring.size();
    std::vector<Point> turned(count), best;
    double least = 1e300;
    for (const bool isBack : {false, true})
        for (size_t first = 0; first < count; ++first) {
            double sum = 0;
            for (size_t i = 0; i < count; ++i) {
                // Backwards it counts down from first: with 4 places and first 1, it takes 1, 0,
                // 3, 2.
                turned[i] = ring[(first + (isBack ? count - i : i)) % count];
                sum += distance2(turned[i], starts[i]);
            }
            // A later one must be better by more than a rounding, so of equals the first tried
            // stands.
            if (sum < least * (1 - qx::kNothing)) least = sum, best = turned;
        }
    return best;
}

/// The closest place within a range of the curve. Of two that are equally near, as from a corner's bisector, it is the one along z, or
/// else y, of the body: so symmetric bodies stay symmetric. Of mirror images, as both ends of an arch are from below its middle, it is the
/// one with the greater x, y or z, whichever way the curve runs.
class ClosestPlaces {
 public:
    ClosestPlaces(const zq_spline& spline, double from, double to, const AffineMatrix& toBody)
        : m_spline(spline), m_compact(&spline), m_from(from), m_to(to), m_toBody(toBody) {}
    Point to(const Point& point) const {
        const auto first = in(m_from, m_to, point);
        if (!first) return point;
        constexpr double kBeside = 1e-3,
                         kApart = 1.01;  // what ends where the search begins is no place of its own
        // Leaves out a stretch around the first place, else it would be found again. In 0 to 1
        // with the first at 0.4, the sides are 0 to 0.399 and 0.401 to 1; a hit at 0.401 is 0.001
        // away, less than 0.00101, and is dropped as the side's own end.
        const double beside = kBeside * (m_to - m_from);
        Point best = first->first;
        for (const auto& [from, to] :
             {std::pair(m_from, first->second - beside), {first->second + beside, m_to}})
            if (const auto other = from < to ? in(from, to, point) : std::nullopt;
                other && std::abs(other->second - first->second) > kApart * beside &&
                isBefore(other->first - point, best - point))
                best = other->first;
        return best;
    }

 private:
    std::optional<std::pair<Point, double>> in(double from, double to, const Point& point) const {
        nurbs::CurvePoint found;
        if (!nurbs::closestOnSpline(m_compact.view(), point.data(), found, 1e300, from, to)) return {};
        return std::pair(nurbs::pointAt(m_spline, found.t), found.t);
    }
    bool isBefore(const qxLinear::Vector& way, const qxLinear::Vector& other) const {
        constexpr double kSame = 1e-6;
        const double length = other.length(), same = kSame * length;
        if (std::abs(way.length() - length) > same) return false;
        const qxLinear::Vector its = way * m_toBody, others = other * m_toBody;
        // Less x, then less y, leaves more along z: of (3, 0, 4) and (0, 3, 4), both 5 long, the
        // second wins.
        for (const int axis : {0, 1})
            if (const double less = std::abs(others[axis]) - std::abs(its[axis]); std::abs(less) > same)
                return less > 0;
        // Here the ways differ in signs at most: (2, 0, -1) wins over (-2, 0, -1) by its greater
        // x.
        for (const int axis : {0, 1, 2})
            if (const double more = its[axis] - others[axis]; std::abs(more) > same) return more > 0;
        return false;
    }

    const zq_spline& m_spline;
    qxZQ::zqCompactSpline m_compact;
    double m_from, m_to;
    AffineMatrix m_toBody;
};

}  // namespace

/// In their order, or the other way round, where that is shorter.
std::vector<Point> AlignCageToCurve::spread(const zq_spline& spline, const std::vector<Point>& starts,
                                            bool isWholeRing) {
    // A ring's end is its start again, so four vertices take four steps, to 0, 0.25, 0.5 and 0.75.
    // An open row of four takes three, to 0, 1/3, 2/3 and 1.
    const size_t count = starts.size(), steps = isWholeRing ? count : count - 1;
    const double length = zq_len_bs(&spline, 0);
    const auto placeOf = [&](double t) {
        // For Length, from and to become shares of the length, are divided evenly as such, and
        // turn into parameters again below.
        return spacing == Spacing::Length ? zq_crvd_fs_bs(&spline, t, 0) / length : t;
    };
    const double first = placeOf(from), last = placeOf(to);
    std::vector<Point> targets;
    for (size_t i = 0; i < count; ++i) {
        // A single vertex has no steps, and 0 / 0 would be no number, so it goes to the start.
        const double place = count > 1 ? std::lerp(first, last, double(i) / double(steps)) : first;
        double t = place;
        if (spacing == Spacing::Length) zq_crvp_fract_bs(&spline, place, 0, nullptr, &t);
        targets.push_back(nurbs::pointAt(spline, t));
    }
    if (isWholeRing) return turnedTo(starts, targets);
    double along = 0, back = 0;
    for (size_t i = 0; i < count; ++i) {
        along += (targets[i] - starts[i]).length();
        back += (targets[count - 1 - i] - starts[i]).length();
    }
    if (back < along - 0.001) std::reverse(targets.begin(), targets.end());
    return targets;
}

int AlignCageToCurve::run() {
    const Subdiv* body = Subdiv::get(parts->body);
    const ZqOwned<zq_spline> spline = MoMultiContact(curve).spaceCurve();
    // Written so that a length that is no number fails too; spread divides by it.
    if (!body || !spline || !(zq_len_bs(spline.get(), 0) > 0)) return 1;
    // Comes before the starts are read: vertices that are gone leave parts and starts together, so
    // index i means one vertex in both.
    moves.begin(parts.value, body->getControlCage());
    const AffineMatrix toWorld = MO_true_global_affine(parts->body, true);
    const AffineMatrix toBody = MO_true_inverse_global_affine(parts->body, true);
    const std::vector<Point> starts =
        through(movesLimit ? moves.limitStarts(parts, body->getControlCage()) : moves.starts, toWorld);

    std::vector<Point> targets = starts;
    if (mode == Mode::Spread) {
        const bool isAround = std::abs(to - from) == 1 && zq_q_bs_clsd(spline.get()) == 1;
        std::vector<int32_t> row = inRow(body->getControlCage(), parts->vertices);
        const bool isWholeRing = isAround && isRing(body->getControlCage(), row);
        if (isWholeRing) {  // where it may be turned either way, it isn't by the picks
            // Lowest number first, then the lower of its neighbours: 7, 3, 9, 5 becomes 3, 9, 5, 7
            // and then 3, 7, 5, 9. So ties in turnedTo fall alike for whichever pick came first.
            std::ranges::rotate(row, std::ranges::min_element(row));
            if (row[1] > row.back()) std::reverse(row.begin() + 1, row.end());
        }
        // The row has its own order, parts and targets have that of the picks; the map leads
        // across by number.
        std::map<int32_t, Point> places;
        for (size_t i = 0; i < starts.size(); ++i) places[parts->vertices[i]] = starts[i];
        std::vector<Point> along;
        for (const int32_t v : row) along.push_back(places[v]);
        along = spread(*spline, along, isWholeRing);
        for (size_t i = 0; i < row.size(); ++i) places[row[i]] = along[i];
        for (size_t i = 0; i < targets.size(); ++i) targets[i] = places[parts->vertices[i]];
    } else {
        const ClosestPlaces closest(*spline, std::min(from, to), std::max(from, to), toBody);
        for (Point& target : targets) target = closest.to(target);
    }
    return moves.finish(parts, through(std::move(targets), toBody), movesLimit) ? 0 : 1;
}

// ---- Surfaces

int AlignCageToSurface::run() {
    groupMoves.leadThrow(axes, {int32_t(direction)}, std::array{DagNodeInstance(parts->body), surface.value});
    const Subdiv* body = Subdiv::get(parts->body);
    const ZqOwned<zq_surface> target = MO_copy_world_surface(surface->node(), surface->path());
    if (!body || !target) return 1;
    moves.begin(parts.value, body->getControlCage());
    const AffineMatrix toWorld = MO_true_global_affine(parts->body, true);
    const AffineMatrix toBody = MO_true_inverse_global_affine(parts->body, true);
    std::vector<Point> points =
        through(usesLimit ? moves.limitStarts(parts, body->getControlCage()) : moves.starts, toWorld);

    const nurbs::SurfaceSearch search(target.get());
    // A vertex that finds nothing keeps this target, its own start, even where the search begins
    // at its limit point.
    std::vector<Point> targets = moves.starts;
    bool misses = false;
    for (size_t i = 0; i < points.size(); ++i) {
        double found[3];
        if (direction == Direction::Closest) {
            nurbs::SurfacePoint closest;
            if (!search.closest(points[i].data(), closest)) continue;
            zq_eval_srf_0(closest.u, closest.v, target.get(), found);
        } else {
            // Either way: those behind the surface are to come forward.
            std::vector<ZqRayHit> hits;
            const auto axis = axes.now.axis(int(direction) - 1);
            if (zq_x_ray_srf_eps(points[i].data(), axis.data(), target.get(), 0, 1e-4, &hits) != 0 ||
                hits.empty()) {
                misses = true;
                continue;
            }
            // Hits behind the point have a negative t, so its size decides: of -2 and 5, -2 is
            // nearest.
            const auto nearest =
                std::ranges::min_element(hits, {}, [](const ZqRayHit& hit) { return std::abs(hit.t); });
            std::copy_n(nearest->point, 3, found);
        }
        targets[i] = Point(found) * toBody;
    }
    if (!moves.finish(parts, targets, false)) return 1;
    // The other vertices have moved by now; the status just tells of rays that met nothing, not of
    // failed closest searches.
    return misses ? kMisses : 0;
}
