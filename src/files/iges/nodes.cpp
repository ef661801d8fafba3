/*
 * Turns one node of a scene, or a single face of it, into entities in the job's list. writeNode
 * names the thing, stops at numbers that aren't finite, and lets write choose a function by the
 * node's type. Those functions bring the geometry into place with the job's placement and pass
 * what stands for the node to setMain. Exact descriptions, such as arcs or planes, are tried
 * first, with splines as the way out. Failures that reports shall name go to job.missing.
 */
#include "files/iges/nodes.h"

#include <utility>

#include "application/tolerances.h"
#include "base/finite.h"
#include "base/linear.h"
#include "files/iges/curves.h"
#include "files/iges/described.h"
#include "files/iges/points.h"
#include "files/iges/trims.h"
#include "files/translation/linearize.h"
#include "files/translation/rebuild.h"
#include "geometry/meshes/meshes.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "meshes/polyset.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/described/curve_attributes.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/bounded_faces.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/regions/planar_face.h"

namespace iges {

namespace {

/// What the curve or plane knows itself to be, when files shall have that.
const Attributes* analyticAttributes(const Dag_node* node, const Options& options) {
    // With linearizing on there is none, so an arc is written from its spline, as lines.
    const Attributes* list =
        options.analytics && !options.linearize ? MO_get_curve_attributes(node) : nullptr;
    return list && list->kind != ATTRIBUTE_CURVE && list->kind != ATTRIBUTE_GENERAL ? list : nullptr;
}

Thing describedThing(const Attributes& list) {
    // Has to come before the kind: a list of an arc and a line would pass for a circular arc
    // otherwise.
    if (list.next) return Thing::CompositeCurve;
    switch (list.kind) {
        case ATTRIBUTE_ARC:
            return Thing::CircularArc;
        case ATTRIBUTE_CONIC:
            return Thing::ConicArc;
        case ATTRIBUTE_LINE:
            return Thing::Line;
        default:
            return Thing::Curve;
    }
}

Thing curveThing(const Dag_node* node, const Options& options) {
    if (const Attributes* list = analyticAttributes(node, options)) return describedThing(*list);
    if (DAG_get_scan_data(node)) return Thing::ScanData;
    const zq_spline* curve = DAG_get_zq_spline(node);
    // Only a curve of degree 1 or without spans gets to the count of its points: 1 makes a control
    // vertex, 2 a line, 3 a polyline.
    if (!curve || (curve->degree > 1 && curve->spans > 0)) return Thing::Curve;
    const int points = curve->cvCount();
    return points < 2 ? Thing::ControlVertex : points == 2 ? Thing::Line : Thing::Polyline;
}

// ---- Curves

void addNodeCurve(NodeJob& job, const zq_spline* spline, const Options& options) {
    // A copy, because the steps below change it and the node keeps its own.
    ZqOwned<zq_spline> curve(zq_bs_copy(spline));
    if (!curve) return;
    if (options.linearize)
        if (zq_spline* lines = DT_linearized(curve.get(), get_crv_fit_tolerance())) curve.reset(lines);
    if (options.rebuild) DT_rebuildCurve(curve.get(), DT_PLAIN_CUBIC, options.rebuildTolerance);
    // Comes after linearizing and rebuilding, so that their tolerances hold in the node's own
    // space and not in the file's.
    zq_transform(curve.get(), job.placement.matrix);
    job.list->setMain(addCurve(*job.list, *curve, options, {}));
}

void addCurveNode(NodeJob& job, const Options& options) {
    const Ref described =
        addDescribedCurve(*job.list, analyticAttributes(job.node, options), job.placement, options);
    if (described != Ref::None)
        job.list->setMain(described);
    else
        addNodeCurve(job, DAG_get_zq_spline(job.node), options);
}

/// Those that a user has drawn. Trims have theirs in the surface already.
void addCurvesOnSurface(NodeJob& job, const Options& options) {
    // Entities take their label and blank state from the list when they are added, so both are set
    // for these curves and put back at the end.
    const std::string name = std::exchange(job.list->label, "cos");
    const bool isBlank = job.list->isBlank;
    for (const MO_Curve_on_Surface* cos = DAG_get_curves_on_surface(job.node); cos; cos = cos->next) {
        if ((cos->flags & COS_TRIM_EDGE) || MO_cos_is_internal(cos) || DAG_is_curve_waiting(cos)) continue;
        const ZqOwned<zq_curve> drawn = MO_cos_build_3d_curve(cos, get_trim_crv_fit_tolerance());
        if (!drawn) continue;
        job.list->isBlank = isBlank || MO_cos_is_invisible(cos);
        zq_for_ring(drawn->first, [&](const zq_spline* piece) { addNodeCurve(job, piece, options); });
    }
    job.list->label = name;
    job.list->isBlank = isBlank;
}

// ---- Surfaces

void addUntrimmed(NodeJob& job, const zq_surface& surface, const Options& options) {
    ZqOwned<zq_surface> copy = preparedCopy(surface, options);
    if (options.linearize)
        if (zq_surface* mesh = DT_linearized(copy.get(), get_crv_fit_tolerance())) copy.reset(mesh);
    if (job.placement.isFlipped) zq_srf_trns(copy.get());
    zq_transform(copy.get(), job.placement.matrix);
    if (options.surfacesAsCurves) {
        const Spline_surface* record = DAG_get_spline_surface(job.node);
        return addIsoparms(*job.list, *copy, record->precisionU, record->precisionV, options);
    }
    // Counted on the copy, after linearizing may have changed its spans: 4 by 3 makes 12.
    job.patches = copy->u.spans * copy->v.spans;
    const Ref plane = addPlane(*job.list, analyticAttributes(job.node, options), job.placement);
    job.list->setMain(plane != Ref::None ? plane : addSurface(*job.list, *copy, options, {}));
}

/// Its outline would consist of seams alone, which some readers take for nothing.
bool isWholeRing(const zq_face& face, bool withRing) {
    constexpr double kTolerance = 1e-5;
    const zq_surface& surface = *face.surface;
    // Closed both ways, like a torus; a cylinder, open along its axis, fails here. The neighbours
    // in the ring matter only when the ring is to be written too.
    return surface.u.form > ZQ_FORM_OPEN && surface.v.form > ZQ_FORM_OPEN &&
           (!withRing || !face.next || face.next == &face) && isWholeSurface(&face, kTolerance);
}

void addTrimmed(NodeJob& job, const zq_face& face, bool withRing, const Options& options) {
    if (!options.surfacesAsTrimmed && isWholeRing(face, withRing)) {
        const ZqOwned<zq_surface> copy = preparedCopy(*face.surface, options);
        // Two flips cancel each other: with a flipped placement and a face that flips its normal,
        // nothing has to be turned.
        if (job.placement.isFlipped != (face.flipNormal != 0)) zq_srf_trns(copy.get());
        zq_transform(copy.get(), job.placement.matrix);
        job.list->setMain(addSurface(*job.list, *copy, options, {}));
        return;
    }
    const PlacedFaces faces(face, withRing, job.placement, options);
    if (!faces) {
        job.missing = Missing::SeeMessages;
        return;
    }
    addFaces(*job.list, faces, options);
    if (!options.mostTrimmedPatches) return;
    job.hasRegions = faces.first()->next != faces.first();
    zq_for_ring(faces.first(), [&](const zq_face* region) {
        // The largest region counts, not the sum: 5 and 9 patches give 9.
        job.trimmedPatches = std::max(job.trimmedPatches, countTrimmedPatches(*region));
    });
}

void addSurfaceNode(NodeJob& job, const Options& options) {
    const zq_surface* surface = DAG_get_zq_surface(job.node);
    if (!surface) return;
    const zq_face* trims = DAG_ss_get_first_trim_region(DAG_get_spline_surface(job.node));
    // A mesh of lines has no trims; what consists of straight lines already keeps them.
    const bool becomesMesh = options.linearize && std::max(surface->u.degree, surface->v.degree) > 1;
    const bool isTrimmed = trims || (options.surfacesAsTrimmed && !options.linearize);
    // Unless curves are wanted, linearize writes a trimmed surface of degree 3 by 1 without its
    // trims, while one of 1 by 1 goes to addTrimmed.
    if (options.surfacesAsCurves || becomesMesh || !isTrimmed) {
        addUntrimmed(job, *surface, options);
    } else if (trims) {
        addTrimmed(job, *trims, true, options);
    } else {
        const ZqOwned<zq_face> whole(zq_face_srf(surface));
        addTrimmed(job, *whole, false, options);
    }
    if (DAG_get_type(job.node) == DAG_SURFACE_WITH_CURVES) addCurvesOnSurface(job, options);
}

void addFaceNode(NodeJob& job, const Options& options) {
    std::vector<const zq_spline*> curves;
    for (const Spline_surface* ss = DAG_get_spline_surface(job.node); ss; ss = ss->next)
        curves.push_back(DAG_ss_get_zq_spline(ss));
    // No faces come either from surfacesAsCurves or from boundaries that don't make one, and both
    // end in the same loop over the curves.
    const ZqOwnedFaces faces = options.surfacesAsCurves ? nullptr : MO_new_flattened_faces(curves);
    if (faces) return addTrimmed(job, *faces, true, options);
    for (const zq_spline* curve : curves) addNodeCurve(job, curve, options);  // bent ones bound no plane
}

// ---- Polygons

/// Triangles lie in planes of constant z, and a matrix carries them to their places.
void addTriangle(EntityList& list, const qxLinear::Point (&corners)[3]) {
    using qxLinear::Vector;
    for (const qxLinear::Point& corner : corners) list.noteExtent({corner.data(), 3});
    // Compared exactly: the smallest difference in z takes the way with a matrix. A flat one keeps
    // its x and y and has z as its height.
    const bool isFlat = corners[0].z() == corners[1].z() && corners[0].z() == corners[2].z();
    const Vector x = corners[1] - corners[0], side = corners[2] - corners[0], z = cross(x, side);
    // Written with a negation so that a length that is not a number ends here too.
    if (!(z.length() > 0)) return;  // nothing that could be seen

    Ref transformation = Ref::None;
    double height = corners[0].z(), points[8] = {};
    const qxLinear::Normal alongX(x), normal(z);
    // Completes a right-handed frame: corners (1,0,0), (1,2,0), (1,0,3) give alongX along y, the
    // normal along x, and so this along z; the points become (0,0), (2,0), (0,3), (0,0).
    const Vector alongY = cross(Vector(normal), Vector(alongX));
    if (!isFlat) {
        qxLinear::AffineMatrix frame;
        frame.setFrame(corners[0], Vector(alongX), alongY, Vector(normal));
        double matrix[4][4];
        frame.get(matrix);
        transformation = list.add(Transformation{rowsOf(matrix)}, kPart);
        height = 0;
    }
    for (int i = 0; i < 4; ++i) {
        // The fourth point is the first again, which closes the outline.
        const qxLinear::Point& corner = corners[i % 3];
        const Vector v = corner - corners[0];
        points[2 * i] = isFlat ? corner.x() : dot(v, Vector(alongX));
        points[2 * i + 1] = isFlat ? corner.y() : dot(v, alongY);
    }
    list.setMain(
        list.add(CopiousData{.form = kClosedArea, .tuple = 1, .count = 4, .height = height, .points = points},
                 {}, transformation));
}

void addMeshNode(NodeJob& job, const Options& options) {
    if (!options.withMeshes) {
        job.missing = Missing::NotProcessed;
        return;
    }
    const MO_Mesh* shown = DAG_get_mesh(job.node);
    const PS_Polyset* polyset = DAG_get_polyset(job.node);
    // What DAG_get_mesh has wins over the polyset; with neither the mesh stays empty, and the job
    // ends with SeeMessages.
    const qxGeom::CompactMesh mesh = shown     ? shown->mesh
                                     : polyset ? polyset->toMesh()
                                               : qxGeom::CompactMesh();
    const qxLinear::AffineMatrix toFile(job.placement.matrix);
    for (const qxGeom::Triangle& triangle : mesh.triangles) {
        qxLinear::Point corners[3];
        for (int i = 0; i < 3; ++i) {
            // Taking the corners as 2, 1, 0 reverses the triangle, so that a flipped placement
            // doesn't turn its normal round.
            const auto& vertex = mesh.vertices[triangle[job.placement.isFlipped ? 2 - i : i]];
            corners[i] = qxLinear::Point(vertex[0], vertex[1], vertex[2]) * toFile;
        }
        addTriangle(*job.list, corners);
    }
    // Also the case when each triangle was left out for having no area. Relies on the list having
    // no main entities before.
    if (job.list->main().empty()) job.missing = Missing::SeeMessages;
}

Thing thingOf(const Dag_node* node, const Options& options) {
    switch (DAG_get_type(node)) {
        case DAG_GROUP:
            return Thing::Group;
        case DAG_CURVE:
            return curveThing(node, options);
        case DAG_CURVE_2:
            return Thing::MotionPath;
        case DAG_SURFACE: {
            const Attributes* list = analyticAttributes(node, options);
            return list && list->kind == ATTRIBUTE_PLANE ? Thing::Plane : Thing::Surface;
        }
        case DAG_SURFACE_WITH_CURVES:
            return Thing::TargetSurface;
        case DAG_SURFACE_TRIMMED:
            // Without a trim region it is reported as a plain surface, whatever its type says.
            return DAG_ss_get_first_trim_region(DAG_get_spline_surface(node)) ? Thing::TrimmedSurface
                                                                              : Thing::Surface;
        case DAG_FACE:
            return Thing::Face;
        case DAG_SHELL:
            return Thing::Shell;
        case DAG_POLYSET:
            return Thing::Polyset;
        case DAG_LIGHT:
            return Thing::Light;
        case DAG_CAMERA_EYE:
        case DAG_CAMERA_VIEW:
        case DAG_CAMERA_UP:
            return Thing::Camera;
        case DAG_CLUSTER:
            return Thing::Cluster;
        default:
            return Thing::None;
    }
}

bool isFinite(const NodeJob& job) {
    using qx::areFinite;
    for (const auto& row : job.placement.matrix)
        if (!areFinite(row)) return false;
    // A single face is judged by its own surface, not by the node's.
    const zq_surface* surface = job.face ? job.face->surface : DAG_get_zq_surface(job.node);
    if (surface) return areFinite(surface->cvs) && areFinite(surface->u.knots) && areFinite(surface->v.knots);
    const zq_spline* curve = DAG_get_zq_spline(job.node);
    return !curve || (areFinite(curve->cvs) && areFinite(curve->knots));
}

void write(NodeJob& job, const Options& options) {
    if (job.face) return addTrimmed(job, *job.face, false, options);
    switch (DAG_get_type(job.node)) {
        case DAG_CURVE:
        case DAG_CURVE_2:
            return addCurveNode(job, options);
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            return addSurfaceNode(job, options);
        case DAG_FACE:
            return addFaceNode(job, options);
        case DAG_POLYSET:
            return addMeshNode(job, options);
        default:
            // Groups, shells, lights, cameras and clusters end here; types that thingOf has no
            // name for pass without a reason.
            if (job.thing != Thing::None) job.missing = Missing::NotSupported;
    }
}

}  // namespace

void writeNode(NodeJob& job, const Options& options) {
    job.thing = thingOf(job.node, options);
    job.isFinite = isFinite(job);
    if (!job.isFinite) return;
    static thread_local std::string space;
    // Borrows a buffer that each thread keeps between nodes. growIn empties the list's text, so
    // the list has to come without entities, and settle has to follow to give the buffer back.
    job.list->text().growIn(space);
    write(job, options);
    job.list->text().settle(space);
    // Steps on the way can still yield numbers that aren't finite; the text then holds 0 in their
    // place, and this is how the job learns of it.
    job.isFinite &= job.list->isFinite();
}

}  // namespace iges
