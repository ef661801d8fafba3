#include "nurbs/meeting/surface_seeds.h"

#include <algorithm>
#include <unordered_map>

#include "nurbs/closest/closest.h"
#include "nurbs/meeting/edge_seeds.h"
#include "nurbs/meeting/gap_model.h"
#include "nurbs/meeting/meetings.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/records.h"

namespace nurbs {
namespace {

/// Touching along a curve with the same bend across takes up to 200000; only surfaces that keep the tolerance's distance over an area
/// need more than this.
constexpr int kMostSteps = 400000;
/// Most surfaces take less. Around a fold there is no end of places, and no branch leads over it.
constexpr int kLong = 4000;
/// Normals of a patch that turn by less than this let one walk find the crossing, and a few places tell the gap.
constexpr double kFlat = 0.35;
/// Parts of the tolerance: patches of this size hold nothing that could be told apart, and feet lie on the normal this exactly.
constexpr double kSmallest = 0.25, kExactly = 0.01;
/// A ridge is followed so far beyond the middle of a patch's square, whose edges are at 1.
constexpr double kBorder = 1.3;

class SeedSearch {
 public:
    SeedSearch(const SurfacePair& pair, const SurfaceSearch& onA, const SurfaceSearch& onB,
               const std::function<bool(const PairPlace&)>& isLost, Seeds& seeds)
        : m_pair(pair), m_ridge(pair), m_onA(onA), m_onB(onB), m_isLost(isLost), m_seeds(seeds) {}

    void run() {
        const std::vector<Patch> a = patches(m_onA, 0), b = patches(m_onB, 1);
        for (const Patch& p : a)
            for (const Patch& q : b)
                if (!m_seeds.coincident) meet(p, q);
        m_seeds.complete = m_steps < kMostSteps;
    }

 private:
    /// Edges are searched for themselves. Surfaces that touch so near an edge also keep together on it, unless they bend by
    /// less than a thousandth of their size.
    bool isLeftToEdges(const Patch& a, const Patch& b) const {
        if (std::max(a.size(), b.size()) > std::sqrt(2e-3 * m_pair.size() * m_pair.tolerance())) return false;
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        for (int i = 0; i < 4; ++i) {
            const Window& w = i < 2 ? a.window : b.window;
            if (w.from[i % 2] == from[i] || w.to[i % 2] == to[i]) return true;
        }
        return false;
    }

    std::vector<Patch> patches(const SurfaceSearch& search, int i) const {
        std::vector<Patch> result;
        const SurfaceView& s = m_pair.surface(i);
        const double *u = s.knotsU + s.degreeU - 1, *v = s.knotsV + s.degreeV - 1;
        const double low[3] = {-1e300, -1e300, -1e300}, high[3] = {1e300, 1e300, 1e300};
        search.forSpansNear(low, high, 0, [&](int k, int l) {
            result.emplace_back(s, k, l, Window{{u[k], v[l]}, {u[k + 1], v[l + 1]}});
        });
        return result;
    }

    void meet(const Patch& a, const Patch& b) {
        const double reach = reachOf(m_pair.tolerance());
        for (int c = 0; c < 3; ++c)
            if (a.min[c] - b.max[c] > reach || b.min[c] - a.max[c] > reach) return;
        if (++m_steps >= kMostSteps || m_seeds.coincident) return;
        if (m_steps >= m_nextLook && !m_seeds.places.empty()) {
            m_nextLook = 2 * m_steps;
            if (m_isLost(m_seeds.places.back())) m_steps = kMostSteps;
        }
        for (const Patch* p : {&a, &b})
            if (gapAlong(p->normals.axis, a.points, b.points) > reach) return;

        if (a.normals.angle < kFlat && b.normals.angle < kFlat) {
            const Vector3 &n = a.normals.axis, &m = b.normals.axis;
            const double between = std::atan2(length(cross(n, m)), std::abs(dot(n, m)));
            // Otherwise they could lie side by side all over, crossing in the middle.
            const double width = std::min({a.lengthU, a.lengthV, b.lengthU, b.lengthV});
            const double opening = 0.5 * (between - a.normals.angle - b.normals.angle) * width;
            if (opening > m_pair.tolerance()) return solve(a, b);
            if (examine(a, b)) return;
        }
        if (std::max(a.size(), b.size()) <= kSmallest * m_pair.tolerance() || isLeftToEdges(a, b)) return;
        if (!(a.size() >= b.size() ? a : b).canHalve()) return;
        if (a.size() >= b.size()) {
            for (const Patch& half : a.halves()) meet(half, b);
        } else {
            for (const Patch& half : b.halves()) meet(a, half);
        }
    }

