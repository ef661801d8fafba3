#include "shapes/networks/bulge.h"

#include <algorithm>
#include <cmath>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/networks/pulled_space.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Where a surface lies, and its directions there.
struct Place {
    Point at;
    Vector u, v, normal;
};
bool evaluate(const zq_surface& s, const std::array<double, 2>& uv, Place& place) {
    if (zq_eval2_1(uv[0], uv[1], &s, place.at.data(), place.u.data(), place.v.data()) != 0) return false;
    place.normal = cross(place.u, place.v);
    return place.normal.normalize();
}

double distanceToSegment(const Point& point, const Point& a, const Point& b) {
    const double length2 = distance2(a, b);
    const double t = length2 > 0 ? std::clamp(dot(point - a, b - a) / length2, 0., 1.) : 0;
    return distance(point, a + t * (b - a));
}

class Bulge {
 public:
    Bulge(const BulgeTask& task, std::span<const BulgePull> pulls, double width)
        : m_task(task), m_pulls(pulls), m_reach(bulgeReach(width)), m_narrowest(m_reach / 3) {
        for (const BulgePull& pull : pulls) m_highest = std::max(m_highest, distance(pull.from.at, pull.to));
        findMoving();
        findBorders();
        holdBorders();
    }

    bool make() {
        if (m_highest <= tolerance()) return false;
        const PulledSpace space = calmestSpace();
        return space && bend(space);
    }

 private:
    /// A part of an edge that stays.
    struct Border {
        EdgePart part;
        bool isSmooth;  ///< with its tangent planes and its curvature
    };

    double tolerance() const {
        constexpr double kFine = 1e-6;
        return kFine * m_reach;
    }

    // ---- What moves

    /// Borders hand on what pulls do as far again as these reach.
    void findMoving() {
        std::vector<PatchworkPlace> places;
        for (const BulgePull& pull : m_pulls) places.push_back(pull.from);
        constexpr double kFelt = 0.8;  // the rest hardly moves
        m_isBehind = m_task.ways.surfacesBehind(places, kFelt * m_reach);
        for (size_t i = 0; i < m_task.surfaces.size(); ++i) {
            const zq_mmbox* box = zq_box(m_task.surfaces[i]);
            const qxLinear::Range3d own(Point(box->min), Point(box->max));
            if (!m_isBehind[i] && std::ranges::any_of(places, [&](const PatchworkPlace& place) {
                    return distance2(own, place.at) < 4 * m_reach * m_reach;
                }))
                m_moving.push_back(static_cast<int>(i));
        }
    }

    void findBorders() {
        std::vector<nurbs::SurfaceSearch> still;
        std::vector<const zq_surface*> stillOnes(m_task.neighbours.begin(), m_task.neighbours.end());
        for (size_t i = 0; i < m_isBehind.size(); ++i)
            if (m_isBehind[i]) stillOnes.push_back(m_task.surfaces[i]);
        for (const zq_surface* surface : stillOnes) still.emplace_back(surface);
        const auto runsOn = [&](const EdgePart& part, size_t into) {
            return std::ranges::all_of(std::array{0.1, 0.5, 0.8}, [&](double share) {
                const zq_surface& s = *m_task.surfaces[part.surface];
                Place here, there;
                nurbs::SurfacePoint found;
                constexpr double kSmooth = 0.02;
                return evaluate(s, placeOn(s, part, share), here) &&
                       still[into].closest(here.at.data(), found, std::max(m_task.gap, ZQ_tol_dist)) &&
                       evaluate(*stillOnes[into], {found.u, found.v}, there) &&
                       cross(here.normal, there.normal).length() < kSmooth;
            });
        };
        const auto add = [&](const EdgePart& part) {
            if (m_isBehind[part.surface]) return;
            bool isSmooth = false;
            for (size_t i = 0; i < still.size() && !isSmooth; ++i) isSmooth = runsOn(part, i);
            m_borders.push_back({part, isSmooth});
        };
        for (const EdgePart& part : m_task.edges.open) add(part);
        for (const auto& [a, b] : m_task.edges.joined)
            if (m_isBehind[a.surface] != m_isBehind[b.surface]) add(a), add(b);
    }

    // ---- Where to

