// What the shapes of crossings make of the fields along an edge: at its ends, and from there to the other one.
#pragma once
#include <algorithm>
#include <cmath>

#include "shapes/networks/graph.h"

namespace curvenet {

/// A quintic by its places and derivatives at both ends: the factors of these, and of its own derivative.
struct Quintic {
    double value[6], slope[6];
    explicit Quintic(double t) {
        const double t2 = t * t, t3 = t2 * t, t4 = t3 * t, t5 = t4 * t;
        const double v[] = {1 - 10 * t3 + 15 * t4 - 6 * t5,  t - 6 * t3 + 8 * t4 - 3 * t5,
                            (t2 - 3 * t3 + 3 * t4 - t5) / 2, 10 * t3 - 15 * t4 + 6 * t5,
                            -4 * t3 + 7 * t4 - 3 * t5,       (t3 - 2 * t4 + t5) / 2};
        const double s[] = {-30 * t2 + 60 * t3 - 30 * t4,     1 - 18 * t2 + 32 * t3 - 15 * t4,
                            t - 4.5 * t2 + 6 * t3 - 2.5 * t4, 30 * t2 - 60 * t3 + 30 * t4,
                            -12 * t2 + 28 * t3 - 15 * t4,     1.5 * t2 - 4 * t3 + 2.5 * t4};
        std::ranges::copy(v, value), std::ranges::copy(s, slope);
    }
};

/// The same for a cubic.
struct Cubic {
    double value[4], slope[4];
    explicit Cubic(double t) {
        const double t2 = t * t, t3 = t2 * t;
        const double v[] = {1 - 3 * t2 + 2 * t3, t - 2 * t2 + t3, 3 * t2 - 2 * t3, t3 - t2},
                     s[] = {6 * t2 - 6 * t, 1 - 4 * t + 3 * t2, 6 * t - 6 * t2, 3 * t2 - 2 * t};
        std::ranges::copy(v, value), std::ranges::copy(s, slope);
    }
};

/// One in the middle of an edge, one up and one down, and so on: with two derivatives 0 at its ends, and with their own.
struct Humps {
    std::array<double, Edge::kHumps> value, slope;
    explicit Humps(double t) {
        const double x = 2 * t - 1, y = 1 - x * x;
        double power = 1, before = 0;  // of x
        for (int k = 0; k < Edge::kHumps; ++k) {
            value[k] = y * y * y * power, slope[k] = 2 * y * y * (k * y * before - 6 * x * power);
            before = power, power *= x;
        }
    }
};

inline constexpr int kNumbers = 7;  ///< of a shape

/// A curve's first and second derivative in the plane of a crossing.
struct Passage {
    Flat way, turn;
    double speed;
    Flat along, side;            ///< of length 1
    double turning, quickening;  ///< how fast the direction turns to the side, and how the speed changes

    Passage(const Vertex& vertex, const qxLinear::Vector& first, const qxLinear::Vector& second)
        : way(vertex.flat(first)),
          turn(vertex.flat(second)),
          speed(std::hypot(way[0], way[1])),
          along{way[0] / speed, way[1] / speed},
          side{-along[1], along[0]},
          turning((turn[0] * side[0] + turn[1] * side[1]) / speed),
          quickening(turn[0] * along[0] + turn[1] * along[1]) {}
};

/// A symmetric form on the plane.
struct Form {
    double xx = 0, xy = 0, yy = 0;
    Flat operator()(const Flat& a) const { return {xx * a[0] + xy * a[1], xy * a[0] + yy * a[1]}; }
    double operator()(const Flat& a, const Flat& b) const {
        const Flat c = (*this)(a);
        return c[0] * b[0] + c[1] * b[1];
    }
};
inline Form bendOf(const Shape& s) {
    return {s[0], s[1], s[2]};
}
/// How II changes along a way.
inline Form changeOf(const Shape& s, const Flat& way) {
    return {s[3] * way[0] + s[4] * way[1], s[4] * way[0] + s[5] * way[1], s[5] * way[0] + s[6] * way[1]};
}

/// What a shape makes of the fields along an edge at its end: derivatives of the tilt, and the curvature across with its change.
struct FieldEnd {
    double turn, bend, across, change;
};
inline FieldEnd fieldEndOf(const Shape& shape, const Passage& passage, double sign) {
    const Form II = bendOf(shape), C = changeOf(shape, passage.way);
    const Flat &along = passage.along, &side = passage.side;
    const double twist = II(along, side), across = II(side, side);
    return {passage.speed * twist,
            passage.speed * (C(along, side) + passage.turning * (across - II(along, along))) +
                passage.quickening * twist,
            sign * across, sign * (C(side, side) - 2 * passage.turning * twist)};
}

/// At an end of an edge, how its normal's part of the bow changes: with the curve, and with each radian that the normal tilts.
struct BowEnd {
    double part, change, byTilt;
};
inline BowEnd bowEndOf(const Edge& edge, const Vertex& vertex, const std::array<qxLinear::Vector, 4>& curve,
                       int end) {
    const qxLinear::Vector normal = (end ? edge.sign : 1) * vertex.normal;
    const double speed2 = curve[1].length2();
    return {dot(normal, edge.bow), -dot(normal, curve[2]) / speed2 * dot(curve[1], edge.bow),
            dot(cross(curve[1], normal), edge.bow) / std::sqrt(speed2)};
}

/// What crosses an edge may stay as it is all along it, or turn with it: by the squares of what differs at its ends then. On a
/// symmetric edge nothing does either way, as on a moulding's mitre. There it stays, and no rounding decides.
inline double shareOfStaying(double staying, double turning) {
    constexpr double kAlike = 1e-8;
    turning += kAlike;
    return turning * turning / (staying * staying + turning * turning);
}

}  // namespace curvenet