    void solve(const Patch& a, const Patch& b) {
        const Window &p = a.window, &q = b.window;
        const PairPlace from = {p.from[0], p.from[1], q.from[0], q.from[1]},
                        to = {p.to[0], p.to[1], q.to[0], q.to[1]};
        PairPlace x;
        for (int i = 0; i < 4; ++i) x[i] = 0.5 * (from[i] + to[i]);
        if (isMet(m_pair.join(x, from, to))) m_seeds.places.push_back(x);
    }

    /// Where surfaces cross nothing is left between them. Edges that only come close are looked at for themselves.
    bool isMet(double distance) const {
        return distance <= std::max(1e-6 * m_pair.tolerance(), 1e-12 * m_pair.size());
    }

    /// Samples of the gap over the first patch, and the feet under them.
    struct Gaps {
        GapModel::Samples values;
        PairPlace places[GapModel::kSteps][GapModel::kSteps];
    };

    /// The distance of the first surface's point from the second surface, along its normal. False where no foot is near.
    bool gapAt(PairPlace& x, double& gap) const {
        Vector3 place, d[3];
        evaluate(m_pair.surface(0), x[0], x[1], 0, place.data());
        const SurfacePoint foot = m_pair.foot(1, place, x[2], x[3]);
        x[2] = foot.u, x[3] = foot.v;
        evaluate(m_pair.surface(1), foot.u, foot.v, 1, d[0].data());
        gap = dot(place - d[0], unit(cross(d[1], d[2])));
        return foot.distance - std::abs(gap) <= kExactly * m_pair.tolerance();
    }

    bool sample(const Patch& a, const Patch& b, Gaps& gaps) const {
        constexpr int kMiddle = GapModel::kSteps / 2;
        for (const int i : {2, 1, 0, 3, 4})
            for (const int j : {2, 1, 0, 3, 4}) {
                PairPlace& x = gaps.places[i][j];
                // From the foot next to it.
                const auto next = [](int k) { return k < kMiddle ? k + 1 : k - 1; };
                x = j != kMiddle   ? gaps.places[i][next(j)]
                    : i != kMiddle ? gaps.places[next(i)][j]
                                   : PairPlace{0, 0, 0.5 * (b.window.from[0] + b.window.to[0]),
                                               0.5 * (b.window.from[1] + b.window.to[1])};
                const Window& w = a.window;
                x[0] = w.from[0] + 0.5 * (1 + GapModel::kPlaces[i]) * (w.to[0] - w.from[0]);
                x[1] = w.from[1] + 0.5 * (1 + GapModel::kPlaces[j]) * (w.to[1] - w.from[1]);
                if (!gapAt(x, gaps.values[i][j])) return false;
            }
        return true;
    }

    /// Whether the patches are understood: then their seeds are noted.
    bool examine(const Patch& a, const Patch& b) {
        const auto overlap = [](const Window& a, const Window& b) {
            return a.from[0] <= b.to[0] && b.from[0] <= a.to[0] && a.from[1] <= b.to[1] &&
                   b.from[1] <= a.to[1];
        };
        // Other patches under the first one were sampled along with these.
        auto& known = m_examined[&a];
        for (const Window& feet : known)
            if (overlap(feet, b.window)) return true;

        Gaps gaps;
        m_steps += 16;  // it takes as long
        if (!sample(a, b, gaps)) return false;
        const GapModel model(gaps.values);
        const double tolerance = m_pair.tolerance(), error = 2 * model.error;
        const auto [low, high] = model.range();
        const bool isApart = low > tolerance + error || high < -tolerance - error;
        if (!isApart) {
            if (low >= -tolerance && high <= tolerance) {
                // Nothing in it can be told apart: it is part of an overlap or lies where the surfaces touch.
                if (!isOverlapTold(a, gaps)) return false;
                if (isInDomain(gaps.places[2][2])) m_seeds.places.push_back(gaps.places[2][2]);
                return true;
            }
            if (!model.rises(GapModel::kErrorRise * error) && !addRidge(a, gaps, model)) return false;
            addSignChanges(a, gaps);
        }
        Window feet{{HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, -HUGE_VAL}};
        for (const auto& row : gaps.places)
            for (const PairPlace& x : row)
                for (int c = 0; c < 2; ++c)
                    feet.from[c] = std::min(feet.from[c], x[2 + c]),
                    feet.to[c] = std::max(feet.to[c], x[2 + c]);
        known.push_back(feet);
        return true;
    }

