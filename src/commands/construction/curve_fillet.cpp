#include "commands/construction/curve_fillet.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "display/entities/displayables.h"
#include "geometry/reshape.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"
#include "shapes/fillets/fillet.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(CurveFillet::kNumber, kPlainCommand, makeCommand<CurveFillet>);

using Spline = ZqOwned<zq_spline>;

struct Along {
    Point place;
    Vector way;
};
Along along(const zq_spline& curve, double t) {
    Along at;
    zq_eval_bs_1(t, &curve, at.place.data(), at.way.data());
    return at;
}

const zq_spline* curveOf(const MoContact& contact) {
    const zq_spline* curve = DAG_get_spline_n(contact.node(), contact.contact().curveNumber);
    return curve && curve->spans > 0 ? curve : nullptr;
}
/// What others did to the curve meanwhile stays, and who hears of changes hears of none.
void reshape(const MoContact& contact, const zq_spline& shape) {
    const zq_spline* now = curveOf(contact);
    if (now && now->knots == shape.knots && now->cvs == shape.cvs) return;
    const Spline copy(zq_copy(&shape));
    MO_reshape_curve(contact.node(), contact.contact().curveNumber, *copy);
}

/// The same shape wherever both have parameters, whatever their knots are.
bool runTogether(const zq_spline& a, const zq_spline& b) {
    const double from = std::max(a.start(), b.start()), to = std::min(a.end(), b.end());
    constexpr int kPlaces = 10;
    for (int i = 0; i < kPlaces && to > from; ++i) {
        const double t = std::lerp(from, to, (i + 0.5) / kPlaces);
        if (distance(along(a, t).place, along(b, t).place) > get_crv_fit_tolerance()) return false;
    }
    return true;
}

/// From the corner between them, a little way into the longer part of each.
std::array<double, 2> besideCorner(const zq_spline& a, const zq_spline& b,
                                   const std::array<double, 2>& radii) {
    const auto meeting = MO_intersect_curves_scaled(&a, &b, get_crv_fit_tolerance());
    std::array<double, 2> t;
    if (!meeting.hits.empty()) {
        t = {meeting.hits[0].t1, meeting.hits[0].t2};
    } else {  // the ends that lie nearest to the other curve
        const zq_spline* const curves[] = {&a, &b};
        for (const int i : {0, 1}) {
            const auto gap = [&](double end) {
                double there;
                const Point place = along(*curves[i], end).place;
                zq_cls_pt_bs(curves[1 - i], place.data(), &there);
                return distance(place, along(*curves[1 - i], there).place);
            };
            t[i] = gap(curves[i]->start()) <= gap(curves[i]->end()) ? curves[i]->start() : curves[i]->end();
        }
    }
    const zq_spline* const curves[] = {&a, &b};
    for (const int i : {0, 1}) {
        const zq_spline& curve = *curves[i];
        const double speed = along(curve, t[i]).way.length(), length = curve.end() - curve.start();
        const double step =
            std::clamp(std::abs(radii[i]) / std::max(speed, 1e-12), 0.01 * length, 0.3 * length);
        t[i] += t[i] - curve.start() < curve.end() - t[i] ? step : -step;
    }
    return t;
}

}  // namespace

/// It shortens curves that it reads.
void CurveFillet::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(*this, [&](auto& thing) { things(thing); });
    for (const int i : {0, 1})
        if (trim == Trim::InPlace && input(i).isFreeCurve()) things.targets.push_back(input(i).node());
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

/// The piece that was cut off still belongs to the curve, and what another fillet does at its other end stays. A curve that its user has
/// given another shape is a whole one.
void CurveFillet::takeOver(int i) {
    const zq_spline* now = input(i).isFreeCurve() ? curveOf(input(i)) : nullptr;
    if (!now) return;
    if (whole[i] && trimmed[i] && runTogether(*now, *trimmed[i])) {
        const zq_spline &before = *whole[i], &last = *trimmed[i];
        const bool isStart = cut[i] < 0;
        const bool isOurs = isStart ? now->start() == last.start() : now->end() == last.end();
        if (isOurs && now->start() >= before.start() && now->end() <= before.end()) return;
        if (isOurs) {  // it has been given back more than there was
            Spline joined(isStart ? zq_bs_trim(before.start(), now->start(), &before) : zq_copy(now));
            const Spline rest(isStart ? zq_copy(now) : zq_bs_trim(now->end(), before.end(), &before));
            if (joined && rest && zq_bs_tmerge(joined.get(), rest.get()) == 0) {
                whole[i] = std::move(joined);
                return;
            }
        }
    }
    whole[i] = Spline(zq_copy(now)), trimmed[i] = {}, cut[i] = 0;
}

