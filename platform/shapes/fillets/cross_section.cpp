#include "shapes/fillets/cross_section.h"

#include <algorithm>
#include <array>
#include <cmath>

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kHighestDegree = 7;

/// C' = a T, C'' = a² k n + b T, C''' = (a³ k' + 3 a b k) n at one end: the points that follow from it.
void setEnd(const SectionEnd& end, int degree, int order, double a, double b, Point* points, int step) {
    const Vector first = a * end.into, second = a * a * end.bend * end.normal + b * end.into,
                 third = (a * a * a * end.change + 3 * a * b * end.bend) * end.normal;
    const double n = degree;
    const Vector p1 = first / n, p2 = 2 * p1 + second / (n * (n - 1)),
                 p3 = 3 * p2 - 3 * p1 + third / (n * (n - 1) * (n - 2));
    points[0] = end.at;
    points[step] = end.at + p1;
    points[2 * step] = end.at + p2;
    if (order >= 3) points[3 * step] = end.at + p3;
}

/// The same curve with more points.
void raise(Point* points, int from, int degree) {
    for (; from < degree; ++from) {
        points[from + 1] = points[from];
        for (int i = from; i > 0; --i) points[i] += (points[i - 1] - points[i]) * (double(i) / (from + 1));
    }
}

/// Curvature at the middle parameter.
double middleBend(const Point* points, int degree) {
    Vector way[kHighestDegree + 1];
    for (int i = 0; i <= degree; ++i) way[i] = points[i] - points[0];
    for (int k = degree; k > 2; --k)
        for (int i = 0; i < k; ++i) way[i] = (way[i] + way[i + 1]) / 2;
    const Vector first = degree * (way[2] - way[0]) / 2,
                 second = degree * (degree - 1) * (way[2] - 2 * way[1] + way[0]);
    return cross(first, second).length() / std::pow(first.length(), 3);
}

}  // namespace

bool MS_round_section(const SectionEnd (&ends)[2], double radius, SectionOrder order, Point* points) {
    const double angle = qxLinear::angle(ends[0].into, -ends[1].into), x = angle * angle;
    if (!(angle > 1e-9) || !(radius > 0)) return false;
    // End derivatives with which a quintic runs on the unit circle at its quarters and its middle, as functions of the angle.
    const double a =
        angle *
        (1 + x * (6.079076991e-03 + x * (2.503497882e-05 + x * (-1.484220043e-08 - x * 1.501227906e-09))));
    const double b =
        angle * x *
        (-3.647440982e-02 + x * (-7.138770903e-04 + x * (-8.258833002e-06 - x * 7.362481473e-08)));
    Point quintic[6];
    for (const int i : {0, 1}) {
        SectionEnd end = ends[i];
        end.bend = 1 / radius;
        setEnd(end, 5, 2, a * radius, b * radius, quintic + (i ? 5 : 0), i ? -1 : 1);
    }
    const int degree = MS_section_degree(order);
    std::copy_n(quintic, 6, points);
    raise(points, 5, degree);
    return true;
}

bool MS_free_section(const SectionEnd (&ends)[2], const double (&lengths)[2], SectionOrder order,
                     Point* points) {
    if (!(lengths[0] > 0) || !(lengths[1] > 0)) return false;
    const int degree = MS_section_degree(order);
    for (const int i : {0, 1})
        setEnd(ends[i], degree, static_cast<int>(order), lengths[i], 0, points + (i ? degree : 0),
               i ? -1 : 1);
    return true;
}

bool MS_curved_section(const SectionEnd (&ends)[2], double middleRadius, SectionOrder order, Point* points,
                       double bias) {
    const double angle = qxLinear::angle(ends[0].into, -ends[1].into), wanted = 1 / middleRadius;
    if (!(angle > 1e-9) || !(middleRadius > 0)) return false;
    constexpr double kMostAside = 0.4;  // more, and the bend has two humps
    const double aside = kMostAside * bias;
    const auto bendFor = [&](double length) {
        MS_free_section(ends, {(1 + aside) * length, (1 - aside) * length}, order, points);
        return middleBend(points, MS_section_degree(order));
    };
    const double chord = distance(ends[0].at, ends[1].at);
    double length = 1.1 * chord * angle / (2 * std::sin(angle / 2));
    const double difference = 1e-5 * length;
    constexpr int kMostSteps = 40;
    for (int i = 0; i < kMostSteps; ++i) {
        const double off = bendFor(length) - wanted;
        if (std::abs(off) < 1e-11 * wanted) return true;
        const double slope = (bendFor(length + difference) - bendFor(length - difference)) / (2 * difference);
        const double step = std::clamp(-off / slope, -0.2 * length, 0.2 * length);
        if (!std::isfinite(step)) return false;
        length += step;
    }
    return std::abs(bendFor(length) - wanted) < 1e-6 * wanted;
}

bool MS_crowned_section(const Point& from, const Point& to, const Vector& up, const SectionCrown& crown,
                        Point* points) {
    const Vector chord = to - from;
    if (!(chord.length() > 0)) return false;
    const double height = crown.share * chord.length() + crown.height;
    const Vector rise = 4. / 3 * height * up;  // so a cubic's middle comes to lie at the height
    points[0] = from, points[3] = to;
    points[1] = from + (0.5 - crown.shape / 6 + crown.bias / 3) * chord + rise;
    points[2] = from + (0.5 + crown.shape / 6 + crown.bias / 3) * chord + rise;
    raise(points, 3, MS_section_degree(SectionOrder::Position));
    return true;
}

