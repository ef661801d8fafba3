#include "shapes/chains/turned_alike.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "shapes/chains/chains.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/curves/even_speed.h"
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

void MC_begin_at(zq_spline& ring, double t) {
    // Drawn in the same place, give or take what rounding and a search leave.
    constexpr double kSame = 1e-6;
    const double length = ring.end() - ring.start();
    if (!(t - ring.start() > kSame * length && ring.end() - t > kSame * length)) return;
    if (ring.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&ring, ZQ_FORM_CLOSED);
    MO_bs_move_seam(&ring, t);
}

namespace {

constexpr int kPlaces = 64;

Vector carriedAlong(const Vector& v, const Vector& from, const Vector& between, const Vector& to) {
    return MC_turned_along(MC_turned_along(v, from, between), between, to);
}

class Ring {
 public:
    explicit Ring(const zq_spline& curve, RingPairs pairs = RingPairs::ByParameter) : m_curve(curve) {
        if (pairs == RingPairs::ByLength) m_speed.emplace(curve, 1e-6);
        for (int i = 0; i < kPlaces; ++i) m_places.emplace_back(pointAt(curve, parameter(i)));
        for (const Vector& place : m_places) m_middle += place / kPlaces;
        for (Vector& place : m_places) place -= m_middle, m_reach = std::max(m_reach, place.length());
        for (int i = 0; i < kPlaces; ++i) m_area += cross(m_places[i], m_places[(i + 1) % kPlaces]);
    }

    /// Where it may bend otherwise all at once, as shares. Of many knots none tells.
    std::vector<double> joints() const {
        std::vector<double> found{0};
        for (const double knot : m_curve.knots)
            if (const double share = (knot - m_curve.start()) / (m_curve.end() - m_curve.start());
                share > found.back() && share < 1)
                found.push_back(share);
        if (m_speed) {
            found.assign(1, 0);
            for (const double way : m_speed->joints()) found.push_back(way / m_speed->length());
        }
        if (found.size() > kPlaces) found.clear();
        return found;
    }

    const Vector& area() const { return m_area; }
    const Vector& middle() const { return m_middle; }
    /// From the middle.
    const std::vector<Vector>& places() const { return m_places; }
    bool isPoint() const { return m_reach < ZQ_tol_dist; }
    bool isCircle() const {
        constexpr double kRound = 1e-9;
        const double radius = m_places[0].length(), size = m_area.length();
        for (int i = 0; i < kPlaces; ++i) {
            const Vector way = from(parameter(i + 0.3));
            if (std::abs(way.length() - radius) > kRound * radius ||
                std::abs(dot(way, m_area)) > kRound * radius * size)
                return false;
        }
        return true;
    }
    bool beginsAtCorner() const { return MC_begins_at_corner(m_curve); }
    std::vector<double> corners() const {
        std::vector<double> corners = nurbs::kinks(&m_curve, ZQ_tol_parall);
        if (beginsAtCorner()) corners.push_back(m_curve.start());
        return corners;
    }

    /// The corner from which it runs most like these places, one by one as a surface joins them. There is one.
    double cornerLike(const std::vector<Vector>& places, const Vector& way) const {
        std::vector<double> all = corners();
        constexpr size_t kMost =
            32;  // of a polyline that is all but smooth, those that lie in about this direction
        std::ranges::sort(all, std::greater(), [&](double t) { return dot(towards(t), way); });
        if (all.size() > kMost) all.resize(kMost);
        return *std::ranges::max_element(all, {}, [&](double t) { return likeness(places, t); });
    }
    /// The same for a smooth one, which may begin anywhere. `carried` leads from ways out of the middle of the ring beside it to these places.
    double startLike(const std::vector<Vector>& places, const Ring& beside,
                     const std::function<Vector(const Vector&)>& carried) const {
        std::vector<double> likenesses(kPlaces);
        for (int k = 0; k < kPlaces; ++k)
            for (int i = 0; i < kPlaces; ++i) likenesses[k] += dot(m_places[(k + i) % kPlaces], places[i]);
        const auto best = std::ranges::max_element(likenesses) - likenesses.begin();
        // Places alone would tell another start wherever the rings begin.
        constexpr int kEven = 16;
        std::vector<double> even = beside.joints();
        for (int i = 0; i <= kEven; ++i) even.push_back(double(i) / kEven);
        const std::vector<double> own = joints();
        const auto growth = [&](double start) {
            std::vector<double> bounds = even;
            for (const double joint : own) {
                const double share = joint - start / kPlaces;
                bounds.push_back(share - std::floor(share));
            }
            std::ranges::sort(bounds);
            return nurbs::sumBetween(bounds, [&](double share) {
                Vector way = nurbs::wayAt(m_curve, parameter(start + share * kPlaces));
                if (m_speed) way.normalize();
                return dot(way, carried(beside.from(beside.parameter(share * kPlaces))));
            });
        };
        double low = best - 1., high = best + 1., found = best, atLow = growth(low), atHigh = growth(high);
        for (double moved = high - low; atLow > 0 && atHigh < 0 && moved > 1e-6;) {
            const double next = low + (high - low) * atLow / (atLow - atHigh), its = growth(next);
            moved = std::abs(next - std::exchange(found, next));
            (its > 0 ? low : high) = next, (its > 0 ? atLow : atHigh) = its;
        }
        const double t = parameter(found);
        constexpr double kSliver = 1e-4;
        for (const double knot : m_curve.knots)
            if (std::abs(knot - t) < kSliver * (m_curve.end() - m_curve.start())) return knot;
        return t;
    }