    /// Notes whether a patch that keeps to the other surface lies on a part of it. False when that can't be told yet.
    bool isOverlapTold(const Patch& a, const Gaps& gaps) {
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        PairPlace x;
        for (int c = 2; c < 4; ++c) {
            double low = HUGE_VAL, high = -HUGE_VAL;
            for (const auto& row : gaps.places)
                for (const PairPlace& place : row)
                    low = std::min(low, place[c]), high = std::max(high, place[c]);
            low = std::max(low, from[c]), high = std::min(high, to[c]);
            if (!(high - low > 1e-6 * (to[c] - from[c]))) return true;  // it only has an edge there
            x[c] = 0.5 * (low + high);
        }
        Vector3 place;
        evaluate(m_pair.surface(1), x[2], x[3], 0, place.data());
        const SurfacePoint foot = m_pair.foot(0, place, gaps.places[2][2][0], gaps.places[2][2][1]);
        x[0] = foot.u, x[1] = foot.v;
        for (int c = 0; c < 2; ++c)
            if (x[c] < a.window.from[c] || x[c] > a.window.to[c]) return false;
        m_seeds.coincident = isOverArea(x);
        return true;
    }

    bool isInDomain(const PairPlace& x) const {
        for (int i = 0; i < 4; ++i)
            if (x[i] < m_pair.from()[i] || x[i] > m_pair.to()[i]) return false;
        return true;
    }

    /// A place over the first patch with its foot, from the nearest sample.
    PairPlace placeIn(const Patch& a, const Gaps& gaps, double s, double t) const {
        const auto nearest = [](double s) {
            constexpr double kLast = GapModel::kSteps - 1;
            return static_cast<int>(std::clamp(std::round((s + 1) / 2 * kLast), 0.0, kLast));
        };
        PairPlace x = gaps.places[nearest(s)][nearest(t)];
        x[0] = a.window.from[0] + 0.5 * (1 + s) * (a.window.to[0] - a.window.from[0]);
        x[1] = a.window.from[1] + 0.5 * (1 + t) * (a.window.to[1] - a.window.from[1]);
        return x;
    }

    void addCrossing(PairPlace x) {
        double gap;
        if (gapAt(x, gap) && isInDomain(x) && isMet(m_pair.join(x, m_pair.from(), m_pair.to())))
            m_seeds.places.push_back(x);
    }

    /// Where the sign changes, once in each row.
    void addSignChanges(const Patch& a, const Gaps& gaps) {
        constexpr int kLast = GapModel::kSteps - 1;
        for (int i = 0; i <= kLast; ++i)
            for (const bool alongT : {false, true})
                for (int j = 0; j < kLast; ++j) {
                    const double g = alongT ? gaps.values[i][j] : gaps.values[j][i],
                                 h = alongT ? gaps.values[i][j + 1] : gaps.values[j + 1][i];
                    if ((g > 0) == (h > 0)) continue;
                    const double fixed = GapModel::kPlaces[i],
                                 moving = GapModel::kPlaces[j] + 0.5 * g / (g - h);
                    addCrossing(alongT ? placeIn(a, gaps, fixed, moving) : placeIn(a, gaps, moving, fixed));
                    break;
                }
    }

    /// Where the gap over a patch turns round: a straight line over the square, so far aside from its middle.
    struct RidgeLine {
        const Patch& patch;
        const Gaps& gaps;
        GapModel::Axes axes;
        double aside;
    };
    struct RidgeStation {
        PairPlace x;
        double run, depth;
    };

