#include "shapes/patchworks/continuing_surfaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <optional>
#include <unordered_map>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/patchworks/join_surfaces.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;

/// At shares of both domains.
Point pointAt(const zq_surface& surface, double s, double t, Vector* across = nullptr, bool inV = false) {
    Point P;
    Vector Pu, Pv;
    zq_eval2_1(std::lerp(surface.u.start(), surface.u.end(), s),
               std::lerp(surface.v.start(), surface.v.end(), t), &surface, P.data(), Pu.data(), Pv.data());
    if (across) *across = inV ? Pv : Pu;
    return P;
}

/// A side by its number: the start of u and its end, the start of v and its end. `share` runs along it.
Point onSide(const zq_surface& surface, int side, double share) {
    const double end = side % 2;
    return side < 2 ? pointAt(surface, end, share) : pointAt(surface, share, end);
}

class Joiner {
 public:
    Joiner(std::vector<Surface> surfaces, double tolerance, JoinedEdges edges)
        : m_pieces(std::move(surfaces)), m_tolerance(tolerance), m_edges(edges), m_root(m_pieces.size()) {
        std::iota(m_root.begin(), m_root.end(), size_t{0});
    }

    std::vector<Surface> run() {
        // A row may have become as long as the piece beside it, which has other ways.
        for (bool hasJoined = true; hasJoined;) {
            findSides();
            turnAlike();
            hasJoined = joinAll(false);
            hasJoined |= joinAll(true);
        }
        std::vector<Surface> left;
        for (Surface& piece : m_pieces) {
            m_place.push_back(left.size());
            if (piece) left.push_back(std::move(piece));
        }
        return left;
    }
    double deviation() const { return m_deviation; }
    /// Where a piece is among those that are left.
    size_t placeOf(size_t piece) const { return m_place[rootOf(piece)]; }

 private:
    struct Side {
        size_t piece;
        int side;
    };

    // ---- Who lies beside whom

    int64_t cellOf(double x) const { return static_cast<int64_t>(std::floor(x / (4 * m_tolerance))); }
    static uint64_t keyOf(int64_t x, int64_t y, int64_t z) {
        uint64_t key = static_cast<uint64_t>(x) * 0x9E3779B97F4A7C15ull;
        key = (key ^ static_cast<uint64_t>(y)) * 0xBF58476D1CE4E5B9ull;
        return (key ^ static_cast<uint64_t>(z)) * 0x94D049BB133111EBull;
    }
    void findSides() {
        m_sides.clear();
        for (size_t i = 0; i < m_pieces.size(); ++i)
            for (int side = 0; m_pieces[i] && side < 4; ++side) {
                const Point middle = onSide(*m_pieces[i], side, 0.5);
                m_sides[keyOf(cellOf(middle[0]), cellOf(middle[1]), cellOf(middle[2]))].push_back({i, side});
            }
    }
    /// The other piece with a side of the same middle.
    std::optional<Side> beside(size_t piece, int side) const {
        const Point middle = onSide(*m_pieces[piece], side, 0.5);
        const int64_t x = cellOf(middle[0]), y = cellOf(middle[1]), z = cellOf(middle[2]);
        for (int64_t i = -1; i <= 1; ++i)
            for (int64_t j = -1; j <= 1; ++j)
                for (int64_t k = -1; k <= 1; ++k)
                    if (const auto found = m_sides.find(keyOf(x + i, y + j, z + k)); found != m_sides.end())
                        for (const Side& other : found->second) {
                            const size_t its = rootOf(other.piece);
                            if (its == piece || !m_pieces[its]) continue;
                            if ((onSide(*m_pieces[its], other.side, 0.5) - middle).length() <= m_tolerance)
                                return Side{its, other.side};
                        }
        return std::nullopt;
    }
    size_t rootOf(size_t piece) const {
        while (m_root[piece] != piece) piece = m_root[piece];
        return piece;
    }

    // ---- All with the ways of their neighbours

