// Space that follows what its drivers do: sampled at rest when they were added, and again at the same shares of their domains.
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>

#include "base/rounding.h"
#include "commands/deform/deform.h"
#include "commands/trim/absent.h"
#include "construction/contacts/contact_chain.h"
#include "display/entities/displayables.h"
#include "geometry/world_copies.h"
#include "meshes/bounding_box.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/even_speed.h"
#include "warps/driven_places.h"
#include "warps/drivers.h"
#include "warps/foci.h"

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
    if (MO_is_absent(surface.node())) return {};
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

/// Of a curve's domain, evenly by its length. None where it has none.
std::vector<double> evenShares(const zq_spline& curve) {
    const EvenSpeed even(curve);
    std::vector<double> shares;
    for (int i = 0; i < kOnCurve && even.length() > 0; ++i)
        shares.push_back((even.parameterAt(even.length() * i / (kOnCurve - 1)) - curve.start()) /
                         (curve.end() - curve.start()));
    return shares;
}

/// As many places on a chain of curves, evenly by its length. None where they don't join.
std::vector<Point> placesAlong(const std::vector<MoContact>& curves, int count) {
    MoMultiContact chain;
    std::vector<Point> places;
    const ZqOwned<zq_spline> whole = chain.build(curves, {}) ? chain.spaceCurve() : nullptr;
    if (!whole) return places;
    const EvenSpeed even(*whole);
    Point at;
    for (int i = 0; i < count; ++i)
        if (nurbs::evaluate(nurbs::SplineView(*whole), even.parameterAt(even.length() * i / (count - 1)), 0,
                            at.data()))
            places.push_back(at);
    return places;
}

/// Where the trims of a surface end, as shares of its domain: a narrow strip lies between the places of a grid.
void addTrimShares(const zq_surface& surface, const zq_face* faces, std::vector<double>& shares) {
    constexpr int kAlong = 16;  // of an edge
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return std::clamp((t - d.start()) / (d.end() - d.start()), 0.0, 1.0);
    };
    const auto addEdge = [&](const zq_tedge& edge) {
        const ZqOwned<zq_spline> curve(zq_bs_crv(edge.pedge));
        for (int i = 0; curve && i < kAlong; ++i) {
            double uv[3];
            const double t = std::lerp(curve->start(), curve->end(), static_cast<double>(i) / kAlong);
            if (!nurbs::evaluate(nurbs::SplineView(*curve), t, 0, uv)) continue;
            shares.push_back(shareOf(surface.u, uv[0])), shares.push_back(shareOf(surface.v, uv[1]));
        }
    };
    zq_for_ring_edges(faces, [&](const zq_tedge* edge) { addEdge(*edge); });
}

template <class T>
std::vector<T> everyNth(const std::vector<T>& all, size_t step) {
    std::vector<T> result;
    for (size_t i = 0; i < all.size(); i += step) result.push_back(all[i]);
    // The last one is an end.
    if (!all.empty() && (all.size() - 1) % step != 0) result.push_back(all.back());
    return result;
}

/// Each `step`-th line of the grid on a surface, and as many of the places along its trims.
DeformDriver everyNthLine(const DeformDriver& driver, int step) {
    DeformDriver thinned = driver;
    thinned.shares.clear(), thinned.rest.clear();
    int besideGrid = 0;
    for (size_t i = 0; i < driver.rest.size() && 2 * i + 1 < driver.shares.size(); ++i) {
        bool isOnGrid = true, isOnLine = true;
        for (const size_t d : {0, 1}) {
            const double line = driver.shares[2 * i + d] * (kOnSurface - 1);
            isOnGrid &= line == std::round(line);
            isOnLine &= std::fmod(line, step) == 0;
        }
        if (!(isOnGrid ? isOnLine : besideGrid++ % step == 0)) continue;
        thinned.rest.push_back(driver.rest[i]);
        thinned.shares.insert(thinned.shares.end(), {driver.shares[2 * i], driver.shares[2 * i + 1]});
    }
    return thinned;
}

}  // namespace

