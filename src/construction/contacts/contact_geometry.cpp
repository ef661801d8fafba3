// Where contacts run, and whether they meet.
#include <cmath>
#include <cstdint>

#include "application/tolerances.h"
#include "base/report.h"
#include "construction/contacts/contact.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "shapes/curves/segments.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Curves that are only fitted in space are followed on their surface.
bool runsOnSurface(const MoContact& contact) {
    const MO_CmdContact::Type type = contact.contact().type;
    return type == MO_CmdContact::CurveOnSurface || type == MO_CmdContact::TrimEdge;
}

MoContact::Derivatives derivativesInSpace(const zq_spline& curve, double t) {
    double P[3] = {}, first[3] = {}, second[3] = {};
    zq_eval_bs_2(t, &curve, P, first, second);
    return {Point(P), Vector(first), Vector(second)};
}

MoContact::Derivatives derivativesOnSurface(const zq_spline& uvCurve, const zq_surface& surface, double t) {
    double uv[2] = {}, d[2] = {}, dd[2] = {};
    double P[3] = {}, Su[3] = {}, Sv[3] = {}, Suu[3] = {}, Suv[3] = {}, Svv[3] = {};
    zq_eval_bs_2(t, &uvCurve, uv, d, dd);
    zq_eval2_2(uv[0], uv[1], &surface, P, Su, Sv, Suu, Suv, Svv);
    return {Point(P), d[0] * Vector(Su) + d[1] * Vector(Sv),
            d[0] * d[0] * Vector(Suu) + 2 * d[0] * d[1] * Vector(Suv) + d[1] * d[1] * Vector(Svv) +
                dd[0] * Vector(Su) + dd[1] * Vector(Sv)};
}

}  // namespace

std::optional<MoContact::Range> MoContact::domain() const {
    const zq_spline* curve = runsOnSurface(*this) ? uvCurve() : xyzCurve(true);
    if (!curve) return std::nullopt;
    return Range{curve->start(), curve->end()};
}

std::optional<MoContact::Derivatives> MoContact::evaluateDerivatives(double t) const {
    if (!xyzCurve(true)) return std::nullopt;
    return runsOnSurface(*this) ? derivativesOnSurface(*uvCurve(), *surface(true), t)
                                : derivativesInSpace(*xyzCurve(true), t);
}

/// A curve that begins with a point drawn twice leaves that as if it were one.
static MoContact::Derivatives derivativesAtEnd(const MoContact& contact, MoContact::End end,
                                               const MoContact::Range& range) {
    const bool isStart = end == MoContact::Start, isOnSurface = runsOnSurface(contact);
    const MoContact::Derivatives at = *contact.evaluateDerivatives(isStart ? range.from : range.to);
    if (at.first.length2() > 0) return at;
    const ZqOwned<zq_spline> moving(
        MC_without_rests(isOnSurface ? *contact.uvCurve() : *contact.xyzCurve(true)));
    const double t = isStart ? moving->start() : moving->end();
    return isOnSurface ? derivativesOnSurface(*moving, *contact.surface(true), t)
                       : derivativesInSpace(*moving, t);
}

std::optional<MoContact::EndPoint> MoContact::evaluateEnd(End end) const {
    const auto range = domain();
    if (!range) return std::nullopt;
    const Derivatives at = derivativesAtEnd(*this, end, *range);
    EndPoint result{at.point, {}, {}};
    const double speed2 = at.first.length2();
    if (speed2 > 0) result.tangent = at.first / std::sqrt(speed2);
    if (speed2 > ZQ_tol_mach2)
        result.curvature = cross(cross(result.tangent, at.second), result.tangent) / speed2;
    return result;
}

std::optional<Point> MoContact::middlePoint() const {
    const auto range = domain();
    if (!range) return std::nullopt;
    return evaluateDerivatives((range->from + range->to) / 2)->point;
}

std::optional<Normal> MoContact::evaluateNormal(double t) const {
    const zq_spline* curve = uvCurve();
    double uv[2], normal[3];
    if (!curve || zq_eval_bs_0(t, curve, uv) != 0 ||
        zq_eval2_normal(uv[0], uv[1], surface(true), ZQ_AFTER, normal) != 0)
        return std::nullopt;
    return Normal(normal);
}

