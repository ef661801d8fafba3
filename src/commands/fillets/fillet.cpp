#include "commands/fillets/fillet.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/registry.h"
#include "geometry/tolerance_record.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "scene/described/described_curves.h"
#include "scene/places/pivots.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"
#include "shapes/fillets/fillet.h"
#include "system/user_messages.h"

using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

namespace {

const CommandRow row(Fillet::kNumber, kPlainCommand, makeCommand<Fillet>);

bool isOnePlace(const MO_FilletSide (&sides)[2]) {
    qxLinear::Point places[2];
    for (const int i : {0, 1}) zq_eval_bs_0(sides[i].t, sides[i].curve, places[i].data());
    return distance(places[0], places[1]) < ZQ_tol_dist;
}

/// That of the first one that lies in a plane of its own, or else of both ways beside the corner.
Vector planeOf(const MO_FilletSide (&sides)[2], const Vector& otherwise) {
    Vector normal;
    for (const MO_FilletSide& side : sides)
        if (MO_bs_plane_normal(side.curve, normal.data(), ZQ_tol_dist) == 1) return normal;
    normal = cross(nurbs::directionAt(*sides[0].curve, sides[0].t),
                   nurbs::directionAt(*sides[1].curve, sides[1].t));
    return normal.normalize() ? normal : otherwise;
}

/// An arc, or with a knee, in the corner between both sides. From the given places, or else from beside the corner: there is none yet, or
/// they say nothing about the side.
Spline inCorner(const Fillet& f, MO_FilletSide (&sides)[2]) {
    const double radius = std::abs(f.radius), knee = std::abs(f.knee);
    const bool hasKnee = f.kind == Fillet::Kind::Knee;
    for (const bool isAtCorner : {isOnePlace(sides), true}) {
        if (isAtCorner) {
            const auto beside = MO_fillet_places(*sides[0].curve, *sides[1].curve, {f.radius, f.radius});
            sides[0].t = beside[0], sides[1].t = beside[1];
        }
        const Vector plane = planeOf(sides, f.normal);
        double middle = hasKnee ? knee : radius;
        Spline made(f.kind == Fillet::Kind::Arc && f.isRational
                        ? MO_fillet_crv_circular(sides[0], sides[1], plane, true)
                        : MO_fillet_crv_freeform(sides[0], sides[1], plane, true, middle));
        if (!made) continue;
        if (hasKnee && std::abs(knee - radius) > ZQ_tol_dist && middle > knee + ZQ_tol_dist)
            api_error_printf("Desired knee ratio not available (used smallest available ratio: %g)",
                             middle / radius);
        constexpr int kDegree = 3;
        if (made->degree < kDegree) zq_set_deg_bs(made.get(), kDegree);
        return made;
    }
    return nullptr;
}

/// The curve can be edited as the arc, about whose centre users turn it. Under a stretched node it is none.
void describeAsArc(Dag_node* curve, ArcAttributes* arc) {
    zq_spline* const shown = DAG_get_zq_spline(curve);
    if (!shown) return MO_free_attribute_list(arc);
    MO_free_attribute_list(MO_detach_attributes(shown));
    if (!arc) return;
    for (const Pivot pivot : {Pivot::Rotate, Pivot::Scale})
        pivot_set_position(curve, pivot, qxLinear::Point(arc->centre));
    Attributes* description = arc;
    if (const auto toNode = DagNodeInstance(curve).worldMatrix().inverse()) {
        double matrix[4][4];
        toNode->get(matrix);
        if (MO_convert_attribute_list(&description, matrix)) {
            MO_transform_attribute_list(description, matrix);
            if (MO_attach_attribute(shown, description)) description = nullptr;
        }
    }
    MO_free_attribute_list(description);
}

}  // namespace

template class CommandOf<Fillet>;

Fillet::Fillet() : isRational(MO_allow_rational_fillets_rounds() != 0) {}

int Fillet::validate() const {
    if (CommandOf::validate() != 0) return -2;
    for (const int i : {0, 1}) {
        const MoContact& input = i ? *second : *first;
        const zq_spline* its = input.xyzCurve(true);
        if (!its || its->spans < 1) return HasNoCurve;
        // It may have been cut right where the fillet is.
        const ShortenedCurve* last = shortened.find(input, i);
        const zq_spline* whole = last ? last->whole() : nullptr;
        const double from = std::min(its->start(), whole ? whole->start() : its->start()),
                     to = std::max(its->end(), whole ? whole->end() : its->end());
        if (kind == Kind::Freeform && !(places[i] >= from && places[i] <= to)) return IsOutside;
    }
    return 0;
}