bool Deform::addDriver(const MoContact& given, DeformDriver driver) {
    MoContact curve = given;
    if (const DeformTarget* target = targetOf(curve.node())) {
        if (!curve.isOnSurface()) return false;
        curve.replaceNode(curve.node(), target->node->node());
    }
    const zq_spline* shape = curve.xyzCurve(true);
    if (!shape) return false;
    driver.shares = evenShares(*shape);
    driver.rest = placesOn(shape, driver.shares);
    transform(driver.rest, driverSpace.inverse().value_or(AffineMatrix()));
    if (driver.rest.empty()) return false;
    curves.emplace_back(curve, std::move(driver));
    return true;
}

/// What was evenly spread along another curve is so along this one. Space goes from there to here, but pairs know no rest.
void Deform::spreadDrivers(const CommandThing& along) {
    for (auto& [curve, driver] : curves) {
        const bool isIt = CommandThing(*curve) == along;
        const zq_spline* shape = isIt ? curve->xyzCurve(true) : nullptr;
        std::vector<double> shares = shape ? evenShares(*shape) : std::vector<double>();
        if (shares.size() != driver.shares.size()) continue;
        driver.shares = std::move(shares);
        if (driver.role != Role::Source && driver.role != Role::Goal) continue;
        driver.rest = placesOn(shape, driver.shares);
        transform(driver.rest, driverSpace.inverse().value_or(AffineMatrix()));
    }
}

bool Deform::addDriver(const qx::Reference<qxDMD::Point>& point, DeformDriver driver) {
    if (!point || !point->isValid()) return false;
    driver.rest = {point->position() * driverSpace.inverse().value_or(AffineMatrix())};
    points.emplace_back(point, std::move(driver));
    return true;
}

bool Deform::addDriver(VO_Displayable* point, DeformDriver driver) {
    Point place;
    if (!point || !DISP_is_point(point->kind()) || !point->position(place.data())) return false;
    driver.rest = {place * driverSpace.inverse().value_or(AffineMatrix())};
    entities.emplace_back(point, std::move(driver));
    return true;
}

bool Deform::addDriver(const DagNodeInstance& surface, DeformDriver driver) {
    const bool isUsable = surface.node() && !targetOf(surface.node());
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
    if (faces) addTrimShares(*shape, faces, driver.shares);
    driver.rest = placesOn(surface, driver.shares);
    transform(driver.rest, driverSpace.inverse().value_or(AffineMatrix()));
    if (driver.rest.empty()) return false;
    surfaces.emplace_back(surface, std::move(driver));
    return true;
}

/// Shapes follow alike however they were turned as a whole before.
void Deform::settleDrivers() {
    if (targets.empty()) return;
    const AffineMatrix space = qxWarp::drawnSpace(targets[0].node->worldMatrix());
    const AffineMatrix change = driverSpace * *space.inverse();
    eachDriver([&](DeformDriver& driver) { transform(driver.rest, change); });
    driverSpace = space;
}

nurbs::Warp Deform::latticesWarp() const {
    std::vector<nurbs::Warp> each;
    for (const qxWarp::Lattice& lattice : lattices)
        each.push_back(
            latticeWarp(lattice, lattice.isValid() ? reach(*lattice.place.inverse()) : qxLinear::Range3d()));
    if (each.size() < 2) return each.empty() ? nullptr : each[0];
    // Where boxes overlap, their moves add up.
    return [each = std::move(each)](std::span<Point> points) {
        const std::vector<Point> rest(points.begin(), points.end());
        for (const nurbs::Warp& warp : each) {
            std::vector<Point> moved = rest;
            if (!warp(moved)) return false;
            for (size_t i = 0; i < rest.size(); ++i) points[i] += moved[i] - rest[i];
        }
        return true;
    };
}

