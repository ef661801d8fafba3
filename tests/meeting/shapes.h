// Surfaces whose distance from any point is known in closed form, wherever they were moved to.
#pragma once
#include <array>
#include <cmath>
#include <functional>

#include "../nurbs/meeting_fixtures.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/transform.h"

namespace shapes {

using Point = std::array<double, 3>;

inline double dot(const Point& a, const Point& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
inline double distance(const Point& a, const Point& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

/// Where a shape's own origin and axes went.
struct Motion {
    // The axes are the images of the unit vectors x, y and z, in coordinates of the world. They
    // stay perpendicular and of length 1, because they are only ever turned, and back() depends on
    // that.
    Point origin = {0, 0, 0}, axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

    // Undoes the motion: the origin is taken off first, then the rest is measured along each axis.
    // For perpendicular unit axes these dot products are the inverse rotation. With the origin at
    // (5, 0, 0) and the axes unturned, (5, 0, 7) comes back as (0, 0, 7).
    Point back(const Point& p) const {
        const Point q = {p[0] - origin[0], p[1] - origin[1], p[2] - origin[2]};
        return {dot(q, axes[0]), dot(q, axes[1]), dot(q, axes[2])};
    }
};

// The surface and the two functions describe the same shape twice. The functions work in the
// shape's own frame and never change, so whatever moves the surface has to be entered in motion
// too, as move() and turn() do.
struct Shape {
    Surface surface;
    std::function<double(const Point&)> height;  ///< signed distance, of the whole shape were it endless
    std::function<bool(const Point&)> reaches;   ///< whether it goes that far
    Motion motion = {};
    bool isRound = true;  ///< turned about its own z axis it is the same

    double heightOf(const Point& p) const { return height(motion.back(p)); }
    bool has(const Point& p) const { return reaches(motion.back(p)); }

    // Works on temporaries, so that calls can be chained, and returns a reference to that same
    // temporary. The result has to be stored as a Shape by value; a reference kept to it would
    // outlive the object.
    Shape&& move(double x, double y, double z) && {
        const double by[3] = {x, y, z};
        zq_translate(surface.get(), by);
        for (int c = 0; c < 3; ++c) motion.origin[c] += by[c];
        return std::move(*this);
    }
    /// About a line through the origin.
    Shape&& turn(const Point& axis, double angle) && {
        // The turn is about the world's origin and not the shape's, so it swings a shape that was
        // moved before. After move(0, 1, 0) a half turn about z leaves the shape's origin at (0,
        // -1, 0), and the order of the calls matters.
        const double origin[3] = {};
        zq_rotate(surface.get(), origin, axis.data(), angle);
        // The axis may have any length but zero, since it is divided by its size below.
        const double size = std::sqrt(dot(axis, axis)), c = std::cos(angle), s = std::sin(angle);
        const Point n = {axis[0] / size, axis[1] / size, axis[2] / size};
        for (Point* p : {&motion.origin, &motion.axes[0], &motion.axes[1], &motion.axes[2]}) {
            // Rodrigues' formula. The old vector is copied first, because all three of its
            // components are needed while *p is overwritten one by one.
            const Point v = *p, across = {n[1] * v[2] - n[2] * v[1], n[2] * v[0] - n[0] * v[2],
                                          n[0] * v[1] - n[1] * v[0]};
            for (int i = 0; i < 3; ++i) (*p)[i] = c * v[i] + s * across[i] + (1 - c) * dot(n, v) * n[i];
        }
        return std::move(*this);
    }
};

inline Shape plane(double size = 20) {
    Shape s{makePlane(4, size),
            [](const Point& p) { return p[2]; },
            [=](const Point& p) { return std::abs(p[0]) < size / 2 && std::abs(p[1]) < size / 2; },
            {},
            false};
    // This centres the sheet on its own origin, where the two functions above already expect it.
    // It is done without move(), because the frame must stay where it is: a shift entered in
    // motion would put reaches half a size off.
    const double by[3] = {-size / 2, -size / 2, 0};
    zq_translate(s.surface.get(), by);
    return s;
}
inline Shape sphere(double r) {
    return {makeSphere(r),
            [=](const Point& p) { return std::hypot(p[0], p[1], p[2]) - r; },
            [](const Point&) { return true; },
            {}};
}
// The height takes no notice of the ends, so a point on the axis beyond them still has the height
// -r. Only reaches knows of half.
inline Shape tube(double r, double half) {
    return {makeTube(r, -half, half),
            [=](const Point& p) { return std::hypot(p[0], p[1]) - r; },
            [=](const Point& p) { return std::abs(p[2]) < half; },
            {}};
}
/// Its radius at height z is r + slope * z.
inline Shape cone(double r, double slope, double half) {
    // With r = 1, slope = 0.5 and half = 2 the radii are 0 and 2, so the tip lies at z = -2. The
    // gap measured across the axis is larger than the distance square to the wall, and dividing it
    // by hypot(1, slope) makes up for that.
    const double low = r - slope * half, high = r + slope * half;
    return {
        revolve({{{low, -half, 1}, {r, 0, 1}, {high, half, 1}}, ZQ_FORM_OPEN}),
        [=](const Point& p) { return (std::hypot(p[0], p[1]) - r - slope * p[2]) / std::hypot(1, slope); },
        [=](const Point& p) { return std::abs(p[2]) < half; },
        {}};
}
// The inner hypot is the distance from the axis; less R, and with z, it leads to the circle in the
// middle of the tube. For R = 3 and r = 1 the point (4, 0, 0) gives hypot(1, 0) - 1 = 0.
inline Shape torus(double R, double r) {
    return {makeTorus(R, r),
            [=](const Point& p) { return std::hypot(std::hypot(p[0], p[1]) - R, p[2]) - r; },
            [](const Point&) { return true; },
            {}};
}

/// The length of all that two shapes have in common, from a fine grid on the first one.
inline double lengthByGrid(const Shape& a, const Shape& b, int cells) {
    // Takes grid numbers from 0 to cells to the whole domain of a, both ends included.
    const auto place = [&](double i, double j) {
        Point p;
        zq_eval_srf_0(a.surface->u.start() + (a.surface->u.end() - a.surface->u.start()) * i / cells,
                      a.surface->v.start() + (a.surface->v.end() - a.surface->v.start()) * j / cells,
                      a.surface.get(), p.data());
        return p;
    };
    // Heights are taken once for each grid point. Triangles that share an edge thus see the same
    // signs and cut it in the same place, and the pieces join without gaps.
    std::vector<Point> points((cells + 1) * (cells + 1));
    std::vector<double> heights(points.size());
    for (int i = 0; i <= cells; ++i)
        for (int j = 0; j <= cells; ++j) {
            const size_t k = i * (cells + 1) + j;
            points[k] = place(i, j), heights[k] = b.heightOf(points[k]);
        }
    double length = 0;
    for (int i = 0; i < cells; ++i)
        for (int j = 0; j < cells; ++j)
            for (const bool upper : {false, true}) {
                // Each cell is split along the diagonal from k + 1 to k + cells + 1. Both halves
                // have these two corners; the third is k for the lower one and k + cells + 2 for
                // the upper one.
                const size_t k = i * (cells + 1) + j;
                const size_t corners[3] = {upper ? k + cells + 2 : k, k + 1, k + cells + 1};
                Point cuts[2];
                int count = 0;
                for (int e = 0; e < 3 && count < 2; ++e) {
                    const size_t from = corners[e], to = corners[(e + 1) % 3];
                    // A height of zero counts as below, so the signs differ on two edges of a
                    // triangle or on none, and x - y can't be zero when it is divided by. Heights
                    // of 1 and -3 put the cut a quarter of the way along the edge.
                    const double x = heights[from], y = heights[to];
                    if ((x > 0) == (y > 0)) continue;
                    for (int c = 0; c < 3; ++c)
                        cuts[count][c] = points[from][c] + x / (x - y) * (points[to][c] - points[from][c]);
                    ++count;
                }
                // The height of b is that of its endless shape, so cuts outside its real extent
                // are dropped here. The first cut decides for the whole piece, which is exact to
                // about one cell. The extent of a needs no test, as the grid lies on a itself.
                if (count == 2 && b.has(cuts[0])) length += distance(cuts[0], cuts[1]);
            }
    return length;
}

}  // namespace shapes
