/*
 * Tells for a share of a line, from 0 to 1, what ground lies there: a place and, on surfaces, a
 * normal, the way beyond the edge and the bend as a height over the tangent plane. jointOn wraps a
 * way through a surface's parameters as such a function; jointOnEdge and jointOnCurve only supply
 * that way. Questions run through groundOn to groundAt, and on to groundAtRest where a partial
 * derivative vanishes. jointInMirror projects an edge into a plane instead and has groundAlong
 * derive the ground from that curve. Joints from jointOn and jointOnEdge refer to the surface,
 * which has to outlive them.
 */
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/joints.h"

using Eigen::Matrix2d;
using Eigen::Vector2d;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Partials {
    Point place;
    Vector u, v, uu, uv, vv;
    Vector along(double a, double b) const { return a * u + b * v; }
    // The second derivative on a straight way through the parameters with velocity (a, b). A way
    // that accelerates adds along() of its acceleration to this.
    Vector second(double a, double b) const { return a * a * uu + 2 * a * b * uv + b * b * vv; }
};

/// 1 where the surface ends with this parameter, -1 where it begins.
int endOf(const zq_surface::Direction& d, double t) {
    if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED) return 0;  // it runs on across its seam
    // Relative to the parameter's range, so that it works alike for knots from 0 to 1 and from 0
    // to 1000.
    const double near = 1e-9 * (d.end() - d.start());
    return t > d.end() - near ? 1 : t < d.start() + near ? -1 : 0;
}

/// Leads off the surface where that ends here; 0 where it goes on, and in corners.
Vector beyondAt(const zq_surface& surface, const double* uv, const Vector& Pu, const Vector& Pv,
                const Vector& normal) {
    const int endU = endOf(surface.u, uv[0]), endV = endOf(surface.v, uv[1]);
    Vector beyond;
    // Perpendicular to the edge within the tangent plane, even where the parameter lines meet it
    // at a slant. With Pu = x, Pv = y and normal = z, the product is y × z = x, which leads out at
    // the end of u; endU = -1 turns it round at the start.
    if (endU && !endV) beyond = endU * cross(Pv, normal);
    if (endV && !endU) beyond = endV * cross(normal, Pu);
    beyond.normalize();
    return beyond;
}

// With `isBeside` the place is already a substitute for one at rest. If it is at rest too, the
// answer is empty, which keeps this and groundAtRest from calling each other without end.
std::optional<JointGround> groundAt(const zq_surface& surface, const double* uv, JointOrder order,
                                    bool isBeside);

/// Where lines stand still, the surface's bend shows right beside that place: at a pole, in which all lines of the other direction end, on
/// one of these, and at an edge with doubled control points on the lines themselves.
std::optional<JointGround> groundAtRest(const zq_surface& surface, const double* uv, bool isVAtRest,
                                        JointOrder order) {
    // Index 0 moves u, index 1 moves v. With v at rest, `across` therefore steps in u, away from a
    // pole, and `along` steps in v, following the lines that stand still.
    const std::array<bool, 2> across{isVAtRest, !isVAtRest}, along{!isVAtRest, isVAtRest}, both{true, true};
    std::optional<JointGround> ground;
    // The nearest step comes first, as its bend differs least from that at the place itself. The
    // wider one helps where even that is still at rest.
    for (const double step : {3e-4, 1e-2})
        for (const auto& ways : {across, along, both}) {
            double beside[] = {uv[0], uv[1]};
            bool isAtEnd = true;
            for (const int c : {0, 1}) {
                if (!ways[c]) continue;
                const zq_surface::Direction& d = c ? surface.v : surface.u;
                // Towards the middle of the range, so that the step stays on the surface. For u
                // from 0 to 2 and a place at u = 2, the first step leads to 2 - 3e-4 * 2 = 1.9994.
                const double inwards = 2 * uv[c] > d.start() + d.end() ? -step : step;
                beside[c] += inwards * (d.end() - d.start());
                isAtEnd &= endOf(d, uv[c]) != 0;
            }
            // Lines that stand still on their way may turn back there.
            if ((ways != across && !isAtEnd) || !(ground = groundAt(surface, beside, order, true))) continue;
            // Only the bend is borrowed from beside. Place and normal are those of the asked
            // parameters, or the joint would miss its edge by the length of the step.
            double Pu[3], Pv[3];
            zq_eval2_1normal(uv[0], uv[1], &surface, ZQ_AFTER, ground->place.data(), Pu, Pv,
                             ground->normal.data());
            // After a step across, the partial derivatives here are no use for this, as one of
            // them vanishes along the edge; `beyond` then stays as found beside.
            if (ways != across)
                ground->beyond = beyondAt(surface, uv, Vector(Pu), Vector(Pv), ground->normal);
            return ground;
        }
    return std::nullopt;
}