/// With an end of its own in place of the one that a fillet has cut; the other one may be another fillet's.
Spline CurveFillet::partOf(int i, double t, bool keepsStart) const {
    const zq_spline &all = *whole[i], *now = curveOf(input(i));
    const bool isSameEnd = cut[i] == (keepsStart ? 1 : -1);
    const double from = isSameEnd ? std::max(all.start(), now->start()) : all.start(),
                 to = isSameEnd ? std::min(all.end(), now->end()) : all.end();
    return Spline(keepsStart ? zq_bs_trim(from, t, &all) : zq_bs_trim(t, to, &all));
}

Spline CurveFillet::inWorld(int i) const {
    const MoContact& contact = input(i);
    if (!contact.isFreeCurve())
        return Spline(contact.xyzCurve(true) ? zq_copy(contact.xyzCurve(true)) : nullptr);
    if (!whole[i]) return nullptr;
    Spline curve(zq_copy(whole[i].get()));
    double matrix[4][4];
    contact.instance().worldMatrixArray(matrix);
    zq_transform(curve.get(), matrix);
    return curve;
}

void CurveFillet::restore(int i) {
    if (!whole[i] || !trimmed[i] || !input(i).isFreeCurve()) return;
    const bool keepsStart = cut[i] > 0;
    if (const Spline back = partOf(i, keepsStart ? whole[i]->end() : whole[i]->start(), keepsStart))
        reshape(input(i), *back);
    trimmed[i] = {}, cut[i] = 0;
}

int CurveFillet::run() {
    for (const int i : {0, 1}) takeOver(i);
    const Spline curves[] = {inWorld(0), inWorld(1)};
    if (!curves[0] || !curves[1]) return NoCurves;
    if (picked) (*picked)->direction(direction);

    const std::array<double, 2> corner = besideCorner(*curves[0], *curves[1], radii);
    MO_FilletSide sides[2];
    for (const int i : {0, 1})
        sides[i] = {curves[i].get(),
                    places[i] < 0 ? corner[i] : std::lerp(curves[i]->start(), curves[i]->end(), places[i]),
                    radii[i]};
    Vector normal = direction;
    if (!normal.normalize()) {
        normal = cross(along(*curves[0], sides[0].t).way, along(*curves[1], sides[1].t).way);
        if (!normal.normalize()) return NoFillet;
    }
    double least = knee;
    const Spline made(kind == Kind::Arc ? MO_fillet_crv_circular(sides[0], sides[1], normal, true)
                                        : MO_fillet_crv_freeform(sides[0], sides[1], normal, true, least));
    if (!made) return NoFillet;

    // What runs smoothly into the fillet, or out of it, stays.
    const auto keepsStart = [&](int i) {
        const bool runsOn =
            dot(along(*curves[i], sides[i].t).way, along(*made, i ? made->end() : made->start()).way) > 0;
        return runsOn == (i == 0);
    };
    std::vector<Spline> rests;
    for (const int i : {0, 1}) {
        const zq_spline& curve = *curves[i];
        rests.emplace_back(keepsStart(i) ? zq_bs_trim(curve.start(), sides[i].t, &curve)
                                         : zq_bs_trim(sides[i].t, curve.end(), &curve));
    }
    if (!rests[0] || !rests[1] || !show(fillet, zq_copy(made.get()), "fillet")) return NoFillet;
    if (trim == Trim::Copies) {
        for (const int i : {0, 1}) restore(i);
        return showAll(copies, std::move(rests)) ? 0 : NoFillet;
    }
    keepFirst(0, copies);
    for (const int i : {0, 1}) {
        if (trim == Trim::None || !input(i).isFreeCurve()) {
            restore(i);
            continue;
        }
        const Spline own = partOf(i, sides[i].t, keepsStart(i));
        if (!own) return NoFillet;
        reshape(input(i), *own);
        trimmed[i] = Spline(zq_copy(curveOf(input(i))));
        cut[i] = keepsStart(i) ? 1 : -1;
    }
    return 0;
}

int CurveFillet::undo() {
    for (const int i : {0, 1}) takeOver(i), restore(i);
    return CommandOf::undo();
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