int Fillet::run() {
    const MoContact* const inputs[] = {&*first, &*second};
    ShortenedCurve* const its[] = {&shortened.of(*first, 0), &shortened.of(*second, 1)};
    for (const int i : {0, 1}) its[i]->takeOver(&places[i]);
    const Spline curves[] = {its[0]->inWorld(), its[1]->inWorld()};
    if (!curves[0] || !curves[1]) return HasNoCurve;
    MO_FilletSide sides[2];
    for (const int i : {0, 1})
        sides[i] = {curves[i].get(), std::clamp(places[i], curves[i]->start(), curves[i]->end()),
                    std::abs(radius)};

    Spline made = kind == Kind::Freeform ? nullptr : inCorner(*this, sides);
    if (!made && kind != Kind::Freeform) return HasNoFillet;
    if (kind == Kind::Freeform || isBlended)
        made = MO_fillet_curve_from_params(*curves[0], sides[0].t, *curves[1], sides[1].t,
                                           {depth, bias, meetsRays});
    if (!made) return HasNoFillet;
    const zq_mmbox* box = zq_box(made.get());
    constexpr double kNoLength = 1e-6;
    if (distance(qxLinear::Point(box->min), qxLinear::Point(box->max)) < kNoLength) return HasNoFillet;
    const bool keepsStart[] = {MO_fillet_keeps_start(sides[0], *made, false),
                               MO_fillet_keeps_start(sides[1], *made, true)};
    const bool isOneCurve = its[0]->isSameAs(*its[1]);
    if (trims && isOneCurve &&
        !its[0]->leavesOnePart(sides[0].t, keepsStart[0], *its[1], sides[1].t, keepsStart[1]))
        return HasNoFillet;
    std::optional<double> corners[2];
    for (const int i : {0, 1}) {
        if (!trims || !inputs[i]->isFreeCurve()) continue;
        if (!isOneCurve) corners[i] = MO_fillet_corner(sides[i], keepsStart[i], *curves[1 - i]);
        if (!its[i]->canShorten(sides[i].t, keepsStart[i], corners[i])) return HasNoFillet;
    }

    // Its parameter is the angle, and it can be edited as an arc, also where it may have no weights and is only next to one.
    ArcAttributes* arc = nullptr;
    if (kind == Kind::Arc && !isBlended) {
        MO_FilletSide touched[] = {sides[0], sides[1]};
        const Spline exact(MO_fillet_crv_circular(touched[0], touched[1], planeOf(sides, normal), false));
        arc = exact ? MO_arc_attribute_from_spline(exact.get()) : nullptr;
        constexpr double kDegree = M_PI / 180;
        if (arc) zq_bs_chv_ln(made.get(), 0, arc->sweep * kDegree);
    }
    if (!show(curve, made.release(), "fillet")) {
        MO_free_attribute_list(arc);
        return HasNoFillet;
    }
    describeAsArc(curve, arc);

    for (const int i : {0, 1}) {
        if (!trims || !inputs[i]->isFreeCurve())
            its[i]->restore();
        else if (!its[i]->shorten(sides[i].t, keepsStart[i], corners[i]))
            return HasNoFillet;
    }
    return 0;
}

/// It leaves another curve at the same share of that.
bool Fillet::replace(const CommandThing& input, const CommandThing& replacement) {
    const MoContact former[] = {*first, *second};
    double shares[2] = {};
    for (const int i : {0, 1}) {
        const ShortenedCurve* last = shortened.find(former[i], i);
        const zq_spline* whole = last ? last->whole() : DAG_get_zq_spline(former[i].node());
        if (whole) shares[i] = (places[i] - whole->start()) / (whole->end() - whole->start());
    }
    if (!CommandOf::replace(input, replacement)) return false;
    for (const int i : {0, 1}) {
        const MoContact& now = i ? *second : *first;
        const zq_spline* its = now.isFreeCurve() ? DAG_get_zq_spline(now.node()) : nullptr;
        if (its && former[i].isFreeCurve() && former[i].node() != now.node())
            places[i] = std::lerp(its->start(), its->end(), shares[i]);
    }
    return true;
}

/// The places run the contacts' way, which stays when a curve is turned round: only their range can be another one. Of a curve that has
/// been cut, it is that of the whole one.
bool Fillet::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (parameters.areSwapped) return false;
    const NewParameters back{.before = parameters.now, .now = parameters.before};
    bool isAny = false;
    for (const int i : {0, 1}) {
        const MoContact& input = i ? *second : *first;
        if (!input.isFreeCurve() || input.node() != node) continue;
        const ShortenedCurve* last = shortened.find(input, i);
        const zq_spline* whole = last ? last->whole() : nullptr;
        const double start = whole ? whole->start() : std::min(parameters.now[0], parameters.now[2]),
                     end = whole ? whole->end() : std::max(parameters.now[0], parameters.now[2]);
        const auto [from, to] = std::minmax({back.place(start)[0], back.place(end)[0]});
        if (from == start && to == end) continue;
        places[i] = std::lerp(start, end, (places[i] - from) / (to - from));
        isAny = true;
    }
    return isAny;
}

MO_Command* MO_fillet_find_by_result(const Dag_node* node, Fillet::Kind kind) {
    for (MO_Command* command = MO_cmd_find(node, NodeUse::Made, Fillet::kNumber); command;
         command = MO_cmd_find(node, NodeUse::Made, Fillet::kNumber, command)) {
        const auto& fillet = static_cast<const Fillet&>(*command->object);
        if (fillet.kind == kind) return command;
    }
    return nullptr;
}

std::optional<bool> MO_arc_set_history_radius(const Dag_node* node, double radius) {
    MO_Command* command = MO_fillet_find_by_result(node, Fillet::Kind::Arc);
    if (!command) return std::nullopt;
    const double before = static_cast<const Fillet&>(*command->object).radius;
    const auto set = [&](double value) {
        MO_cmd_edit(command, [=](BaseCommand& object) {
            static_cast<Fillet&>(object).radius = value;
            return true;
        });
        return MO_cmd_execute(command) == 0;
    };
    if (set(radius)) return true;
    set(before);
    return false;
}
