#include "commands/construction/scans.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "commands/meshes/mesh_input.h"
#include "commands/registry.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/absent.h"
#include "commands/trim/stage_read.h"
#include "construction/points/points.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/meshes/meshes.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"
#include "shapes/faces.h"
#include "shapes/scans/scan_fit.h"

using qxLinear::Point;

namespace {

const CommandRow fromMesh(SurfaceFromMesh::kNumber, kPlainCommand, makeCommand<SurfaceFromMesh>);
const CommandRow refit(RefitSurfaces::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed,
                       makeCommand<RefitSurfaces>);
const CommandRow toScan(FitScan::kNumber, kReadsBranches, makeCommand<FitScan>);

void addVertices(const qxGeom::CompactMesh& mesh, const qxLinear::AffineMatrix& place,
                 std::vector<Point>& points) {
    for (const qxGeom::Float3& vertex : mesh.vertices) points.push_back(Point(vertex.data()) * place);
}

/// Where triangles are large, as in meshes that were made of surfaces, there are points on them, too.
void addPoints(const qxGeom::CompactMesh& mesh, const qxLinear::AffineMatrix& place,
               std::vector<Point>& points) {
    const size_t first = points.size();
    addVertices(mesh, place, points);
    struct Sides {
        Point a, b, c;  ///< from a to b is the longest one
        double longest, height;
    };
    const auto sidesOf = [&](const qxGeom::Triangle& triangle) {
        Sides longest{};
        for (int i = 0; i < 3; ++i) {
            const Point &a = points[first + triangle[i]], &b = points[first + triangle[(i + 1) % 3]],
                        &c = points[first + triangle[(i + 2) % 3]];
            if (const double length = distance(a, b); length > longest.longest)
                longest = {a, b, c, length, cross(b - a, c - a).length() / length};
        }
        return longest;
    };
    double area = 0, lengths = 0;
    for (const qxGeom::Triangle& triangle : mesh.triangles) {
        const Sides its = sidesOf(triangle);
        area += its.longest * its.height / 2, lengths += its.longest;
    }
    // Each narrow triangle has a row of points. There can be a great many of them, as where a scan was stretched.
    constexpr size_t kEnough = 10'000;
    constexpr double kMostInRows = 10, kLarge = 3, kMostSteps = 300;
    const auto enough = double(std::max(mesh.vertices.size(), kEnough));
    const double apart = std::max(std::sqrt(area / enough), lengths / (kMostInRows * enough));
    for (const qxGeom::Triangle& triangle : mesh.triangles) {
        const Sides its = sidesOf(triangle);
        if (!(its.longest > kLarge * apart)) continue;
        const auto stepsOf = [=](double length) {
            return int(std::clamp(std::ceil(length / apart), 1., kMostSteps));
        };
        const int along = stepsOf(its.longest), across = stepsOf(its.height);
        for (int j = 0; j < across; ++j)
            for (int i = 0; i < along; ++i) {
                const double x = (i + 1. / 3) / along, y = (j + 1. / 3) / across;
                if (x + y < 1) points.push_back(its.a + (its.b - its.a) * x + (its.c - its.a) * y);
            }
    }
}

}  // namespace

template class CommandOf<SurfaceFromMesh>;
template class CommandOf<RefitSurfaces>;
template class CommandOf<FitScan>;

int SurfaceFromMesh::run() {
    const ReadMesh input = mesh.read();
    if (!input) return NoSurface;
    const qxLinear::AffineMatrix now = MO_drawn_to_world(mesh.node.place());
    // Older files have the place of the node, which may have got another one without a move.
    if (const auto back = place && *place != input.toWorld() ? place->inverse() : std::nullopt;
        back && *place != now)
        for (Point& corner : corners) corner = corner * *back * now;
    place = now;
    std::vector<Point> points;
    addVertices(input.mesh(), input.toWorld(), points);
    std::vector<qxGeom::Triangle> region;
    for (const int32_t triangle : triangles) {
        if (triangle < 0 || size_t(triangle) >= input.mesh().triangles.size()) return OtherMesh;
        region.push_back(input.places().corners(input.mesh().triangles[triangle]));
    }
    if (region.empty())
        for (const qxGeom::Triangle& triangle : input.mesh().triangles)
            region.push_back(input.places().corners(triangle));
    ScanRegion scan{points, region, corners};
    if (usesPlane) scan.axes = {plane.axis(0), plane.axis(1)};
    ScanSurface found = MS_surface_from_scan(scan, degree, spans, {.tolerance = tolerance});
    if (!found.surface) return NoSurface;
    corners = std::move(found.corners);
    if (!show(surface, found.surface.release(), "srf from mesh")) return NoSurface;
    return found.fit.deviation > tolerance ? OffMesh : 0;
}

