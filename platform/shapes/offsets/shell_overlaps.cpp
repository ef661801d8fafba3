/*
 * Decides by sampling whether sheets that are given a thickness run into each other. Each piece of
 * a layout becomes a sheet with a box, a mean direction of its normals and, once prepared, a
 * search for nearest places. Pairs that hang together, have overlapping boxes and can face each
 * other are collected first, on one thread. Then places on the finished offsets are tested in
 * parallel against the sheets paired with them, and a single hit settles the answer. A separate
 * check tells whether one offset piece is covered by another that is turned against it.
 */
#include "shapes/offsets/shell_overlaps.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>

#include "base/box_tree.h"
#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// A surface that yields no box gets a default one, to which no margin is added.
qx::Box boxAround(const zq_surface& surface, double margin) {
    const zq_mmbox* const its = zq_box(&surface);
    if (!its) return {};
    const Vector wider(margin, margin, margin);
    return {Point(its->min) - wider, Point(its->max) + wider};
}

/// What trims have left of a surface.
class Trimmed {
 public:
    // Only a reference to the surface is kept, so it must outlive this object. Without faces a
    // temporary one round the whole surface stands in, so that the other methods need no special
    // case; it is gone once the constructor returns.
    Trimmed(const zq_surface& surface, const zq_face* faces) : m_surface(surface) {
        const ZqOwnedFaces whole(faces ? nullptr : zq_face_srf(&surface));
        zq_for_ring(faces ? faces : whole.get(), [&](const zq_face* face) { m_regions.emplace_back(face); });
    }
    const zq_surface& surface() const { return m_surface; }
    // One region that contains the place is enough, with no tolerance at its boundary. Where this
    // returns false the outputs may be unset or stale.
    bool at(double u, double v, Point& point, Vector& normal) const {
        return std::ranges::any_of(m_regions, [=](const auto& its) { return its.contains(u, v, 0); }) &&
               zq_eval2_0normal(u, v, &m_surface, point.data(), normal.data()) == 0;
    }
    /// Calls `visit(point, normal)` for places all over it, about as far apart as that.
    template <class Visit>
    void forPlaces(double apart, const Visit& visit) const {
        constexpr int kFewest = 6, kMost = 20;
        const qx::Box box = boxAround(m_surface, 0);
        // A box with a diagonal of 50 and places 4 apart gives 12 steps each way; an infinite
        // `apart` gives the fewest, 6. The count holds for each region anew, so one costs 400
        // evaluations at most.
        const int count = int(std::clamp((box.max() - box.min()).length() / apart, 1. * kFewest, 1. * kMost));
        for (const nurbs::Region& region : m_regions)
            for (int i = 0; i < count; ++i)
                for (int j = 0; j < count; ++j) {
                    Point point;
                    Vector normal;
                    const double *const from = region.min(), *const to = region.max();
                    // Middles of cells are taken, so no sample falls on the border of a region's
                    // range: with 6 steps the first lies at 1/12 of it.
                    if (at(std::lerp(from[0], to[0], (i + 0.5) / count),
                           std::lerp(from[1], to[1], (j + 0.5) / count), point, normal))
                        visit(point, normal);
                }
    }

 private:
    const zq_surface& m_surface;
    std::vector<nurbs::Region> m_regions;
};

/// Of normals or their axes. Normals all round have no axis: that counts as at right angles to everything.
double angle(const Vector& a, const Vector& b) {
    // Rounding can bring the product of two unit vectors just past 1, where acos would give NaN.
    return std::acos(std::clamp(dot(a, b), -1., 1.));
}

/// A piece with the side on which it gets thick.
class Sheet {
 public:
    // A positive distance thickens along the normals and a negative one against them, and a turned
    // piece swaps that: turned at 2 gives side -1, turned at -2 gives 1.
    Sheet(const ShellGround& ground, bool isTurned, double distance)
        : box(boxAround(*ground.shape.surface, std::abs(distance))),
          m_shape(*ground.shape.surface, ground.faces.get()),
          m_side(isTurned == (distance > 0) ? -1 : 1) {
        std::vector<Vector> normals;
        // The infinite spacing asks for the fewest places, which do for a rough direction.
        m_shape.forPlaces(HUGE_VAL, [&](const Point&, const Vector& normal) {
            normals.push_back(m_side * normal), m_axis += normals.back();
        });
        m_axis.normalize();
        // This needs a pass of its own, since the axis is known only after all normals have been
        // added up.
        for (const Vector& normal : normals) m_spread = std::max(m_spread, angle(m_axis, normal));
    }
    const qx::Box box;  ///< round all its material

