#include "commands/deform/deform.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <iterator>
#include <map>
#include <numbers>
#include <utility>

#include "application/change.h"
#include "application/tolerances.h"
#include "base/os/tasks.h"
#include "base/rounding.h"
#include "commands/commands.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/world_copies.h"
#include "meshes/bounding_box.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/transform.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/shells.h"
#include "system/user_messages.h"
#include "universe/universe.h"
#include "warps/drivers.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

const CommandRow row(Deform::kNumber, kMakesSurfaces | kRunsWhenTrimmed | kRunsWhenUntrimmed,
                     makeCommand<Deform>);

}  // namespace

template class CommandOf<Deform>;

/// A target as it stands in the world, or a result: one of these.
struct DeformShape {
    ZqOwned<zq_surface> surface;
    ZqOwned<zq_spline> curve;
    std::unique_ptr<qxGeom::CompactMesh> mesh;

    explicit operator bool() const { return surface || curve || mesh; }
    DeformShape copy() const {
        return {ZqOwned<zq_surface>(surface ? zq_srf_copy(surface.get()) : nullptr),
                ZqOwned<zq_spline>(curve ? zq_bs_copy(curve.get()) : nullptr),
                mesh ? std::make_unique<qxGeom::CompactMesh>(*mesh) : nullptr};
    }
    void transform(const qxLinear::AffineMatrix& matrix) {
        double rows[4][4];
        matrix.get(rows);
        if (surface) zq_transform(surface.get(), rows);
        if (curve) zq_transform(curve.get(), rows);
        if (mesh) qxGeom::meshTransform(*mesh, qxLinear::AffineMatrixFlt(matrix));
    }
};