bool SurfaceFromMesh::replace(const CommandThing& input, const CommandThing& replacement) {
    if (!CommandOf::replace(input, replacement)) return false;
    triangles.clear(), corners.clear(), place.reset();
    return true;
}

// ---- Surfaces pulled onto a mesh

std::optional<qxLinear::Vector> ScanWay::value(const std::optional<Input<VO_Displayable*>>& picked) const {
    if (!isGiven && !picked) return {};
    qxLinear::Vector along = MO_vector_placement_direction(direction, picked ? picked->value : nullptr);
    if (!along.normalize()) return {};
    return along;
}

void RefitSurfaces::hide(std::vector<Dag_node*> now) {
    const auto isIn = [](const std::vector<Dag_node*>& all, Dag_node* node) {
        return std::ranges::find(all, node) != all.end();
    };
    for (Dag_node* node : hidden)
        if (!isIn(now, node)) DU_show_node(node);
    for (Dag_node* node : now)
        if (!isIn(hidden, node)) DU_hide_node(node);
    hidden = std::move(now);
}
void RefitSurfaces::onLeaving() {
    std::vector<Dag_node*> behindCopies;
    for (const auto& [surface, copy] : surfaces)
        if (copy && !DAG_is_deleted(copy) && std::ranges::find(hidden, surface.value) != hidden.end())
            behindCopies.push_back(surface);
    hide(std::move(behindCopies));
}
void RefitSurfaces::forget(const void* record) {
    CommandOf::forget(record);
    std::erase_if(hidden, [=](const Dag_node* node) { return node == record; });
}
/// It may be freed before the next run. Where an undo brings it back, it has its copy again.
bool RefitSurfaces::onDagDeleted(Dag_node* node) {
    if (!CommandOf::onDagDeleted(node)) return false;
    std::erase(hidden, node);
    return true;
}
int RefitSurfaces::undo() {
    for (const auto& [surface, copy] : surfaces)
        if (copy && std::ranges::find(hidden, surface.value) == hidden.end()) hidden.push_back(surface);
    hide({});
    return CommandOf::undo();
}

static constexpr char kRefitName[] = "Refit Surfaces";

bool RefitSurfaces::showCopy(Refitted& its, ZqOwned<zq_surface> fitted, ZqOwnedFaces trims) {
    if (!its.copy) {
        MO_number_curves(its.surface);
        Dag_node* const copy = DAG_copy_node(its.surface);
        if (!copy) return false;
        DAG_set_name(copy, kRefitName);
        showNew(its.copy, copy);
        DU_show_node(copy);
    }
    if (trims) TR_forget_space_curves(trims.get());
    return show(its.copy, std::move(fitted), std::move(trims), kRefitName);
}

static bool staysOff(const std::vector<std::optional<ScanFit>>& fits, double tolerance) {
    return std::ranges::any_of(fits, [=](const auto& fit) { return fit && fit->deviation > tolerance; });
}

int RefitSurfaces::run() {
    std::vector<DagNodeInstance> inputs = {mesh.node.place()};
    for (const Refitted& its : surfaces) inputs.push_back(its.surface.place());
    groupMoves.leadThrow(way.direction, inputs);
    const ReadMesh input = mesh.read();
    if (!input) return 1;
    std::vector<Point> points;
    addPoints(input.mesh(), input.toWorld(), points);
    if (!isInPlace) changed.giveBackUnless([](const CommandThing&) { return false; });
    std::vector<ZqOwned<zq_surface>> shapes;
    std::vector<ZqOwnedFaces> trims;
    std::vector<zq_surface*> all;
    std::vector<const zq_face*> faces;
    double matrix[4][4];
    for (const auto& [surface, copy] : surfaces) {
        const zq_surface* const own =
            isInPlace ? changed.of(surface).takeOver() : DAG_get_zq_surface(surface);
        if (!own) return 1;
        all.push_back(shapes.emplace_back(zq_srf_copy(own)).get());
        surface.place().worldMatrixArray(matrix);
        zq_transform(all.back(), matrix);
        faces.push_back(trims.emplace_back(MO_copy_faces_read(surface.place())).get());
    }
    const auto fits =
        MS_fit_all_to_scan(all, points, {.tolerance = tolerance, .along = way.value(wayPicked)}, faces);
    if (std::ranges::none_of(fits, [](const auto& fit) { return fit.has_value(); })) return NothingNear;

    std::vector<Dag_node*> behindCopies;
    std::vector<Output<Dag_node*>> leaving;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        Refitted& its = surfaces[i];
        if (!isInPlace) {
            if (!showCopy(its, std::move(shapes[i]), std::move(trims[i]))) return 1;
            behindCopies.push_back(its.surface);
            continue;
        }
        its.surface.place().inverseWorldMatrixArray(matrix);
        zq_transform(shapes[i].get(), matrix);
        changed.of(its.surface).put(std::move(shapes[i]));
        leaving.push_back(std::exchange(its.copy, {}));
    }
    keepFirst(0, leaving);
    hide(std::move(behindCopies));
    return staysOff(fits, tolerance) ? StaysOff : 0;
}

