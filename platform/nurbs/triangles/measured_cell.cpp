#include "nurbs/triangles/measured_cell.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/linear/points.h"
#include "meshes/closest.h"

namespace nurbs {
namespace {

using qxLinear::Point;
using qxLinear::Vector;

/// See normalOfPart.
Vector normalOf(const double* derivatives, const double* steps, double chord) {
    const Vector alongU = Vector(derivatives + 3) * steps[0], alongV = Vector(derivatives + 6) * steps[1];
    Vector normal = cross(alongU, alongV);
    const bool isThin = std::min(alongU.length(), alongV.length()) <= chord;
    return !isThin && normal.normalize() ? normal : Vector();
}

/// A cell's places, from corner to corner.
class Places {
 public:
    Places(const SurfaceView& surface, const Rectangle& r, int stepsU, int stepsV, double chord)
        : stepsU(stepsU), stepsV(stepsV) {
        const double size[] = {r.u1 - r.u0, r.v1 - r.v0};
        for (int j = 0; j <= stepsV; ++j)
            for (int i = 0; i <= stepsU; ++i) {
                double d[9] = {};
                evaluate(surface, std::lerp(r.u0, r.u1, double(i) / stepsU),
                         std::lerp(r.v0, r.v1, double(j) / stepsV), 1, d);
                m_points.push_back(Point(d));
                m_normals.push_back(normalOf(d, size, chord));
            }
    }

    const Point& point(int i, int j) const { return m_points[j * (stepsU + 1) + i]; }
    const Vector& normal(int i, int j) const { return m_normals[j * (stepsU + 1) + i]; }

    const int stepsU, stepsV;

 private:
    std::vector<Point> m_points;
    std::vector<Vector> m_normals;
};

struct Errors {
    double distance2 = 0;
    double turn = 1;  ///< the smallest cosine between a triangle and the surface inside the cell
};

Errors errorsOf(const Places& p, bool rising) {
    const int right = p.stepsU, top = p.stepsV;
    const Point corners[] = {p.point(0, 0), p.point(right, 0), p.point(right, top), p.point(0, top)};
    // Both triangles begin at the diagonal's lower end.
    const Point &from = corners[rising ? 0 : 1], &to = corners[rising ? 2 : 3];
    const Vector diagonal = to - from,
                 sides[] = {corners[rising ? 1 : 2] - from, corners[rising ? 3 : 0] - from};
    const Vector normals[] = {cross(sides[0], diagonal), cross(diagonal, sides[1])};
    Errors worst;
    for (int j = 0; j <= top; ++j)
        for (int i = 0; i <= right; ++i) {
            const Vector away = p.point(i, j) - from;
            const auto distance2 = [&](const Vector& side) {
                return qxGeom::nearestOnTriangle(side.data(), diagonal.data(), away.data()).distance2;
            };
            worst.distance2 = std::max(worst.distance2, std::min(distance2(sides[0]), distance2(sides[1])));
            if (i == 0 || j == 0 || i == right || j == top) continue;
            const int across = rising ? i * top - j * right : i * top + j * right - right * top;
            if (across == 0) continue;
            const Vector &normal = normals[across < 0], &own = p.normal(i, j);
            if (own.length2() > 0 && normal.length2() > 0)
                worst.turn = std::min(worst.turn, dot(normal, own) / normal.length());
        }
    return worst;
}

/// Along lines of constant v, or of constant u: the longest one, how far one bows, and the smallest cosine between its ends.
struct Lines {
    double length = 0, bow = 0, turn = 1;
};

Lines linesOf(const Places& p, bool alongU) {
    const int steps = alongU ? p.stepsU : p.stepsV, lines = alongU ? p.stepsV : p.stepsU;
    const auto point = [&](int line, int i) { return alongU ? p.point(i, line) : p.point(line, i); };
    const auto normal = [&](int line, int i) { return alongU ? p.normal(i, line) : p.normal(line, i); };
    Lines worst;
    for (int line = 0; line <= lines; ++line) {
        const Point from = point(line, 0);
        const Vector chord = point(line, steps) - from;
        double length = 0;
        for (int i = 1; i <= steps; ++i) {
            length += (point(line, i) - point(line, i - 1)).length();
            const Vector away = point(line, i) - from;
            const double share =
                chord.length2() > 0 ? std::clamp(dot(away, chord) / chord.length2(), 0., 1.) : 0;
            worst.bow = std::max(worst.bow, (away - chord * share).length());
        }
        worst.length = std::max(worst.length, length);
        if (line == 0 || line == lines) continue;
        const Vector first = normal(line, 1), last = normal(line, steps - 1);
        if (first.length2() > 0 && last.length2() > 0) worst.turn = std::min(worst.turn, dot(first, last));
    }
    return worst;
}

MeasuredCell measure(const Places& places, double chord, double turn) {
    const Errors rising = errorsOf(places, true), falling = errorsOf(places, false);
    // From one end of the cell to the other it may turn so far. A triangle leans like the middle, and the ends themselves aren't measured.
    const double most = turn * (0.5 - 1.0 / std::max(places.stepsU, places.stepsV));
    const auto fits = [&](const Errors& errors) {
        return errors.distance2 <= chord * chord && errors.turn >= std::cos(most);
    };
    MeasuredCell measured{fits(rising), fits(falling), false};
    if (measured.rising || measured.falling) return measured;
    const Lines alongU = linesOf(places, true), alongV = linesOf(places, false);
    if (std::max(alongU.bow, alongV.bow) > chord)
        measured.splitU = alongU.bow > alongV.bow;
    else if (std::min(rising.distance2, falling.distance2) <= chord * chord && alongU.turn != alongV.turn)
        measured.splitU = alongU.turn < alongV.turn;
    else
        measured.splitU = alongU.length > alongV.length;
    return measured;
}

}  // namespace

void normalOfPart(const SurfaceView& surface, const double* uv, const double* steps, double chord,
                  double* normal) {
    double d[9] = {};
    evaluate(surface, uv[0], uv[1], 1, d);
    std::copy_n(normalOf(d, steps, chord).data(), 3, normal);
}

MeasuredCell measureCell(const SurfaceView& surface, const Rectangle& cell, int placesU, int placesV,
                         double chord, double turn) {
    constexpr int kFew = 4;
    const MeasuredCell roughly = measure(Places(surface, cell, kFew, kFew, chord), chord, turn);
    if (std::max(placesU, placesV) <= kFew || !(roughly.rising || roughly.falling)) return roughly;
    return measure(Places(surface, cell, std::max(placesU, kFew), std::max(placesV, kFew), chord), chord,
                   turn);
}

}  // namespace nurbs
