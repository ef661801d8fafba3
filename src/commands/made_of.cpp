/*
 * Sums up the results of a run in one number, so that a later run can tell whether they were
 * changed since.
 */
#include "commands/made_of.h"

#include "nurbs/records.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"

uint64_t MadeOf::stateOf(const std::vector<Output<Dag_node*>>& results) {
    Fingerprint all;
    for (Dag_node* node : results) {
        all.add(static_cast<const void*>(node));
        // Such a node counts by its address alone; neither matrix nor shape is read from it.
        if (!command_fields::isInScene(node)) continue;
        double toWorld[4][4];
        MO_get_true_global_matrix(node, toWorld, true);
        all.add(std::span(*toWorld, 16));
        all.add(DAG_get_zq_spline(node)), all.add(DAG_get_zq_surface(node));
    }
    return all.value();
}

uint64_t MadeOf::stateOf(const std::vector<Output<MO_Curve_on_Surface*>>& results) {
    Fingerprint all;
    for (MO_Curve_on_Surface* curve : results)
        all.add(static_cast<const void*>(curve)), all.add(DAG_cos_get_spline(curve));
    return all.value();
}
