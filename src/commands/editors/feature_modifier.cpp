#include "commands/editors/feature_modifier.h"

#include <cmath>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "scene/places/instance.h"
#include "shapes/curves/even_speed.h"
#include "shapes/faces.h"
#include "system/user_messages.h"
#include "warps/driven_places.h"
#include "warps/drivers.h"
#include "warps/rest_box.h"

using qxLinear::Point;

namespace {

const CommandRow row(FeatureModifier::kNumber, kMakesSurfaces, makeCommand<FeatureModifier>);

/// Places of a curve, by its length, or of a surface, by its parameters.
std::vector<Point> placesOn(const DagNodeInstance& node, const qxLinear::AffineMatrix& fromWorld) {
    constexpr int kAlongCurve = 64, kAlongSurface = 16;
    std::vector<Point> places;
    double at[4];
    if (const auto surface = MO_copy_world_surface(node.node(), node.path())) {
        for (int j = 0; j <= kAlongSurface; ++j)
            for (int i = 0; i <= kAlongSurface; ++i) {
                zq_eval2_0(std::lerp(surface->u.start(), surface->u.end(), double(i) / kAlongSurface),
                           std::lerp(surface->v.start(), surface->v.end(), double(j) / kAlongSurface),
                           surface.get(), at);
                places.emplace_back(at);
            }
    } else if (const auto curve = MO_copy_world_spline(node.node(), node.path())) {
        const EvenSpeed even(*curve);
        for (int i = 0; i <= kAlongCurve; ++i) {
            zq_eval1_0(even.parameterAt(even.length() * i / kAlongCurve), curve.get(), at);
            places.emplace_back(at);
        }
    }
    for (Point& place : places) place = place * fromWorld;
    return places;
}

/// A curve, or a surface with its faces, in the world.
struct Entity {
    ZqOwned<zq_spline> curve;
    ZqOwned<zq_surface> surface;
    ZqOwnedFaces faces;

    explicit operator bool() const { return curve || surface; }
};

Entity warped(const DagNodeInstance& node, const nurbs::Warp& warp, nurbs::WarpKnots knots,
              double tolerance) {
    Entity made;
    double off = 0;
    if (const auto surface = MO_copy_world_surface(node.node(), node.path())) {
        made.surface = nurbs::fitWarped(*surface, warp, knots, tolerance, off);
        made.faces = MO_copy_world_node_geometry(node.node(), false, true, node.path());
        if (!made.surface || !made.faces) return made;
        TR_setFaceSurface(made.faces.get(), made.surface.get());
        TR_forget_space_curves(made.faces.get());
    } else if (const auto curve = MO_copy_world_spline(node.node(), node.path())) {
        made.curve = nurbs::fitWarped(*curve, warp, knots, tolerance, off);
    }
    return made;
}

}  // namespace

template class CommandOf<FeatureModifier>;

int FeatureModifier::validate() const {
    if (entities.empty() || references.empty() || replacements.empty()) return -1;
    return replacements.size() % references.size() == 0 ? CommandOf::validate() : -2;
}

int FeatureModifier::run() {
    const qxLinear::AffineMatrix toWorld = qxWarp::drawnSpace(entities[0]->worldMatrix()),
                                 fromWorld = *toWorld.inverse();
    std::vector<std::vector<Point>> before;
    qxLinear::Range3d box;
    for (const DagNodeInstance& reference : references) {
        before.push_back(placesOn(reference, fromWorld));
        for (const Point& place : before.back()) box.include(place);
    }
    if (box.isEmpty()) return 1;
    constexpr double kBeside = 0.01;  // of the size of all
    const double beside = kBeside * (box.max() - box.min()).length();

    std::vector<Entity> made;
    for (size_t first = 0; first < replacements.size(); first += references.size()) {
        qxWarp::DrivenPlaces said;
        for (size_t i = 0; i < references.size(); ++i) {
            const std::vector<Point> now = placesOn(replacements[first + i], fromWorld);
            if (now.empty() || now.size() != before[i].size()) return 2;  // of another kind
            if (references[i]->isSurface())
                said.add(before[i], now);
            else
                said.addPair(before[i], now, beside);
        }
        qxWarp::Drivers drivers(said.rest, tolerance / 2, qxWarp::FarAway::Rests);
        if (!drivers.setGoals(said.goals)) {
            api_prompt_printf("The new references contradict each other.");
            return 2;
        }
        const nurbs::Warp warp = [&](std::span<Point> points) {
            for (Point& point : points) point = point * fromWorld;
            drivers.move(points);
            for (Point& point : points) point = point * toWorld;
            return true;
        };
        const size_t done = made.size();
        made.resize(done + entities.size());
        qxUtil::parallelFor(entities.size(), 1, [&](size_t i) {
            made[done + i] = warped(
                entities[i], warp, addsKnots ? nurbs::WarpKnots::AsNeeded : nurbs::WarpKnots::Own, tolerance);
        });
    }
    for (const Entity& entity : made)
        if (!entity) return 4;

    keepFirst(made.size(), results);
    results.resize(made.size());
    for (size_t i = 0; i < made.size(); ++i) {
        const std::string name = entities[i % entities.size()]->node()->name;
        if (made[i].curve)
            show(results[i], made[i].curve.release(), name.c_str());
        else if (made[i].faces)
            show(results[i], std::move(made[i].faces), name.c_str());
        else
            show(results[i], made[i].surface.release(), name.c_str());
    }
    gather(group, {results.begin(), results.end()}, "Feature_Modifier_Group");
    return 0;
}
