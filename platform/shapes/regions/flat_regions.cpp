/*
 * Turns closed loops drawn in a plane into faces, with the choice of what is a hole left to how
 * the loops lie. Loops that don't meet become one face, which is then taken apart into outlines
 * with their holes. Loops that meet cut a widened copy of the plane into parts; each loop is
 * described by the parts it encloses, and the parts of those that aren't holes are joined into
 * faces on the given plane.
 */
#include "shapes/regions/flat_regions.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>
#include <vector>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/seams.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/faces.h"
#include "shapes/regions/uv_regions.h"

namespace {

/// Null when one encloses nothing.
ZqOwnedFaces newFace(const zq_surface* plane, const std::vector<const zq_curve*>& loops) {
    std::vector<zq_curve*> boundaries;
    for (const zq_curve* loop : loops) boundaries.push_back(zq_crv_copy(loop));
    ZqOwnedFaces face(zq_face_crv_uv_arr_t(plane, static_cast<int>(boundaries.size()), boundaries.data(),
                                           ZQ_tol_dist, nullptr));
    // Without a face nobody else takes the copies over, so they are deleted here.
    if (!face)
        for (zq_curve*& boundary : boundaries) zq_delete(&boundary);
    return face;
}

// ---- Loops that lie apart

/// A loop that isn't a hole, and the holes directly inside.
struct Outline {
    std::vector<const zq_curve*> loops;
    nurbs::Region disc;  ///< without the holes

    double size() const {
        const zq_mmbox* box = zq_box(loops[0]);
        return (box->max[0] - box->min[0]) * (box->max[1] - box->min[1]);
    }
};

/// Islands in holes, and outlines beside one another, get faces of their own.
ZqOwnedFaces separate(ZqOwnedFaces face) {
    const std::vector<bool> isHole = nurbs::holesAmong(nurbs::FaceLoops(face.get()));
    if (std::ranges::count(isHole, false) == 1) return face;

    std::vector<Outline> outlines;
    std::vector<const zq_boundary*> holes;
    // Counts along in the ring, in whose order the answers in isHole stand.
    size_t place = 0;
    zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
        if (isHole[place++]) return holes.push_back(boundary);
        const zq_curve* loop = boundary->first->pedge;
        outlines.push_back({{loop}, nurbs::Region(newFace(face->surface, {loop}).get())});
    });
    std::ranges::sort(outlines, {}, &Outline::size);  // the first that holds a hole is the one next to it
    // Of squares 10, 8, 4 and 2 wide inside one another, the first and third are outlines. The
    // smallest hole is found in the 4 wide one before the 10 wide one is tried; the hole 8 wide
    // fits only into the largest.
    for (const zq_boundary* hole : holes) {
        const auto around =
            std::ranges::find_if(outlines, [&](const Outline& each) { return each.disc.contains(hole); });
        if (around != outlines.end()) around->loops.push_back(hole->first->pedge);
    }
    zq_face* ring = nullptr;
    for (const Outline& outline : outlines)
        zq_join_ring(ring, newFace(face->surface, outline.loops).release());
    return ZqOwnedFaces(ring);
}

// ---- Loops that meet

/// A loop may also cross itself.
bool doMeet(const zq_curve* loop, const zq_curve* other, double gap) {
    if (!zq_box_box_meet(zq_box(loop), zq_box(other), 2)) return false;
    const auto found = zq_bld_ccxh_eps(loop, other, gap);
    // Against itself a curve would coincide everywhere, so that case has a search of its own. A
    // search that fails counts as no meeting.
    const int failed = loop == other ? zq_x_crv_self(found.get()) : zq_x_crv_crv(found.get());
    return failed == 0 && !found->hits.empty();
}

bool doSomeMeet(std::span<const zq_curve* const> loops, double gap) {
    // Includes j = i, for loops that cross themselves, and takes other pairs only once.
    for (size_t i = 0; i < loops.size(); ++i)
        for (size_t j = 0; j <= i; ++j)
            if (doMeet(loops[i], loops[j], gap)) return true;
    return false;
}

/// All of the plane, with room around what was drawn in it.
ZqOwned<zq_surface> widened(const zq_surface& plane) {
    ZqOwned<zq_surface> wide(zq_srf_copy(&plane));
    // A tenth of the longer side is added all round: a plane from 0 to 10 and 0 to 4 becomes -1 to
    // 11 and -1 to 5. A loop along its border then has some of the plane on both sides.
    const double room = 0.1 * std::max(plane.u.end() - plane.u.start(), plane.v.end() - plane.v.start());
    for (auto* const along : {&wide->u, &wide->v})
        along->knots = {along->start() - room, along->end() + room};
    // The corners get their own parameters as coordinates, so that u and v remain x and y and the
    // loops still fit.
    for (const int i : {0, 1})
        for (const int j : {0, 1}) wide->cv(i, j)[0] = wide->u.knots[i], wide->cv(i, j)[1] = wide->v.knots[j];
    return wide;
}

/// What a loop encloses of the parts that all of them cut the plane into.
struct Enclosed {
    std::vector<size_t> parts;  ///< ascending
    double area = 0;
    bool isHole = false;

    bool holds(size_t part) const { return std::ranges::binary_search(parts, part); }
};