namespace {

DeformShape shapeOf(const DagNodeInstance& target, bool endsAtTrims) {
    DeformShape shape;
    if (target.hasMesh())
        shape.mesh = std::make_unique<qxGeom::CompactMesh>(DAG_get_mesh(target.node())->mesh);
    else if (target.isSurface()) {
        shape.surface.reset(zq_srf_copy(DAG_get_zq_surface(target.node())));
        if (endsAtTrims) MS_shrink_to_trim_box(shape.surface.get(), DAG_get_first_trim_region(target.node()));
    } else if (const zq_spline* curve = DAG_get_zq_spline(target.node()); curve && curve->spans > 0)
        shape.curve.reset(zq_bs_copy(curve));
    shape.transform(target.worldMatrix());
    return shape;
}

/// Places that tell how a target lies.
std::vector<Point> placesOf(const DeformShape& shape) {
    constexpr int kAlong = 8, kOfMesh = 500;
    std::vector<Point> places;
    Point at;
    if (shape.mesh) {
        const auto& vertices = shape.mesh->vertices;
        const size_t step = vertices.size() / kOfMesh + 1;
        for (size_t i = 0; i < vertices.size(); i += step) places.emplace_back(vertices[i].data());
    }
    for (int i = 0; i <= kAlong; ++i) {
        const double share = static_cast<double>(i) / kAlong;
        if (shape.curve &&
            nurbs::evaluate(nurbs::SplineView(*shape.curve),
                            std::lerp(shape.curve->start(), shape.curve->end(), share), 0, at.data()))
            places.push_back(at);
        for (int j = 0; j <= kAlong && shape.surface; ++j) {
            const zq_surface& s = *shape.surface;
            if (nurbs::evaluate(nurbs::SurfaceView(s), std::lerp(s.u.start(), s.u.end(), share),
                                std::lerp(s.v.start(), s.v.end(), static_cast<double>(j) / kAlong), 0,
                                at.data()))
                places.push_back(at);
        }
    }
    return places;
}

/// All lies between them: control points, or vertices.
std::vector<Point> cornersOf(const DeformShape& shape) {
    std::vector<Point> corners;
    if (shape.mesh)
        for (const qxGeom::Float3& vertex : shape.mesh->vertices) corners.emplace_back(vertex.data());
    for (int i = 0; shape.curve && i < shape.curve->cvCount(); ++i)
        corners.push_back(nurbs::controlPoint(*shape.curve, i));
    for (int j = 0; shape.surface && j < shape.surface->v.cvCount(); ++j)
        for (int i = 0; i < shape.surface->u.cvCount(); ++i)
            corners.push_back(nurbs::controlPoint(*shape.surface, i, j));
    return corners;
}

/// From a curve's start to its end, or along a surface's u; and across that, along v. 0 for closed ones and for meshes.
std::array<Vector, 2> waysOf(const DeformShape& shape) {
    const std::vector<Point> places = placesOf(shape);
    if (places.empty() || shape.mesh) return {};
    if (shape.curve) return {places.back() - places.front(), Vector()};
    const size_t row = static_cast<size_t>(std::sqrt(places.size())), last = row * (row - 1);
    std::array<Vector, 2> ways;
    for (size_t i = 0; i < row; ++i) {
        ways[0] += places[last + i] - places[i];
        ways[1] += places[i * row + row - 1] - places[i * row];
    }
    return ways;
}

struct Fitting {
    nurbs::WarpKnots knots;
    int degree, spans;
    double tolerance;
};

/// Cuts spans evenly until there are at least so many.
void cutSpans(nurbs::Polygon& polygon, bool isPeriodic, int least) {
    const auto first = polygon.knots.begin() + polygon.degree - 1;
    std::vector<double> ends(first, first + polygon.spans + 1), inside;
    ends.erase(std::ranges::unique(ends).begin(), ends.end());
    const int count = static_cast<int>(ends.size()) - 1;
    if (count < 1 || count >= least) return;
    const int pieces = (least + count - 1) / count;
    for (int i = 0; i < count; ++i)
        for (int k = 1; k < pieces; ++k)
            inside.push_back(std::lerp(ends[i], ends[i + 1], static_cast<double>(k) / pieces));
    isPeriodic ? nurbs::insertKnotsPeriodic(polygon, inside) : nurbs::insertKnots(polygon, inside);
}

/// On all cores: there may be millions of vertices.
DeformShape warpedMesh(const qxGeom::CompactMesh& mesh, const nurbs::Warp& warp) {
    DeformShape result;
    result.mesh = std::make_unique<qxGeom::CompactMesh>(mesh);
    std::vector<qxGeom::Float3>& vertices = result.mesh->vertices;
    std::atomic<bool> isDone = true;
    qxUtil::parallelFor(vertices.size(), 1024, [&](size_t begin, size_t end) {
        std::vector<Point> points;
        for (size_t i = begin; i < end; ++i) points.emplace_back(vertices[i].data());
        if (!warp(points)) isDone = false;
        for (size_t i = begin; i < end; ++i)
            for (int c = 0; c < 3; ++c) vertices[i][c] = static_cast<float>(points[i - begin][c]);
    });
    if (!isDone) return {};
    result.mesh->cacheMark.changed(qxGeom::MeshChange::Moved);
    qxGeom::meshComputeNormals(*result.mesh);
    result.mesh->triangleNormals.clear();
    return result;
}

/// The curve or surface after a warp; none where the warp has no place for it, or can't be followed.
DeformShape fitted(const DeformShape& shape, const nurbs::Warp& warp, const Fitting& how) {
    DeformShape result;
    double off = 0;
    if (shape.surface) {
        const ZqOwned<zq_surface> raised(zq_srf_copy(shape.surface.get()));
        const auto degree = [&](const zq_surface::Direction& d) {
            return d.form == ZQ_FORM_PERIODIC ? d.degree : std::max(how.degree, d.degree);
        };
        if (zq_srf_up_mu_mv(raised.get(), degree(raised->u), degree(raised->v)) != 0) return result;
        for (const bool v : {false, true}) {
            nurbs::Polygon polygon = nurbs::polygonOf(*raised, v);
            cutSpans(polygon, nurbs::directionOf(*raised, v).form == ZQ_FORM_PERIODIC, how.spans);
            setPolygon(*raised, v, std::move(polygon));
        }
        result.surface = nurbs::fitWarped(*raised, warp, how.knots, how.tolerance, off);
    } else if (shape.curve) {
        const ZqOwned<zq_spline> raised(zq_bs_copy(shape.curve.get()));
        if (raised->form != ZQ_FORM_PERIODIC && raised->degree < how.degree)
            zq_set_deg_bs(raised.get(), how.degree);
        nurbs::Polygon polygon = nurbs::polygonOf(*raised);
        cutSpans(polygon, raised->form == ZQ_FORM_PERIODIC, how.spans);
        setPolygon(*raised, std::move(polygon));
        result.curve = nurbs::fitWarped(*raised, warp, how.knots, how.tolerance, off);
    }
    // A warp with an edge is never met, however many knots there are.
    constexpr double kHopeless = 10;
    if (how.knots == nurbs::WarpKnots::AsNeeded && off > kHopeless * how.tolerance) return {};
    return result;
}

bool isKind(const Dag_node* node, const DeformShape& shape) {
    const DagNodeInstance instance(const_cast<Dag_node*>(node));
    if (shape.mesh) return instance.hasMesh();
    return shape.surface ? instance.isSurface() : !instance.hasMesh() && !instance.isSurface();
}

/// Where results lie beside their targets, they show in place of them.
bool takesPlaceOfTargets(DeformRig rig) {
    return rig == DeformRig::Drivers || rig == DeformRig::Lattice || rig == DeformRig::Twist;
}

std::string resultName(const DagNodeInstance& target, DeformRig rig) {
    const std::string name = target.node()->name.c_str();
    return rig == DeformRig::Place || name.starts_with("df_") ? name : "df_" + name;
}

}  // namespace