    void holdBorders() {
        m_away.assign(m_pulls.size(), HUGE_VAL);
        std::vector<std::pair<Place, const Border*>> places;
        for (const Border& border : m_borders) {
            constexpr int kSteps = 24;
            const zq_surface& s = *m_task.surfaces[border.part.surface];
            Place last, place;
            for (int i = 0; i <= kSteps; ++i, last = place) {
                evaluate(s, placeOn(s, border.part, double(i) / kSteps), place);
                double nearest = HUGE_VAL;
                for (size_t k = 0; k < m_pulls.size(); ++k) {
                    const Point& from = m_pulls[k].from.at;
                    const double away = distanceToSegment(from, i == 0 ? place.at : last.at, place.at);
                    m_away[k] = std::min(m_away[k], away), nearest = std::min(nearest, away);
                }
                if (nearest < 2 * m_reach) places.emplace_back(place, &border);  // as far as anything moves
            }
        }
        // A curve all along a border leaves room for a narrow bulge only.
        double mean = 0;
        for (const double away : m_away) mean += std::min(away, m_reach) / static_cast<double>(m_away.size());
        m_reach = std::clamp(5 * mean, m_narrowest, m_reach);

        const auto hold = [&](const Point& at) {
            constexpr double kFirmly = 1e-9;
            m_held.push_back({at, {}, kFirmly});
        };
        for (const auto& [place, border] : places) {
            hold(place.at);
            if (!border->isSmooth) continue;
            // Where what lies closely beside a place stays, so do its tangent plane and curvature.
            constexpr double kBeside = 0.005;
            Vector inwards = border->part.edge.constantV ? place.v : place.u;
            inwards.normalize();
            for (const Vector& way : {inwards, place.normal})
                for (const double side : {-1, 1}) hold(place.at + side * kBeside * m_reach * way);
        }
    }

    /// What leaves too little room gives way: right beside a border, and where curves contradict each other, a surface would have to rise
    /// like a wall, and go on rising behind it.
    void findYielding() {
        m_yielding.clear();
        const auto slackOf = [&](double height, double away, double most) {
            constexpr double kRoom = 0.2;  // of the reach
            const double steep = kRoom * m_reach * height / std::max(m_highest * away, 1e-300);
            return std::min(1e-7 * std::pow(std::min(steep, 1e3), 16), most);
        };
        for (size_t i = 0; i < m_pulls.size(); ++i) {
            const BulgePull& pull = m_pulls[i];
            const Vector way = pull.to - pull.from.at;
            double slack = 0;
            for (const BulgePull& other : m_pulls)
                if (other.curve != pull.curve)
                    slack = std::max(slack, slackOf((other.to - other.from.at - way).length(),
                                                    distance(other.from.at, pull.from.at), 0.01));
            m_yielding.push_back(slack + slackOf(way.length(), m_away[i], 1e9));
        }
    }

    PulledSpace spaceWith(double slack) const {
        std::vector<SpacePull> pulls = m_held;
        for (size_t i = 0; i < m_pulls.size(); ++i)
            pulls.push_back({m_pulls[i].from.at, m_pulls[i].to - m_pulls[i].from.at, slack + m_yielding[i]});
        return {std::move(pulls), m_reach};
    }

    /// Where something goes much further than pulls do, or the other way.
    bool isWild(const PulledSpace& space) const {
        constexpr double kMuch = 0.2;
        return largest([&](const Point& at) {
                   const Point there = at + space.wayAt(at);
                   double off = HUGE_VAL;
                   for (const BulgePull& pull : m_pulls)
                       off = std::min(off, distanceToSegment(there, at, at + (pull.to - pull.from.at)));
                   return off;
               }) > kMuch * m_highest;
    }
    double missed(const PulledSpace& space) const {
        double most = 0;
        for (const BulgePull& pull : m_pulls)
            most = std::max(most, distance(pull.from.at + space.wayAt(pull.from.at), pull.to));
        return most;
    }

    /// The more slack there is, the calmer are the surfaces, and the fewer spans they take. What rises steeply would go on rising behind the
    /// curves: there bulges are narrower.
    PulledSpace calmestSpace() {
        constexpr double kFirst = 1e-4, kLeast = 1e-10, kMost = 1e3, kNarrower = 0.7;
        for (;; m_reach *= kNarrower) {
            findYielding();
            const bool mayNarrow = kNarrower * m_reach > m_narrowest;
            double slack = kFirst;
            PulledSpace space = spaceWith(slack);
            if (space && isWild(space)) {
                if (mayNarrow) continue;
                while (space && slack < kMost && isWild(space)) space = spaceWith(slack *= 10);
                return space;
            }
            bool getsWild = false;
            for (double off = space ? missed(space) : 0; off > m_task.gap / 2 && slack > kLeast;) {
                PulledSpace nearer = spaceWith(slack /= 10);
                const double its = nearer ? missed(nearer) : HUGE_VAL;
                if (its > off / 2 || (getsWild = isWild(nearer))) break;
                space = std::move(nearer), off = its;
            }
            if (!getsWild || !mayNarrow) return space;
        }
    }