    PairPlace placeBeside(const RidgeLine& ridge, double run, double off) const {
        const auto& [p, q] = ridge.axes.directions;
        const double aside = ridge.aside + off;
        return placeIn(ridge.patch, ridge.gaps, aside * p[0] + run * q[0], aside * p[1] + run * q[1]);
    }

    /// Where the line enters and leaves the square. What lies near the border is looked at from both sides.
    static bool crossesSquare(const RidgeLine& ridge, double& low, double& high) {
        const auto& [p, q] = ridge.axes.directions;
        low = -HUGE_VAL, high = HUGE_VAL;
        for (int i = 0; i < 2; ++i) {
            const double off = ridge.aside * p[i];
            if (q[i] == 0 && std::abs(off) > kBorder) return false;
            if (q[i] == 0) continue;
            const double edges[2] = {(-kBorder - off) / q[i], (kBorder - off) / q[i]};
            low = std::max(low, std::min(edges[0], edges[1]));
            high = std::min(high, std::max(edges[0], edges[1]));
        }
        return low < high;
    }

    /// An exact place on the ridge, and how deep it lies there.
    bool stationAt(const RidgeLine& ridge, double run, RidgeStation& station) const {
        const PairPlace &first = m_pair.from(), &last = m_pair.to();
        const auto& q = ridge.axes.directions[1];
        PairPlace x = placeBeside(ridge, run, 0), from, to;
        Vector3 d[3];
        if (!gapAt(x, station.depth)) return false;
        evaluate(m_pair.surface(0), x[0], x[1], 1, d[0].data());
        const Window& w = ridge.patch.window;
        const Vector3 along = unit(q[0] * (w.to[0] - w.from[0]) * d[1] + q[1] * (w.to[1] - w.from[1]) * d[2]);
        for (int i = 0; i < 4; ++i) {
            const double room = 0.25 * (last[i] - first[i]);
            from[i] = first[i] - room, to[i] = last[i] + room;
        }
        if (!(m_ridge.join(x, from, to, &d[0], along) < HUGE_VAL)) return false;
        station.x = x, station.run = run;
        return gapAt(station.x, station.depth);
    }

    /// What the depth at a place on the ridge tells: it is met there, or on both sides of it, or not at all.
    void addBeside(const RidgeLine& ridge, const RidgeStation& station) {
        if (std::abs(station.depth) <= m_pair.tolerance()) {
            if (isInDomain(station.x)) m_seeds.places.push_back(station.x);
        } else if (const double off = std::sqrt(-2 * station.depth / ridge.axes.bends[0]); off > 0) {
            for (const double side : {off, -off}) addCrossing(placeBeside(ridge, station.run, side));
        }
    }

    /// Where the gap bends one way all over there is one ridge. A few exact places on it tell how deep it lies all along,
    /// and so what is on it or on both sides of it. False when they don't yet.
    bool addRidge(const Patch& a, const Gaps& gaps, const GapModel& model) {
        const GapModel::Axes axes = model.axes();
        const auto& p = axes.directions[0];
        const double bend = axes.bends[0], tolerance = m_pair.tolerance();
        if (!(std::abs(bend) > 32 * model.error)) return false;
        const RidgeLine ridge{a, gaps, axes, -(model.slope[0] * p[0] + model.slope[1] * p[1]) / bend};
        double low, high;
        if (!crossesSquare(ridge, low, high)) return true;  // it belongs to the neighbours

        const double middle = 0.5 * (low + high), half = 0.5 * (high - low);
        std::vector<RidgeStation> stations(GapModel::kSteps);
        GapModel::Samples depths;
        for (int i = 0; i < GapModel::kSteps; ++i) {
            if (!stationAt(ridge, middle + half * GapModel::kPlaces[i], stations[i])) return false;
            depths[i].fill(stations[i].depth);
        }
        const GapModel profile(depths);
        const auto [lowest, highest] = profile.range();
        const double error = 2 * profile.error;
        if (lowest > tolerance + error || highest < -tolerance - error) {
            // All along on one side: nothing, or a branch on each side of the ridge.
            if (lowest * bend > 0) return true;
        } else if (error > 0.125 * tolerance) {
            return false;
        }
        if (const double top = -profile.slope[0] / profile.bend[0]; std::abs(top) < kBorder) {
            RidgeStation station;
            if (stationAt(ridge, middle + half * top, station)) stations.push_back(station);
        }
        for (const RidgeStation& station : stations) addBeside(ridge, station);
        return true;
    }