namespace {

constexpr double kBeside = 0.02;  // of the size of all
/// Of three that lie side by side, the one in the middle is that near to both others. What is held stops the others alone.
constexpr double kSideBySide = 0.51, kBesideHeld = 0.12;

/// What drivers of one rig say, put together from what each does.
class Saying {
 public:
    Saying(double size, size_t step) : m_size(size), m_step(step) {}

    /// Where a driver was, and is now.
    void add(const DeformDriver& driver, std::vector<Point> rest, std::vector<Point> now, bool isCurve,
             bool isStiff) {
        m_isComplete &= !now.empty() && now.size() == rest.size();
        if (!m_isComplete) return;
        if (isCurve) rest = everyNth(rest, m_step), now = everyNth(now, m_step);
        const bool isHeld = driver.role == Role::Held;
        places.add(rest, now);
        isAnyHeld |= isHeld;
        if (isStiff) m_stiff.push_back({std::move(rest), std::move(now), isHeld});
    }
    void addPair(std::vector<Point> sources, std::vector<Point> goals) {
        m_isComplete &= !sources.empty() && sources.size() == goals.size();
        m_pairs.push_back({.rest = std::move(sources), .goals = std::move(goals)});
    }
    /// A place that goes on as it is, but for where a driver says otherwise.
    void keep(const Point& place) {
        const auto isNear = [&](const Point& other) { return distance(other, place) < kBesideHeld * m_size; };
        if (std::ranges::none_of(places.rest, isNear)) m_kept.push_back(place);
    }
    bool isComplete() const { return m_isComplete; }
    size_t samples() const {
        size_t count = places.samples;
        for (const qxWarp::DrivenPair& pair : m_pairs) count += pair.rest.size();
        return count;
    }

    /// What lies beside them follows as well. That takes long where there are very many.
    void finish() {
        places.add(m_kept, m_kept);
        // What is held doesn't turn. The others turn about themselves as all of them do.
        std::array<std::vector<Point>, 2> moved;
        for (const Beside& each : m_stiff)
            if (!each.isHeld) {
                moved[0].insert(moved[0].end(), each.rest.begin(), each.rest.end());
                moved[1].insert(moved[1].end(), each.now.begin(), each.now.end());
            }
        const AffineMatrix turn = qxWarp::turnOf(moved[0], moved[1]);
        for (const Beside& each : m_stiff) {
            std::vector<qxWarp::Neighbour> neighbours;
            for (const Beside& other : m_stiff) {
                const double reach = each.isHeld ? 2 * kBeside : other.isHeld ? kBesideHeld : kSideBySide;
                for (size_t i = 0; i < other.rest.size() && &other != &each; i += 3)
                    neighbours.push_back({other.rest[i], other.now[i], reach * m_size});
            }
            places.addBeside(each.rest, each.now, kBeside * m_size, each.isHeld ? AffineMatrix() : turn,
                             neighbours);
        }
        places.addPairs(std::move(m_pairs), kBeside * m_size);
    }

    qxWarp::DrivenPlaces places;
    bool isAnyHeld = false;

