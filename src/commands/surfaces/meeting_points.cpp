#include "commands/surfaces/meeting_points.h"

#include <algorithm>
#include <utility>

#include "commands/new_parameters.h"
#include "commands/registry.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/seams.h"

namespace {

const CommandRow row(MeetingPoints::kNumber, kPlainCommand, makeCommand<MeetingPoints>);

/// A curve without the points of the last run, in its own space and in the world.
struct Plain {
    Plain(Dag_node*& changed, Dag_node* node, std::vector<double>& added) {
        const zq_spline* now = DAG_get_zq_spline(node);
        if (!now) return;
        own.reset(zq_bs_copy(now));
        constexpr double kNothing = 1e-9;  // users may have moved points that it has put in: those stay
        if (changed == node) MC_take_out_knots(own.get(), added, kNothing);
        double toWorld[4][4];
        MO_get_true_global_matrix(node, toWorld, true);
        inWorld.reset(zq_bs_copy(own.get()));
        MO_transform_zq_spline(toWorld, inWorld.get());
    }
    /// With the knots that the copy in the world has got. The domains are the same.
    void finish(Dag_node*& changed, Dag_node* node, std::vector<double>& added) {
        added = MC_added_knots(*inWorld, *own);
        MC_add_knots(own.get(), added);
        changed = node;
        if (own->knots != DAG_get_zq_spline(node)->knots) DAG_replace_zq_spline(node, own.release());
    }

    ZqOwned<zq_spline> own, inWorld;
};

void restore(Dag_node*& changed, std::vector<double>& added) {
    if (Dag_node* node = std::exchange(changed, nullptr)) {
        std::vector<double> none;
        Dag_node* before = node;
        Plain plain(before, node, added);
        if (plain.own) plain.finish(before, node, none);
    }
    added.clear();
}

}  // namespace

int MeetingPoints::run() {
    if (changed && changed.value != curve.value) restore(changed.value, added);
    Dag_node* const others = other ? other->value : curve.value;
    const bool isSelf = others == curve.value, changesOther = onBoth && !isSelf && DAG_get_zq_spline(others);
    if (otherChanged && (!changesOther || otherChanged.value != others))
        restore(otherChanged.value, addedToOther);

    Plain its(changed.value, curve, added), theirs(otherChanged.value, others, addedToOther);
    if (!its.own) return -3;
    int count = -1;
    if (isSelf || changesOther)
        count = MC_insert_points_at_meetings(its.inWorld.get(), isSelf ? nullptr : theirs.inWorld.get(),
                                             tolerance);
    else if (theirs.own)
        count = MC_insert_points_where_met(its.inWorld.get(), *theirs.inWorld, tolerance);
    else if (const ZqOwned<zq_surface> surface = MO_copy_world_surface(others))
        count = MC_insert_points_where_met(its.inWorld.get(), *surface, tolerance);
    its.finish(changed.value, curve, added);
    if (changesOther) theirs.finish(otherChanged.value, others, addedToOther);
    return count > 0 ? 0 : -1;
}

int MeetingPoints::undo() {
    restore(changed.value, added);
    restore(otherChanged.value, addedToOther);
    return 0;
}

bool MeetingPoints::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    const auto follow = [&](const Dag_node* curve, std::vector<double>& knots) {
        if (curve != node) return;
        for (double& knot : knots) knot = parameters.place(knot)[0];
        std::ranges::sort(knots);
    };
    follow(changed, added), follow(otherChanged, addedToOther);
    return true;
}