std::optional<JointGround> groundAt(const zq_surface& surface, const double* uv, JointOrder order,
                                    bool isBeside) {
    JointGround ground;
    // A place needs no derivatives, so this order also works at poles, without a detour.
    if (order == JointOrder::Position)
        return zq_eval_srf_0(uv[0], uv[1], &surface, ground.place.data()) == 0 ? std::optional(ground)
                                                                               : std::nullopt;
    Partials d;
    const bool isFlat = order == JointOrder::Tangent;  // nobody asks how it bends
    const int problem = isFlat ? zq_eval2_1(uv[0], uv[1], &surface, d.place.data(), d.u.data(), d.v.data())
                               : zq_eval2_2(uv[0], uv[1], &surface, d.place.data(), d.u.data(), d.v.data(),
                                            d.uu.data(), d.uv.data(), d.vv.data());
    if (problem) return std::nullopt;
    // Derivatives times the ranges of their parameters are lengths in space, which can be compared
    // whatever the knots are.
    const double wide = d.u.length() * (surface.u.end() - surface.u.start()),
                 high = d.v.length() * (surface.v.end() - surface.v.start());
    constexpr double kAtRest = 1e-4;
    if (std::min(wide, high) <= kAtRest * std::max(wide, high))
        return isBeside ? std::nullopt : groundAtRest(surface, uv, high <= wide, order);

    ground.place = d.place, ground.normal = cross(d.u, d.v);
    // Fails where the partial derivatives are parallel: neither is at rest there, but they span no
    // tangent plane.
    if (!ground.normal.normalize()) return std::nullopt;
    ground.beyond = beyondAt(surface, uv, d.u, d.v, ground.normal);
    if (isFlat) return ground;

    // From here on x and y are perpendicular unit vectors in the tangent plane. The matrix turns a
    // velocity in them into one in u and v, so that the bend no longer depends on the parameters.
    // Where u runs round a cylinder of radius 2 at speed 4, the normal part of uu is 16 / 2 = 8,
    // and 8 / (4 * 4) = 0.5 is the curvature, 1 / 2.
    const Vector x = d.u / d.u.length(), y = cross(ground.normal, x);
    const Matrix2d toParameters = Matrix2d{{dot(x, d.u), dot(x, d.v)}, {dot(y, d.u), dot(y, d.v)}}.inverse();
    if (!toParameters.allFinite()) return std::nullopt;
    const double twist = dot(ground.normal, d.uv);
    const Matrix2d bend = toParameters.transpose() *
                          Matrix2d{{dot(ground.normal, d.uu), twist}, {twist, dot(ground.normal, d.vv)}} *
                          toParameters;
    std::array<double, 4> change{};
    if (order == JointOrder::Change) {
        // On ways that don't accelerate in the tangent plane
        const auto third = [&](double a, double b) {
            const Vector2d velocity = toParameters * Vector2d(a, b);
            const Vector way = d.second(velocity[0], velocity[1]);
            // Cancels the part of the second derivative that lies in the tangent plane. Otherwise
            // the third derivative would also contain bend times acceleration, and not only the
            // change of the bend.
            const Vector2d acceleration = -toParameters * Vector2d(dot(x, way), dot(y, way));
            double out[12] = {};
            nurbs::evaluateAlong(surface, uv, velocity.data(), acceleration.data(), out);
            // The array holds the place and three derivatives, three numbers each, so the third
            // derivative starts at 9.
            return dot(ground.normal, Vector(out + 9));
        };
        // A cubic form in two variables has four coefficients, which is why four directions are
        // needed to tell them.
        change = SurfaceHeight::changesAlong(third(1, 0), third(0, 1), third(1, 1), third(1, -1));
    }
    ground.height = SurfaceHeight(x, y, {bend(0, 0), bend(0, 1), bend(1, 1)}, change);
    return ground;
}

}  // namespace

std::optional<JointGround> groundOn(const zq_surface& surface, const double* uv, JointOrder order) {
    return groundAt(surface, uv, order, false);
}

