/*
 * Lays curves onto a surface through a box in space, and does it again whenever the command runs.
 * A run first takes along whatever common move its inputs have made, then brings each curve into
 * the space of the box, maps it there, and shows all the parts on the surface together. Curves
 * that can't be mapped don't keep the others from being drawn, but the run then reports failure.
 */
#include "commands/surfaces/map_curves.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "commands/commands.h"
#include "commands/common_move_of_turned.h"
#include "commands/drawn_curves.h"
#include "commands/former_ways.h"
#include "commands/registry.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(MapCurves::kNumber, kDrawsOnSurfaces, makeCommand<MapCurves>);

}  // namespace

// The header declares this instance extern, so its code comes from here.
template class CommandOf<MapCurves>;

void MapCurves::read(ioReadContext& io) {
    CommandOf::read(io);
    MO_name_sources(MO_sources_of(curves), drawnFrom);
    // Scenes from before places were stored have none; today's serve as the start from which the
    // next move is measured.
    if (places.empty()) places = MO_places_read(*this);
}
SourceOfCurve MapCurves::sourcesOfCurves() const {
    SourceOfCurve found;
    MO_find_sources(results, partCounts, drawnFrom, found);
    return found;
}

void MapCurves::goAlongWithAll() {
    // The old places are needed to tell the move, so they are swapped out and not just
    // overwritten. `space` gathers the moves of all runs.
    const std::vector<ThingPlace> before = std::exchange(places, MO_places_read(*this));
    if (const auto move = MO_follow_turned(*command(), formerPlaces, before, places)) space = space * *move;
}

int MapCurves::run() {
    goAlongWithAll();
    if (!isUsable()) {
        api_error_printf("Geometry mapping: U or V range is too small.");
        return 1;
    }
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface);
    const auto toBox = space.inverse();
    UvCurves all;
    bool areAllMapped = true;
    const std::vector<bool> areNew = MO_follow_sources(MO_sources_of(curves), drawnFrom, partCounts, results);
    DrawnOfInputs ofInputs{{}, partCounts, drawnFrom.size(), areNew};
    for (size_t i = 0; i < curves.size(); ++i) {
        // Without a surface in the world, or with a `space` that has no inverse, each curve ends
        // up as failed below.
        const zq_spline* spline = inWorld && toBox ? curves[i]->xyzCurve(true) : nullptr;
        std::optional<UvCurves> mapped;
        if (spline) {
            const ZqOwned<zq_spline> inBox(zq_copy(spline));
            MO_transform_zq_spline(*toBox, inBox.get());
            mapped = MO_map_onto_surface(*inBox, *inWorld, *this, byLength, tolerance);
        }
        if (!mapped) {
            api_error_printf("Geometry mapping failed.");
            areAllMapped = false;
            continue;
        }
        // One entry for each part, in step with `all`: two parts of curve 0 and one of curve 1
        // give 0, 0, 1.
        ofInputs.inputs.insert(ofInputs.inputs.end(), mapped->size(), i);
        std::move(mapped->begin(), mapped->end(), std::back_inserter(all));
    }
    if (!all.empty()) return showOn(surface, results, std::move(all), &ofInputs) && areAllMapped ? 0 : 1;
    if (areAllMapped) keepFirst(MO_let_all_wait(results, partCounts), results);  // they lie beside the box
    return areAllMapped ? 0 : 1;
}

bool MapCurves::replace(const CommandThing& input, const CommandThing& replacement) {
    // Kept from before the base class puts the replacement in.
    const Input<Dag_node*> former = surface;
    if (!CommandOf::replace(input, replacement)) return false;
    MO_follow_in_place(*this, former.place(), surface.place());
    return true;
}
/// Its corners stay where they are.
bool MapCurves::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (node != surface.value) return false;
    // Swapping comes first, so reversals apply to the new U and V. U from 0 to 2 and V from 5 to
    // 7, swapped and reversed in U, give U from 7 to 5: a minimum may be above its maximum.
    if (parameters.areSwapped) std::swap(axisU, axisV), std::swap(minU, minV), std::swap(maxU, maxV);
    if (parameters.isReversed(false)) std::swap(minU, maxU);
    if (parameters.isReversed(true)) std::swap(minV, maxV);
    return true;
}