/// Seen from those that are larger, the largest first. Strips as wide as the gap don't count.
bool isHole(const Enclosed& loop, std::span<const Enclosed> larger, const std::vector<double>& areas,
            double gap) {
    // The gap times the circumference of a circle of the same area: for an area of 100 and a gap
    // of 0.01 about 0.35.
    const double strip = gap * 2 * std::sqrt(std::numbers::pi * loop.area);  // along a ring
    const Enclosed* around = nullptr;
    for (const Enclosed& other : larger) {
        double shared = 0;
        for (const size_t part : loop.parts)
            if (other.holds(part)) shared += areas[part];
        if (shared <= strip) continue;
        // A loop that reaches out of a larger one, or is as large as it, is a hole. If a loop of
        // area 16 lies half across the edge of a square of 100, 92 of the square are left and the
        // 8 outside get no face.
        if (loop.area - shared > strip || other.area - loop.area <= strip) return true;
        // The last one to stay is the smallest around it, since the larger ones come in descending
        // order. Holes and outlines take turns from there inwards.
        around = &other;
    }
    return around && !around->isHole;
}

/// What the loops cut the plane into.
struct Parts {
    std::vector<UvRegion> faces;
    std::vector<std::pair<double, double>> places;  ///< well inside
    std::vector<double> areas;

    Parts(const zq_surface& plane, std::span<const zq_curve* const> loops) {
        const ZqOwnedFaces all(zq_bld_face(nullptr, nullptr, nullptr, &plane, 0, 0));
        std::vector<const zq_spline*> curves;
        // Only the first spline of a loop is read, so a loop has to consist of one piece.
        for (const zq_curve* loop : loops) curves.push_back(loop->first);
        for (UvRegion& face : MO_uv_regions(all.get(), curves, 0)) {
            double u, v;
            // A part without a place inside is left out of all three lists, which have to keep the
            // same numbering.
            if (!zq_uv_f_act(face.get(), &u, &v, ZQ_tol_knot)) continue;
            places.emplace_back(u, v);
            areas.push_back(zq_mp_area_fac(face.get(), ZQ_tol_dist));
            faces.push_back(std::move(face));
        }
    }

    Enclosed within(const zq_face& disc) const {
        // One place speaks for the whole part, because the loops themselves have cut the plane and
        // none runs through a part.
        const nurbs::Region inside(&disc);
        Enclosed its;
        for (size_t i = 0; i < faces.size(); ++i)
            if (inside.contains(places[i].first, places[i].second, 0))
                its.parts.push_back(i), its.area += areas[i];
        return its;
    }
};

ZqOwnedFaces facesBetweenMeeting(const zq_surface& plane, std::span<const zq_curve* const> loops,
                                 double gap) {
    const ZqOwned<zq_surface> wide = widened(plane);
    Parts parts(*wide, loops);
    std::vector<Enclosed> enclosed;
    for (const zq_curve* loop : loops) {
        const ZqOwnedFaces disc = newFace(wide.get(), {loop});
        if (!disc) return nullptr;
        enclosed.push_back(parts.within(*disc));
    }
    // The order is needed twice: isHole relies on the answers for the larger loops, and what
    // follows a loop counts as smaller below. Of two equal loops, the second becomes a hole.
    std::ranges::stable_sort(enclosed, std::greater(), &Enclosed::area);
    for (size_t i = 0; i < enclosed.size(); ++i)
        enclosed[i].isHole = isHole(enclosed[i], std::span(enclosed).first(i), parts.areas, gap);

    // The smallest loop around a part tells what it is.
    zq_face* ring = nullptr;
    for (size_t i = 0; i < enclosed.size(); ++i) {
        if (enclosed[i].isHole) continue;
        // Holes among the smaller loops count too, which is how they take their parts away. A part
        // has just one smallest loop, so it is moved out of the list no more than once.
        const auto smaller = std::span(enclosed).subspan(i + 1);
        std::vector<UvRegion> its;
        for (const size_t part : enclosed[i].parts)
            if (std::ranges::none_of(smaller, [=](const Enclosed& loop) { return loop.holds(part); }))
                its.push_back(std::move(parts.faces[part]));
        if (its.empty()) continue;
        zq_face* faces = MO_join_uv_regions(std::move(its)).release();
        zq_empty_ring(faces, [&](zq_face* face) { zq_join_ring(ring, face); });
    }
    zq_for_ring_edges(ring, [](zq_tedge* edge) { edge->mark = 0; });
    // The parameters of the widened copy are those of the plane, so the edges fit without a
    // change.
    TR_setFaceSurface(ring, const_cast<zq_surface*>(&plane));
    return ZqOwnedFaces(ring);
}

}  // namespace

ZqOwnedFaces MO_flat_regions(const zq_surface& plane, std::span<const zq_curve* const> loops, double gap) {
    // Decided for all loops together: a single meeting sends even those that lie apart through the
    // cutting of the plane.
    if (doSomeMeet(loops, gap)) return facesBetweenMeeting(plane, loops, gap);
    ZqOwnedFaces face = newFace(&plane, {loops.begin(), loops.end()});
    return face ? separate(std::move(face)) : nullptr;
}
