#include "shapes/networks/bulge.h"

#include <algorithm>
#include <cmath>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/networks/bent_patchwork.h"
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
        : m_task(task), m_pulls(pulls), m_reach(bulgeReach(width)), m_narrowest(m_reach / 5) {
        for (const BulgePull& pull : pulls) m_highest = std::max(m_highest, distance(pull.from.at, pull.to));
        findMoving();
        findBorders();
        measureRoom();
        m_tolerance = kFine * m_reach;
    }

    bool make() {
        if (m_highest <= m_tolerance) return false;
        constexpr double kShare = 0.001;  // small pulls are met as well
        m_enough = std::min(m_task.gap / 2, kShare * m_highest);
        findSpaces();
        std::erase_if(m_moving, [&](int i) {
            const qx::Box box = boxOf(*m_task.surfaces[i]);
            return std::ranges::none_of(m_spaces,
                                        [&](const PulledSpace& space) { return space.reaches(box); });
        });
        const auto way = [this](const Point& point) { return wayAt(point); };
        constexpr double kUnseen = 0.1;                 // of the gap
        for (; !m_spaces.empty(); m_spaces.pop_back())  // what is too sharp goes
            for (double fine = m_tolerance;; fine *= 10) {
                if (bendPatchwork(m_task.surfaces, m_moving, m_borders, way, fine)) return true;
                if (10 * fine > kUnseen * m_task.gap) break;
            }
        return false;
    }

 private:
    static constexpr double kFine = 1e-6;  ///< of the reach: so near surfaces follow

    // ---- What moves

    /// Borders hand on what pulls do as far again as these reach.
    void findMoving() {
        std::vector<PatchworkPlace> places;
        for (const BulgePull& pull : m_pulls) places.push_back(pull.from);
        constexpr double kFelt = 0.8;  // the rest hardly moves
        m_isBehind = m_task.ways.surfacesBehind(places, kFelt * m_reach);
        for (size_t i = 0; i < m_task.surfaces.size(); ++i) {
            const qx::Box own = boxOf(*m_task.surfaces[i]);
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

    void measureRoom() {
        m_away.assign(m_pulls.size(), HUGE_VAL);
        for (const HeldEdge& border : m_borders) {
            constexpr int kSteps = 24;
            double length = 0;
            const zq_surface& s = *m_task.surfaces[border.part.surface];
            Place last, place;
            for (int i = 0; i <= kSteps; ++i, last = place) {
                if (!evaluate(s, placeOn(s, border.part, double(i) / kSteps), place) || i == 0) continue;
                length += distance(last.at, place.at);
                for (size_t k = 0; k < m_pulls.size(); ++k)
                    m_away[k] = std::min(m_away[k], distanceToSegment(m_pulls[k].from.at, last.at, place.at));
            }
            m_lengths.push_back(length);
        }
        // A curve all along a border leaves room for a narrow bulge only.
        double mean = 0;
        for (const double away : m_away) mean += std::min(away, m_reach) / static_cast<double>(m_away.size());
        m_reach = std::clamp(5 * mean, m_narrowest, m_reach);
    }

    /// What moves somewhere, borders pass on as far as that reaches again.
    bool isNear(const Point& place, std::span<const Point> moved) const {
        return std::ranges::any_of(
            moved, [&](const Point& at) { return distance2(at, place) < 4 * m_reach * m_reach; });
    }

    /// Places of the borders that have to stay.
    std::vector<SpacePull> heldNear(std::span<const Point> moved) const {
        std::vector<SpacePull> held;
        const auto hold = [&](const Point& at) {
            constexpr double kFirmly = 1e-9;
            held.push_back({at, {}, kFirmly});
        };
        for (size_t k = 0; k < m_borders.size(); ++k) {
            const HeldEdge& border = m_borders[k];
            constexpr double kDense = 16;  // places within the reach
            const int steps = static_cast<int>(std::clamp(kDense * m_lengths[k] / m_reach, 4., 400.));
            const zq_surface& s = *m_task.surfaces[border.part.surface];
            for (int i = 0; i <= steps; ++i) {
                Place place;
                if (!evaluate(s, placeOn(s, border.part, double(i) / steps), place) ||
                    !isNear(place.at, moved))
                    continue;
                hold(place.at);
                if (!border.isSmooth) continue;
                // Where what lies closely beside a place stays, so do its tangent plane and curvature.
                constexpr double kBeside = 0.005;
                Vector inwards = border.part.edge.constantV ? place.v : place.u;
                inwards.normalize();
                for (const Vector& way : {inwards, place.normal})
                    for (const double side : {-1, 1}) hold(place.at + side * kBeside * m_reach * way);
            }
        }
        return held;
    }

    /// What the other half does reaches over the mirror. Two that face each other show each other's images as well.
    void reflect(std::vector<SpacePull>& pulls) const {
        // On round numbers many lie just as far as that: rounding would let them in on one side only.
        const double farthest = (1 - 1e-6) * m_reach;
        const auto add = [&](const MirrorPlane& mirror, size_t from, size_t to) {
            for (size_t i = from; i < to; ++i) {
                const SpacePull& pull = pulls[i];
                const double off = mirror.distanceOf(pull.from);
                if (std::abs(off) > m_task.gap && std::abs(off) < farthest)
                    pulls.push_back(
                        {pull.from - 2 * off * mirror.normal, mirror.reflected(pull.way), pull.slack});
            }
        };
        const size_t own = pulls.size();
        std::vector<std::array<size_t, 2>> images;
        for (const MirrorPlane& mirror : m_task.mirrors) {
            const size_t from = pulls.size();
            add(mirror, 0, own);
            images.push_back({from, pulls.size()});
            add(mirror, own, from);
        }
        const auto faces = [](const MirrorPlane& a, const MirrorPlane& b) {
            constexpr double kAcross = 0.5;  // there, both ways round lead to the same place
            return std::abs(dot(a.normal, b.normal)) > kAcross;
        };
        for (size_t i = 1; i < images.size(); ++i)
            for (size_t j = 0; j < i; ++j)
                if (faces(m_task.mirrors[i], m_task.mirrors[j]))
                    add(m_task.mirrors[j], images[i][0], images[i][1]);
    }

    Vector wayAt(const Point& point) const {
        Vector way;
        for (const PulledSpace& space : m_spaces) way += space.wayAt(point);
        return way;
    }

    /// What one of the pulls still asks for.
    struct Missing {
        size_t pull;
        Vector way;
    };

    /// What leaves too little room gives way: right beside a border, and where curves contradict each other, a surface would have to rise
    /// like a wall, and go on rising behind it.
    double slackOf(const Missing& one, const std::vector<Missing>& all, double highest) const {
        const auto slackFor = [&](double height, double away, double most) {
            constexpr double kRoom = 0.2;  // of the reach
            const double steep = kRoom * m_reach * height / std::max(highest * away, 1e-300);
            constexpr double kPlenty = 0.3;
            return steep < kPlenty ? 0 : std::min(1e-7 * std::pow(std::min(steep, 1e3), 16), most);
        };
        double slack = 0;
        for (const Missing& other : all)
            if (m_pulls[other.pull].curve != m_pulls[one.pull].curve) {
                const double apart = distance(m_pulls[other.pull].from.at, m_pulls[one.pull].from.at);
                slack = std::max(slack, slackFor((other.way - one.way).length(), apart, 0.01));
            }
        return slack + slackFor(one.way.length(), m_away[one.pull], 1e9);
    }

    /// Where something goes much further than pulls do, or the other way.
    bool isWild(const PulledSpace& added) const {
        const double much = 0.2 * m_highest;
        const auto stray = [&](const Point& at) {
            const Point there = at + wayAt(at) + added.wayAt(at);
            double off = distance(there, at);
            for (size_t i = 0; i < m_pulls.size() && off > much; ++i)
                off = std::min(off, distanceToSegment(there, at, at + (m_pulls[i].to - m_pulls[i].from.at)));
            return off;
        };
        std::vector<double> most(m_moving.size());
        qxUtil::parallelFor(most.size(), 1, [&](size_t i) {
            const zq_surface* surface = m_task.surfaces[m_moving[i]];
            if (added.reaches(boxOf(*surface))) most[i] = largestOn(*surface, stray);
        });
        return std::ranges::max(most) > much;
    }

    /// A wide bulge comes first. What that has no room for, narrower ones add, but for what would have to stand up beside a border.
    void findSpaces() {
        constexpr double kNarrower = 0.6, kNarrowest = 0.2, kSteepest = 1;
        std::vector<Missing> missing;
        for (size_t i = 0; i < m_pulls.size(); ++i)
            missing.push_back({i, m_pulls[i].to - m_pulls[i].from.at});
        addSpace(missing, true);
        std::erase_if(missing,
                      [&](const Missing& one) { return one.way.length() > kSteepest * m_away[one.pull]; });
        for (const double widest = m_reach; (m_reach *= kNarrower) > kNarrowest * widest;) {
            double most = 0;
            for (auto& [pull, way] : missing) {
                const Point& from = m_pulls[pull].from.at;
                way = m_pulls[pull].to - from - wayAt(from);
                most = std::max(most, way.length());
            }
            if (most < m_enough) break;
            addSpace(missing, false);
        }
    }

    /// The more slack there is, the calmer are the surfaces, and the fewer spans they take. Only the first one may miss something.
    void addSpace(const std::vector<Missing>& missing, bool isFirst) {
        constexpr double kSlack = 1e-4, kLeast = 1e-10, kMost = 1e3;
        double highest = 0;
        std::vector<Point> moved;
        for (const auto& [pull, way] : missing) {
            highest = std::max(highest, way.length());
            if (way.length() > m_enough / 2) moved.push_back(m_pulls[pull].from.at);
        }
        std::vector<SpacePull> pulls;
        for (const Missing& one : missing)
            if (const Point& from = m_pulls[one.pull].from.at; isNear(from, moved))
                pulls.push_back({from, one.way, slackOf(one, missing, highest)});
        const std::vector<SpacePull> held = heldNear(moved);
        const auto spaceWith = [&](double slack) {
            std::vector<SpacePull> all = pulls;
            for (SpacePull& pull : all) pull.slack += slack;
            all.insert(all.end(), held.begin(), held.end());
            reflect(all);
            return PulledSpace(std::move(all), m_reach);
        };
        const auto missedBy = [&](const PulledSpace& space) {
            double most = 0;
            for (const SpacePull& pull : pulls)
                most = std::max(most, (pull.way - space.wayAt(pull.from)).length());
            return most;
        };
        double slack = kSlack;
        PulledSpace best = spaceWith(slack);
        while (isFirst && best && slack < kMost && isWild(best)) best = spaceWith(slack *= 10);
        double missed = best ? missedBy(best) : 0;
        while (slack <= kSlack && slack > kLeast && missed > m_enough) {
            PulledSpace nearer = spaceWith(slack /= 10);
            const double its = nearer ? missedBy(nearer) : HUGE_VAL;
            if (its > missed / 2 || isWild(nearer)) break;
            best = std::move(nearer), missed = its;
        }
        if (!best || (!isFirst && (missed > 2 * m_enough || isWild(best)))) return;
        m_spaces.push_back(std::move(best));
        m_tolerance = kFine * m_reach;
    }

    const BulgeTask& m_task;
    const std::span<const BulgePull> m_pulls;
    double m_reach;
    const double m_narrowest;  ///< reach
    double m_highest = 0, m_tolerance = 0;
    double m_enough = 0;  ///< so near to a curve is on it
    std::vector<char> m_isBehind;
    std::vector<int> m_moving;
    std::vector<HeldEdge> m_borders;
    std::vector<double> m_lengths;      ///< of the borders
    std::vector<double> m_away;         ///< of each pull, from the nearest border
    std::vector<PulledSpace> m_spaces;  ///< added up
};

}  // namespace

bool bulge(const BulgeTask& task, std::span<const BulgePull> pulls, double width) {
    return !pulls.empty() && Bulge(task, pulls, width).make();
}