    /// Only then can they run into each other: elsewhere they would bend more sharply than the distance allows.
    bool mayFace(const Sheet& other) const {
        constexpr double kFacing = 100 * std::numbers::pi / 180;
        // Two flat sheets have no spread, so they pass only if their axes differ by more than 100
        // degrees. Against itself a sheet has an angle of 0 and needs a spread of over 50, as a
        // half cylinder has.
        return angle(m_axis, other.m_axis) + m_spread + other.m_spread > kFacing;
    }
    // Has to run before `isBelow` or `isNear`, which use the search unchecked. It changes the
    // sheet, so it belongs before the parallel part; calling it again costs nothing.
    void prepare() {
        if (!m_search) m_search.emplace(&m_shape.surface());
    }
    /// The point lies straight above some place, higher than `least` and lower than `most`.
    bool isBelow(const Point& point, double least, double most, bool isTwoSided) const {
        // The search passes over places that this refuses, so a nearer one that is trimmed away or
        // seen at a slant doesn't hide one farther off that counts.
        const nurbs::SurfaceSearch::Accept isStraightBelow = [&](double u, double v) {
            constexpr double kStraight = 0.99;
            Point foot;
            Vector normal;
            if (!m_shape.at(u, v, foot, normal)) return false;
            const Vector way = point - foot;
            const double up = m_side * dot(way, normal), high = isTwoSided ? std::abs(up) : up;
            // The height must make up 99 percent of the way, which allows a slant of about 8
            // degrees. As the height is signed unless both sides get thick, points behind the
            // sheet drop out.
            return high > least && high > kStraight * way.length();
        };
        nurbs::SurfacePoint found;
        return m_search->closest(point.data(), found, most, nullptr, &isStraightBelow);
    }
    /// On whichever side
    bool isNear(const Point& point, double within) const {
        // Trims are not asked here: the whole surface counts, unlike in `isBelow`.
        nurbs::SurfacePoint found;
        return m_search->closest(point.data(), found, within);
    }

 private:
    const Trimmed m_shape;
    const double m_side;
    Vector m_axis;
    double m_spread = 0;  ///< of its normals about their axis
    std::optional<nurbs::SurfaceSearch> m_search;
};

/// What goes straight on where a bend ends may meet what comes from the other side of its opening.
bool closesOpening(const ShellLayout& layout, const std::vector<ShellPiece>& made, double distance,
                   double slack) {
    const std::vector<ShellGround>& pieces = layout.pieces();
    if (std::ranges::none_of(pieces, &ShellGround::endsStraight)) return false;
    std::vector<const EdgeStretch*> sharp;
    for (const ShellLoop& loop : layout.loops())
        for (const EdgeStretch& stretch : loop.stretches)
            if (stretch.kind == EdgeStretch::Sharp) sharp.push_back(&stretch);
    const OffsetEdges edges = layout.edgesAt(distance);
    // Goes from the edge towards its end on the offset by the share `beyond`, in parameters that
    // the piece and its offset have in common. The place counts if the offset piece has it and
    // some sharp edge is filled beside it.
    const auto isFilled = [&](const EdgeStretch& stretch, const Trimmed& its, double share, double beyond) {
        double uv[2];
        Point point;
        Vector normal;
        const auto end = edges.at(stretch, share);
        return end && stretch.curve.at(std::lerp(stretch.from, stretch.to, share), uv, point.data()) &&
               its.at(std::lerp(uv[0], (*end)[0], beyond), std::lerp(uv[1], (*end)[1], beyond), point,
                      normal) &&
               std::ranges::any_of(sharp, [&](const EdgeStretch* other) {
                   return edges.isFilledBeside(*other, point, slack);
               });
    };
    constexpr int kPlaces = 4;
    for (const EdgeStretch* stretch : sharp) {
        const ShellPiece& piece = made[stretch->piece];
        if (!pieces[stretch->piece].endsStraight || !piece.made.surface) continue;
        const Trimmed its(*piece.made.surface, piece.faces.get());
        // One index runs over a 4 by 4 grid: 5 gives the share 0.375 along the edge and 0.475 of
        // the way out. The last step out is at 0.975, just short of the end.
        for (int i = 0; i < kPlaces * kPlaces; ++i)
            if (isFilled(*stretch, its, (i / kPlaces + 0.5) / kPlaces, (i % kPlaces + 0.9) / kPlaces))
                return true;
    }
    return false;
}

}  // namespace