 private:
    struct Beside {
        std::vector<Point> rest, now;
        bool isHeld;
    };
    const double m_size;
    const size_t m_step;
    bool m_isComplete = true;
    std::vector<Beside> m_stiff;
    std::vector<qxWarp::DrivenPair> m_pairs;
    std::vector<Point> m_kept;
};

/// One side of a pair. Curves that join are one, and as long as they are.
struct PairSide {
    std::vector<MoContact> curves;
    std::vector<Point> places;  ///< of each curve by itself, one behind the other, and of all else
};

using Led = std::function<std::vector<Point>(std::vector<Point>)>;  ///< by the lattices

/// Several curves on a side follow each other, and count by their length.
void sayPairs(std::map<int32_t, std::array<PairSide, 2>>& pairs, size_t step, const AffineMatrix& toRest,
              const Led& led, Saying& said) {
    for (auto& [number, sides] : pairs) {
        const size_t pieces = std::max(sides[0].curves.size(), sides[1].curves.size());
        if (pieces > 1) {
            const int count = static_cast<int>(pieces * (kOnCurve - 1) / step) + 1;
            std::array<std::vector<Point>, 2> along;
            for (const int i : {0, 1}) {
                along[i] = placesAlong(sides[i].curves, count);
                transform(along[i], toRest);
            }
            if (!along[0].empty() && along[0].size() == along[1].size())
                sides[0].places = along[0], sides[1].places = along[1];
        }
        said.addPair(led(std::move(sides[0].places)), std::move(sides[1].places));
    }
}

/// Where no driver says otherwise, space stays as a lattice has left it.
void keepLattice(const qxWarp::Lattice& lattice, const AffineMatrix& toRest, const Led& led, Saying& said) {
    std::vector<Point> kept;
    constexpr int kEachWay = 7;
    const auto share = [](int i) { return double(i % kEachWay) / (kEachWay - 1); };
    for (int i = 0; i < kEachWay * kEachWay * kEachWay; ++i)
        kept.push_back(Point(share(i), share(i / kEachWay), share(i / kEachWay / kEachWay)) * lattice.place);
    transform(kept, toRest);
    for (const Point& place : led(std::move(kept))) said.keep(place);
}

/// False where that can't be, or would tear space; the text says why. What was worked out for other goals leaves traces below the
/// tolerance: the same ones again change nothing.
template <class Cache>
bool lead(Cache& cache, const qxWarp::DrivenPlaces& places, std::string& problem) {
    if (cache.goals != places.goals) {
        cache.goals.clear();
        if (!cache.drivers.setGoals(places.goals)) {
            problem = "Failed. Could not be computed.";
            return false;
        }
        cache.goals = places.goals;
    }
    constexpr double kMostStrain = 2;
    const auto holds = [&](const Point& place) { return cache.drivers.strainAt(place) <= kMostStrain; };
    if (std::ranges::all_of(places.rest, holds)) return true;
    problem = "Failed. Stress exceeds threshold.";
    return false;
}

}  // namespace

/// As dense as users want them, and no more than may be in all.
std::vector<DeformDriver> Deform::thinnedSurfaces() const {
    constexpr int kWidest = (kOnSurface - 1) / 2;
    const size_t others = curves.size() * (kOnCurve / sampleStep() + 1) + points.size() + entities.size();
    int step = 1;
    while (step < kWidest && 2 * step * density <= 1) step *= 2;
    while (true) {
        std::vector<DeformDriver> thinned;
        size_t samples = others;
        for (const auto& [surface, how] : surfaces) {
            thinned.push_back(step > 1 ? everyNthLine(how, step) : how);
            if (how.role != Role::Goal) samples += thinned.back().rest.size();
        }
        if (samples <= size_t(mostSamples) || step == kWidest) return thinned;
        step *= 2;
    }
}

/// Of those on curves, so many are one.
size_t Deform::sampleStep() const {
    return static_cast<size_t>(std::max(1.0, std::round(2 / density)));
}

