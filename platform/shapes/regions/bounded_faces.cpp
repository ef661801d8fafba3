/*
 * Turns closed curves in a surface's parameters into faces, and remakes faces whose holes leave
 * their outline or run into one another. `facesWithin` builds the faces, merges overlapping holes,
 * cuts at corners and seams, and then tests and merges again. `besideHoles` instead makes a disc
 * of each boundary and takes the holes' discs away from that of the first. Both rely on the same
 * two tests, which sample places along the edges. Ownership moves with success: a face that gets
 * made owns its curves, and until then they stay with whoever passed them.
 */
#include "shapes/regions/bounded_faces.h"

#include <algorithm>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/regions/face_split.h"
#include "shapes/regions/onto_surface.h"
#include "shapes/regions/uv_regions.h"

// ---- Whether a face needs its boundary

namespace {

// Grows the box by the control points, not by places on the curve. With positive weights the curve
// lies within their hull, so a box without width in one axis proves that the piece runs straight
// along the other.
void take(UvRectangle& box, const zq_spline& spline) {
    for (int i = 0; i < spline.cvCount(); ++i) {
        const qxLinear::Point uv = nurbs::controlPoint(spline, i);
        for (const int axis : {0, 1}) {
            box.low[axis] = std::min(box.low[axis], uv[axis]);
            box.high[axis] = std::max(box.high[axis], uv[axis]);
        }
    }
}

}  // namespace

std::optional<UvRectangle> rectangleOf(const zq_curve* boundary, double tolerance) {
    if (!boundary || boundary->pieces != 4) return {};
    UvRectangle all;
    bool straight = true;
    zq_for_ring(boundary->first, [&](const zq_spline* piece) {
        UvRectangle box;
        take(box, *piece);
        // Each piece is measured by a box of its own: from (0, 0) to (0, 5) it is 0 by 5 and
        // passes, while a diagonal to (5, 5) is 5 by 5 and fails.
        straight = straight && std::min(box.size(0), box.size(1)) <= tolerance;
        take(all, *piece);
    });
    return straight ? std::optional(all) : std::nullopt;
}

bool isWholeSurface(const zq_face* face, double tolerance) {
    // Without any boundary, nothing but the surface itself limits the face.
    if (!face->outer) return true;
    if (face->outer->next != face->outer) return false;
    const ZqOwned<zq_curve> boundary(zq_crv_bnd_uv(face->outer));
    const std::optional<UvRectangle> sides = rectangleOf(boundary.get(), tolerance);
    double domain[4];
    if (!sides || zq_domain(face->surface, domain) != 0) return false;
    // The domain lists both lows before both highs (low u, low v, high u, high v), hence the step
    // of 2 to the high side.
    for (const int axis : {0, 1})
        if (std::abs(sides->low[axis] - domain[axis]) > tolerance ||
            std::abs(sides->high[axis] - domain[axis + 2]) > tolerance)
            return false;
    return true;
}

// ---- What curves bound

namespace {

// The caller has to own the curves or hand them on. Boundaries that yield no curve are left out.
std::vector<zq_curve*> boundariesOf(const zq_face* faces) {
    std::vector<zq_curve*> curves;
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            if (zq_curve* curve = zq_crv_bnd_uv(boundary)) curves.push_back(curve);
        });
    });
    return curves;
}

/// What reaches out of its outline is no hole.
bool holesLieInside(const zq_face* face, double tolerance) {
    const zq_boundary* const outline = zq_outermost(face);
    if (!outline || outline->next == outline) return true;
    // The outline's edges are only lent to this boundary, so that the region sees them without the
    // holes. They are taken back before `alone` goes out of scope, since they still belong to the
    // face.
    zq_boundary alone;  // out of the ring of all
    alone.first = outline->first;
    const nurbs::Region region(&alone);
    alone.first = nullptr;
    bool inside = true;
    zq_for_ring(outline->next, [&](const zq_boundary* hole) {
        if (hole == outline) return;
        zq_for_ring(hole->first, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve curve(edge);
            double uv[2];
            // The end of an edge is not sampled, as the next one starts there. A place that can't
            // be evaluated counts as outside.
            for (int i = 0; inside && i < 8; ++i)
                inside = curve && curve.at(std::lerp(curve.start(), curve.end(), i / 8.0), uv, nullptr) &&
                         region.contains(uv[0], uv[1], tolerance);
        });
    });
    return inside;
}

/// Some hole reaches into another one.
bool doHolesOverlap(const zq_face* face) {
    const zq_boundary* const outline = zq_outermost(face);
    std::vector<const zq_boundary*> holes;
    zq_for_ring(face->outer, [&](const zq_boundary* hole) {
        if (hole != outline) holes.push_back(hole);
    });
    // In this order the search below can stop at the first hole that starts beyond the end of the
    // current one, because those after it start no earlier.
    std::ranges::sort(holes, {}, [](const zq_boundary* hole) { return zq_box(hole)->min[0]; });
    const auto reachesInto = [](const zq_boundary* hole, const zq_boundary* other) {
        zq_boundary alone;  // out of the ring of all
        alone.first = other->first;
        const nurbs::Region region(&alone);
        alone.first = nullptr;
        return zq_find_in_ring(hole->first, [&](const zq_tedge* edge) {
                   const nurbs::TrimCurve curve(edge);
                   double uv[2];
                   for (int i = 0; curve && i < 16; ++i)
                       if (curve.at(std::lerp(curve.start(), curve.end(), i / 16.0), uv, nullptr) &&
                           region.contains(uv[0], uv[1], 0))
                           return true;
                   return false;
               }) != nullptr;
    };
    // Both directions count: a small hole within a large one has places inside the large one,
    // which in turn has none inside the small.
    for (auto hole = holes.begin(); hole != holes.end(); ++hole)
        for (auto next = hole + 1; next != holes.end() && zq_box(*next)->min[0] <= zq_box(*hole)->max[0];
             ++next)
            if (zq_box_box_meet(zq_box(*hole), zq_box(*next), 2) &&
                (reachesInto(*hole, *next) || reachesInto(*next, *hole)))
                return true;
    return false;
}

