#include "commands/editors/project_tangent.h"

#include <cmath>
#include <utility>

#include "application/tolerances.h"
#include "commands/commands.h"
#include "commands/former_ways.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/places_over.h"
#include "commands/replaced_by_copy.h"
#include "geometry/edits/reshape.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/joints/joints.h"
#include "shapes/rebuild/held_places.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

const CommandRow row(ProjectTangent::kNumber, kPlainCommand, makeCommand<ProjectTangent>);

/// What of a tangent lies along a direction. One that stands nearly upright on it turns into the direction, and keeps its length.
/// Nothing for no direction.
std::optional<Vector> partAlong(const Vector& tangent, const Vector& direction) {
    constexpr double kLeast = 0.001;
    const double length = direction.length();
    if (!(length > 1e-9)) return std::nullopt;
    double along = dot(tangent, direction) / length;
    if (std::abs(along) < kLeast * tangent.length()) along = along < 0 ? -tangent.length() : tangent.length();
    return direction * (along / length);
}

/// As near as it can be. Where the other one has the same form and lies beside the place, that has the same share of it.
std::array<double, 2> placeOnOther(const zq_surface& before, const std::array<double, 2>& uv,
                                   const zq_surface& now) {
    const Point place = nurbs::pointAt(before, uv[0], uv[1]);
    std::array<double, 2> next = uv;
    zq_cls_pt_srf(&now, place.data(), next.data());
    const Vector beside =
        cross(nurbs::normalAt(now, next[0], next[1]), place - nurbs::pointAt(now, next[0], next[1]));
    if (beside.length() <= get_max_continuity_gap() || MO_turns_in_place(before, now)) return next;
    const auto turns = MO_turns_drawn_anew(before, now);
    if (!turns) return next;
    double u = (uv[0] - before.u.start()) / (before.u.end() - before.u.start()),
           v = (uv[1] - before.v.start()) / (before.v.end() - before.v.start());
    if (turns->swap) std::swap(u, v);
    return {std::lerp(now.u.start(), now.u.end(), turns->reverseU ? 1 - u : u),
            std::lerp(now.v.start(), now.v.end(), turns->reverseV ? 1 - v : v)};
}

}  // namespace

template class CommandOf<ProjectTangent>;

/// A curve on the surface takes the place along.
void ProjectTangent::stayOnContact() {
    const zq_spline* line = contact && (*contact)->contact().curve ? (*contact)->uvCurve() : nullptr;
    if (!line) return;
    double t = 0, place[4] = {};
    const double last[4] = {uv[0], uv[1]};
    zq_cls_pt_bs(line, last, &t);
    zq_eval_bs_0(t, line, place);
    uv = {place[0], place[1]};
}

std::optional<Vector> ProjectTangent::tangentOf(const Vector& now, const zq_surface& inWorld,
                                                const Vector& normal) const {
    double P[3];
    Vector u, v;
    zq_eval2_1(uv[0], uv[1], &inWorld, P, u.data(), v.data());
    Vector along;  // of the contact
    if (const zq_spline* line = contact ? (*contact)->uvCurve() : nullptr) {
        double t = 0, place[4] = {}, way[4] = {};
        const double at[4] = {uv[0], uv[1]};
        zq_cls_pt_bs(line, at, &t);
        zq_eval_bs_1(t, line, place, way);
        along = u * way[0] + v * way[1];
        along.normalize();
    }
    if (ways.areSwapped) std::swap(u, v);
    if (ways.isUReversed) u = -u;
    if (ways.isVReversed) v = -v;
    const Vector up = ways.turnNormal() ? -normal : normal;
    switch (way) {
        case Way::AlongU:
            if (const auto part = partAlong(now, u)) return part;
            return partAlong(now, v);
        case Way::AlongV:
            if (const auto part = partAlong(now, v)) return part;
            return partAlong(now, u);
        case Way::Upright:
            return partAlong(now, up);
        case Way::AcrossContact:
            return partAlong(now, cross(up, along));
        default: {
            const Vector plane = angle != 0 && along.length2() > 0
                                     ? rotate(normal, qxLinear::Normal(along), qxLinear::toRadians(angle))
                                     : normal;
            const Vector flat = now - plane * dot(now, plane);
            return flat.length() > 1e-9 * now.length() ? std::optional(flat) : std::nullopt;
        }
    }
}

bool ProjectTangent::replace(const CommandThing& input, const CommandThing& replacement) {
    const DagNodeInstance former = surface;
    const ZqOwned<zq_surface> before = MO_copy_world_surface(former.node(), former.path());
    const Dag_node* const formerCurve = curve->node();
    const NewParameters step{.before = MO_parameter_ranges(formerCurve)};
    if (!CommandOf::replace(input, replacement)) return false;
    if (curve->node() != formerCurve) {
        const std::array<double, 4> now = MO_parameter_ranges(curve->node());
        t = std::lerp(now[0], now[2], step.place(t)[0]);
    }
    if (contact && (*contact)->node() != surface->node()) {
        if (surface.value == former)
            surface.value = (*contact)->instance();
        else
            contact.reset();  // it lies on the surface that has gone
    }
    const ZqOwned<zq_surface> now = MO_copy_world_surface(surface->node(), surface->path());
    if (!MO_follow_in_place(*this, former, surface)) ways = {};
    if (surface.value != former && before && now) {
        if (const auto copy = MO_copy_elsewhere(former, surface))
            MO_transform_zq_surface(copy->move, before.get());
        uv = placeOnOther(*before, uv, *now);
    }
    return true;
}

bool ProjectTangent::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (node != surface->node()) return false;
    ways.follow(parameters);
    return true;
}

int ProjectTangent::run() {
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface->node(), surface->path());
    auto& its = changed.of(curve->node());
    const zq_spline* own = its.takeOver();
    if (!inWorld || !own || own->spans < 1) return NoPlace;
    stayOnContact();
    const auto ground = groundOn(*inWorld, uv.data(), JointOrder::Curvature);
    if (!ground) return NoPlace;

    // On a copy: a curve that meets half of what was asked is worse than one that meets nothing.
    const ZqOwned<zq_spline> bent(zq_copy(own));
    double matrix[4][4];
    curve->worldMatrixArray(matrix);
    zq_transform(bent.get(), matrix);
    Vector now[3];
    if (zq_eval_bs_2(t, bent.get(), now[0].data(), now[1].data(), now[2].data()) != 0) return NoPlace;
    std::vector<Vector> asked{Vector(ground->place)};
    if (meetsTangent) {
        const auto tangent = tangentOf(now[1], *inWorld, ground->normal);
        if (!tangent) return NotMet;
        asked.push_back(*tangent);
    }
    if (meetsCurvature) {
        if (!meetsTangent) asked.push_back(now[1]);
        const double bend = dot(ground->height.second(asked[1]), asked[1]);
        asked.push_back(now[2] + ground->normal * (bend - dot(ground->normal, now[2])));
    }
    if (!MC_hold_place(*bent, t, asked, mostPoints)) return NotMet;
    curve->inverseWorldMatrixArray(matrix);
    zq_transform(bent.get(), matrix);
    its.put(ZqOwned<zq_spline>(zq_copy(bent.get())));
    return 0;
}

MO_Command* ProjectTangent::find(const Dag_node* curve, double t) {
    MO_Command* found = nullptr;
    for (MO_Command* each = MO_cmd_find(curve, NodeUse::Made, kNumber); each;
         each = MO_cmd_find(curve, NodeUse::Made, kNumber, each))
        if (std::abs(static_cast<ProjectTangent&>(*each->object).t - t) < 1e-9) found = each;
    return found;
}