    /// Of a value at many places of a surface.
    template <class Value>
    static double largest(const Value& value, const zq_surface& s) {
        constexpr int kSteps = 12;
        double most = 0;
        for (int i = 0; i <= kSteps; ++i)
            for (int j = 0; j <= kSteps; ++j) {
                Point at;
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), double(i) / kSteps),
                              std::lerp(s.v.start(), s.v.end(), double(j) / kSteps), &s, at.data());
                most = std::max(most, value(at));
            }
        return most;
    }
    template <class Value>
    double largest(const Value& value) const {
        std::vector<double> each(m_moving.size());
        qxUtil::parallelFor(each.size(), 1,
                            [&](size_t i) { each[i] = largest(value, *m_task.surfaces[m_moving[i]]); });
        return std::ranges::max(each);
    }

    // ---- The surfaces follow

    bool bend(const PulledSpace& space) const {
        std::vector<ZqOwned<zq_surface>> bent(m_moving.size());
        enum : char { Stays, Follows, Fails };
        std::vector<char> results(m_moving.size(), Stays);
        qxUtil::parallelFor(m_moving.size(), 1, [&](size_t i) {
            const zq_surface& surface = *m_task.surfaces[m_moving[i]];
            if (largest([&](const Point& at) { return space.wayAt(at).length(); }, surface) < tolerance())
                return;
            constexpr int kDegree = 5;
            const ZqOwned<zq_surface> raised(zq_copy(&surface));
            zq_srf_up_mu_mv(raised.get(), std::max(kDegree, surface.u.degree),
                            std::max(kDegree, surface.v.degree));
            const nurbs::Warp warp = [&](std::span<Point> points) {
                for (Point& point : points) point += space.wayAt(point);
                return true;
            };
            double off;
            bent[i] = nurbs::fitWarped(*raised, warp, nurbs::WarpKnots::AsNeeded, tolerance(), off);
            results[i] = bent[i] ? Follows : Fails;
        });
        if (std::ranges::find(results, Fails) != results.end()) return false;
        for (size_t i = 0; i < bent.size(); ++i)
            if (bent[i]) follow(m_moving[i], *bent[i]);
        return std::ranges::find(results, Follows) != results.end();
    }

    /// The surface takes over the other one's control points, but for those of its borders: these stay to the last digit.
    void follow(int number, zq_surface& bent) const {
        zq_surface& surface = *m_task.surfaces[number];
        zq_srf_up_mu_mv(&surface, bent.u.degree, bent.v.degree);
        for (const bool v : {false, true}) {
            const zq_surface::Direction& d = nurbs::directionOf(bent, v);
            for (int i = d.degree, count; i < d.degree + d.spans - 1; i += count) {
                count = 1;
                while (d.knots[i + count] == d.knots[i]) ++count;
                zq_srf_add_kn(d.knots[i], count, v, &surface, 1e-12 * (d.end() - d.start()));
            }
        }
        for (const auto& [part, isSmooth] : m_borders) {
            if (part.surface != number) continue;
            const bool constantV = part.edge.constantV;
            const zq_surface::Direction &along = constantV ? bent.u : bent.v,
                                        &across = constantV ? bent.v : bent.u;
            const auto [low, high] = std::minmax(part.from, part.to);
            const double same = 1e-6 * (along.end() - along.start());
            for (int i = 0; i < along.cvCount(); ++i) {
                // From where to where it has a say
                const double from = along.knots[std::max(i - 1, along.degree - 1)],
                             to = along.knots[std::min(i + along.degree, along.degree - 1 + along.spans)];
                if (from < low - same || to > high + same) continue;
                for (int row = 0; row < (isSmooth ? 3 : 1); ++row) {
                    const int j = part.edge.atEnd ? across.cvCount() - 1 - row : row;
                    const double* stays = constantV ? surface.cv(i, j) : surface.cv(j, i);
                    std::copy_n(stays, bent.stride(), constantV ? bent.cv(i, j) : bent.cv(j, i));
                }
            }
        }
        surface.cvs.swap(bent.cvs);
        zq_boxdel(&surface);
    }

    const BulgeTask& m_task;
    const std::span<const BulgePull> m_pulls;
    double m_reach;
    const double m_narrowest;  ///< reach
    double m_highest = 0;
    std::vector<char> m_isBehind;
    std::vector<int> m_moving;
    std::vector<Border> m_borders;
    std::vector<double> m_away;  ///< of each pull, from the nearest border
    std::vector<SpacePull> m_held;
    std::vector<double> m_yielding;  ///< what each pull has for slack of its own
};

}  // namespace

bool bulge(const BulgeTask& task, std::span<const BulgePull> pulls, double width) {
    return !pulls.empty() && Bulge(task, pulls, width).make();
}
