#include "commands/construction/curve_fillet.h"

#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "commands/commands.h"
#include "display/entities/displayables.h"
#include "geometry/edits/reshape.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/segments.h"
#include "shapes/fillets/fillet.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(CurveFillet::kNumber, kPlainCommand, makeCommand<CurveFillet>);

using Spline = ZqOwned<zq_spline>;

bool hasNoLength(const Spline& curve) {
    constexpr double kNoLength = 1e-6;
    const zq_mmbox* const box = curve ? zq_box(curve.get()) : nullptr;
    return !box || distance(Point(box->min), Point(box->max)) < kNoLength;
}

}  // namespace

template class CommandOf<CurveFillet>;

int CurveFillet::run() {
    const MoContact* const inputs[] = {&*first, &*second};
    ShortenedCurve* const its[] = {&shortened.of(*first, 0), &shortened.of(*second, 1)};
    for (ShortenedCurve* curve : its) curve->takeOver();
    const Spline curves[] = {its[0]->inWorld(), its[1]->inWorld()};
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
        normal =
            cross(nurbs::directionAt(*curves[0], sides[0].t), nurbs::directionAt(*curves[1], sides[1].t));
        if (!normal.normalize()) return NoFillet;
    }
    double least = knee;
    const Spline made(kind == Kind::Arc ? MO_fillet_crv_circular(sides[0], sides[1], normal, true)
                                        : MO_fillet_crv_freeform(sides[0], sides[1], normal, true, least));
    if (!made) return NoFillet;

    const bool keepsStart[] = {MO_fillet_keeps_start(sides[0], *made, false),
                               MO_fillet_keeps_start(sides[1], *made, true)};
    std::vector<Spline> rests;
    const bool isOneCurve = its[0]->isSameAs(*its[1]),
               isOnePart = isOneCurve && its[0]->leavesOnePart(sides[0].t, keepsStart[0], *its[1], sides[1].t,
                                                               keepsStart[1]);
    if (trim == Trim::InPlace && isOneCurve && !isOnePart) return NoFillet;
    std::optional<double> corners[2];
    for (const int i : {0, 1}) {
        const zq_spline& all = *curves[i];
        if (!isOneCurve) corners[i] = MO_fillet_corner(sides[i], keepsStart[i], *curves[1 - i]);
        CurveStretch rest = keepsStart[i] ? CurveStretch{corners[i].value_or(all.start()), sides[i].t}
                                          : CurveStretch{sides[i].t, corners[i].value_or(all.end())};
        if (corners[i] && rest.to <= rest.from) rest.to += all.end() - all.start();
        rests.emplace_back(MC_stretch_of(all, rest));
    }
    for (const int i : {0, 1})
        if (trim == Trim::InPlace && inputs[i]->isFreeCurve() &&
            !its[i]->canShorten(sides[i].t, keepsStart[i], corners[i]))
            return NoFillet;
    if (!show(fillet, zq_copy(made.get()), "fillet")) return NoFillet;
    if (trim == Trim::Copies) {
        for (const int i : {0, 1}) its[i]->restore();
        for (const int i : {1, 0})  // what lies on a surface is never cut
            if (!inputs[i]->isFreeCurve()) rests.erase(rests.begin() + i);
        if (isOnePart) {
            const zq_spline& other = *curves[1];
            const bool isTurned = first->isReversed() != second->isReversed();
            const double to = isTurned ? other.start() + other.end() - sides[1].t : sides[1].t;
            rests.clear();
            rests.emplace_back(
                zq_bs_trim(std::min(sides[0].t, to), std::max(sides[0].t, to), curves[0].get()));
        }
        std::erase_if(rests, hasNoLength);  // the fillet needs all of it
        if (!showAll(copies, std::move(rests), "trim_curve")) keepMade(0, copies);
        return 0;
    }
    keepMade(0, copies);
    for (const int i : {0, 1}) {
        if (trim == Trim::None || !inputs[i]->isFreeCurve()) {
            its[i]->restore();
        } else if (!its[i]->shorten(sides[i].t, keepsStart[i], corners[i])) {
            return NoFillet;
        }
    }
    return 0;
}
