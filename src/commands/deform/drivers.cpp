// Space that follows what its drivers do: sampled at rest when they were added, and again at the same shares of their domains.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "base/rounding.h"
#include "commands/deform/deform.h"
#include "geometry/world_copies.h"
#include "meshes/bounding_box.h"
#include "nurbs/faces/faces.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/even_speed.h"
#include "warps/driven_places.h"
#include "warps/drivers.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;
using Role = DeformDriver::Role;

/// Drivers that were worked out, while those at rest stay what they are.
struct Deform::Cache {
    std::vector<Point> rest;
    double tolerance;
    qxWarp::FarAway farAway;
    qxWarp::Drivers drivers;
    std::vector<Point> goals = {};
};

namespace {

constexpr int kOnCurve = 257, kOnSurface = 33;  // each way

/// The places at these shares of a curve's domain. None where it isn't there.
std::vector<Point> placesOn(const zq_spline* curve, const std::vector<double>& shares) {
    std::vector<Point> places;
    for (size_t i = 0; curve && i < shares.size(); ++i) {
        Point at;
        if (!nurbs::evaluate(nurbs::SplineView(*curve), std::lerp(curve->start(), curve->end(), shares[i]), 0,
                             at.data()))
            return {};
        places.push_back(at);
    }
    return places;
}

std::vector<Point> placesOn(const DagNodeInstance& surface, const std::vector<double>& shares) {
    const ZqOwned<zq_surface> s = MO_copy_world_surface(surface.node(), surface.path());
    std::vector<Point> places;
    for (size_t i = 0; s && i + 1 < shares.size(); i += 2) {
        Point at;
        if (!nurbs::evaluate(nurbs::SurfaceView(*s), std::lerp(s->u.start(), s->u.end(), shares[i]),
                             std::lerp(s->v.start(), s->v.end(), shares[i + 1]), 0, at.data()))
            return {};
        places.push_back(at);
    }
    return places;
}

void transform(std::span<Point> points, const AffineMatrix& matrix) {
    for (Point& point : points) point = point * matrix;
}

bool areSame(const std::vector<Point>& a, const std::vector<Point>& b, double tolerance) {
    return std::ranges::equal(a, b,
                              [=](const Point& p, const Point& q) { return distance(p, q) <= tolerance; });
}

template <class T>
std::vector<T> everyNth(const std::vector<T>& all, size_t step) {
    std::vector<T> result;
    for (size_t i = 0; i < all.size(); i += step) result.push_back(all[i]);
    // The last one is an end.
    if (!all.empty() && (all.size() - 1) % step != 0) result.push_back(all.back());
    return result;
}

}  // namespace

bool Deform::makes(const Dag_node* node) const {
    return node && std::ranges::find(results, node, &Output<Dag_node*>::value) != results.end();
}

bool Deform::addDriver(const MoContact& curve, DeformDriver driver) {
    const zq_spline* shape = makes(curve.node()) ? nullptr : curve.xyzCurve(true);
    if (!shape) return false;
    const EvenSpeed even(*shape);
    if (!(even.length() > 0)) return false;
    driver.shares.clear();
    for (int i = 0; i < kOnCurve; ++i)
        driver.shares.push_back((even.parameterAt(even.length() * i / (kOnCurve - 1)) - shape->start()) /
                                (shape->end() - shape->start()));
    driver.rest = placesOn(shape, driver.shares);
    transform(driver.rest, driverSpace.inverse().value_or(AffineMatrix()));
    if (driver.rest.empty()) return false;
    curves.emplace_back(curve), curveDrivers.push_back(std::move(driver));
    return true;
}

bool Deform::addDriver(const qx::Reference<qxDMD::Point>& point, DeformDriver driver) {
    if (!point || !point->isValid()) return false;
    driver.rest = {point->position() * driverSpace.inverse().value_or(AffineMatrix())};
    points.emplace_back(point), pointDrivers.push_back(std::move(driver));
    return true;
}

bool Deform::addDriver(const DagNodeInstance& surface, DeformDriver driver) {
    const bool isUsable = surface.node() && !makes(surface.node());
    const zq_surface* shape = isUsable ? DAG_get_zq_surface(surface.node()) : nullptr;
    if (!shape) return false;
    const zq_face* faces = DAG_get_first_trim_region(surface.node());
    driver.shares.clear();
    for (int j = 0; j < kOnSurface; ++j)
        for (int i = 0; i < kOnSurface; ++i) {
            const double u = i / (kOnSurface - 1.0), v = j / (kOnSurface - 1.0);
            if (faces && ZQI_isParameterValueActive(faces, std::lerp(shape->u.start(), shape->u.end(), u),
                                                    std::lerp(shape->v.start(), shape->v.end(), v)) == 0)
                continue;
            driver.shares.push_back(u), driver.shares.push_back(v);
        }
    driver.rest = placesOn(surface, driver.shares);
    transform(driver.rest, driverSpace.inverse().value_or(AffineMatrix()));
    if (driver.rest.empty()) return false;
    surfaces.emplace_back(surface), surfaceDrivers.push_back(std::move(driver));
    return true;
}

/// Shapes follow alike however they were turned as a whole before.
void Deform::settleDrivers() {
    if (targets.empty()) return;
    const AffineMatrix space = qxWarp::drawnSpace(targets[0]->worldMatrix());
    const AffineMatrix change = driverSpace * *space.inverse();
    for (std::vector<DeformDriver>* drivers : {&curveDrivers, &pointDrivers, &surfaceDrivers})
        for (DeformDriver& driver : *drivers) transform(driver.rest, change);
    driverSpace = space;
}

