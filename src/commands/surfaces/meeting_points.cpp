/*
 * Puts knots into a curve where it meets another curve, a surface or itself. A run first takes its
 * former knots out, looks for meetings on copies in the world, and carries the new knots back to
 * the curves' own coordinates, which works since a transform leaves parameters alone. The record
 * kept for each curve tells the next run and `restore` which knots are the command's.
 */
#include "commands/surfaces/meeting_points.h"

#include <algorithm>
#include <utility>

#include "commands/registry.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/seams.h"

namespace {

const CommandRow row(MeetingPoints::kNumber, kPlainCommand, makeCommand<MeetingPoints>);

ZqOwned<zq_spline> inWorld(const DagNodeInstance& node, const zq_spline* own) {
    ZqOwned<zq_spline> curve(own ? zq_bs_copy(own) : nullptr);
    double toWorld[4][4];
    node.worldMatrixArray(toWorld);
    if (curve) MO_transform_zq_spline(toWorld, curve.get());
    return curve;
}

}  // namespace

template class CommandOf<MeetingPoints>;

ZqOwned<zq_spline> AddedKnots::takeOver() const {
    const zq_spline* now = DAG_get_zq_spline(whose);
    if (!now) return nullptr;
    ZqOwned<zq_spline> without(zq_bs_copy(now));
    const auto [low, high] = std::ranges::minmax(without->cvs);
    constexpr double kNothing = 1e-11;  // of the curve's coordinates: what rounding leaves after a turn
    // The scale is the largest coordinate by size, but at least 1: values from -200 to 50 give a
    // tolerance of 200 * 1e-11 = 2e-9.
    MC_take_out_knots(without.get(), knots, kNothing * std::max({1., -low, high}));
    return without;
}

void AddedKnots::put(ZqOwned<zq_spline> without, std::vector<double> others) {
    knots = std::move(others);
    MC_add_knots(without.get(), knots);
    // The scene keeps its curve where the knots come out the same as before; a real change
    // replaces it and hands `without` over.
    if (without->knots != DAG_get_zq_spline(whose)->knots) DAG_replace_zq_spline(whose, without.release());
}

void AddedKnots::restore() {
    if (ZqOwned<zq_spline> without = takeOver(); without && isChanged()) put(std::move(without), {});
    knots.clear();
}

void AddedKnots::follow(const NewParameters& now) {
    for (double& knot : knots) knot = now.place(knot)[0];
    // Parameters that run the other way now would leave the knots in falling order, so they are
    // sorted again.
    std::ranges::sort(knots);
}

int MeetingPoints::run() {
    const Input<Dag_node*>& others = other ? *other : curve;
    const bool isSelf = others == curve, changesOther = onBoth && !isSelf && DAG_get_zq_spline(others);
    AddedKnots &its = added.of(curve), &theirs = added.of(others);
    // A former run may have put knots into the other curve. They go before it is met, as nothing
    // below writes it back.
    if (!isSelf && !changesOther) theirs.restore();

    ZqOwned<zq_spline> own = its.takeOver(), otherOwn = theirs.takeOver();
    if (!own) return -3;
    // The copies in the world get the knots. The domains are the same.
    const ZqOwned<zq_spline> met = inWorld(curve, own.get()), otherMet = inWorld(others, otherOwn.get());
    int count = -1;
    if (isSelf || changesOther)
        count = MC_insert_points_at_meetings(met.get(), isSelf ? nullptr : otherMet.get(), tolerance);
    else if (otherMet)
        count = MC_insert_points_where_met(met.get(), *otherMet, tolerance);
    else if (const ZqOwned<zq_surface> surface = MO_copy_world_surface(others))
        count = MC_insert_points_where_met(met.get(), *surface, tolerance);
    std::vector<double> knots = MC_added_knots(*met, *own);
    its.put(std::move(own), std::move(knots));
    if (changesOther) {
        knots = MC_added_knots(*otherMet, *otherOwn);
        theirs.put(std::move(otherOwn), std::move(knots));
    }
    return count > 0 ? 0 : -1;
}
