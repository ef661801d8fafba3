/*
 * Turns an entity into scene nodes in two steps. makeGeometry() builds curves, surface pieces or
 * faces and notes what went wrong; makeNodes() takes that geometry over, wraps it in nodes and,
 * where one node stands for the whole entity, attaches a record of the exact line, arc, conic,
 * plane or revolution. Both steps choose their branch from the entity's type and form and from the
 * settings, so they must be given the same ones. Closed flat outlines can go another way:
 * isPolygon() picks them out and makePolyset() joins many of them into one mesh.
 */
#include "files/iges/reading/nodes.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "meshes/polyset.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/transform.h"
#include "scene/described/described_curves.h"
#include "scene/described/described_surfaces.h"
#include "scene/described/exchanged.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/regions/bounded_faces.h"

namespace iges {

namespace {

// A row here is what makes a type geometry: isGeometry() asks for it, and makeNodes() reads it
// without a check, so an entity without one must not get that far. The names serve entities that
// have no label.
constexpr struct {
    int type;
    const char* name;
    Thing thing;
} kKinds[] = {
    {100, "iges_arc", Thing::CircularArc},
    {104, "iges_conic", Thing::ConicArc},
    {106, "iges_crv", Thing::Curve},
    {108, "iges_plane", Thing::Plane},
    {110, "iges_crv", Thing::Line},
    {112, "iges_p_crv", Thing::Curve},
    {114, "iges_p_srf", Thing::Surface},
    {118, "iges_ruled", Thing::Surface},
    {120, "iges_rev", Thing::RevolvedSurface},
    {122, "iges_tabcyl", Thing::Surface},
    {126, "iges_crv", Thing::Curve},
    {128, "iges_srf", Thing::Surface},
    {130, "iges_offcrv", Thing::Curve},
    {140, "iges_offsrf", Thing::Surface},
    {143, "iges_bnd_srf", Thing::TrimmedSurface},
    {144, "iges_trim", Thing::TrimmedSurface},
};

const auto* kindOf(const Entity& entity) {
    const auto row = std::ranges::find(kKinds, entity.type, [](const auto& kind) { return kind.type; });
    return row == std::end(kKinds) ? nullptr : row;
}

bool isCurve(const Entity& entity) {
    constexpr int kCurves[] = {100, 104, 106, 110, 112, 126, 130};
    return std::ranges::count(kCurves, entity.type) > 0;
}

// Form 0 is a plane without limits and becomes a surface. The other forms have a boundary and
// become a face made from outlines.
bool isBoundedPlane(const Entity& entity) {
    return entity.type == Plane::kind.type && entity.form != 0;
}

bool hasPointsAlone(const Entity& entity) {
    return entity.type == CopiousData::kind.type && entity.form >= 1 && entity.form <= 3;
}

// Takes the control vertices of the curve that the shapes make of the entity, so the points lie
// just where that curve would have them. An entity without a curve gives no points.
Splines pointsOf(const Shapes& shapes, const Entity& entity) {
    const Splines curve = shapes.curve(shapes.file().refOf(entity));
    Splines points;
    for (int i = 0; !curve.empty() && i < curve[0]->cvCount(); ++i) {
        Spline& point = points.emplace_back(zq_bld_bs(3, nullptr, nullptr, 0, 1, 0, 0, ZQ_FORM_OPEN));
        std::copy_n(curve[0]->cv(i), 3, point->cv(0));
    }
    return points;
}

// ---- What things know themselves to be

/// In the scene's lengths, and where the entity's matrix puts it. Nothing where it can't follow that.
template <class Record>
void describe(const Shapes& shapes, const Entity& entity, Dag_node* node, Record* record) {
    const std::optional<Matrix> place = shapes.placeOf(entity, shapes.scale());
    if (!record || !place) return MO_free_attribute(record);
    // The record is still in the file's units, while the matrix from placeOf() expects lengths
    // that are scaled already. So the scale is applied first, as a step of its own.
    double scaling[4][4] = {};
    for (const int i : {0, 1, 2}) scaling[i][i] = shapes.scale();
    scaling[3][3] = 1;
    MO_transform_attribute(record, scaling);
    // An uneven scale, for one, makes an ellipse of a circle, which the record of an arc can't
    // express. The node then keeps its shape and goes without a record.
    if (MO_attribute_needs_conversion(record, place->rows)) return MO_free_attribute(record);
    MO_transform_attribute(record, place->rows);
    MO_node_attach_new_attribute(node, record);
}

void describeRevolved(const Shapes& shapes, const Entity& entity, const RevolvedSurface& revolved,
                      Dag_node* node) {
    // Both curves are fetched afresh as copies to work on. The surface's own matrix isn't in them
    // yet, so it is applied to each before they describe the surface in the scene.
    const Spline axis = shapes.wholeCurve(revolved.axis), profile = shapes.wholeCurve(revolved.profile);
    const std::optional<Matrix> place = shapes.placeOf(entity, shapes.scale());
    if (!axis || !profile || !place) return;
    zq_transform(axis.get(), place->rows);
    zq_transform(profile.get(), place->rows);
    double ends[2][5];
    // The axis is handed on as two points, its start first: their order gives the direction about
    // which the start and end angles turn.
    for (const int i : {0, 1}) zq_eval_bs_0(i ? axis->end() : axis->start(), axis.get(), ends[i]);
    MO_describe_as_revolved(DAG_get_zq_surface(node), ends[0], ends[1], revolved.start, revolved.end,
                            profile.get());
}

void describe(const Shapes& shapes, const Entity& entity, Dag_node* node) {
    if (const auto line = File::as<Line>(&entity))
        describe(shapes, entity, node, MO_line_attribute_from_points(line->from.data(), line->to.data()));
    if (const auto arc = File::as<CircularArc>(&entity))
        describe(shapes, entity, node,
                 MO_arc_attribute_from_planar(arc->height, arc->centre.data(), arc->start.data(),
                                              arc->end.data()));
    if (const auto arc = File::as<ConicArc>(&entity))
        describe(shapes, entity, node,
                 MO_conic_attribute_make(arc->coefficients.data(), arc->height, arc->start.data(),
                                         arc->end.data()));
    if (const auto plane = File::as<Plane>(&entity)) {
        // A file may leave the place out, and the zeros then stand for the origin. In the same way
        // a size that isn't positive is replaced by 1.
        double place[3] = {};
        std::ranges::copy(plane->place, place);
        describe(shapes, entity, node,
                 MO_plane_attribute_make(plane->coefficients.data(), place, plane->size > 0 ? plane->size : 1,
                                         static_cast<uint16_t>(entity.form)));
    }
    if (const auto revolved = File::as<RevolvedSurface>(&entity))
        describeRevolved(shapes, entity, *revolved, node);
}

// ---- Nodes

/// A surface whose trims are lines of constant u and v is no larger than these.
void cutToRectangle(Dag_node* node) {
    constexpr double kTolerance = 1e-5;
    const zq_face* const face = DAG_get_first_trim_region(node);
    // A ring whose first member is its own successor has one member. Several regions can't be
    // replaced by one smaller surface, so they stay as they are.
    if (!face || face->next != face) return;
    if (!face->outer) {
        DAG_delete_trim_info(node);
        return DAG_update_trim_info(node);
    }
    if (face->outer->next != face->outer) return;
    const ZqOwned<zq_curve> boundary(zq_crv_bnd_uv(face->outer));
    const std::optional<UvRectangle> sides = rectangleOf(boundary.get(), kTolerance);
    if (!sides) return;
    // This has to be asked while the face is there, since deleting the trim info takes the face
    // along.
    const bool isWhole = isWholeSurface(face, kTolerance);
    DAG_delete_trim_info(node);
    // Where the rectangle covers the whole surface, dropping the trim is enough. Otherwise the
    // surface is cut down to the sides, which were copied out of the boundary beforehand.
    if (!isWhole)
        zq_srf_sub_trim(DAG_get_zq_surface(node), sides->low[0], sides->low[1], sides->high[0],
                        sides->high[1]);
    DAG_update_trim_info(node);
}

// The surface is taken out of the faces first, because the node is made from it; the faces then
// follow as its trim regions. If there is no node, they are freed on return.
Dag_node* surfaceWithFaces(ZqOwnedFaces faces, const std::string& name) {
    Dag_node* const node = DAG_new_surface_node(TR_own_surface(faces.get()), name.c_str());
    if (node) addFaces(node, std::move(faces));
    return node;
}

Dag_node* groupOf(const std::vector<Dag_node*>& nodes, const std::string& name) {
    Dag_node* const group = DAG_new_node(name.c_str());
    for (Dag_node* node : nodes) DAG_insert_below(group, node);
    return group;
}

/// Some outlines of one face.
Dag_node* faceNode(Splines curves, const std::string& name) {
    Dag_node* node = nullptr;
    // The first curve makes the node and the others join it as further outlines. A later curve is
    // released only once the node has accepted it, so one that is refused is still freed with the
    // vector.
    for (Spline& curve : curves) {
        if (!node)
            node = DAG_new_face_node(curve.release(), name.c_str());
        else if (DAG_add_zq_spline(node, curve.get()))
            (void)curve.release();
    }
    return node;
}

std::vector<std::array<double, 3>> cornersOf(const Shapes& shapes, const Entity& entity) {
    std::vector<std::array<double, 3>> corners;
    const auto data = File::as<CopiousData>(&entity);
    const std::optional<Matrix> place = shapes.placeOf(entity, shapes.scale());
    if (!data || !place) return corners;
    const qxLinear::AffineMatrix matrix(place->rows);
    // A square comes as 5 points and gives the corners 0 to 3.
    for (int i = 0; i + 1 < data->count; ++i) {  // the last one is the first again
        const double* const point = &data->points[i * data->stride()];
        const double scale = shapes.scale();
        // Points are pairs of x and y, and all share one height. They are scaled before the matrix
        // moves them, because its translation is in the scene's lengths.
        const qxLinear::Point at =
            qxLinear::Point(point[0] * scale, point[1] * scale, data->height * scale) * matrix;
        corners.push_back({at.x(), at.y(), at.z()});
    }
    return corners;
}

}  // namespace

bool isGeometry(const Entity& entity) {
    return kindOf(entity) != nullptr;
}

bool isPolygon(const Entity& entity, const NodeSettings& settings) {
    if (entity.type != CopiousData::kind.type || entity.form != kClosedArea || entity.use == kInParameters ||
        settings.asScans)
        return false;
    const auto data = File::as<CopiousData>(&entity);
    // A triangle is the least: three corners and the first one again make 4. A tuple of 1 means
    // pairs of x and y, which the index below relies on: with 5 points the last pair starts at 2 *
    // 4 = 8.
    if (!data || data->tuple != 1 || data->count < 4) return false;
    const double* const last = &data->points[2 * static_cast<size_t>(data->count - 1)];
    // The height is common to all points, so comparing x and y is enough to see that the outline
    // closes.
    const double tolerance = get_bspline_tolerance();
    return std::abs(data->points[0] - last[0]) < tolerance && std::abs(data->points[1] - last[1]) < tolerance;
}

namespace {

// Measures the diagonal of the bounding box and not the distance between the ends, as a closed
// curve would otherwise pass for a point.
bool isPoint(const Spline& curve) {
    const zq_mmbox* const box = zq_box(curve.get());
    return box && std::hypot(box->max[0] - box->min[0], box->max[1] - box->min[1],
                             box->max[2] - box->min[2]) < ZQ_tol_dist;
}

/// Surfaces and curves by themselves are in place already: trims and bounded planes have matrices on top of theirs.
void moveWhole(const Matrix& place, Geometry& geometry) {
    for (const Spline& curve : geometry.curves) zq_transform(curve.get(), place.rows);
    if (!geometry.faces) return;
    // Moving the faces one by one would move their common surface once for each of them. The shell
    // only borrows the ring for a single call, and its pointer is cleared afterwards so that the
    // geometry stays the one owner.
    zq_shell all;  // faces share their surface
    all.first = geometry.faces.get();
    zq_transform(&all, place.rows);
    all.first = nullptr;
}

/// Also of one that is trimmed, or comes apart at its creases.
std::vector<SurfacePiece> offsetOf(const Shapes& shapes, const Entity& entity, Reason& problem) {
    // The caller has matched the type, so the record is there. The surface that it names must
    // exist too, which checkEntity() makes sure of.
    const Ref ref = File::as<OffsetSurfaceOf>(&entity)->surface;
    const Entity& base = *shapes.file().at(ref);
    if (trimmedSurfaceOf(base) == Ref::None) {
        const auto surface = shapes.surface(ref);
        return surface ? shapes.offsetPieces(entity, *surface, nullptr) : std::vector<SurfacePiece>();
    }
    Geometry trimmed;
    ReadFaces read = readFaces(shapes, base);
    trimmed.faces = std::move(read.faces);
    // The reason is left alone here, and makeGeometry() turns the empty result into NotMade.
    if (!trimmed.faces) return {};
    problem = read.reason;
    // The faces come without the matrix of the trimmed surface. It is applied before offsetting,
    // so that the distance is measured on the surface where it finally lies.
    if (const auto place = shapes.placeOf(base, shapes.scale())) moveWhole(*place, trimmed);
    return shapes.offsetPieces(entity, *trimmed.faces->surface, trimmed.faces.get());
}

}  // namespace

Geometry makeGeometry(const Shapes& shapes, const Entity& entity, const NodeSettings& settings) {
    Geometry made;
    const Ref own = shapes.file().refOf(entity);
    made.problem = {Reason::None, own};
    if (entity.type == TrimmedSurface::kind.type || entity.type == BoundedSurface::kind.type) {
        ReadFaces read = readFaces(shapes, entity);
        made.faces = std::move(read.faces);
        made.problem.reason = read.reason;
        if (read.reason == Reason::NoSurface) made.problem.other = trimmedSurfaceOf(entity);
    } else if (isBoundedPlane(entity)) {
        const auto plane = File::as<Plane>(&entity);
        made.curves.push_back(shapes.wholeCurve(plane->boundary));
        for (const PlaneHole& hole : holesOf(shapes.file(), *plane))
            made.curves.push_back(shapes.wholeCurve(hole.boundary));
        // One missing outline empties the whole list: without a hole the face would cover too
        // much, and without the boundary a hole would be taken for the outline. The empty result
        // is then reported as NotMade.
        if (std::ranges::any_of(made.curves, [](const Spline& curve) { return !curve; })) made.curves.clear();
    } else if (settings.pointsApart && hasPointsAlone(entity)) {
        made.curves = pointsOf(shapes, entity);
    } else if (isCurve(entity)) {
        made.curves = shapes.curve(own);
        // A single piece without length among longer ones is kept. Only when all are points is
        // there nothing to show, and the reason set here keeps the general NotMade away.
        if (!made.curves.empty() && std::ranges::all_of(made.curves, isPoint)) {
            made.curves.clear();
            made.problem.reason = Reason::NoLength;
        }
    } else {
        // An offset surface also gets its first try as one plain surface. Splitting it into
        // pieces, or following the trims of its base, is left for when that fails.
        if (auto surface = shapes.surface(own))
            made.surfaces.push_back({std::move(surface), nullptr});
        else if (entity.type == OffsetSurfaceOf::kind.type)
            made.surfaces = offsetOf(shapes, entity, made.problem.reason);
    }
    // A more exact reason from the branches above is kept. Faces may also come with a reason,
    // which then tells of a flaw in something that was made.
    if (made.isEmpty() && made.problem.reason == Reason::None) made.problem.reason = Reason::NotMade;
    const auto place = shapes.placeOf(entity, shapes.scale());
    if (place && entity.matrix != Ref::None && (made.faces || isBoundedPlane(entity)))
        moveWhole(*place, made);
    return made;
}

std::string nameFor(const Entity& entity, const NodeSettings& settings) {
    // The file's own label comes first, then the name for scans, then that of the type. Nothing
    // here makes names unique: all pieces of an entity get the same one.
    if (!entity.label.empty()) return entity.label;
    if (settings.asScans && entity.type == CopiousData::kind.type) return "sectiondata";
    const auto* const kind = kindOf(entity);
    return kind ? kind->name : "node";
}

void showAsIn(const Entity& entity, Dag_node* node) {
    if (entity.isBlank) DAG_set_disp_invisible(node, true);
}

void addFaces(Dag_node* surface, ZqOwnedFaces faces) {
    zq_face* ring = faces.release();
    // The ring is released before it is taken apart, because each face belongs to the surface node
    // from then on.
    zq_empty_ring(ring, [&](zq_face* face) { DAG_add_zq_face(surface, face); });
}

NewNodes makeNodes(const Shapes& shapes, const Entity& entity, Geometry geometry,
                   const NodeSettings& settings) {
    const std::string name = nameFor(entity, settings);
    const bool arePoints = settings.pointsApart && hasPointsAlone(entity);
    NewNodes made;
    made.thing = kindOf(entity)->thing;
    if (geometry.faces) {
        made.all = {surfaceWithFaces(std::move(geometry.faces), name)};
        if (settings.cutsToRectangles) cutToRectangle(made.all[0]);
    } else if (isBoundedPlane(entity)) {
        made.all = {faceNode(std::move(geometry.curves), name)};
        made.thing = Thing::Face;
    } else if (!geometry.surfaces.empty()) {
        for (SurfacePiece& piece : geometry.surfaces) {
            made.all.push_back(DAG_new_surface_node(piece.surface.release(), name.c_str()));
            addFaces(made.all.back(), std::move(piece.faces));
        }
        // A record speaks of the whole entity, so it would be wrong on one piece of several.
        if (made.all.size() == 1) describe(shapes, entity, made.all[0]);
    } else {
        for (Spline& curve : geometry.curves)
            made.all.push_back(DAG_new_spline_node(curve.release(), name.c_str()));
        if (arePoints) made.thing = Thing::ControlVertex;
        if (made.all.size() == 1) describe(shapes, entity, made.all[0]);
        // The conversion comes after describe(), which expects the node still to be a curve.
        if (settings.asScans && entity.type == CopiousData::kind.type) {
            made.thing = Thing::ScanData;
            for (Dag_node* node : made.all) MO_convert_curve_to_scan_data(node);
        }
    }
    // Nodes that couldn't be made go before the count is taken: of two pieces with one failed, the
    // other stands alone and needs no group.
    std::erase(made.all, nullptr);
    // A group takes the label as it is. Without one, pieces called "iges_srf" end up below
    // "iges_srf_group". Points stay apart, since the setting asks for objects of their own.
    if (made.all.size() > 1 && !arePoints)
        made.all = {groupOf(made.all, entity.label.empty() ? name + "_group" : name)};
    // By now a group has replaced its pieces, so what the file hides is hidden at the top and the
    // pieces keep their own state.
    for (Dag_node* node : made.all) showAsIn(entity, node);
    return made;
}

Dag_node* makePolyset(const Shapes& shapes, const std::vector<const Entity*>& polygons, const char* name,
                      double tolerance) {
    auto polyset = std::make_unique<PS_Polyset>();
    polyset->clockwise = false;
    for (const Entity* entity : polygons) {
        const auto corners = cornersOf(shapes, *entity);
        // An entity whose matrix can't be followed has no corners at all and is passed over here,
        // without spoiling the others.
        if (corners.size() < 3) continue;
        const int polygon = polyset->newPolygon();
        // Each polygon starts with vertices of its own, even where it touches a neighbour. They
        // become common ones in mergeVertices().
        for (const auto& corner : corners)
            polyset->appendVertex(polygon, polyset->newVertex(corner[0], corner[1], corner[2]));
    }
    if (polyset->numPolygons() == 0) return nullptr;
    if (polygons.size() > 1) polyset->mergeVertices(tolerance, tolerance, tolerance);
    // Normals depend on which polygons share a vertex, so they wait until the merging is done.
    polyset->calcNormals();
    return DAG_new_polyset(polyset.release(), name);
}

}  // namespace iges
