/*
 * Pairs points in space with a length. Along drivers it is the distance to the nearest other one,
 * held between a quarter and the whole of the driver's own size; in lattices it is the edge of a
 * cell. Many drivers are thinned out, so that they never give more than 64 foci together, while
 * each lattice adds 27.
 */
#include "warps/foci.h"

#include <algorithm>
#include <cmath>

using qxLinear::Point;

namespace qxWarp {

namespace {

double sizeOf(const std::vector<Point>& places) {
    qxLinear::Range3d box;
    for (const Point& place : places) box.include(place);
    return places.empty() ? 0 : (box.max() - box.min()).length();
}

/// From the next other driver
double away(const Point& at, const std::vector<Point>& own, const std::vector<std::vector<Point>>& drivers) {
    constexpr size_t kStep = 8;
    // Stays HUGE_VAL where there is no other driver; the caller then falls back on the driver's
    // own size, if it has one.
    double least = HUGE_VAL;
    // `own` has to be the element of `drivers` itself: it is told apart by its address, and a copy
    // would be measured against its own places.
    for (const std::vector<Point>& driver : drivers)
        for (size_t i = 0; i < driver.size() && &driver != &own; i += kStep)
            if (const double far = distance(driver[i], at); far > 0) least = std::min(least, far);
    return least;
}

}  // namespace

std::vector<nurbs::WarpFocus> fociOf(const std::vector<std::vector<Point>>& drivers) {
    constexpr size_t kMost = 64, kOfEach = 5;
    std::vector<nurbs::WarpFocus> foci;
    // 130 drivers are taken in steps of 130 / 64 + 1 = 3.
    for (size_t k = 0; k < drivers.size(); k += drivers.size() / kMost + 1) {
        const std::vector<Point>& places = drivers[k];
        // Up to 12 drivers give five places each, both ends included: 0, 2, 4, 6 and 8 of nine.
        // From 13 on, 13 * 5 being over 64, each gives its middle one. A driver without places
        // gives none.
        const size_t count = std::min(places.size(), drivers.size() * kOfEach > kMost ? 1 : kOfEach);
        const double size = sizeOf(places);
        for (size_t i = 0; i < count; ++i) {
            const Point& at = places[count > 1 ? i * (places.size() - 1) / (count - 1) : places.size() / 2];
            // Where drivers meet, they bend it together.
            const double free = std::max(away(at, places, drivers), size / 4);
            foci.push_back({at, size > 0 ? std::min(size, free) : free});
        }
    }
    return foci;
}

std::vector<nurbs::WarpFocus> fociOf(std::span<const Lattice> lattices) {
    constexpr double kInside[] = {0.2, 0.5, 0.8};
    std::vector<nurbs::WarpFocus> foci;
    for (const Lattice& lattice : lattices) {
        // The shortest over the three axes: an edge 8 long with 4 vertices counts as 2.
        double cell = HUGE_VAL;
        for (int axis = 0; axis < 3; ++axis)
            cell = std::min(cell, lattice.place.axis(axis).length() / lattice.counts[axis]);
        for (const double x : kInside)
            for (const double y : kInside)
                for (const double z : kInside) foci.push_back({Point(x, y, z) * lattice.place, cell});
    }
    return foci;
}

}  // namespace qxWarp