namespace {

/// Where a way through a surface's parameters crosses its knots.
std::vector<Crossing> crossedKnots(const zq_surface& surface,
                                   const std::function<void(double share, double* uv)>& at) {
    std::vector<Crossing> found;
    for (const int c : {0, 1}) {
        const auto& d = c == 0 ? surface.u : surface.v;
        if (d.spans < 2) continue;
        const auto parameter = [&](double share) {
            double uv[2];
            at(share, uv);
            return uv[c];
        };
        // Several samples for each span, so that ways that turn or run unevenly are followed too.
        // With 3 and 2 spans it is 4 * 5 + 16 = 36 steps.
        const int steps = 4 * (surface.u.spans + surface.v.spans) + 16;
        double before = parameter(0);
        for (int i = 1; i <= steps; ++i) {
            const double after = parameter(static_cast<double>(i) / steps);
            const auto [low, high] = std::minmax(before, after);
            // Strictly above the lower value and up to the higher one: a knot that falls on a
            // sample between two steps counts in one of them only, whichever way the parameter
            // runs.
            auto knot = std::ranges::upper_bound(d.knots, std::max(low, d.start()));
            while (knot != d.knots.end() && *knot <= high && *knot < d.end()) {
                // The next different knot, so the distance between the two is how often this one
                // is repeated.
                const auto next = std::upper_bound(knot, d.knots.end(), *knot);
                double from = static_cast<double>(i - 1) / steps, to = static_cast<double>(i) / steps;
                // Halves the step with the knot always between `from` and `to`. Fifty halvings use
                // up the precision of a double, and `to` ends on the far side of the knot.
                for (int k = 0; k < 50; ++k) {
                    const double middle = (from + to) / 2;
                    ((parameter(middle) < *knot) == (before < after) ? from : to) = middle;
                }
                double uv[2], P[3];
                // The second number is how many derivatives go on across the knot: 2 for a single
                // knot of degree 3, 1 for a doubled one.
                Crossing crossing{to, d.degree - static_cast<int>(next - knot)};
                Vector u, v;
                at(to, uv);
                if (zq_eval2_1(uv[0], uv[1], &surface, P, u.data(), v.data()) == 0)
                    crossing.line = c == 0 ? v : u;
                if (to < 1) found.push_back(crossing);
                knot = next;
            }
            before = after;
        }
    }
    std::ranges::sort(found, {}, &Crossing::share);
    return found;
}

}  // namespace

Joint jointOn(const zq_surface& surface, std::function<void(double share, double* uv)> at,
              const double* beyond) {
    if (!nurbs::isSound(&surface) || surface.dim != 3 || surface.rational < 0 || !at) return {};
    Joint joint;
    // Has to come before `at` is moved into the function below.
    joint.breaks = crossedKnots(surface, at);
    joint.degree = std::max(surface.u.degree, surface.v.degree);
    // Two zeros mean that no direction is given, and groundAt's own `beyond` stays.
    const std::array<double, 2> step = beyond ? std::array{beyond[0], beyond[1]} : std::array{0., 0.};
    joint.at = [&surface, at = std::move(at), step](double share, JointOrder order) {
        double uv[2];
        at(share, uv);
        std::optional<JointGround> ground = groundOn(surface, uv, order);
        if (ground && order != JointOrder::Position && (step[0] != 0 || step[1] != 0)) {
            double P[3];
            Vector u, v;
            zq_eval2_1(uv[0], uv[1], &surface, P, u.data(), v.data());
            // Given in parameters, the direction is carried into space at each share, so it
            // follows the surface along the line.
            ground->beyond = step[0] * u + step[1] * v;
            ground->beyond.normalize();
        }
        return ground;
    };
    return joint;
}

Joint jointOnEdge(const zq_surface& surface, SurfaceEdge edge) {
    return jointOn(surface, [&surface, edge](double share, double* uv) {
        const auto& along = edge.constantV ? surface.u : surface.v;
        const auto& across = edge.constantV ? surface.v : surface.u;
        // The flag serves as an index: with constantV, uv[0] runs and uv[1] stays at its start or
        // end; without it, the other way round.
        uv[!edge.constantV] = std::lerp(along.start(), along.end(), share);
        uv[edge.constantV] = edge.atEnd ? across.end() : across.start();
    });
}

Joint jointOnCurve(const zq_spline& curve, double from, double to) {
    const double up[] = {0, 0, 1};
    // A sheet that rises straight up from the curve lets jointOn find the curve's knots and places
    // as those of a surface, on the line v = 0.
    const std::shared_ptr<const zq_surface> sheet(zq_srf_extr_bs(&curve, up, 1, 0, 1), ZqDelete());
    if (!sheet) return {};
    Joint joint = jointOn(
        *sheet, [from, to](double share, double* uv) { uv[0] = std::lerp(from, to, share), uv[1] = 0; });
    // Keeps the sheet alive, to which the inner function only refers. The order is lowered to a
    // position because the sheet's normal and bend say nothing about the curve.
    joint.at = [sheet, at = std::move(joint.at)](double share, JointOrder) {
        return at(share, JointOrder::Position);
    };
    return joint;
}

