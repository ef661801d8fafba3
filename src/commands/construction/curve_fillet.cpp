#include "commands/construction/curve_fillet.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "display/entities/displayables.h"
#include "geometry/edits/reshape.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"
#include "shapes/fillets/fillet.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(CurveFillet::kNumber, kPlainCommand, makeCommand<CurveFillet>);

using Spline = ZqOwned<zq_spline>;

}  // namespace

/// It shortens curves that it reads.
void CurveFillet::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(*this, [&](auto& thing) { things(thing); });
    for (const int i : {0, 1})
        if (trim == Trim::InPlace && input(i).isFreeCurve()) things.targets.push_back(input(i).node());
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

void CurveFillet::leaveFormerCurves() {
    for (int i = 0; i < static_cast<int>(std::min<size_t>(cut.size(), 2)); ++i) {
        if (cut[i].sameRecord(&input(i))) continue;
        curve(i).takeOver(cut[i]), curve(i).restore(cut[i]);
        curve(i) = {};
    }
    cut.clear();
}

int CurveFillet::run() {
    leaveFormerCurves();
    for (const int i : {0, 1}) curve(i).takeOver(input(i));
    const Spline curves[] = {firstCurve.inWorld(*first), secondCurve.inWorld(*second)};
    if (!curves[0] || !curves[1]) return NoCurves;
    if (picked) (*picked)->direction(direction);

    const std::array<double, 2> corner = MO_fillet_places(*curves[0], *curves[1], radii);
    MO_FilletSide sides[2];
    for (const int i : {0, 1})
        sides[i] = {curves[i].get(),
                    places[i] < 0 ? corner[i] : std::lerp(curves[i]->start(), curves[i]->end(), places[i]),
                    radii[i]};
    Vector normal = direction;
    if (!normal.normalize()) {
        normal = cross(nurbs::wayAt(*curves[0], sides[0].t), nurbs::wayAt(*curves[1], sides[1].t));
        if (!normal.normalize()) return NoFillet;
    }
    double least = knee;
    const Spline made(kind == Kind::Arc ? MO_fillet_crv_circular(sides[0], sides[1], normal, true)
                                        : MO_fillet_crv_freeform(sides[0], sides[1], normal, true, least));
    if (!made) return NoFillet;

    const bool keepsStart[] = {MO_fillet_keeps_start(sides[0], *made, false),
                               MO_fillet_keeps_start(sides[1], *made, true)};
    std::vector<Spline> rests;
    for (const int i : {0, 1}) {
        const zq_spline& all = *curves[i];
        rests.emplace_back(keepsStart[i] ? zq_bs_trim(all.start(), sides[i].t, &all)
                                         : zq_bs_trim(sides[i].t, all.end(), &all));
    }
    if (!rests[0] || !rests[1] || !show(fillet, zq_copy(made.get()), "fillet")) return NoFillet;
    if (trim == Trim::Copies) {
        for (const int i : {0, 1}) curve(i).restore(input(i));
        for (const int i : {1, 0})  // what lies on a surface is never cut
            if (!input(i).isFreeCurve()) rests.erase(rests.begin() + i);
        if (!showAll(copies, std::move(rests), "trim_curve")) keepFirst(0, copies);
        return 0;
    }
    keepFirst(0, copies);
    for (const int i : {0, 1}) {
        if (trim == Trim::None || !input(i).isFreeCurve()) {
            curve(i).restore(input(i));
        } else if (!curve(i).shorten(input(i), sides[i].t, keepsStart[i])) {
            return NoFillet;
        }
    }
    if (trim == Trim::InPlace) cut = {*first, *second};
    return 0;
}

int CurveFillet::undo() {
    for (const int i : {0, 1}) curve(i).takeOver(input(i)), curve(i).restore(input(i));
    return CommandOf::undo();
}

void CurveFillet::forget(const void* record) {
    CommandOf::forget(record);
    for (MoContact& curve : cut) command_fields::forget(curve, record);
}

/// The direction stays as it was.
bool CurveFillet::onDisplayableDeleted(VO_Displayable* displayable) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& fillet = static_cast<CurveFillet&>(object);
        if (!fillet.picked || fillet.picked->value != displayable) return false;
        return fillet.picked.reset(), true;
    });
}