    /// Surfaces go on over their seams, and end nowhere there.
    bool gapOverSeamsAt(PairPlace& x, double& gap) const {
        const bool hasFoot = gapAt(x, gap);
        for (int i = 0; i < 4; ++i)
            if (const double turn = m_pair.to()[i] - m_pair.from()[i]; m_pair.isSeam(i))
                x[i] -= turn * std::floor((x[i] - m_pair.from()[i]) / turn);
        return hasFoot;
    }

    /// Whether the surfaces keep together all around a place: in every direction to an edge, or until they part suddenly.
    /// Where they touch they part all the way.
    bool isOverArea(const PairPlace& x) const {
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        const auto isInside = [&](const PairPlace& y) {
            return y[2] >= from[2] && y[2] <= to[2] && y[3] >= from[3] && y[3] <= to[3];
        };
        const double tolerance = m_pair.tolerance();
        // Beside a pole ways lead round it, and not to all sides.
        constexpr double kBeside = 0.1;
        if (m_pair.toPoles(x, kBeside * m_pair.size()) != x) return false;
        constexpr double kHalfTurn = 0.5;  // the other half is the way back
        PairPlace here = x;
        double gap;
        if (!gapOverSeamsAt(here, gap) || !isInside(here)) return false;
        for (int k = 0; k < 8; ++k) {
            const double way[2] = {(to[0] - from[0]) * std::array{1, 1, 0, -1, -1, -1, 0, 1}[k],
                                   (to[1] - from[1]) * std::array{0, 1, 1, 1, 0, -1, -1, -1}[k]};
            double room = 1;
            for (int c = 0; c < 2; ++c) {
                if (way[c] == 0) continue;
                const double toEdge = ((way[c] > 0 ? to[c] : from[c]) - x[c]) / way[c];
                room = std::min(room, m_pair.isSeam(c) ? kHalfTurn : toEdge);
            }
            bool keeps = room < 1e-6;
            for (int halvings = 0; halvings < 24 && !keeps; ++halvings, room *= 0.5) {
                // Outwards, each foot from the one before.
                PairPlace y = here;
                double gaps[4];
                int near = 0;
                for (; near < 4; ++near) {
                    y[0] = x[0] + way[0] * room * (near + 1) / 4,
                    y[1] = x[1] + way[1] * room * (near + 1) / 4;
                    if (!gapOverSeamsAt(y, gaps[near]) || std::abs(gaps[near]) > tolerance || !isInside(y))
                        break;
                }
                keeps = near > 0 && near < 4 && !isInside(y);  // to the other surface's edge
                if (near < 4) continue;
                // All the way to the edge is enough.
                keeps = halvings == 0 || std::abs(gaps[1] - gap) <= 0.01 * tolerance ||
                        std::abs(gaps[0] - gap) <= 1e-3 * tolerance;
                break;
            }
            if (!keeps) return false;
        }
        return true;
    }

    const SurfacePair& m_pair;
    const Ridge m_ridge;
    const SurfaceSearch &m_onA, &m_onB;
    const std::function<bool(const PairPlace&)>& m_isLost;
    Seeds& m_seeds;
    std::unordered_map<const Patch*, std::vector<Window>>
        m_examined;  ///< feet under patches that are understood
    int m_steps = 0, m_nextLook = kLong;
};

}  // namespace

Seeds findSeeds(const zq_surface& a, const zq_surface& b, const SurfacePair& pair,
                const std::function<bool(const PairPlace&)>& isLost) {
    const SurfaceSearch onA(&a), onB(&b);
    Seeds seeds;
    SeedSearch(pair, onA, onB, isLost, seeds).run();
    if (seeds.coincident) return seeds;
    std::vector<PairPlace> inside;
    inside.swap(seeds.places);
    addEdgeSeeds({pair, a, b, onB, false}, seeds);
    addEdgeSeeds({pair, b, a, onA, true}, seeds);
    seeds.places.insert(seeds.places.end(), inside.begin(), inside.end());
    return seeds;
}

}  // namespace nurbs
