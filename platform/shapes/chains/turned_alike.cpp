#include "shapes/chains/turned_alike.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "shapes/chains/chains.h"
#include "shapes/curves/seams.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kPlaces = 64;

class Ring {
 public:
    explicit Ring(const zq_spline& curve) : m_curve(curve) {
        std::vector<Vector> places;
        for (int i = 0; i < kPlaces; ++i) places.emplace_back(pointAt(curve, parameter(i)));
        for (const Vector& place : places) m_middle += place / kPlaces;
        for (int i = 0; i < kPlaces; ++i)
            m_area += cross(places[i] - m_middle, places[(i + 1) % kPlaces] - m_middle);
        for (const Vector& place : places) m_reach = std::max(m_reach, (place - m_middle).length());
    }

    const Vector& area() const { return m_area; }
    const Vector& middle() const { return m_middle; }
    bool isPoint() const { return m_reach < ZQ_tol_dist; }
    bool isCircle() const {
        constexpr double kRound = 1e-9;
        const Vector first = Vector(pointAt(m_curve, m_curve.start())) - m_middle;
        const double radius = first.length(), size = m_area.length();
        for (int i = 0; i < kPlaces; ++i) {
            const Vector way = Vector(pointAt(m_curve, parameter(i + 0.3))) - m_middle;
            if (std::abs(way.length() - radius) > kRound * radius ||
                std::abs(dot(way, m_area)) > kRound * radius * size)
                return false;
        }
        return true;
    }
    Vector towards(double t) const {
        Vector way = Vector(pointAt(m_curve, t)) - m_middle;
        way.normalize();
        return way;
    }
    bool beginsAtCorner() const {
        Vector before = nurbs::wayAt(m_curve, m_curve.end() - 1e-9 * (m_curve.end() - m_curve.start())),
               behind = nurbs::wayAt(m_curve, m_curve.start());
        return before.normalize() && behind.normalize() && dot(before, behind) < ZQ_tol_parall;
    }

    /// The place in this direction from the middle.
    double parameterTowards(const Vector& way) const {
        const auto missed = [&](double t) { return (towards(t) - way).length2(); };
        int best = 0;
        for (int i = 1; i < kPlaces; ++i)
            if (missed(parameter(i)) < missed(parameter(best))) best = i;
        double low = parameter(best - 1), high = parameter(best + 1);
        constexpr double kGolden = 0.381966;
        for (int i = 0; i < 80; ++i) {
            const double a = std::lerp(low, high, kGolden), b = std::lerp(high, low, kGolden);
            (missed(inside(a)) < missed(inside(b)) ? high : low) =
                missed(inside(a)) < missed(inside(b)) ? b : a;
        }
        double found = inside((low + high) / 2);
        constexpr double kSame = 1e-6;  // a golden section is no better: a knot there is meant
        for (const double knot : m_curve.knots)
            if (std::abs(knot - found) < kSame * (m_curve.end() - m_curve.start())) found = knot;
        double nearest = found, least = 0.3;  // radians, about
        std::vector<double> corners = nurbs::kinks(&m_curve, ZQ_tol_parall);
        if (beginsAtCorner()) corners.push_back(m_curve.start());
        for (const double corner : corners)
            if (const double off = std::sqrt(missed(corner)); off < least) least = off, nearest = corner;
        return nearest;
    }

 private:
    double parameter(double i) const { return std::lerp(m_curve.start(), m_curve.end(), i / kPlaces); }
    double inside(double t) const {
        const double length = m_curve.end() - m_curve.start();
        return t < m_curve.start() ? t + length : t > m_curve.end() ? t - length : t;
    }

    const zq_spline& m_curve;
    Vector m_middle, m_area;
    double m_reach = 0;
};

/// By the least turn that takes one direction to the other.
Vector turnedAlong(const Vector& v, Vector from, Vector to) {
    if (!from.normalize() || !to.normalize()) return v;
    const Vector axis = cross(from, to);
    const double cosine = dot(from, to);
    if (!(axis.length() > 1e-12) || !(cosine > -1 + 1e-9)) return v;
    return v * cosine + cross(axis, v) + axis * (dot(axis, v) / (1 + cosine));
}

void beginTowards(zq_spline& section, const Vector& way) {
    const Ring ring(section);
    if (ring.isCircle()) {  // its knots go on lying where those of others do
        Vector axis = ring.area(), start = ring.towards(section.start());
        if (!axis.normalize()) return;
        const double angle = std::atan2(dot(cross(start, way), axis), dot(start, way));
        if (std::abs(angle) > 1e-9) zq_rotate(&section, ring.middle().data(), axis.data(), angle);
        return;
    }
    const double t = ring.parameterTowards(way);
    // Drawn in the same place, give or take what rounding and a golden section leave.
    constexpr double kSame = 1e-6;
    const double length = section.end() - section.start();
    if (!(t - section.start() > kSame * length && section.end() - t > kSame * length)) return;
    // Joined from pieces, its ends only happen to meet.
    if (section.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&section, ZQ_FORM_CLOSED);
    MO_bs_move_seam(&section, t);
}

bool isClosed(const zq_spline* curve) {
    return zq_q_bs_clsd(curve) != 0;
}

}  // namespace

bool MC_sections_run_opposite(const zq_spline& before, const zq_spline& section) {
    if (isClosed(&before) && isClosed(&section)) return dot(Ring(before).area(), Ring(section).area()) < 0;
    return MC_curves_run_opposite(&before, &section);
}

void MC_turn_alike(std::span<zq_spline* const> sections) {
    for (size_t i = 1; i < sections.size(); ++i)
        if (MC_sections_run_opposite(*sections[i - 1], *sections[i])) zq_bs_dir_rev(sections[i]);
    if (std::ranges::all_of(sections, isClosed)) MC_begin_alike(sections);
}

void MC_begin_alike(std::span<zq_spline* const> rings) {
    constexpr size_t kNone = -1;
    size_t leader = kNone;
    for (size_t i = 0; i < rings.size(); ++i) {
        const Ring ring(*rings[i]);
        if (ring.isPoint()) continue;
        if (leader == kNone) leader = i;
        if (!ring.beginsAtCorner()) continue;
        leader = i;
        break;
    }
    if (leader == kNone) return;
    // Carried from ring to ring, as along a rail: a direction of the world would twist what bends.
    const Ring first(*rings[leader]);
    const Vector way = first.towards(rings[leader]->start());
    for (const int step : {1, -1}) {
        Vector carried = way, before = first.area();
        for (size_t i = leader + step; i < rings.size(); i += step) {  // below 0 it wraps round
            const Ring ring(*rings[i]);
            if (ring.isPoint()) continue;
            const Vector area = ring.area();
            carried = turnedAlong(carried, before, area), before = area;
            beginTowards(*rings[i], carried);
        }
    }
}