std::vector<DeformMove> Deform::driven(std::string& problem) {
    const auto step = static_cast<size_t>(std::max(1.0, std::round(2 / density)));
    qxLinear::Range3d restBox;
    for (const auto* drivers : {&curveDrivers, &pointDrivers, &surfaceDrivers})
        for (const DeformDriver& driver : *drivers)
            for (const Point& place : driver.rest) restBox.include(place);
    if (restBox.isEmpty() || (curves.empty() && points.empty() && surfaces.empty()))
        return {{nullptr, qxLinear::AffineMatrix()}};
    const double size = (restBox.max() - restBox.min()).length();
    constexpr double kBeside = 0.02;  // of the size of all

    qxWarp::DrivenPlaces said;
    std::map<int32_t, std::array<std::vector<Point>, 2>> pairs;
    bool isComplete = true, isAnyHeld = false;
    struct Beside {
        std::vector<Point> rest, now;
        bool isHeld;
    };
    std::vector<Beside> stiff;
    const std::optional<AffineMatrix> toRest = driverSpace.inverse();
    if (!toRest) return {};
    const auto take = [&](const DeformDriver& driver, std::vector<Point> now, bool isCurve) {
        isComplete &= !now.empty();
        if (now.empty()) return;
        transform(now, *toRest);
        const size_t every = isCurve ? step : 1;
        now = everyNth(now, every);
        if (driver.role == Role::Source || driver.role == Role::Goal) {
            auto& side = pairs[driver.pair][driver.role == Role::Goal];
            side.insert(side.end(), now.begin(), now.end());
            return;
        }
        const bool isHeld = driver.role == Role::Held;
        std::vector<Point> rest = everyNth(driver.rest, every);
        // What is held where it was at rest is so to the last digit, also when all has moved.
        if (isHeld && areSame(rest, now, qx::kNothing * size)) now = rest;
        if (isHeld) rest = now;
        said.add(rest, now);
        isAnyHeld |= isHeld;
        if (driver.isStiff) stiff.push_back({rest, now, isHeld});
    };
    for (size_t i = 0; i < curves.size(); ++i)
        take(curveDrivers[i], placesOn(curves[i]->xyzCurve(true), curveDrivers[i].shares), true);
    for (size_t i = 0; i < points.size(); ++i) take(pointDrivers[i], {(*points[i])->position()}, false);
    for (size_t i = 0; i < surfaces.size(); ++i) {
        DeformDriver driver = surfaceDrivers[i];
        driver.isStiff = false;  // a surface says itself how space beside it turns
        take(driver, placesOn(surfaces[i], driver.shares), false);
    }
    // What is held doesn't turn. The others turn about themselves as all of them do.
    std::array<std::vector<Point>, 2> moved;
    for (const Beside& each : stiff)
        if (!each.isHeld) {
            moved[0].insert(moved[0].end(), each.rest.begin(), each.rest.end());
            moved[1].insert(moved[1].end(), each.now.begin(), each.now.end());
        }
    const qxLinear::AffineMatrix turn = qxWarp::turnOf(moved[0], moved[1]);
    // Of three that lie side by side, the one in the middle is that near to both others. What is held stops the others alone.
    constexpr double kSideBySide = 0.51, kBesideHeld = 0.12;
    for (const Beside& each : stiff) {
        std::vector<qxWarp::Neighbour> neighbours;
        for (const Beside& other : stiff) {
            const double reach = each.isHeld ? 2 * kBeside : other.isHeld ? kBesideHeld : kSideBySide;
            for (size_t i = 0; i < other.rest.size() && &other != &each; i += 3)
                neighbours.push_back({other.rest[i], other.now[i], reach * size});
        }
        said.addBeside(each.rest, each.now, kBeside * size, each.isHeld ? AffineMatrix() : turn, neighbours);
    }
    for (auto& [number, sides] : pairs) {
        auto& [sources, goals] = sides;
        if (sources.empty() || sources.size() != goals.size()) return {};
        said.addPair(std::move(sources), std::move(goals), kBeside * size);
    }
    // One place alone could only move all there is.
    if (!isComplete || said.samples == 1) return {};
    if (said.samples > static_cast<size_t>(mostSamples)) {
        problem = "Failed. Too many samples(" + std::to_string(said.samples) + ").";
        return {};
    }

    // A float has no trace of how moves were rounded.
    const double near = tolerance() / 2 / static_cast<float>(std::cbrt(std::abs(driverSpace.det3x3())));
    const auto farAway = isAnyHeld ? qxWarp::FarAway::GoesOn : qxWarp::FarAway::Rests;
    if (!cache || cache->tolerance != near || cache->farAway != farAway || cache->rest != said.rest)
        cache = std::make_shared<Cache>(
            Cache{said.rest, near, farAway, qxWarp::Drivers(said.rest, near, farAway)});
    // What was worked out for other goals leaves traces below the tolerance: the same ones again change nothing.
    if (cache->goals != said.goals) {
        cache->goals.clear();
        if (!cache->drivers.setGoals(said.goals)) {
            problem = "Failed. Could not be computed.";
            return {};
        }
        cache->goals = said.goals;
    }
    constexpr double kMostStrain = 2;
    for (const Point& place : said.rest)
        if (!(cache->drivers.strainAt(place) <= kMostStrain)) {
            problem = "Failed. Stress exceeds threshold.";
            return {};
        }
    return {{[drivers = cache, space = driverSpace, toRest = *toRest](std::span<Point> points) {
        transform(points, toRest);
        drivers->drivers.move(points);
        transform(points, space);
        return true;
    }}};
}