    bool meet(const zq_surface& a, int side, const zq_surface& b) const {
        return std::ranges::all_of(std::array{0., 0.25, 0.5, 0.75, 1.}, [&](double share) {
            return (onSide(a, side, share) - onSide(b, side ^ 1, share)).length() <= m_tolerance;
        });
    }
    void turnAlike() {
        std::vector<bool> isDone(m_pieces.size(), false);
        for (size_t first = 0; first < m_pieces.size(); ++first) {
            std::vector<size_t> next = {first};
            if (isDone[first] || !m_pieces[first]) continue;
            isDone[first] = true;
            while (!next.empty()) {
                const size_t i = next.back();
                next.pop_back();
                for (int side = 0; side < 4; ++side)
                    if (const auto other = beside(i, side); other && !isDone[other->piece])
                        if (turn(other->piece, *m_pieces[i], side)) {
                            isDone[other->piece] = true;
                            next.push_back(other->piece);
                        }
            }
        }
    }
    /// Until it goes on behind that side.
    bool turn(size_t piece, const zq_surface& a, int side) {
        for (int ways = 0; ways < 8; ++ways) {
            Surface turned(zq_srf_copy(m_pieces[piece].get()));
            if (ways & 1) zq_srf_rev_dir_u(turned.get());
            if (ways & 2) zq_srf_rev_dir_v(turned.get());
            if (ways & 4) zq_srf_trns(turned.get());
            if (!meet(a, side, *turned)) continue;
            m_pieces[piece] = std::move(turned);
            return true;
        }
        return false;
    }

    // ---- Joining

    /// In one direction. False where there was nothing to join.
    bool joinAll(bool inV) {
        findSides();
        // Each joins one at a time: long rows would be copied for each of their parts else.
        std::vector<bool> isLonger;
        for (bool hasJoined = false;; hasJoined = true) {
            isLonger.assign(m_pieces.size(), false);
            for (size_t i = 0; i < m_pieces.size(); ++i)
                if (m_pieces[i] && !isLonger[i]) joinNext(i, inV, isLonger);
            if (std::ranges::find(isLonger, true) == isLonger.end()) return hasJoined;
        }
    }
    void joinNext(size_t i, bool inV, std::vector<bool>& isLonger) {
        const int end = inV ? 3 : 1;
        const auto next = beside(i, end);
        if (!next || isLonger[next->piece] || !meet(*m_pieces[i], end, *m_pieces[next->piece])) return;
        Surface joined = join(*m_pieces[i], *m_pieces[next->piece], inV);
        if (!joined) return;
        m_pieces[i] = std::move(joined);
        m_pieces[next->piece].reset();
        m_root[next->piece] = i;
        isLonger[i] = true;
    }

    /// The surface may have been cut where it had no knot. Where it had one, it keeps that, needed or not: the spans beside it are like the
    /// others then.
    static bool splitsASpan(const zq_surface::Direction& direction, double knot) {
        std::vector<double> knots = direction.knots;
        knots.erase(std::ranges::unique(knots).begin(), knots.end());
        const auto at = std::ranges::lower_bound(knots, knot);
        if (at == knots.end() || *at != knot || at == knots.begin() || at + 1 == knots.end()) return false;
        double longest = 0;
        for (auto next = knots.begin() + 1; next != knots.end(); ++next)
            if (next != at && next != at + 1) longest = std::max(longest, *next - *(next - 1));
        return longest == 0 || at[1] - at[-1] < 1.5 * longest;
    }

    /// With so many copies of the knot between them, which lies at that share. Null where a point would move too far.
    Surface joinWith(const zq_surface& a, const zq_surface& b, bool inV, int copies, double joint) {
        Surface joined = MS_join_surfaces(&a, &b, inV, copies);
        if (!joined) return nullptr;
        const zq_surface::Direction& all = nurbs::directionOf(*joined, inV);
        if (!(all.end() > all.start())) return nullptr;
        double most = 0;
        const auto isKept = [&](const zq_surface& part, double from, double to) {
            const int steps = 4 * nurbs::directionOf(part, inV).spans + 1,
                      across = 4 * nurbs::directionOf(part, !inV).spans + 1;
            for (int i = 0; i <= steps; ++i)
                for (int j = 0; j <= across; ++j) {
                    const double s = double(i) / steps, t = double(j) / across,
                                 there = std::lerp(from, to, s);
                    const Point was = inV ? pointAt(part, t, s) : pointAt(part, s, t),
                                is = inV ? pointAt(*joined, t, there) : pointAt(*joined, there, t);
                    most = std::max(most, (was - is).length());
                    if (!(most <= m_tolerance)) return false;
                }
            return true;
        };
        if (!isKept(a, 0, joint) || !isKept(b, joint, 1)) return nullptr;
        m_deviation = std::max(m_deviation, most);
        return joined;
    }