std::optional<double> MoContact::arcLengthParameter(double share, double tolerance) const {
    const zq_spline* curve = xyzCurve(true);
    if (!curve) return std::nullopt;
    const double start = curve->start(), range = curve->end() - start;
    const double length = zq_len_bs(curve, tolerance);
    if (!(length > 0)) return start + range * share;
    return start + range * zq_crvd_fs_bs(curve, start + range * share, tolerance) / length;
}

bool MoContact::isNear(const Point& point, double tolerance) const {
    double t, closest[3];
    const zq_spline* curve = xyzCurve(true);
    return curve && zq_cls_pt_bs(curve, point.data(), &t) == 1 && zq_eval_bs_0(t, curve, closest) == 0 &&
           distance(Point(closest), point) < tolerance;
}

// ---- Joints

std::optional<MoContact::Joint> MoContact::joinsAt(End end, const MoContact& other, End otherEnd,
                                                   Continuity wanted) const {
    const auto range = domain(), otherRange = other.domain();
    if (!range || !otherRange) return std::nullopt;
    const double t = end == Start ? range->from : range->to;
    const double u = otherEnd == Start ? otherRange->from : otherRange->to;
    const Derivatives here = derivativesAtEnd(*this, end, *range),
                      there = derivativesAtEnd(other, otherEnd, *otherRange);
    if (!(distance(here.point, there.point) < get_max_continuity_gap())) return std::nullopt;

    const double speed = here.first.length(), otherSpeed = there.first.length();
    Joint joint{otherEnd, 1};
    if (speed > 0 && otherSpeed > 0) {
        joint.ratio = otherSpeed / speed;
        // Two starts, or two ends, run on through their joint when they point away from each other.
        const Vector onwards = end == otherEnd ? -there.first : there.first;
        const double turn = std::atan2(cross(here.first, onwards).length(), dot(here.first, onwards));
        if (wanted.tangents && turn > get_continuity_angle_tolerance()) return std::nullopt;
    }
    if (!wanted.normals) return joint;
    const auto normal = evaluateNormal(t), otherNormal = other.evaluateNormal(u);
    const bool areParallel = !normal || !otherNormal ||
                             isParallel(*normal, *otherNormal, std::cos(get_continuity_angle_tolerance()));
    return areParallel ? std::optional(joint) : std::nullopt;
}

std::optional<MoContact::Joint> MoContact::connects(End end, const MoContact& other,
                                                    Continuity wanted) const {
    const auto joint = joinsAt(end, other, Start, wanted);
    return joint ? joint : joinsAt(end, other, Last, wanted);
}

// ---- Reports

namespace {

void reportEnd(char name, const std::optional<MoContact::EndPoint>& end) {
    if (!end) return;
    const Point& P = end->point;
    const Vector& T = end->tangent;
    rptError("\tP%c(%f,%f,%f) T%c(%f,%f,%f)\n", name, P[0], P[1], P[2], name, T[0], T[1], T[2]);
}

}  // namespace

void MoContact::dump() const {
    const MO_CmdContact& place = m_contact;
    const bool isPart = isOnSurface() && !(place.isLine() && coversLine());
    rptError("contact %d:0x%zx:%c:%c %c:%f[%f,%f]\n", static_cast<int>(place.type),
             reinterpret_cast<uintptr_t>(this), m_reversed ? 'r' : 'n', m_chained ? 'c' : 'd',
             isPart ? 't' : 'n', place.value, place.min, place.max);
    if (const zq_spline* curve = uvCurve()) {
        const double *first = curve->cv(0), *last = curve->cv(curve->cvCount() - 1);
        rptError("\tUV [%f,%f]\n", curve->start(), curve->end());
        rptError("\tP0(%f,%f) PN(%f,%f)\n", first[0], first[1], last[0], last[1]);
    }
    if (const zq_spline* curve = xyzCurve(true)) {
        rptError("\tXYZ [%f,%f]\n", curve->start(), curve->end());
        reportEnd('0', evaluateEnd(Start));
        reportEnd('N', evaluateEnd(Last));
    }
}