 private:
    double likeness(const std::vector<Vector>& places, double start) const {
        double sum = 0;
        for (int i = 0; i < kPlaces; ++i) sum += dot(from(inside(start + i * step())), places[i]);
        return sum;
    }
    Vector towards(double t) const {
        Vector way = from(t);
        way.normalize();
        return way;
    }
    Vector from(double t) const { return Vector(pointAt(m_curve, t)) - m_middle; }
    double step() const { return (m_curve.end() - m_curve.start()) / kPlaces; }
    /// Of a place by its number, which may go on beyond the last one.
    double parameter(double place) const {
        const double round = place / kPlaces, share = round - std::floor(round);
        return m_speed ? m_speed->parameterAt(share * m_speed->length())
                       : std::lerp(m_curve.start(), m_curve.end(), share);
    }
    double inside(double t) const {
        const double length = m_curve.end() - m_curve.start();
        return t < m_curve.start() ? t + length : t > m_curve.end() ? t - length : t;
    }

    const zq_spline& m_curve;
    std::optional<EvenSpeed> m_speed;
    std::vector<Vector> m_places;
    Vector m_middle, m_area;
    double m_reach = 0;
};

void beginLike(zq_spline& section, const Ring& ring, const Ring& beside, const Vector& way,
               const Vector& between) {
    const auto carried = [&](const Vector& place) {
        return carriedAlong(place, beside.area(), between, ring.area());
    };
    std::vector<Vector> places;
    std::ranges::transform(beside.places(), std::back_inserter(places), carried);
    if (ring.isCircle()) {  // its knots go on lying where those of others do
        Vector axis = ring.area();
        if (!axis.normalize()) return;
        double ahead = 0, aside = 0;
        for (int i = 0; i < kPlaces; ++i) {
            ahead += dot(ring.places()[i], places[i]);
            aside += dot(cross(ring.places()[i], places[i]), axis);
        }
        const double angle = std::atan2(aside, ahead);
        if (std::abs(angle) > 1e-9) zq_rotate(&section, ring.middle().data(), axis.data(), angle);
        return;
    }
    MC_begin_at(section, ring.corners().empty() ? ring.startLike(places, beside, carried)
                                                : ring.cornerLike(places, way));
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

void MC_begin_alike(std::span<zq_spline* const> rings, RingPairs pairs) {
    std::vector<zq_spline*> sized;
    std::ranges::copy_if(rings, std::back_inserter(sized),
                         [](const zq_spline* ring) { return !Ring(*ring).isPoint(); });
    if (sized.empty()) return;
    MC_pass_evenly(sized);
    const auto firstOf = [&](auto suits) {
        return std::ranges::find_if(sized, [=](const zq_spline* ring) { return suits(Ring(*ring)); });
    };
    auto leader = firstOf([](const Ring& ring) { return ring.beginsAtCorner(); });
    if (leader == sized.end()) {
        leader = firstOf([](const Ring& ring) { return !ring.corners().empty(); });
        if (leader != sized.end()) MC_begin_at(**leader, Ring(**leader).corners()[0]);
    }
    const size_t from = leader == sized.end() ? 0 : leader - sized.begin();
    // Carried from ring to ring, as along a rail: a direction of the world would twist what bends.
    const Vector way = Ring(*sized[from]).places()[0];
    for (const int step : {1, -1}) {
        Vector carried = way;
        for (size_t i = from + step; i < sized.size(); i += step) {  // below 0 it wraps round
            const Ring beside(*sized[i - step], pairs), ring(*sized[i], pairs);
            // Half a turn could go either way: it goes by the way to the next ring.
            const bool isHalfTurn =
                dot(beside.area(), ring.area()) < -0.9 * beside.area().length() * ring.area().length();
            const Vector between = isHalfTurn ? ring.middle() - beside.middle() : beside.area();
            carried = carriedAlong(carried, beside.area(), between, ring.area());
            beginLike(*sized[i], ring, beside, carried, between);
        }
    }
}
