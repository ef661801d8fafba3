#include "shapes/chains/turned_alike.h"

#include <algorithm>
#include <cmath>
#include <iterator>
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

Vector MC_turned_along(const Vector& v, Vector from, Vector to) {
    if (!from.normalize() || !to.normalize()) return v;
    const Vector axis = cross(from, to);
    const double cosine = dot(from, to);
    if (!(axis.length() > 1e-12) || !(cosine > -1 + 1e-9)) return v;
    return v * cosine + cross(axis, v) + axis * (dot(axis, v) / (1 + cosine));
}

namespace {

constexpr int kPlaces = 64;

Vector carriedAlong(const Vector& v, const Vector& from, const Vector& between, const Vector& to) {
    return MC_turned_along(MC_turned_along(v, from, between), between, to);
}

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
        return found;
    }

    std::vector<double> corners() const {
        std::vector<double> corners = nurbs::kinks(&m_curve, ZQ_tol_parall);
        if (beginsAtCorner()) corners.push_back(m_curve.start());
        return corners;
    }
    /// The corner from which it runs most like another ring, place by place as a surface joins them. There is one.
    double cornerLike(const Ring& other, const Vector& way, const Vector& between) const {
        std::vector<double> all = corners();
        constexpr size_t kMost =
            32;  // of a polyline that is all but smooth, those that lie in about this direction
        std::ranges::sort(all, {}, [&](double t) { return (towards(t) - way).length2(); });
        if (all.size() > kMost) all.resize(kMost);
        return *std::ranges::min_element(all, {}, [&](double t) { return apartFrom(other, t, between); });
    }

 private:
    double apartFrom(const Ring& other, double start, const Vector& between) const {
        const double step = (m_curve.end() - m_curve.start()) / kPlaces;
        double sum = 0;
        for (int i = 0; i < kPlaces; ++i) {
            const Vector its = Vector(pointAt(other.m_curve, other.parameter(i))) - other.m_middle,
                         own = Vector(pointAt(m_curve, inside(start + i * step))) - m_middle;
            sum +=
                (own / m_reach - carriedAlong(its, other.m_area, between, m_area) / other.m_reach).length2();
        }
        return sum;
    }
    double parameter(double i) const { return std::lerp(m_curve.start(), m_curve.end(), i / kPlaces); }
    double inside(double t) const {
        const double length = m_curve.end() - m_curve.start();
        return t < m_curve.start() ? t + length : t > m_curve.end() ? t - length : t;
    }

    const zq_spline& m_curve;
    Vector m_middle, m_area;
    double m_reach = 0;
};

void beginAt(zq_spline& section, double t) {
    // Drawn in the same place, give or take what rounding and a golden section leave.
    constexpr double kSame = 1e-6;
    const double length = section.end() - section.start();
    if (!(t - section.start() > kSame * length && section.end() - t > kSame * length)) return;
    // Joined from pieces, its ends only happen to meet.
    if (section.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&section, ZQ_FORM_CLOSED);
    MO_bs_move_seam(&section, t);
}

void beginLike(zq_spline& section, const Ring& beside, const Vector& way, const Vector& between) {
    const Ring ring(section);
    if (ring.isCircle()) {  // its knots go on lying where those of others do
        Vector axis = ring.area(), start = ring.towards(section.start());
        if (!axis.normalize()) return;
        const double angle = std::atan2(dot(cross(start, way), axis), dot(start, way));
        if (std::abs(angle) > 1e-9) zq_rotate(&section, ring.middle().data(), axis.data(), angle);
        return;
    }
    beginAt(section,
            ring.corners().empty() ? ring.parameterTowards(way) : ring.cornerLike(beside, way, between));
}

/// Seen along the way from one to the other. Rings that are level with each other, or lie in one place, are compared directly.
bool runOpposite(const Ring& before, const Ring& section) {
    constexpr double kLevel = 0.1;
    const Vector way = section.middle() - before.middle();
    const auto along = [&](const Ring& ring) {
        const double size = ring.area().length() * way.length();
        return size > 0 ? dot(ring.area(), way) / size : 0;
    };
    const double a = along(before), b = along(section);
    if (std::min(std::abs(a), std::abs(b)) > kLevel) return a * b < 0;
    return dot(before.area(), section.area()) < 0;
}

bool isClosed(const zq_spline* curve) {
    return zq_q_bs_clsd(curve) != 0;
}

}  // namespace

bool MC_sections_run_opposite(const zq_spline& before, const zq_spline& section) {
    if (isClosed(&before) && isClosed(&section)) return runOpposite(Ring(before), Ring(section));
    return MC_curves_run_opposite(&before, &section);
}

void MC_turn_alike(std::span<zq_spline* const> sections) {
    for (size_t i = 1; i < sections.size(); ++i)
        if (MC_sections_run_opposite(*sections[i - 1], *sections[i])) zq_bs_dir_rev(sections[i]);
    if (std::ranges::all_of(sections, isClosed)) MC_begin_alike(sections);
}

void MC_begin_alike(std::span<zq_spline* const> rings) {
    std::vector<zq_spline*> sized;
    std::ranges::copy_if(rings, std::back_inserter(sized),
                         [](const zq_spline* ring) { return !Ring(*ring).isPoint(); });
    if (sized.empty()) return;
    const auto firstOf = [&](auto suits) {
        return std::ranges::find_if(sized, [=](const zq_spline* ring) { return suits(Ring(*ring)); });
    };
    auto leader = firstOf([](const Ring& ring) { return ring.beginsAtCorner(); });
    if (leader == sized.end()) {
        leader = firstOf([](const Ring& ring) { return !ring.corners().empty(); });
        if (leader != sized.end()) beginAt(**leader, Ring(**leader).corners()[0]);
    }
    const size_t from = leader == sized.end() ? 0 : leader - sized.begin();
    // Carried from ring to ring, as along a rail: a direction of the world would twist what bends.
    const Vector way = Ring(*sized[from]).towards(sized[from]->start());
    for (const int step : {1, -1}) {
        Vector carried = way;
        for (size_t i = from + step; i < sized.size(); i += step) {  // below 0 it wraps round
            const Ring beside(*sized[i - step]);
            const Ring ring(*sized[i]);
            // Half a turn could go either way: it goes by the way to the next ring.
            const bool isHalfTurn =
                dot(beside.area(), ring.area()) < -0.9 * beside.area().length() * ring.area().length();
            const Vector between = isHalfTurn ? ring.middle() - beside.middle() : beside.area();
            carried = carriedAlong(carried, beside.area(), between, ring.area());
            beginLike(*sized[i], beside, carried, between);
        }
    }
}