std::vector<DeformMove> Deform::driven(std::string& problem) {
    const nurbs::Warp inLattices = latticesWarp();
    std::vector<nurbs::WarpFocus> foci = qxWarp::fociOf(lattices);
    if (!hasShapes())
        return {inLattices ? DeformMove{inLattices, {}, std::move(foci)}
                           : DeformMove{nullptr, AffineMatrix()}};
    const std::optional<AffineMatrix> toRest = driverSpace.inverse();
    if (!toRest) return {};

    const size_t step = sampleStep();
    qxLinear::Range3d restBox;
    eachDriver([&](const DeformDriver& driver) {
        for (const Point& place : driver.rest) restBox.include(place);
    });
    if (restBox.isEmpty()) return {{nullptr, AffineMatrix()}};
    const double size = (restBox.max() - restBox.min()).length();
    Saying said(size, step);

    // Lattices come first: drivers go on from where these have put them.
    const auto led = [&](std::vector<Point> places) {
        if (!inLattices) return places;
        transform(places, driverSpace);
        if (!inLattices(places)) places.clear();
        transform(places, *toRest);
        return places;
    };
    std::map<int32_t, std::array<PairSide, 2>> pairs;
    std::vector<std::vector<Point>> leading;  // in the world, before they move
    const auto take = [&](const DeformDriver& driver, std::vector<Point> now, const MoContact* curve,
                          bool isStiff) {
        if (driver.role != Role::Goal) {
            std::vector<Point> before = driver.rest;
            transform(before, driverSpace);
            leading.push_back(driver.role == Role::Moved ? std::move(before) : now);
        }
        transform(now, *toRest);
        if (driver.role != Role::Source && driver.role != Role::Goal) {
            // What is held where it was at rest is so to the last digit, also when all has moved.
            const bool isHeld = driver.role == Role::Held;
            if (isHeld && areSame(driver.rest, now, qx::kNothing * size)) now = driver.rest;
            return said.add(driver, led(isHeld ? now : driver.rest), now, curve, isStiff);
        }
        PairSide& side = pairs[driver.pair][driver.role == Role::Goal];
        if (curve) side.curves.push_back(*curve), now = everyNth(now, step);
        side.places.insert(side.places.end(), now.begin(), now.end());
    };
    for (const auto& [curve, how] : curves)
        take(how, placesOn(curve->xyzCurve(true), how.shares), &*curve, how.isStiff);
    for (const auto& [point, how] : points) take(how, {(*point)->position()}, nullptr, how.isStiff);
    for (const auto& [entity, how] : entities) {
        Point place;
        if (!entity->position(place.data())) return {};
        take(how, {place}, nullptr, how.isStiff);
    }
    // A surface says itself how space beside it turns.
    const std::vector<DeformDriver> thinned = thinnedSurfaces();
    for (size_t i = 0; i < thinned.size(); ++i)
        take(thinned[i], placesOn(surfaces[i].shape, thinned[i].shares), nullptr, false);

    sayPairs(pairs, step, *toRest, led, said);
    for (const qxWarp::Lattice& lattice : lattices) keepLattice(lattice, *toRest, led, said);
    // One place alone could only move all there is.
    if (!said.isComplete() || (said.samples() == 1 && lattices.empty())) return {};
    if (said.samples() > static_cast<size_t>(mostSamples)) {
        problem = "Failed. Too many samples(" + std::to_string(said.samples()) + ").";
        return {};
    }
    said.finish();
    const qxWarp::DrivenPlaces& places = said.places;

    // A float has no trace of how moves were rounded.
    const double near = tolerance() / 2 / static_cast<float>(std::cbrt(std::abs(driverSpace.det3x3())));
    const auto farAway =
        said.isAnyHeld || !lattices.empty() ? qxWarp::FarAway::GoesOn : qxWarp::FarAway::Rests;
    if (!cache || cache->tolerance != near || cache->farAway != farAway || cache->rest != places.rest)
        cache = std::make_shared<Cache>(
            Cache{places.rest, near, farAway, qxWarp::Drivers(places.rest, near, farAway)});
    if (!lead(*cache, places, problem)) return {};
    if (places.rest != places.goals) std::ranges::move(qxWarp::fociOf(leading), std::back_inserter(foci));
    return {{[drivers = cache, inLattices, space = driverSpace, toRest = *toRest](std::span<Point> points) {
                 if (inLattices && !inLattices(points)) return false;
                 transform(points, toRest);
                 drivers->drivers.move(points);
                 transform(points, space);
                 return true;
             },
             {},
             std::move(foci)}};
}
