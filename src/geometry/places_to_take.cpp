/*
 * Chooses which instances of a node to take when the taker repeats what it takes at its own
 * places. `placesOf` gives the movements between those places, or the layer's symmetry without a
 * taker. The instances are then tried in order, and one that an earlier choice already shows is
 * left out.
 */
#include "geometry/places_to_take.h"

#include <algorithm>

#include "base/linear/shapes.h"
#include "scene/layers/layers.h"
#include "scene/walks/walkers.h"

using qxLinear::AffineMatrix;

namespace {

/// What leads from the taker's first place to each of its places.
std::vector<AffineMatrix> placesOf(Dag_node* taker) {
    std::vector<AffineMatrix> places;
    if (taker) {
        const AffineMatrix fromFirst = DagNodeInstance(taker).inverseWorldMatrix();
        for (DagInstancePathIterator place(taker); place.notAtEnd(); place.next())
            places.push_back(fromFirst * place.current().worldMatrix());
        return places;
    }
    // No movement at all, so that an instance counts as shown at its own place.
    places.emplace_back();
    double origin[3], normal[3];
    const int layer = LY_current_layer_number();
    if (LY_layer_effectively_symmetric_of(layer) && LY_get_symmetry_plane(layer, origin, normal))
        places.emplace_back().mirror({qxLinear::Point(origin), qxLinear::Normal(normal)});
    return places;
}

}  // namespace

std::vector<DagNodeInstance> MO_places_to_take(Dag_node* node, Dag_node* taker) {
    constexpr double kSamePlace = 1e-6;
    const std::vector<AffineMatrix> places = placesOf(taker);
    std::vector<DagNodeInstance> taken;
    std::vector<AffineMatrix> shown;
    for (DagInstancePathIterator place(node); place.notAtEnd(); place.next()) {
        DagNodeInstance its = place.current();
        const AffineMatrix toWorld = its.worldMatrix();
        if (std::ranges::any_of(shown,
                                [&](const auto& there) { return equivalent(there, toWorld, kSamePlace); }))
            continue;
        // With a taker at x = 0 and 10, an instance at 1 also shows at 11, so a second instance
        // there is skipped.
        for (const AffineMatrix& other : places) shown.push_back(toWorld * other);
        taken.push_back(std::move(its));
    }
    return taken;
}
