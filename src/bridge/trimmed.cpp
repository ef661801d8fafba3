/*
 * Carries trimmed surfaces from the scene to graph runners and back. Outwards, smoothSurfaces()
 * copies a node's geometry in the world, gathers the faces by surface and cuts each surface at its
 * creases; every piece becomes a container whose loops run in its parameters. Inwards,
 * buildFaces() puts the curves of each loop in order, closes them and has faces built from them.
 * Both directions measure gaps by trimTolerance(). Rings change hands as raw pointers, so each has
 * one owner at a time.
 */
#include "bridge/trimmed.h"

#include <algorithm>
#include <cmath>

#include "geometry/tolerance_record.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/chains/curve_ends.h"
#include "shapes/chains/pieces.h"
#include "shapes/control_lines.h"
#include "shapes/faces.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/regions/bounded_faces.h"
#include "shapes/surfaces.h"

namespace qxVantor {

namespace {

constexpr double kIdentity[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
constexpr JoinType kOneShape{1};
constexpr double kTooShort = 1e-6;   ///< for an edge
constexpr double kTooSmall = 1e-10;  ///< for the area around a loop, in the world

// Adds one side after the other: 3, 4 and 12 give 3, then 5, then 13. Without a box it is 0.
double diagonal(const zq_ob* object) {
    const zq_mmbox* box = zq_box(object);
    double size = 0;
    for (int i = 0; box && i < 3; ++i) size = std::hypot(size, box->max[i] - box->min[i]);
    return size;
}

/// Of the curves that bound its faces; so near their pieces have to meet.
double trimTolerance(const zq_surface& surface) {
    // The hundredth keeps small surfaces exact: a diagonal of 0.5 allows 0.005 at most, whatever
    // the setting says.
    return std::min(diagonal(&surface) / 100, MO_trim_crv_fit_tolerance());
}

/// Where the surface has an edge, and in the middle of a closed one whose faces go all the way round and have holes: nobody can tell
/// there which side of a hole is in.
std::vector<double> cutsOf(const zq_surface& surface, const zq_face* faces, bool v) {
    std::vector<double> cuts = nurbs::creases(surface, v);
    const zq_surface::Direction& d = v ? surface.v : surface.u;
    // A boundary alone in its ring points to itself, so another one after the first means a hole.
    const bool hasHoles = zq_find_in_ring(faces, [](const zq_face* face) {
        return face->outer && face->outer->next && face->outer->next != face->outer &&
               zq_q_bnd_nat(face->outer);
    });
    // A closed direction from 0 to 8 is cut at 4. Where creases cut it anyway, this isn't needed.
    if (cuts.empty() && d.form >= ZQ_FORM_CLOSED && hasHoles) cuts.push_back((d.start() + d.end()) / 2);
    return cuts;
}

/// Null for a loop that is next to nothing; `ratio` is how much of the world one unit of the parameters' area is.
std::shared_ptr<CurveGroupContainer> loopOf(const zq_boundary* boundary, double ratio, double tolerance) {
    const ZqOwned<zq_curve> curve(zq_crv_bnd_uv(boundary));
    const zq_mmbox* around = zq_box(curve.get());
    // Measures the box, not the loop: 0.001 by 0.001 at a ratio of 1e-5 gives 1e-11, which is
    // below the limit.
    if (!around || (around->max[0] - around->min[0]) * (around->max[1] - around->min[1]) * ratio < kTooSmall)
        return nullptr;
    zq_crv_split_bs_G1(curve.get());
    std::vector<std::shared_ptr<CurveContainer>> pieces;
    zq_for_ring(curve->first, [&](const zq_spline* piece) {
        // The ring goes with `curve` at the end of this function, while containers keep their
        // splines, so each gets a copy.
        const std::shared_ptr<zq_spline> copy(zq_bs_copy(piece), ZqDelete());
        const zq_mmbox* box = zq_box(copy.get());
        if (!box || std::hypot(box->max[0] - box->min[0], box->max[1] - box->min[1]) <= kTooShort) return;
        pieces.push_back(std::make_shared<CurveContainer>(copy, kIdentity));
    });
    return std::make_shared<CurveGroupContainer>(pieces, kOneShape, kIdentity, tolerance);
}

std::shared_ptr<SurfaceContainer> containerOf(SurfacePiece piece, const double matrix[4][4]) {
    const std::shared_ptr<zq_surface> surface(piece.surface.release(), ZqDelete());
    // A part that can't be sent still yields a container, with a message in place of a surface, so
    // that receivers learn of it.
    if (zq_check(surface.get()) != 0) return std::make_shared<SurfaceContainer>(L"Can't extract surface.");
    MS_straighten_at_knots(*surface, trimTolerance(*surface));
    MS_part_end_points(*surface, trimTolerance(*surface));
    // Without a boundary nothing is trimmed, and a container without faces stands for the whole
    // surface.
    if (!piece.faces || !piece.faces->outer) return std::make_shared<SurfaceContainer>(surface, matrix);
    const double tolerance = trimTolerance(*surface);
    double domain[4];
    zq_domain(surface.get(), domain);
    // World area for each unit of parameter area: 50 over a domain of 2 by 5 gives 5. loopOf()
    // needs it because its boxes are measured in parameters.
    const double ratio =
        zq_area_srf(surface.get(), tolerance) / ((domain[2] - domain[0]) * (domain[3] - domain[1]));
    SurfaceContainer::Faces faces;
    zq_for_ring(piece.faces.get(), [&](const zq_face* face) {
        std::vector<std::shared_ptr<CurveGroupContainer>> loops;
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            const bool isHole = boundary != face->outer;
            // The outline comes first. If it was too small, its holes go too, or the first of them
            // would take its place.
            if (isHole && loops.empty()) return;
            if (auto loop = loopOf(boundary, ratio, tolerance)) loops.push_back(std::move(loop));
        });
        if (!loops.empty()) faces.push_back(std::make_shared<FaceContainer>(loops, FaceContainer::FromModel));
    });
    // Passing on an empty list would turn a surface trimmed to almost nothing into a whole one.
    if (faces.empty()) return std::make_shared<SurfaceContainer>(L"Trimmed surface region is too small");
    return std::make_shared<SurfaceContainer>(surface, std::move(faces), matrix, tolerance);
}

}  // namespace

