/*
 * Walks from a place on a surface to its left by a signed distance, and answers with the
 * parameters it reaches. `end` makes the walk twice through `endAfter`, with all steps and with
 * half of them, and extrapolates from the two. Each step is made by `straightOn` or by `onLine`,
 * according to the kind of way. Both get their points from `placeAt`, which gives nothing at a
 * pole or beyond a collapsed side, and this ends the whole walk. `steps` should be even and at
 * least 2, so that the coarse walk has exactly half.
 */
#include "geometry/on_surfaces/sideways_walk.h"

#include "nurbs/curves/queries.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Vector;

struct SidewaysWalk::Place {
    Uv uv;
    Vector P, Pu, Pv, normal;  ///< not of length 1
    Vector Puu, Puv, Pvv;

    /// The step in the parameters that leads along a vector, as far as it lies in the surface.
    Uv along(const Vector& way) const {
        // Solves `way = Pu * u + Pv * v`; a part along the normal drops out. With Pu = (2,0,0), Pv
        // = (0,4,0) and way = (2,4,5) the normal is (0,0,8), and both u and v are 64 / 64 = 1. The
        // division needs a normal that isn't zero, which `placeAt` sees to.
        const double area2 = normal.length2();
        return {dot(cross(way, Pv), normal) / area2, dot(cross(Pu, way), normal) / area2};
    }
    /// How a straight way turns there: only as the surface does.
    Vector turnOf(const Vector& way) const {
        const auto [u, v] = along(way);
        // The second derivative along the way. Only its part along the normal is kept, as the rest
        // comes from uneven parameters and not from the shape. It grows with the square of the
        // way's length.
        const Vector bent = Puu * (u * u) + Puv * (2 * u * v) + Pvv * (v * v);
        return normal * (dot(bent, normal) / normal.length2());
    }
    Vector laidInto(const Vector& way) const {
        Vector flat = way - normal * (dot(way, normal) / normal.length2());
        flat.normalize();
        return flat;
    }
};

SidewaysWalk::SidewaysWalk(const zq_surface& surface, bool isStraight, double distance)
    : distance(distance), m_surface(surface), m_isStraight(isStraight) {
    for (const bool v : {false, true}) {
        const zq_surface::Direction& its = nurbs::directionOf(surface, v);
        if (its.form != ZQ_FORM_OPEN) continue;
        // Only collapsed sides set a limit. Elsewhere it stays infinite, and a walk may go on as
        // far as the surface can be evaluated.
        if (nurbs::standsStill(surface, v, its.start())) m_first[v] = its.start();
        if (nurbs::standsStill(surface, v, its.end())) m_last[v] = its.end();
    }
}

std::optional<SidewaysWalk::Uv> SidewaysWalk::end(const Uv& from, const Uv& direction, double ahead) const {
    // Half the steps are off by so much more, which tells where none of it would be left.
    const double more = m_isStraight ? 16 : 4;
    const auto fine = endAfter(steps, from, direction, ahead),
               coarse = endAfter(steps / 2, from, direction, ahead);
    if (!fine || !coarse) return std::nullopt;
    // The error falls with the fourth power of the step on straight ways, by 16 for half the step,
    // and with the second on others, by 4. For 16, a coarse 1.0016 and a fine 1.0001 give (16.0016
    // - 1.0016) / 15 = 1.
    const auto limit = [&](int c) { return (more * (*fine)[c] - (*coarse)[c]) / (more - 1); };
    return Uv{limit(0), limit(1)};
}

std::function<SidewaysWalk::Uv(double)> SidewaysWalk::directionsAt(const Uv& place, const Uv& first) const {
    const auto at = placeAt(place);
    if (!at) return nullptr;
    // Two directions at a right angle in space, both made length 1, so that equal angles are equal
    // on the surface however skewed its parameters are.
    Vector ahead = at->Pu * first[0] + at->Pv * first[1], left = cross(at->normal, ahead);
    if (!ahead.normalize() || !left.normalize()) return nullptr;
    return [=, at = *at](double angle) { return at.along(ahead * std::cos(angle) + left * std::sin(angle)); };
}