    /// The next piece is so short that it ends where this one would have come to by itself: nobody can tell how it bends. `share`: how long
    /// it is, by this one's length. `isBehind`: it begins at this one's end, else it ends at its start.
    bool isSliverOf(const zq_surface& piece, const zq_surface& next, bool inV, double share,
                    bool isBehind) const {
        constexpr double kShort = 0.1;
        if (share > kShort) return false;
        return std::ranges::all_of(std::array{0., 0.5, 1.}, [&](double across) {
            const auto at = [&](const zq_surface& its, double along) {
                return Vector(inV ? pointAt(its, across, along) : pointAt(its, along, across));
            };
            const auto back = [&](double away) { return at(piece, isBehind ? 1 - away : away); };
            const Vector ahead = 3. * back(0) - 3. * back(share) + back(2 * share);
            return (at(next, isBehind ? 1 : 0) - ahead).length() <= m_tolerance;
        });
    }

    /// Null where that would change the shape.
    Surface join(const zq_surface& a, const zq_surface& b, bool inV) {
        constexpr double kStraight = 2e-3;  // radians: a knot of degree 1 would keep any edge
        constexpr double kEdge = 0.02;  // what anybody sees as one; between them a smooth surface comes near
        bool isStraight = true, isEdge = false;
        Vector before, behind;
        for (const double share : {0., 0.25, 0.75, 1., 0.5}) {
            pointAt(a, inV ? share : 1, inV ? 1 : share, &before, inV);
            pointAt(b, inV ? share : 0, inV ? 0 : share, &behind, inV);
            const double sine = cross(before, behind).length() / (before.length() * behind.length());
            const bool turnsBack = dot(before, behind) < 0;
            isStraight = isStraight && sine <= kStraight && !turnsBack;
            isEdge = isEdge || sine > kEdge || turnsBack;
        }
        if (!isStraight && !(isEdge && m_edges == JoinedEdges::AreKept)) return nullptr;
        const double faster = behind.length() / before.length();
        if (!(faster > 1e-6 && faster < 1e6)) return nullptr;
        Surface added(zq_srf_copy(&b));
        const zq_surface::Direction &its = nurbs::directionOf(a, inV), &others = nurbs::directionOf(b, inV);
        const double length = (others.end() - others.start()) * faster;  // both run equally fast
        (inV ? zq_srf_chv_lnv : zq_srf_chv_lnu)(added.get(), its.end(), its.end() + length);
        const double knot = its.end(), joint = (its.end() - its.start()) / (its.end() - its.start() + length);
        const int most = std::max(its.degree, others.degree);
        Surface joined = isStraight ? joinWith(a, *added, inV, 1, joint) : nullptr;
        // Where the weights turn at a smooth joint, as between arcs, one knot wouldn't keep the shape.
        const bool isOneKnot = joined != nullptr;
        const double share = length / (its.end() - its.start());
        if (!joined && (!isStraight || a.rational || b.rational || isSliverOf(a, b, inV, share, true) ||
                        isSliverOf(b, a, inV, 1 / share, false)))
            joined = joinWith(a, *added, inV, most, joint);
        if (!joined) return nullptr;
        if (isOneKnot && splitsASpan(nurbs::directionOf(*joined, inV), knot)) {
            const zq_snode* node = inV ? zq_find_snode(joined->u.start(), knot, joined.get())
                                       : zq_find_snode(knot, joined->v.start(), joined.get());
            if (node) zq_srf_rem_kn(joined.get(), node, inV, 1, ZQ_tol_dist);
        }
        return joined;
    }

    std::vector<Surface> m_pieces;
    const double m_tolerance;
    const JoinedEdges m_edges;
    double m_deviation = 0;
    std::vector<size_t> m_root;  ///< the piece that each has become a part of
    std::vector<size_t> m_place;
    std::unordered_map<uint64_t, std::vector<Side>> m_sides;
};

}  // namespace

std::vector<Surface> MS_join_continuing(std::vector<Surface> surfaces, double tolerance, JoinedEdges edges,
                                        double* deviation, std::vector<size_t>* partOf) {
    std::erase(surfaces, nullptr);
    const size_t count = surfaces.size();
    Joiner joiner(std::move(surfaces), tolerance, edges);
    std::vector<Surface> joined = joiner.run();
    if (deviation) *deviation = joiner.deviation();
    for (size_t i = 0; partOf && i < count; ++i) partOf->push_back(joiner.placeOf(i));
    return joined;
}
