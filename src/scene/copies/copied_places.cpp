/*
 * Carries picked places and the points on them over to the nodes that an appearance has become.
 * Ask have() first: onCopy() needs a place with a path, and a node that is among the copies.
 */
#include "scene/copies/copied_places.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "scene/node.h"
#include "scene/shapes/surface_curves.h"

bool CopiedPlaces::have(const Dag_node* node, const Dag_path* path) const {
    return path && std::ranges::find(path->nodes, group) != path->nodes.end() && copies.contains(node);
}

DagNodeInstance CopiedPlaces::onCopy(const DagNodeInstance& place) const {
    std::unique_ptr<Dag_path> way = MO_dag_path_copy(place.path());
    // The group drops out of the way, since the copies no longer hang below it. Where nothing else
    // is left, the place gets no path at all.
    MO_dag_path_remove(way.get(), group);
    DagNodeInstance there(place.node(), MO_dag_path_is_empty(way.get()) ? nullptr : std::move(way));
    for (Dag_node* each : place.path()->nodes)
        if (const auto its = copies.find(each); its != copies.end()) there.replaceNode(each, its->second);
    there.replaceNode(place.node(), copies.at(place.node()));
    return there;
}

PointGround CopiedPlaces::onCopy(const PointGround& ground) const {
    const DagNodeInstance place = onCopy(ground.place);
    return {place, ground.curve ? MO_curve_on_copy(ground.curve, place.node()) : nullptr};
}

// Pairs the curves of both surfaces and picks the partner of this one.
MO_Curve_on_Surface* MO_curve_on_copy(const MO_Curve_on_Surface* curve, const Dag_node* copy) {
    if (!curve->surfaceNode) return nullptr;
    for (const auto& [original, its] :
         MO_cos_counterparts(DAG_get_spline_surface(curve->surfaceNode), DAG_get_spline_surface(copy)))
        if (original == curve) return its;
    return nullptr;
}