std::vector<std::shared_ptr<SurfaceContainer>> smoothSurfaces(const Dag_node* node,
                                                              const double matrix[4][4]) {
    std::vector<std::shared_ptr<SurfaceContainer>> containers;
    const auto add = [&](zq_surface& surface, zq_face* faces) {
        MS_set_formuv(&surface, kTooShort);  // the scene doesn't keep which ones are closed
        // Reads the form of each direction, so it has to follow the call that sets it.
        const std::vector<double> cuts[2] = {cutsOf(surface, faces, false), cutsOf(surface, faces, true)};
        for (SurfacePiece& piece : MS_cut_along_lines(surface, faces, cuts))
            containers.push_back(containerOf(std::move(piece), matrix));
    };
    ZqOwnedFaces all = MO_copy_world_node_geometry(node);
    if (!all) {
        // Nodes without faces may still have a surface, which goes out untrimmed. Without either,
        // the result is empty.
        if (const ZqOwned<zq_surface> surface = MO_copy_world_surface(node)) add(*surface, nullptr);
        return containers;
    }
    std::vector<std::pair<zq_surface*, ZqOwnedFaces>> bySurface;
    zq_face* ring = all.release();
    // Takes the faces out of the common ring and collects those that share a surface, since a
    // surface is cut once together with all its faces. Surfaces keep the order in which they first
    // appear.
    zq_empty_ring(ring, [&](zq_face* face) {
        auto at = std::ranges::find(bySurface, face->surface, &std::pair<zq_surface*, ZqOwnedFaces>::first);
        if (at == bySurface.end()) at = bySurface.emplace(at, face->surface, nullptr);
        // Joining may change which face is the first, so the owner lets go before and takes the
        // new first one after.
        zq_face* first = at->second.release();
        zq_join_ring(first, face);
        at->second.reset(first);
    });
    for (const auto& [surface, faces] : bySurface) add(*surface, faces.get());
    return containers;
}

// ---- The other way

namespace {

/// Closed; each piece may run either way. Null where they don't meet.
ZqOwned<zq_curve> closedLoop(const CurveGroupContainer& loop, const zq_surface& surface) {
    DT_Pieces pieces;
    for (const auto& curve : loop.getCurves())
        if (zq_spline* copy = zq_bs_copy(curve->getSpline().get())) pieces.emplace_back(copy);
    if (pieces.empty()) return nullptr;
    DT_putInOrder(pieces);
    // Starting with the last piece makes the first comparison check that the loop closes. A single
    // curve is thus compared with itself, end against start.
    MC_CurveEnds before = MC_ends_of(pieces.back().get(), &surface);
    for (const auto& piece : pieces) {
        const MC_CurveEnds ends = MC_ends_of(piece.get(), &surface);
        if (distance(before[1], ends[0]) > trimTolerance(surface)) return nullptr;
        before = ends;
    }
    return DT_closeLoop(std::move(pieces));
}

}  // namespace

std::optional<ZqOwnedFaces> buildFaces(const SurfaceContainer& container, const zq_surface& surface) {
    zq_face* ring = nullptr;
    ZqOwnedFaces owner;
    for (const auto& face : container.getFaces()) {
        std::vector<zq_curve*> curves;
        bool areClosed = true;
        for (const auto& loop : face->getLoops()) {
            // A loop without curves is no failure; a face that has only such loops adds nothing.
            if (loop->getCurves().empty()) continue;
            curves.push_back(closedLoop(*loop, surface).release());
            areClosed &= curves.back() != nullptr;
        }
        if (curves.empty()) continue;
        zq_face* built = areClosed ? facesWithin(&surface, curves, trimTolerance(surface)) : nullptr;
        // The curves belong to this function and go whether faces came of them or not.
        for (zq_curve*& left : curves) zq_delete(&left);
        // One bad face refuses the whole container; `owner` still holds the faces built so far and
        // frees them.
        if (!built) return std::nullopt;
        (void)owner.release();
        zq_join_ring(ring, built);
        owner.reset(ring);
    }
    // Still null if no face had any curve, which callers read as the whole surface. The early
    // return above is the other answer, a failure.
    return owner;
}

}  // namespace qxVantor