std::optional<SidewaysWalk::Uv> SidewaysWalk::endAfter(int steps, const Uv& from, const Uv& direction,
                                                       double ahead) const {
    auto at = placeAt(from);
    if (!at) return std::nullopt;
    // A quarter turn to the left in the parameters: (1, 0) becomes (0, 1). Only `onLine` uses it.
    const Uv across{-direction[1], direction[0]};
    Vector along = at->Pu * direction[0] + at->Pv * direction[1];
    if (ahead != 0 && !along.normalize()) return std::nullopt;
    // `straightOn` also turns `along`, so that it still points ahead where the left is taken from
    // it below.
    for (int i = 0; i < steps && at && ahead != 0; ++i) at = straightOn(*at, along, ahead / steps);
    if (!at) return std::nullopt;
    Vector way = cross(at->normal, along);
    if (!way.normalize()) return std::nullopt;
    // Keeps the sign of the distance: a negative one walks to the right.
    const double step = distance / steps;
    for (int i = 0; i < steps && at; ++i)
        at = m_isStraight ? straightOn(*at, way, step) : onLine(*at, across, step);
    return at ? std::optional(at->uv) : std::nullopt;
}

std::optional<SidewaysWalk::Place> SidewaysWalk::placeAt(const Uv& uv) const {
    for (const int c : {0, 1})
        if (uv[c] < m_first[c] || uv[c] > m_last[c]) return std::nullopt;
    // Six vectors of three numbers: the point, Pu, Pv, Puu, Puv and Pvv.
    double d[18];
    if (!nurbs::evaluate(m_surface, uv[0], uv[1], 2, d)) return std::nullopt;
    const Vector Pu(d + 3), Pv(d + 6);
    const Place place{uv, Vector(d), Pu, Pv, cross(Pu, Pv), Vector(d + 9), Vector(d + 12), Vector(d + 15)};
    constexpr double kPole = 1e-10;
    // Compared with the lengths of Pu and Pv, so the size of the model doesn't matter. The negated
    // form also takes NaN for a pole.
    const bool isPole = !(place.normal.length() > kPole * (Pu.length2() + Pv.length2()));
    return isPole ? std::nullopt : std::optional(place);
}

/// The place next to a point in space, beginning nearby. Where the parameters change their speed, this doesn't.
std::optional<SidewaysWalk::Place> SidewaysWalk::nextTo(const Vector& point, const Place& from,
                                                        double step) const {
    constexpr int kCorrections = 3;
    const double near = 1e-9 * std::abs(step);
    std::optional<Place> at = from;
    for (int i = 0; i < kCorrections && at; ++i) {
        // What separates the point from the place, laid into the surface as a step in the
        // parameters. It vanishes when the point lies straight above.
        const auto [u, v] = at->along(point - at->P);
        if ((at->Pu * u + at->Pv * v).length2() < near * near) break;
        at = placeAt({at->uv[0] + u, at->uv[1] + v});
    }
    return at;
}

/// By the rule of Runge, Kutta and Nyström
std::optional<SidewaysWalk::Place> SidewaysWalk::straightOn(const Place& from, Vector& way,
                                                            double step) const {
    const Vector first = from.turnOf(way);
    const auto middle = nextTo(from.P + way * (step / 2) + first * (step * step / 8), from, step);
    if (!middle) return std::nullopt;
    // Both are taken at the same middle place and differ only in the direction they start from.
    const Vector second = middle->turnOf(way + first * (step / 2)),
                 third = middle->turnOf(way + second * (step / 2));
    const auto near = nextTo(from.P + way * step + third * (step * step / 2), *middle, step);
    if (!near) return std::nullopt;
    const Vector last = near->turnOf(way + third * step);
    const auto to = nextTo(from.P + way * step + (first + second + third) * (step * step / 6), *near, step);
    // The new direction is laid into the surface at the new place and brought back to length 1, or
    // small errors would build up from step to step.
    if (to) way = to->laidInto(way + (first + (second + third) * 2 + last) * (step / 6));
    return to;
}

std::optional<SidewaysWalk::Place> SidewaysWalk::onLine(const Place& from, const Uv& direction,
                                                        double step) const {
    // The speed along the line gives a first guess, and the distance really covered corrects it.
    // For a step of -0.1 at speed 2 it is -0.05; if that covers 0.125, it is scaled by 0.8 to
    // -0.04.
    double by = step / (from.Pu * direction[0] + from.Pv * direction[1]).length();
    const auto there = [&] {
        return placeAt({from.uv[0] + by * direction[0], from.uv[1] + by * direction[1]});
    };
    const auto near = there();
    if (!near) return std::nullopt;
    by *= std::abs(step) / (near->P - from.P).length();
    return there();
}