bool MS_shell_overlaps(const ShellLayout& layout, const ShellOffset& offset,
                       const std::array<std::vector<ShellPiece>, 2>& sides) {
    const std::vector<ShellGround>& pieces = layout.pieces();
    // Pieces joined by a shared edge, directly or through others, end up in one group; only pairs
    // within a group are tested later.
    qx::Groups<> together(pieces.size());
    for (const ShellLoop& loop : layout.loops())
        for (const EdgeStretch& stretch : loop.stretches)
            if (stretch.other >= 0) together.join(stretch.piece, stretch.other);
    std::vector<Sheet> sheets;
    sheets.reserve(pieces.size());
    for (size_t i = 0; i < pieces.size(); ++i)
        sheets.emplace_back(pieces[i], layout.isTurned(i), offset.distance);
    std::vector<std::vector<int32_t>> facing(pieces.size());
    const auto addPair = [&](int32_t i, int32_t j) {
        if (!sheets[i].box.overlaps(sheets[j].box) || together.of(i) != together.of(j) ||
            !sheets[i].mayFace(sheets[j]))
            return;
        // Entered both ways, as each piece's offset is tested against the other's sheet. Both
        // searches are made ready here because the threads below only read them.
        facing[i].push_back(j), sheets[j].prepare();
        if (i != j) facing[j].push_back(i), sheets[i].prepare();
    };
    // A piece may bend round and run into itself, so each is also paired with itself.
    for (int32_t i = 0; i < std::ssize(sheets); ++i) addPair(i, i);
    const auto doTouch = [](const qx::Box& a, const qx::Box& b) { return a.overlaps(b); };
    qx::BoxTree(sheets.size(), [&](int32_t i) { return sheets[i].box; }).forPairs(doTouch, addPair);

    // Heights count from `slack` up to `high - slack`. For a distance of 2, a tolerance of 0.001
    // and a gap of 0.01 the slack is 0.05, so that is 0.05 to 1.95. A place on an offset stands 2
    // above its own foot and so doesn't count as an overlap with it.
    const double high = std::abs(offset.distance),
                 slack = 0.01 * high + 3 * std::max(offset.tolerance, offset.gap);
    // The first side is the one at the distance, the second the one opposite; an empty side wasn't
    // made and is passed over.
    for (const int side : {0, 1})
        if (!sides[side].empty() &&
            closesOpening(layout, sides[side], side ? -offset.distance : offset.distance, slack))
            return true;
    // What lies beside a spent round may reach right through that instead of meeting above it.
    std::vector<std::vector<int32_t>> spent(pieces.size());
    for (int32_t i = 0; i < std::ssize(sheets); ++i) {
        if (!layout.isSpent(i)) continue;
        sheets[i].prepare();
        // Tried at the middle of the stretch only, with twice the gap as leeway.
        const auto isBeside = [&](const EdgeStretch& stretch) {
            double uv[2];
            Point point;
            return stretch.isOverRound &&
                   stretch.curve.at(std::midpoint(stretch.from, stretch.to), uv, point.data()) &&
                   sheets[i].isNear(point, 2 * offset.gap);
        };
        for (const ShellLoop& loop : layout.loops())
            if (std::ranges::any_of(loop.stretches, isBeside)) spent[loop.piece].push_back(i);
    }
    // Shared by all threads and only ever set to true, so their order doesn't matter. Once it is
    // set the remaining searches are skipped.
    std::atomic<bool> doOverlap = false;
    qxUtil::parallelFor(pieces.size(), 1, [&](size_t i) {
        for (const std::vector<ShellPiece>& side : sides) {
            if ((facing[i].empty() && spent[i].empty()) || side.empty() || !side[i].made.surface) continue;
            const Trimmed made(*side[i].made.surface, side[i].faces.get());
            made.forPlaces(2 * high, [&](const Point& point, const Vector&) {
                // The box test comes first because it is far cheaper than the search.
                for (const int32_t other : facing[i])
                    if (!doOverlap && sheets[other].box.contains(point) &&
                        sheets[other].isBelow(point, slack, high - slack, offset.isTwoSided))
                        doOverlap = true;
                // An offset beside a spent round should keep the full distance from it, on
                // whichever side, so coming nearer than that less the slack is an overlap.
                for (const int32_t other : spent[i])
                    if (!doOverlap && sheets[other].isNear(point, high - slack)) doOverlap = true;
            });
        }
    });
    return doOverlap;
}

bool MS_is_covered(const ShellLayout& layout, std::span<const ShellPiece> made, size_t piece, double near) {
    // Turned pieces have their normals reversed, so that the signs of two pieces can be compared.
    const auto normalAt = [&](size_t i, double u, double v, Point& point) {
        Vector normal;
        zq_eval2_0normal(u, v, made[i].made.surface.get(), point.data(), normal.data());
        return layout.isTurned(i) ? -normal : normal;
    };
    // The piece asked about must have a surface; others without one are skipped.
    const zq_surface& own = *made[piece].made.surface;
    constexpr int kPlaces = 3;
    for (size_t other = 0; other < made.size(); ++other) {
        if (other == piece || !made[other].made.surface) continue;
        const nurbs::SurfaceSearch search(made[other].made.surface.get());
        bool isCovered = true;
        // Nine places, at 1/6, 1/2 and 5/6 of each parameter, must all be covered by the same
        // other piece. Two that cover half each don't count, and the first miss ends the trial.
        for (int i = 0; i < kPlaces * kPlaces && isCovered; ++i) {
            Point place, foot;
            const Vector normal =
                normalAt(piece, std::lerp(own.u.start(), own.u.end(), (i % kPlaces + 0.5) / kPlaces),
                         std::lerp(own.v.start(), own.v.end(), (i / kPlaces + 0.5) / kPlaces), place);
            nurbs::SurfacePoint found;
            isCovered = search.closest(place.data(), found, near) &&
                        dot(normal, normalAt(other, found.u, found.v, foot)) < 0;
        }
        if (isCovered) return true;
    }
    return false;
}