// ---- Surfaces near points

namespace {

/// They go round a surface: no two in one place, or crosswise, or all in a row.
bool areCorners(const std::vector<Point>& corners) {
    std::vector<qxLinear::Vector> normals;
    qxLinear::Vector sum;
    for (size_t i = 0; i < 4; ++i) {
        qxLinear::Vector to = corners[(i + 1) % 4] - corners[i], from = corners[(i + 3) % 4] - corners[i];
        if (!to.normalize() || !from.normalize()) return false;
        sum += normals.emplace_back(cross(to, from));
    }
    constexpr double kFlat = 0.01;  // the sine of an angle
    return sum.normalize() &&
           std::ranges::all_of(normals, [&](const auto& normal) { return dot(normal, sum) > kFlat; });
}

}  // namespace

int FitScan::validate() const {
    if (scans.empty() || (starts.empty() && corners.empty())) return -2;
    return corners.empty() || corners.size() == 4 ? CommandOf::validate() : -3;
}

int FitScan::run() {
    std::vector<DagNodeInstance> inputs;  // a group may stay where it is when all that lies in it is moved
    for (const DagNodeInstance& scan : scans)
        std::ranges::move(MO_scans_below(scan), std::back_inserter(inputs));
    std::vector<Point> points;
    for (const DagNodeInstance& scan : inputs) {
        if (const MO_Mesh* mesh = DAG_get_mesh(scan.node()))
            addPoints(mesh->mesh, scan.worldMatrix(), points);
        else if (const ZqOwned<zq_spline> curve = MO_copy_world_spline(scan.node(), scan.path()))
            for (int i = 0; i < curve->cvCount(); ++i) points.push_back(nurbs::controlPoint(*curve, i));
    }
    for (const Start& start : starts) inputs.push_back(start.surface);
    groupMoves.leadThrow(way.direction, inputs);
    std::vector<ZqOwned<zq_surface>> shapes;
    std::vector<Output<Dag_node*>*> outputs;
    for (Start& start : starts)
        if (auto shape = MO_copy_world_surface(start.surface->node(), start.surface->path()))
            shapes.push_back(std::move(shape)), outputs.push_back(&start.result);
    if (!corners.empty()) {
        auto sheet = sheetBetweenCorners();
        if (!sheet) return NotFourCorners;
        shapes.push_back(std::move(sheet)), outputs.push_back(&betweenCorners);
    }
    std::vector<zq_surface*> all;
    for (const auto& shape : shapes) all.push_back(shape.get());
    const auto fits =
        MS_fit_all_to_scan(all, points, {.tolerance = tolerance, .along = way.value(wayPicked)});
    // Those that nothing lies near stay as they began.
    if (std::ranges::none_of(fits, [](const auto& fit) { return fit.has_value(); })) return NothingNear;
    for (size_t i = 0; i < shapes.size(); ++i) show(*outputs[i], shapes[i].release(), "fitscan");
    if (corners.empty()) MO_put_away(betweenCorners);
    return staysOff(fits, tolerance) ? StaysOff : 0;
}

ZqOwned<zq_surface> FitScan::sheetBetweenCorners() const {
    ZqOwned<zq_surface> between(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    between->u.knots = between->v.knots = {0, 1};
    std::vector<Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    if (!areCorners(places)) return nullptr;
    constexpr int kOrder[] = {0, 1, 3, 2};
    for (int i = 0; i < 4; ++i) std::copy_n(places[kOrder[i]].data(), 3, between->cv(i % 2, i / 2));
    zq_srf_up_mu_mv(between.get(), degree, degree);
    for (int i = 1; i < spans; ++i)
        for (const int direction : {0, 1}) zq_srf_add_kn(double(i) / spans, 1, direction, between.get(), 0);
    return between;
}