double Deform::tolerance() const {
    return std::pow(10, 3 - effort) * std::max(get_max_continuity_gap(), qx::kNothing);
}

/// A twist needs some for each part of a turn.
int Deform::leastSpans() const {
    if (rig != DeformRig::Twist || twist.size() < 2) return spans;
    const auto [low, high] = std::ranges::minmax(twist, {}, &DeformTurn::angle);
    constexpr double kForHalfTurn = 5, kMost = 200;
    return std::max(spans, static_cast<int32_t>(
                               std::min(kMost, (high.angle - low.angle) * kForHalfTurn / std::numbers::pi)) +
                               1);
}

qxLinear::Range3d Deform::reach(const qxLinear::AffineMatrix& toFrame) const {
    qxLinear::Range3d reach;
    for (const DeformShape& shape : shapes())
        for (const Point& corner : cornersOf(shape)) reach.include(corner * toFrame);
    return reach;
}

std::optional<qxWarp::RestBox> Deform::restBox() const {
    const std::vector<DeformShape> all = shapes();
    std::vector<Point> corners;
    for (const DeformShape& shape : all) std::ranges::copy(cornersOf(shape), std::back_inserter(corners));
    if (all.empty()) return {};
    const auto [along, aside] = waysOf(all[0]);
    const Vector up = cross(along, aside) * (targets[0]->isFlipped() ? -1 : 1);
    return qxWarp::restBox(corners, targets[0]->worldMatrix(), along, up);
}

std::vector<DeformMove> Deform::moves(std::string& problem) {
    switch (rig) {
        case DeformRig::Drivers:
            return driven(problem);
        case DeformRig::Lattice:
            return {{latticeWarp(lattice,
                                 lattice.isValid() ? reach(*lattice.place.inverse()) : qxLinear::Range3d())}};
        case DeformRig::Bend:
            return bent(problem);
        case DeformRig::Twist:
            return twisted(problem);
        case DeformRig::Conform:
            return conformed(problem);
        case DeformRig::Snap:
            return snapped(problem);
        case DeformRig::Place:
            return placed(problem);
    }
    return {};
}

int Deform::validate() const {
    return targets.empty() && bodies.empty() ? -1 : CommandOf::validate();
}

/// The targets as they stand in the world.
std::vector<DeformShape> Deform::shapes() const {
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> meshes(targets.size());
    if (makesMeshes) {
        std::vector<Dag_node*> nodes;
        for (const auto& target : targets) nodes.push_back(target->node());
        meshes = MO_tessellate_nodes(nodes, {});
    }
    std::vector<DeformShape> result;
    for (size_t i = 0; i < targets.size(); ++i) {
        if (!meshes[i]) {
            result.push_back(shapeOf(targets[i], endsAtTrims));
            continue;
        }
        result.push_back({nullptr, nullptr, std::move(meshes[i])});
        result.back().transform(targets[i]->worldMatrix());
    }
    return result;
}