bool MS_crowned_section(const SectionEnd (&ends)[2], const SectionCrown& crown, Point* points) {
    const Vector chord = ends[1].at - ends[0].at;
    Vector up = ends[0].normal + ends[1].normal;
    up -= dot(up, chord) / chord.length2() * chord;
    up.normalize();
    return MS_crowned_section(ends[0].at, ends[1].at, up, crown, points);
}

namespace {

/// Little by little, so that sections change smoothly where they come near the limit.
double within(double length, double most) {
    constexpr double kSharp = 8;
    return length / std::pow(1 + std::pow(length / most, kSharp), 1 / kSharp);
}

/// Shares of the length with which a section stays between the tangent planes of its ends. Where one end lies near the other's, there is
/// little room ahead: what the section doesn't run along that tangent it runs along the other one. Where both have as much room, they are
/// 1.
std::array<double, 2> sharesInWedge(const SectionEnd (&ends)[2], const SectionOrder (&orders)[2],
                                    double length, int own) {
    const Vector way = ends[1].at - ends[0].at;
    const double chord = way.length();
    constexpr double kSharp = 8;
    // The length, by how far it is along each tangent to the other end's plane. Between planes that are nearly one there is nothing to
    // leave.
    const auto steepness = [&](int i) {
        constexpr double kNearly = 0.03;
        const Vector& normal = ends[1 - i].normal;
        const double off = dot(way, normal) / chord;
        return length / chord * std::abs(dot(ends[i].into, normal)) /
               std::pow(std::pow(off, kSharp) + std::pow(kNearly, kSharp), 1 / kSharp);
    };
    const double steep[] = {steepness(0), steepness(1)};
    const auto [less, more] = std::minmax({steep[0], steep[1]});
    if (!(more > 0)) return {1, 1};
    const double even = less * std::pow(2 / (1 + std::pow(less / more, kSharp)), 1 / kSharp);
    const auto fitting = [&](int i, double share) {
        const double last = static_cast<double>(orders[i]) / own;  // point along the tangent
        return share *
               std::pow((1 + std::pow(last * even, kSharp)) / (1 + std::pow(last * share * steep[i], kSharp)),
                        1 / kSharp);
    };
    return {fitting(0, 2 - fitting(1, 1)), fitting(1, 2 - fitting(0, 1))};
}

/// Its derivatives at the ends have these lengths, times the shapes. `own`: the lowest degree that it can have.
void setBlend(const SectionEnd (&ends)[2], const SectionOrder (&orders)[2], const double (&shapes)[2],
              double length, double wedge, int own, Point* points) {
    std::array<double, 2> shares = {1, 1};
    if (wedge > 0) shares = sharesInWedge(ends, orders, length, own);
    for (const int i : {0, 1}) {
        Point from[4];
        const int order = static_cast<int>(orders[i]);
        if (order == 0)
            from[0] = ends[i].at;
        else
            setEnd(ends[i], own, order,
                   within(std::lerp(1, shares[i], wedge) * shapes[i] * length, ends[i].reach * own / order),
                   0, from, 1);
        for (int k = 0; k <= order; ++k) points[i ? own - k : k] = from[k];
    }
}

}  // namespace

double MS_room_in_wedge(const SectionEnd (&ends)[2]) {
    const Vector way = ends[1].at - ends[0].at;
    double least = HUGE_VAL;
    for (const int i : {0, 1}) {
        const double off = (i ? -1 : 1) * dot(way, ends[1 - i].normal) / way.length(),
                     towards = dot(ends[i].into, ends[1 - i].normal);
        // Who runs along a plane never gets there. So it is on both flanks of a bend between pipes, where rounding would tell the side.
        constexpr double kAlong = 0.012;
        const double along = kAlong / towards;
        least = std::min(least, std::max(0., off / towards) + along * along);
    }
    return least;
}

bool MS_blend_section(const SectionEnd (&ends)[2], const SectionOrder (&orders)[2], const double (&shapes)[2],
                      double form, double wedge, int degree, Point* points) {
    const int own = static_cast<int>(orders[0]) + static_cast<int>(orders[1]) + 1;
    const double chord = distance(ends[0].at, ends[1].at);
    const bool hasBoth = orders[0] != SectionOrder::Position && orders[1] != SectionOrder::Position;
    const double turn = hasBoth ? qxLinear::angle(ends[0].into, -ends[1].into) : 0;
    double length = chord / std::pow(std::cos(turn / 4), 2);  // as for an arc between these tangents
    if (!(length > 0) || own > degree) return false;
    const Vector way = ends[1].at - ends[0].at;
    const bool isArch = hasBoth && dot(cross(ends[0].into, way), cross(way, -ends[1].into)) > 0;
    constexpr double kLeastTurn = 0.02;
    if (form > 0 && isArch && turn > kLeastTurn) {
        const double wanted = 2 * std::sin(turn / 2) / (form * chord);
        // The farther it runs along its tangents, the sharper its middle; nearly up to the corner between them.
        double low = 0.2 * length, high = 1.8 * length;
        for (int i = 0; i < 40; ++i) {
            length = (low + high) / 2;
            setBlend(ends, orders, shapes, length, wedge, own, points);
            (middleBend(points, own) < wanted ? low : high) = length;
        }
    }
    setBlend(ends, orders, shapes, length, wedge, own, points);
    raise(points, own, degree);
    return true;
}
