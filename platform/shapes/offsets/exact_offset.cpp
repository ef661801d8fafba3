#include "shapes/offsets/exact_offset.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/splines.h"

using qxLinear::Normal;
using qxLinear::Vector;

ExactOffset::ExactOffset(const zq_spline& curve, const MC_Offset& offset)
    : m_curve(curve),
      m_view(curve),
      m_distance(offset.distance),
      m_normal(offset.normal),
      m_twist(offset.twist) {
    if (!offset.planar) m_isUsable = transport();
}

bool ExactOffset::at(double t, double* out, int& span) const {
    if (m_frames.empty() && m_curve.dim == 3) return inPlane(t, out, span);
    const auto place = placeAt(t);
    if (!place) return false;
    Vector side;
    if (m_frames.empty()) {
        side = cross(m_normal, place->tangent);
        if (!side.normalize()) return false;
    } else {
        const auto frame = std::ranges::upper_bound(m_frames, t, {}, &Frame::t);
        const Frame& from = frame == m_frames.begin() ? *frame : frame[-1];
        side = turned(from, *place);
        if (m_twist != 0)
            side = rotate(side, Normal(place->tangent),
                          m_twist * (t - m_curve.start()) / (m_curve.end() - m_curve.start()));
    }
    const Vector moved = place->point + side * m_distance;
    std::copy_n(moved.data(), m_curve.dim, out);
    return true;
}

bool ExactOffset::slopeAt(double t, double* out) const {
    double d[3 * 3];
    if (m_curve.dim != 3 || !m_frames.empty() || !nurbs::evaluate(m_view, t, 2, d)) return false;
    const Vector side = cross(m_normal, Vector(d + 3)), turn = cross(m_normal, Vector(d + 6));
    const double length = side.length();
    if (!(length > 1e-8 * (1 + Vector(d).length()))) return false;
    const Vector unit = side / length;
    const Vector slope = Vector(d + 3) + (turn - unit * dot(unit, turn)) * (m_distance / length);
    std::copy_n(slope.data(), 3, out);
    return true;
}

/// The span that holds t, alone: it is found at once next to the last one.
nurbs::SplineView ExactOffset::viewAt(double t, int& span) const {
    if (m_view.periodic) return m_view;
    const double* end = m_view.knots + m_view.degree;
    if (span + 1 < m_view.spans && end[span] <= t) ++span;
    if (!(end[span - 1] <= t && t < end[span]))
        span = nurbs::findSpan(m_view.knots, m_view.degree, m_view.spans, t);
    nurbs::SplineView view = m_view;
    view.knots += span, view.cvs += static_cast<size_t>(span) * view.stride, view.spans = 1;
    return view;
}

/// The way that nearly all places go.
bool ExactOffset::inPlane(double t, double* out, int& span) const {
    double d[2 * 3];
    if (!nurbs::evaluate(viewAt(t, span), t, 1, d)) return false;
    const Vector side = cross(m_normal, Vector(d + 3));
    const double length2 = side.length2();
    constexpr double kStill = 1e-16;
    if (!(length2 > kStill * (1 + Vector(d).length2()))) {
        const auto place = placeAt(t);
        Vector limit = place ? cross(m_normal, place->tangent) : Vector();
        if (!limit.normalize()) return false;
        zq_V_ApbB(place->point.data(), m_distance, limit.data(), out, 3);
        return true;
    }
    zq_V_ApbB(d, m_distance / std::sqrt(length2), side.data(), out, 3);
    return true;
}

std::optional<ExactOffset::Place> ExactOffset::placeAt(double t) const {
    double d[2 * 5];
    Place place;
    if (!nurbs::evaluate(m_view, t, 1, d)) return std::nullopt;
    std::copy_n(d, m_curve.dim, place.point.data());
    std::copy_n(d + m_curve.dim, m_curve.dim, place.tangent.data());
    constexpr double kStill = 1e-9;
    if (place.tangent.length() > kStill * (1 + place.point.length()) && place.tangent.normalize())
        return place;
    // Where control points coincide, the tangent is a limit.
    const double inside = std::clamp(t, m_curve.start(), m_curve.end());
    if (!MC_unit_tangent_at(&m_curve, inside, inside < m_curve.end(), place.point.data(),
                            place.tangent.data()))
        return std::nullopt;
    return place;
}

/// The side at a place nearby that has turned about the curve the least: reflected at the plane between both places,
/// then so that the tangents agree.
Vector ExactOffset::turned(const Frame& from, const Place& to) {
    const auto reflect = [](const Vector& v, const Vector& mirror) {
        const double length2 = mirror.length2();
        return length2 > 0 ? v - mirror * (2 * dot(v, mirror) / length2) : v;
    };
    const Vector way = to.point - from.place.point;
    const Vector side = reflect(from.side, way), tangent = reflect(from.place.tangent, way);
    return reflect(side, to.tangent - tangent);
}

bool ExactOffset::transport() {
    constexpr int kInSpan = 16;
    const double* knots = m_view.knots + m_view.degree - 1;
    for (int i = 0; i < m_view.spans; ++i)
        for (int k = 0; k <= kInSpan && knots[i] < knots[i + 1]; ++k) {
            if (k == kInSpan && i + 1 < m_view.spans) continue;
            const double t = std::lerp(knots[i], knots[i + 1], double(k) / kInSpan);
            const auto place = placeAt(t);
            if (!place) return false;
            Vector side;
            if (m_frames.empty()) {
                side = cross(m_normal, place->tangent);
                if (!side.normalize()) side = place->tangent.orthogonalVector();
            } else {
                side = turned(m_frames.back(), *place);
                side.normalize();
            }
            m_frames.push_back({t, *place, side});
        }
    // A closed curve comes back to where it started; what its sides have turned meanwhile is taken back on the way.
    const Frame &first = m_frames.front(), &last = m_frames.back();
    if ((first.place.point - last.place.point).length() < get_crv_fit_tolerance() &&
        dot(first.place.tangent, last.place.tangent) > 1 - 1e-6)
        m_twist =
            std::atan2(dot(cross(last.side, first.side), last.place.tangent), dot(last.side, first.side));
    return true;
}
