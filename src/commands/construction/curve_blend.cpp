#include "commands/construction/curve_blend.h"

#include <algorithm>
#include <cmath>

#include "commands/fillets/chain_lines.h"
#include "commands/registry.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "shapes/blends/blend_curve.h"
#include "shapes/curves/segments.h"

using qxLinear::Vector;

namespace {

const CommandRow row(CurveBlend::kNumber, kPlainCommand, makeCommand<CurveBlend>);

std::optional<Vector> placeOf(const MoContact& contact, const BlendEndSettings& end) {
    const zq_spline* along = contact.xyzCurve(true);
    if (!along) return std::nullopt;
    return Vector(nurbs::pointAt(*along, std::lerp(along->start(), along->end(), end.place)).data());
}

/// It leads straight away from the surface: along that, no way is nearer to it than others.
bool isUpright(const Vector& chord, const Vector& normal) {
    return cross(chord, normal).length() < 1e-3 * chord.length() * normal.length();
}

/// Null where the contact has no such place, or no surface for the way. `chord` leads to the other end.
std::optional<MO_Blend_Geom_Point> pointOf(const MoContact& contact, const BlendEndSettings& end,
                                           const LineGround& ground, const Vector& chord, bool isLast) {
    const zq_spline* along = contact.xyzCurve(true);
    if (!along || (end.needsSurface() && !contact.isOnSurface())) return std::nullopt;
    const double t = std::lerp(along->start(), along->end(), end.place);
    MO_Blend_Geom_Point point;
    point.location = nurbs::pointAt(*along, t);
    const Vector way = nurbs::directionAt(*along, t);
    for (double& shift : point.derivativeShifts) shift = end.reach;
    if (isLast)
        point.derivativeShifts[1] *= -1;  // it slows down towards its end as it gathers speed at its start
    if (end.continuity == 0) return point;
    point.constraint = MO_Blend_Geom_Point::Continuity;
    point.continuity = end.continuity;
    if (end.way == BlendEndSettings::Way::Along || !contact.isOnSurface()) {
        point.curve = along, point.t = t;
        const bool isInside = end.place > 0 && end.place < 1;
        if (end.isTurned || isInside) {
            point.directionMode = MO_Blend_Geom_Point::Ray;
            const bool isAgainst = end.place == (isLast ? 1 : 0);
            point.direction = end.isTurned != isAgainst ? -way : way;
        }
        return point;
    }
    const zq_spline* line = contact.uvCurve();
    double uv[4];
    if (!line || zq_eval_bs_0(std::lerp(line->start(), line->end(), end.place), line, uv) != 0)
        return std::nullopt;
    point.surface = contact.surface(true), point.u = uv[0], point.v = uv[1];
    const ChainLines lines({contact}, ground);
    const auto place = lines.part(0).at(end.place, JointOrder::Tangent);
    if (!place) return std::nullopt;
    const int side = lines.side();  // on which the surface ends there
    const bool isFree = end.way == BlendEndSettings::Way::Free;
    if (isFree && (side == 0 || !isUpright(chord, place->normal))) return point;
    const double degrees = end.way == BlendEndSettings::Way::AtAngle ? end.angle : 90;
    const bool isMirrored = (side == 0 && end.isTurned) != place->isMirrored;
    point.direction =
        rotate(way, qxLinear::Normal(place->normal), qxLinear::toRadians(isMirrored ? -degrees : degrees));
    if (side != 0 && (side > 0) != end.isTurned) point.direction = -point.direction;
    if (isLast) point.direction = -point.direction;  // the blend comes in there
    point.directionMode =
        side != 0 || end.isTurned ? MO_Blend_Geom_Point::Ray : MO_Blend_Geom_Point::Parallel;
    return point;
}

/// A line whose end was drawn twice leads nowhere from there: the same one without such spans does. It has to live as long as the point.
ZqOwned<zq_spline> goOnFrom(MO_Blend_Geom_Point& point) {
    if (!point.curve || nurbs::onwardAt(*point.curve, point.t).order > 0) return nullptr;
    const bool isAtStart = point.t == point.curve->start();
    if (!isAtStart && point.t != point.curve->end()) return nullptr;
    ZqOwned<zq_spline> moving(MC_without_rests(*point.curve));
    point.t = isAtStart ? moving->start() : moving->end();
    point.curve = moving.get();
    return moving;
}

}  // namespace

template class CommandOf<CurveBlend>;

int CurveBlend::run() {
    ends.resize(2);  // damaged files may have others
    hands.resize(2, Hand::AsDrawn);
    const auto groundOf = [&](const MoContact& contact, Hand hand) {
        return LineGround{turnedGrounds.has(contact.node()), hand == Hand::AsSeen};
    };
    const auto from = placeOf(*first, ends[0]), to = placeOf(*second, ends[1]);
    if (!from || !to) return NoCurve;
    auto start = pointOf(*first, ends[0], groundOf(*first, hands[0]), *to - *from, false),
         end = pointOf(*second, ends[1], groundOf(*second, hands[1]), *from - *to, true);
    if (!start || !end) return NoCurve;
    const ZqOwned<zq_spline> lines[] = {goOnFrom(*start), goOnFrom(*end)};
    MO_Blend_Geom_Curve blend;
    blend.degree = degree;
    blend.points = {*start, *end};
    if (!show(curve, MO_blend_crv_geom_calculate(blend).release(), "curve_blend")) return NoCurve;
    const auto hasRoom = [this](const BlendEndSettings& end) { return end.continuity < degree; };
    return std::ranges::all_of(ends, hasRoom) ? 0 : NotSmooth;
}

void CurveBlend::read(ioReadContext& io) {
    hands.clear();
    CommandOf::read(io);
    if (hands.empty())
        for (const MoContact& contact : {*first, *second})
            hands.push_back(contact.instance().isMirrored() ? Hand::AsSeen : Hand::AsDrawn);
}

bool CurveBlend::copySettings(const BaseCommand& from) {
    const auto& other = static_cast<const CurveBlend&>(from);
    const MoContact* const contacts[] = {&*first, &*second};
    for (const int i : {0, 1})
        if (contacts[i]->isFreeCurve() && i < static_cast<int>(other.ends.size()) &&
            other.ends[i].needsSurface())
            return false;
    return CommandOf::copySettings(from);
}
