// Outlines that profiles lead round, and the faces between them.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "shapes/networks/curve_network.h"

namespace shapes_test {

using qxLinear::Point;

using Curves = std::vector<ZqOwned<zq_spline>>;

constexpr double kAngle = 0.1 * M_PI / 180;  ///< as users have it

inline std::vector<NetworkFace> facesBetween(const Curves& curves, int* openEnds = nullptr,
                                             int* open = nullptr, std::vector<NetworkEdge>* edges = nullptr) {
    std::vector<NetworkCurve> all;
    for (const auto& curve : curves) all.push_back({curve.get()});
    return MS_curve_network(all, {.gap = 0.01, .angle = kAngle, .curvature = 0.1, .mostSpans = 100}, nullptr,
                            edges, open, openEnds);
}
inline std::vector<NetworkFace> facesBetween(const Curves& curves, std::vector<NetworkEdge>& edges) {
    return facesBetween(curves, nullptr, nullptr, &edges);
}

/// A rectangle with round corners about the z axis, by half of its width and depth.
struct Outline {
    double width, depth, radius;

    /// So many quarters of a turn round a corner from where that begins, and so far outside of the outline.
    Point at(int corner, double quarters, double outside, double z) const {
        const double angle = (corner + quarters) * M_PI / 2, x = width - radius, y = depth - radius;
        return {(corner == 0 || corner == 3 ? x : -x) + (radius + outside) * std::cos(angle),
                (corner < 2 ? y : -y) + (radius + outside) * std::sin(angle), z};
    }
    double outside(const Point& p) const {
        const double x = std::abs(p[0]) - width + radius, y = std::abs(p[1]) - depth + radius;
        return (x > 0 && y > 0 ? std::hypot(x, y) : std::max(x, y)) - radius;
    }
    Curves ring(double outside, double z) const {
        Curves pieces;
        for (int corner = 0; corner < 4; ++corner) {
            const Point end = at(corner, 1, outside, z), next = at((corner + 1) % 4, 0, outside, z);
            pieces.emplace_back(arc(at(corner, 0, outside, z), at(corner, 0.5, outside, z), end));
            if (distance(end, next) > 1e-9) pieces.emplace_back(polyline({end, next}));
        }
        return pieces;
    }
    /// As one curve.
    ZqOwned<zq_spline> wholeRing(double outside, double z) const {
        Curves pieces = ring(outside, z);
        for (size_t i = 1; i < pieces.size(); ++i) {
            zq_spline* next = pieces[i].release();
            zq_bs_merge(pieces[0].get(), &next);
        }
        return std::move(pieces[0]);
    }
};

/// Lines, and arcs by a place halfway: each place by how far outside of the outline it lies, and its height.
using Profile = std::vector<std::vector<std::array<double, 2>>>;

inline Curves drawn(const Profile& profile, const std::function<Point(double outside, double z)>& at) {
    Curves pieces;
    for (const auto& piece : profile) {
        std::vector<Point> places;
        for (const auto& [outside, z] : piece) places.push_back(at(outside, z));
        pieces.emplace_back(places.size() == 3 ? arc(places[0], places[1], places[2]) : polyline(places));
    }
    return pieces;
}

inline void checkAll(const std::vector<NetworkFace>& faces, const std::function<void(const Point&)>& check) {
    constexpr int kSteps = 12;
    for (const NetworkFace& face : faces)
        for (int i = 0; i <= kSteps; ++i)
            for (int j = 0; j <= kSteps; ++j) {
                const zq_surface& s = *face.surface;
                check(nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), double(i) / kSteps),
                                     std::lerp(s.v.start(), s.v.end(), double(j) / kSteps)));
            }
}

/// The nearest place of any of them.
inline double distanceTo(const std::vector<NetworkFace>& faces, const Point& place) {
    double least = HUGE_VAL;
    for (const NetworkFace& face : faces)
        if (nurbs::SurfacePoint found;
            nurbs::SurfaceSearch(face.surface.get()).closest(place.data(), found, least))
            least = found.distance;
    return least;
}

}  // namespace shapes_test