/// Where the pieces of each group go: as the warp moves all of them on the average. False where it has no place for one.
bool Deform::moveGroups(const DeformMove& move, const std::vector<DeformShape>& shapes,
                        std::map<int32_t, qxLinear::AffineMatrix>& groups) const {
    std::map<int32_t, std::vector<Point>> places;
    for (size_t i = 0; i < shapes.size() && move.warp; ++i)
        if (isRigid(i)) std::ranges::copy(placesOf(shapes[i]), std::back_inserter(places[rigidGroups[i]]));
    for (const auto& [number, rest] : places) {
        std::vector<Point> goals = rest;
        if (!move.warp(goals)) return false;
        groups[number] = qxWarp::nearestRigid(rest, goals);
    }
    return true;
}

/// The targets after one move; fewer where it has no place for one.
std::vector<DeformShape> Deform::moved(const std::vector<DeformShape>& shapes, const DeformMove& move) const {
    std::map<int32_t, qxLinear::AffineMatrix> groups;
    if (!moveGroups(move, shapes, groups)) return {};
    const bool makesCubics = command()->surfaces != CommandSurfaces::AsBuilt;
    const Fitting how{addsKnots   ? nurbs::WarpKnots::AsNeeded
                      : fitsEdges ? nurbs::WarpKnots::ForEdges
                                  : nurbs::WarpKnots::Own,
                      makesCubics ? 3 : degree, addsKnots ? 1 : leastSpans(), tolerance()};
    std::vector<DeformShape> made(shapes.size());
    const auto isWarped = [&](size_t i) { return move.warp && !isRigid(i); };
    // A few are made one after another: each shares its points among all cores.
    const size_t together = made.size() < 4 ? made.size() : 1;
    qxUtil::parallelFor(made.size(), together, [&](size_t i) {
        if (!isWarped(i)) {
            made[i] = shapes[i].copy();
            made[i].transform(move.warp ? groups.at(rigidGroups[i]) : *move.rigid);
        } else if (!shapes[i].mesh) {
            made[i] = fitted(shapes[i], move.warp, how);
        }
    });
    for (size_t i = 0; i < made.size(); ++i)
        if (shapes[i].mesh && isWarped(i)) made[i] = warpedMesh(*shapes[i].mesh, move.warp);
    std::erase_if(made, [](const DeformShape& shape) { return !shape; });
    return made;
}

int Deform::run() {
    goAlong();
    std::string problem = "Warp could not be computed.";
    const std::vector<DeformMove> all = moves(problem);
    const std::vector<DeformShape> rest = shapes();
    std::vector<DeformShape> made;
    for (const DeformMove& move : all) std::ranges::move(moved(rest, move), std::back_inserter(made));
    if (all.empty() || made.size() != all.size() * rest.size() || !moveBodies(all[0])) {
        api_prompt_printf("%s", problem.c_str());
        return 1;
    }

    keepFirst(made.size(), results);
    results.resize(made.size());
    for (size_t k = 0; k < made.size(); ++k)
        if (!showResult(results[k], targets[k % targets.size()], std::move(made[k]))) return 1;
    if (!takesPlaceOfTargets(rig)) gather(group, {results.begin(), results.end()}, "deform");
    showTargetsOrResults();
    return 0;
}

bool Deform::showResult(Output<Dag_node*>& result, const DagNodeInstance& target, DeformShape shape) {
    if (result.value && !isKind(result, shape)) command_fields::remove(std::exchange(result.value, nullptr));
    if (!result.value) {
        // A copy looks like its target, and is trimmed like it.
        Dag_node* copy = DAG_copy_node(target.node());
        if (!copy) return false;
        DAG_set_name(copy, resultName(target, rig).c_str());
        pk_reset_display_toggles(copy);
        DAG_set_templated(copy, false);
        showNew(result, copy, takesPlaceOfTargets(rig) ? target.parentNode() : nullptr);
        DU_show_node(result);  // its target may be hidden by another rig
    }
    if (shape.surface)
        return show(result, std::move(shape.surface), MO_copy_world_node_geometry(target.node(), false),
                    nullptr);
    if (shape.curve) return show(result, shape.curve.release());
    shape.transform(DagNodeInstance(result).inverseWorldMatrix());
    DAG_replace_mesh(result, MO_meshCreate(std::move(*shape.mesh)));
    return true;
}