// Takes a curve with three derivatives, a normal and its derivative, and the bend across the curve
// with its derivative, all by the same parameter. Dividing by powers of the speed turns them into
// values per length. The curve must not stand still, and the normal must not point along it.
JointGround groundAlong(const CurveField& field) {
    const Vector* c = field.curve;
    const double speed = c[1].length();
    const Vector along = c[1] / speed, turnOfAlong = (c[2] - along * dot(along, c[2])) / speed,
                 upright = field.normal - along * dot(along, field.normal);
    JointGround ground{Point(c[0]), upright / upright.length(), {}, {}, {}};
    const Vector side = cross(ground.normal, along);
    // How fast the unit normal tips sideways on its way along the curve. The part of the turn that
    // comes from removing the tangent from the normal is taken off first.
    const double twist =
        -dot(field.turn - turnOfAlong * dot(along, field.normal), side) / (upright.length() * speed);
    const std::array bend = {dot(ground.normal, c[2]) / (speed * speed), twist, field.across};
    const Vector turn = SurfaceHeight(along, side, bend, {}).second(c[1]);
    // The third derivative of a curve on the surface also contains three times bend times
    // acceleration, which has to go before the rest is the change of the bend.
    const std::array change = {(dot(ground.normal, c[3]) - 3 * dot(turn, c[2])) / (speed * speed * speed), 0.,
                               (field.change + 2 * dot(turnOfAlong, side) * twist) / speed, 0.};
    ground.height = SurfaceHeight(along, side, bend, change);
    return ground;
}

Joint jointInMirror(const zq_surface& surface, SurfaceEdge edge, const Point& place, const Vector& up) {
    Vector normal = up;
    if (!nurbs::isSound(&surface) || surface.dim != 3 || !normal.normalize()) return {};
    // The joint keeps this copy, so it doesn't depend on how long the given surface lives.
    const std::shared_ptr<const zq_surface> own(zq_srf_copy(&surface), ZqDelete());
    const Joint itself = jointOnEdge(*own, edge);
    const auto fieldAt = [own, edge, place, normal, itself](double share) {
        const auto& along = edge.constantV ? own->u : own->v;
        const auto& across = edge.constantV ? own->v : own->u;
        double uv[2], way[2] = {};
        uv[!edge.constantV] = std::lerp(along.start(), along.end(), share);
        uv[edge.constantV] = edge.atEnd ? across.end() : across.start();
        // Makes the derivatives count per share, not per parameter: for a range from 2 to 5 the
        // speed is 3.
        way[!edge.constantV] = along.end() - along.start();
        const double still[2] = {};
        double out[12] = {};
        nurbs::evaluateAlong(*own, uv, way, still, out);
        CurveField field;
        for (int k = 0; k < 4; ++k) {
            const Vector d(out + 3 * k);
            // Drops the part along the plane's normal. Only the place is measured from `place`;
            // derivatives are directions and have no origin.
            field.curve[k] = d - normal * dot(normal, k == 0 ? d - Vector(place) : d);
        }
        // Lies in the plane and across the curve, so the ground stands upright on the plane and a
        // shape that meets it goes on smoothly into its mirror image. The plane's normal is
        // constant, so the derivative needs only that of the curve.
        field.normal = cross(normal, field.curve[1]), field.turn = cross(normal, field.curve[2]);
        if (const auto ground = itself.at(share, JointOrder::Curvature))
            field.across = std::copysign(1, dot(ground->normal, field.normal)) *
                           dot(ground->height.second(normal), normal);
        return field;
    };
    Joint joint;
    joint.degree = std::max(surface.u.degree, surface.v.degree);
    joint.at = [fieldAt](double share, JointOrder order) -> std::optional<JointGround> {
        CurveField field = fieldAt(share);
        // Happens where the edge runs straight along the plane's normal: its projection is a
        // point, without a direction to divide by.
        if (!(field.curve[1].length() > 0)) return std::nullopt;
        if (order == JointOrder::Change) {
            // A central difference that becomes one-sided at the ends: at share 0 it runs from 0
            // to 1e-4. Dividing by the width that is left keeps it right there.
            const double from = std::max(share - 1e-4, 0.0), to = std::min(share + 1e-4, 1.0);
            field.change = (fieldAt(to).across - fieldAt(from).across) / (to - from);
        }
        return groundAlong(field);
    };
    return joint;
}
