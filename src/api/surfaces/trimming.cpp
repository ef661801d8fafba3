// Faces become trimmed surfaces of the scene.
#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "api/core/guards.h"
#include "api/curves/kernel_objects.h"
#include "geometry/face_split.h"
#include "nurbs/build.h"
#include "nurbs/curves.h"
#include "nurbs/face_edit.h"
#include "nurbs/faces.h"
#include "nurbs/region.h"
#include "nurbs/rings.h"
#include "nurbs/tolerances.h"
#include "nurbs/trim_curve.h"
#include "scene/edits.h"
#include "scene/geometry.h"
#include "scene/surface_curves.h"
#include "universe/universe.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"

// ---- Whether a face needs its boundary

namespace {

struct Box {
    // Starts inside out, so the first point taken sets both ends.
    double low[2] = {HUGE_VAL, HUGE_VAL};
    double high[2] = {-HUGE_VAL, -HUGE_VAL};

    void take(const zq_spline& spline) {
        for (int i = 0; i < spline.cvCount(); ++i) {
            const double* cv = spline.cv(i);
            // Rational control points are stored multiplied by their weight, which follows the
            // coordinates. A stored (2, 4) of weight 2 stands for the point (1, 2).
            const double weight = spline.rational == 1 ? cv[spline.dim] : 1;
            for (const int axis : {0, 1}) {
                low[axis] = std::min(low[axis], cv[axis] / weight);
                high[axis] = std::max(high[axis], cv[axis] / weight);
            }
        }
    }
    double size(int axis) const { return high[axis] - low[axis]; }
};

/// Its one boundary runs along the sides of the surface's parameters.
bool isWholeSurface(const zq_face* face, double tolerance) {
    // A face with no boundary uses all of its surface. needToTrimSurface relies on this answer
    // before it looks into outer.
    if (!face->outer) return true;
    // A second boundary means a hole or another outline, so the surface can't be whole.
    if (face->outer->next != face->outer) return false;
    zq_curve* boundary = zq_crv_bnd_uv(face->outer);
    if (!boundary) return false;

    Box all;
    // Two things have to hold: there are four pieces, each thin in u or v, and together they reach
    // all four ends of the domain. A diagonal piece fails the first test, and a smaller rectangle
    // inside the domain fails the second.
    bool straight = boundary->pieces == 4;
    zq_for_ring(boundary->first, [&](const zq_spline* piece) {
        Box box;
        box.take(*piece);
        straight = straight && std::min(box.size(0), box.size(1)) <= tolerance;
        all.take(*piece);
    });
    // Freed before the tests below, which return early and need only the boxes.
    zq_delete(&boundary);
    double domain[4];
    if (!straight || zq_domain(face->surface, domain) != 0) return false;
    for (const int axis : {0, 1})
        if (std::abs(all.low[axis] - domain[axis]) > tolerance ||
            std::abs(all.high[axis] - domain[axis + 2]) > tolerance)
            return false;
    return true;
}

/// On a new node at the top level; the surface goes there whatever happens.
Dag_node* showSurface(zq_surface* surface, const char* name) {
    Dag_node* const world = VO_getWorld();
    Dag_node* const node = world ? DAG_new_surface_node(surface, name) : nullptr;
    // Takes over the surface: it goes to the new node or is deleted here, so callers pass a copy
    // and never free it.
    if (node)
        DAG_insert_beside(world, node);
    else
        zq_delete(&surface);
    return node;
}

}  // namespace

bool VoZQExt::VoFace::needToTrimSurface(double tolerance) const {
    const zq_face* face = m_impl->object;
    // The outer boundary is there by the time it is read, since isWholeSurface returns true
    // without one. A first edge that has no parameter curve gives nothing to trim by.
    return !isWholeSurface(face, tolerance) && face->outer->first && zq_pedge_of_te(face->outer->first);
}

VoSurfaceNode* VoZQExt::VoFace::createSurfaceSurfaceNode(const char* name) const {
    const zq_face* face = m_impl->object;
    // Shows the surface alone, without the face's boundaries. It is copied because showSurface
    // takes over what it is given.
    return face->surface ? VoFriend::constructSurfaceNode(showSurface(zq_copy(face->surface), name))
                         : nullptr;
}

VoSurfaceNode* VoZQExt::VoFace::createSurfaceNode(const char* name) const {
    const zq_face* face = m_impl->object;
    Dag_node* const node = face->surface ? showSurface(zq_copy(face->surface), name) : nullptr;
    // The node is made with the bare surface first, and a copy of the face is added to it only if
    // there are boundaries to trim by.
    if (node && face->outer) DAG_add_zq_face(node, zq_copy(face));
    return VoFriend::constructSurfaceNode(node);
}

// ---- Trimming by curves on surface