void Deform::setShown(bool targets, bool both) {
    // A command of which nothing is seen waits: it wouldn't come to this by itself.
    change(this, &Deform::showsTargets, targets);
    change(this, &Deform::showsBoth, both);
    showTargetsOrResults();
}

/// The command goes on without it. False where it can't, or never had it.
bool Deform::drop(const Dag_node* node) {
    const auto isIt = [=](const auto& input) {
        if constexpr (requires { input.value.node(); })
            return input.value.node() == node;
        else
            return input.value == node;
    };
    const auto place = [&](const auto& inputs) {
        return std::ranges::find_if(inputs, isIt) - inputs.begin();
    };
    bool isDropped = false;
    const auto dropDriver = [&](auto& inputs, std::vector<DeformDriver>& drivers) {
        const auto i = place(inputs);
        if (i == std::ssize(inputs)) return;
        inputs.erase(inputs.begin() + i), drivers.erase(drivers.begin() + i);
        isDropped = true;
    };
    dropDriver(curves, curveDrivers), dropDriver(surfaces, surfaceDrivers);

    const auto count = std::ssize(targets);
    auto target = place(targets);
    if (const auto result = place(results); target == count && result < std::ssize(results))
        target = result % count;
    if (target == count || count == 1) return isDropped && target == count;
    // What it has led to stays, and follows nothing any more.
    for (auto k = std::ssize(results) - count + target; k >= 0; k -= count)
        results.erase(results.begin() + k);
    if (takesPlaceOfTargets(rig) && targets[target]->node() != node) {
        DU_show_node(targets[target]->node());
        DAG_set_templated(targets[target]->node(), false);
    }
    targets.erase(targets.begin() + target);
    if (target < std::ssize(rigidGroups)) rigidGroups.erase(rigidGroups.begin() + target);
    return true;
}

bool Deform::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;  // what it has lost comes and goes with the step
    return MO_cmd_edit(command(),
                       [=](BaseCommand& object) { return static_cast<Deform&>(object).drop(node); }) &&
           validate() == 0;
}

bool Deform::onDisplayableDeleted(VO_Displayable* displayable) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& deform = static_cast<Deform&>(object);
        const bool wasLed = deform.footLine && deform.footLine->value == displayable;
        if (wasLed) deform.footLine.reset();
        return wasLed;
    });
}

int Deform::undo() {
    // Bodies aren't its own, though it changes them.
    restBodiesAgain();
    bodies.clear(), restBodies.clear();
    declare();
    return CommandOf::undo();
}

void Deform::onLeaving() {
    if (takesPlaceOfTargets(rig)) setShown(false, true);
}

void Deform::keepResults() {
    const std::vector<Output<Dag_node*>> made = results;
    const std::vector<Input<DagNodeInstance>> from = targets;
    const bool replaces = takesPlaceOfTargets(rig);
    const CommandsInUse inUse;
    MO_cmd_delete(command());
    for (size_t i = 0; i < from.size(); ++i) {
        const std::string name = from[i]->node()->name.c_str();
        if (replaces) DAG_delete_node(from[i]->node());
        for (size_t k = i; k < made.size(); k += from.size()) DAG_set_name(made[k], name.c_str());
    }
}

void Deform::keepTargets() {
    const std::vector<Input<DagNodeInstance>> from = targets;
    const bool replaces = takesPlaceOfTargets(rig);
    const CommandsInUse inUse;
    MO_cmd_undo(command());
    MO_cmd_delete(command());
    for (const auto& target : from)
        if (replaces) DU_show_node(target->node()), DAG_set_templated(target->node(), false);
}

void Deform::showTargetsOrResults() {
    if (!takesPlaceOfTargets(rig)) return;
    const auto see = [](Dag_node* node, bool isSeen) {
        if (node) isSeen ? DU_show_node(node) : DU_hide_node(node);
    };
    for (const auto& result : results) see(result, !showsTargets || showsBoth);
    for (const auto& target : targets) {
        see(target->node(), showsTargets || showsBoth);
        DAG_set_templated(target->node(), showsBoth || !showsTargets);
    }
}