/// Edges run from corner to corner, as those of neighbouring faces do.
void divideAtCorners(zq_face* face) {
    zq_for_ring(face->outer, [](const zq_boundary* boundary) {
        zq_tedge* edge = boundary->first;
        do {
            // Corners leave the curve with several pieces. One is cut off at a time and the loop
            // goes on with the rest, so three pieces take two divisions before it moves to the
            // next edge.
            zq_crv_split_bs_G1(edge->pedge);
            zq_tedge* rest =
                edge->pedge->pieces > 1 ? zq_te_divide(edge, edge->pedge->first->end()) : nullptr;
            edge = rest ? rest : edge->next;
        } while (edge != boundary->first);
    });
}

/// Holes that overlap become one.
ZqOwnedFaces withoutOverlaps(ZqOwnedFaces face) {
    if (!doHolesOverlap(face.get())) return face;
    const std::vector<zq_curve*> outlines = boundariesOf(face.get());
    // Frees the curves on return, as `facesBetween` gets them only to read.
    const std::vector<ZqOwned<zq_curve>> owned(outlines.begin(), outlines.end());
    const std::vector<const zq_curve*> all(outlines.begin(), outlines.end());
    return facesBetween(*face->surface, all, ZQ_tol_dist);
}

}  // namespace

ZqOwnedFaces besideHoles(ZqOwnedFaces face, double gap) {
    const bool isOutermost = zq_outermost(face.get()) == face->outer;  // or a hole has grown larger
    // The common case hands back the same face; what follows is for boundaries that cross or have
    // changed places.
    if (isOutermost && holesLieInside(face.get(), ZQ_tol_knot) && !doHolesOverlap(face.get())) return face;
    const zq_surface* const surface = face->surface;
    ZqOwnedFaces within, holes;
    bool areMade = true;
    zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
        zq_curve* curve = zq_crv_bnd_uv(boundary);
        zq_face* disc = curve ? zq_face_crv_uv_arr_t(surface, 1, &curve, ZQ_tol_dist, nullptr) : nullptr;
        // Only a disc that was made has taken its curve over.
        if (!disc) zq_delete(&curve);
        areMade &= disc != nullptr;
        zq_face* ring = boundary == face->outer ? within.release() : holes.release();
        if (disc) zq_join_ring(ring, disc);
        (boundary == face->outer ? within : holes).reset(ring);
    });
    // One boundary without a disc makes the whole result null, so that no hole goes missing
    // silently.
    return areMade ? MO_faces_beside(std::move(within), holes.get(), gap) : nullptr;
}

zq_face* facesWithin(const zq_surface* surface, std::vector<zq_curve*>& boundaries, double tolerance) {
    if (boundaries.empty() || !bringOntoSurface(boundaries, *surface)) return nullptr;
    // From here the faces own the curves, although `boundaries` still lists them. On failure they
    // remain the caller's.
    ZqOwnedFaces faces(zq_face_crv_uv_arr_t(surface, static_cast<int>(boundaries.size()), boundaries.data(),
                                            tolerance, nullptr));
    if (!faces) return nullptr;
    const double reach = std::max(tolerance, ZQ_tol_knot);
    // Before seams cut the holes apart, and again for those in another period than their outline
    if (holesLieInside(faces.get(), reach)) faces = withoutOverlaps(std::move(faces));
    for (zq_face* region : zq_ring_members(faces.get())) {
        divideAtCorners(region);
        MO_face_detach_periodic(region);
    }
    bool isSound = true;
    zq_for_ring(faces.get(),
                [&](const zq_face* region) { isSound = isSound && holesLieInside(region, reach); });
    if (!isSound) {
        // Overwriting the list leaks nothing, because the faces own the old curves and free them
        // on return. The caller gets fresh ones that show the boundaries as cut.
        boundaries = boundariesOf(faces.get());
        return nullptr;
    }
    // Keeps the caller from freeing curves that the faces now own.
    boundaries.clear();
    zq_face* sound = nullptr;
    zq_face* all = faces.release();
    // Each region leaves the ring before it is worked on, since `withoutOverlaps` may replace it
    // by several faces or by none.
    zq_empty_ring(all, [&](zq_face* region) {
        zq_face* parts = withoutOverlaps(ZqOwnedFaces(region)).release();
        zq_empty_ring(parts, [&](zq_face* part) { zq_join_ring(sound, part); });
    });
    ZQI_updateNull3dBoundaries(sound);
    zq_for_ring(sound, [](const zq_face* face) {
        zq_for_ring(face->outer, [](zq_boundary* boundary) { zq_set_bnd_mono(boundary); });
    });
    return sound;
}