namespace {

/// What bounds nothing is left in the model, where it lies on the surface, to look at. Frees the curves.
void showFailedTrim(const zq_surface* surface, const std::vector<zq_curve*>& curves, double tolerance) {
    for (zq_curve* curve : curves) {
        zq_curve* inSpace = zq_crv_srf_xyz_uv(surface, curve, tolerance);
        // Each piece gets a node of its own. A curve that can't be mapped into space shows nothing
        // but is still freed below.
        zq_for_ring(inSpace ? inSpace->first : nullptr, [](const zq_spline* piece) {
            if (Dag_node* node = DAG_new_spline_node(zq_copy(piece), "Trim Curve"))
                DAG_insert_beside(VO_getWorld(), node);
        });
        zq_delete(&inSpace);
        zq_delete(&curve);
    }
}

// The curves are newly made and belong to the caller, which passes them to showFailedTrim to be
// freed.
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
    // Borrows the outline's edges in a ring of one, so that the region is bounded by the outline
    // and not by the holes under test.
    zq_boundary alone;  // out of the ring of all
    alone.first = outline->first;
    const nurbs::Region region(&alone);
    // Lets go of the borrowed edges, which still belong to the face.
    alone.first = nullptr;
    bool inside = true;
    zq_for_ring(outline->next, [&](const zq_boundary* hole) {
        if (hole == outline) return;
        zq_for_ring(hole->first, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve curve(edge);
            double uv[2];
            // Samples each edge at eighths of its range, leaving out the end, where the next edge
            // starts: a range of 0..4 is tried at 0, 0.5 and so on up to 3.5. An edge that can't
            // be evaluated counts as outside.
            for (int i = 0; inside && i < 8; ++i)
                inside = curve && curve.at(std::lerp(curve.start(), curve.end(), i / 8.0), uv, nullptr) &&
                         region.contains(uv[0], uv[1], tolerance);
        });
    });
    return inside;
}

/// Edges run from corner to corner, as those of neighbouring faces do.
void divideAtCorners(zq_face* face) {
    zq_for_ring(face->outer, [](const zq_boundary* boundary) {
        zq_tedge* edge = boundary->first;
        // The edge is cut after its first piece and the rest is visited next, so a curve of three
        // pieces becomes three edges. If a cut fails, the walk moves to the following edge and
        // doesn't try the same one again.
        do {
            zq_crv_split_bs_G1(edge->pedge);
            zq_tedge* rest =
                edge->pedge->pieces > 1 ? zq_te_divide(edge, edge->pedge->first->end()) : nullptr;
            edge = rest ? rest : edge->next;
        } while (edge != boundary->first);
    });
}

}  // namespace

VoStatusCode VoSurfaceExt::trim3D(VoSurface* wrapper, int count, const VoCurveOnSurface* const curves[],
                                  double tolerance) {
    auto* record = recordOf<Spline_surface>(wrapper);
    if (!record) return kInvalidWrapper;
    // Only the first entry is required. Later ones that yield no spline are skipped, and if none
    // yields one the result is kFailure.
    if (count < 1 || !curves || !curves[0]) return kInvalidArgument;
    const zq_surface* surface = DAG_ss_get_zq_surface(record);
    Dag_node* const node = DAG_ss_get_dag_node(record);
    if (!surface || !node) return kFailure;

    // Holds copies, so the caller's curves stay as they are. If no face comes of them,
    // showFailedTrim frees them.
    std::vector<zq_curve*> boundaries;
    for (const VoCurveOnSurface* curve : std::span(curves, count))
        if (const zq_spline* spline = VoFriend::splineOf(curve))
            boundaries.push_back(zq_crv_bs(zq_copy(spline)));
    int error = -1;
    zq_face* face = boundaries.empty() ? nullptr
                                       : zq_face_crv_uv_arr_t(surface, static_cast<int>(boundaries.size()),
                                                              boundaries.data(), tolerance, &error);
    if (!face) {
        showFailedTrim(surface, boundaries, tolerance);
        return kFailure;
    }
    divideAtCorners(face);
    MO_face_detach_periodic(face);
    bool isSound = true;
    zq_for_ring(face, [&](const zq_face* region) {
        // The check runs face by face, after periodic faces have been split, and is never finer
        // than the knot tolerance.
        isSound = isSound && holesLieInside(region, std::max(tolerance, ZQ_tol_knot));
    });
    if (!isSound) {
        // The curves are taken from the face again, which has to happen before the face is
        // deleted.
        showFailedTrim(surface, boundariesOf(face), tolerance);
        zq_db_face_l(&face);
        return kFailure;
    }
    ZQI_updateNull3dBoundaries(face);
    bool added = true;
    // The call stands before added, so one refused face doesn't keep the later ones from being
    // added. The result is then kFailure, though the node may have received some of the faces.
    zq_empty_ring(face, [&](zq_face* region) { added = DAG_add_zq_face(node, region) && added; });
    return added ? kSuccess : kFailure;
}
