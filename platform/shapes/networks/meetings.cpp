/*
 * Finds where the curves of a network meet and makes each such place a vertex of the graph, with
 * the parameters at which the curves pass it. Boxes pick pairs that may touch, these are
 * intersected in parallel, and the hits then become vertices and breaks one after another. Closed
 * curves get breaks of their own, so that they can be split too. Breaks that follow each other too
 * closely are joined before vertices move onto the drawn curves. All steps share the graph's
 * vertices and the breaks, which refer to these by number.
 */
#include "shapes/networks/meetings.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "base/box_tree.h"
#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/meeting/intersect.h"
#include "shapes/networks/smooth_sources.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Points that lie as near as the tolerance are one.
class Places {
 public:
    Places(Graph& graph, double near) : m_graph(graph), m_near(near) {}

    // Returns the first known vertex nearer than the tolerance, or adds one. A vertex stays where
    // its first point was, so the order of calls decides which points become one. Vertices that
    // the graph had before this object was made are in no cell and aren't found.
    int at(const Point& point) {
        const auto cell = [&](int dx, int dy, int dz) {
            // Cells are wider than the tolerance, so a near point lies in the same cell or one
            // beside it. With a tolerance of 0.01 cells measure 0.02: x = 0.019 is in cell 0, x =
            // 0.025 in cell 1, and the look at neighbours finds it.
            const double size = 2 * m_near;
            const auto of = [&](int c, int d) {
                return static_cast<int64_t>(std::floor(point[c] / size)) + d;
            };
            // Different cells may share a key. That costs some more distances but joins nothing,
            // as the distance decides.
            return static_cast<uint64_t>(of(0, dx)) * 73856093u ^
                   static_cast<uint64_t>(of(1, dy)) * 19349663u ^
                   static_cast<uint64_t>(of(2, dz)) * 83492791u;
        };
        for (int dx = -1; dx <= 1; ++dx)
            for (int dy = -1; dy <= 1; ++dy)
                for (int dz = -1; dz <= 1; ++dz)
                    if (const auto its = m_cells.find(cell(dx, dy, dz)); its != m_cells.end())
                        for (const int vertex : its->second)
                            if (distance(m_graph.vertices[vertex].at, point) < m_near) return vertex;
        m_graph.vertices.emplace_back().at = point;
        const int made = static_cast<int>(m_graph.vertices.size()) - 1;
        m_cells[cell(0, 0, 0)].push_back(made);
        return made;
    }

 private:
    Graph& m_graph;
    const double m_near;
    std::unordered_map<uint64_t, std::vector<int>> m_cells;
};

/// What two curves have in common.
struct Meeting {
    int a, b;
    std::vector<zq_ccxd> hits;
};
std::vector<Meeting> meetingsOf(const std::vector<const zq_spline*>& curves, double gap) {
    std::vector<qx::Box> boxes;
    std::vector<ZqOwned<zq_curve>> wholes;
    for (const zq_spline* curve : curves) {
        wholes.emplace_back(zq_crv_bs(zq_bs_copy(curve)));
        zq_box(wholes.back().get());  // kept there: threads only read it
        zq_mmbox box;
        zq_box_get(curve, &box);
        // Each box grows by the gap, so two boxes overlap up to twice the gap apart, the same
        // tolerance that the intersection gets below.
        boxes.emplace_back(Point(box.min[0] - gap, box.min[1] - gap, box.min[2] - gap),
                           Point(box.max[0] + gap, box.max[1] + gap, box.max[2] + gap));
    }
    std::vector<std::pair<int, int>> pairs;
    qx::BoxTree(boxes).forPairs([](const qx::Box& a, const qx::Box& b) { return a.overlaps(b); },
                                [&](int a, int b) {
                                    pairs.push_back({a, b});
                                });
    // Vertices are numbered in the order of the pairs, so this keeps the numbers independent of
    // how the tree is walked.
    std::ranges::sort(pairs);
    std::vector<Meeting> meetings(pairs.size());
    // Each task writes only the entry of its own pair, so no lock is needed and the order stays.
    qxUtil::parallelFor(pairs.size(), 16, [&](size_t i) {
        const auto& [a, b] = pairs[i];
        meetings[i] = {a, b, {}};
        // If the intersection fails, the hits stay empty and the pair counts as not meeting.
        const auto found = zq_bld_ccxh_eps(wholes[a].get(), wholes[b].get(), 2 * gap);
        if (found && zq_x_crv_crv_eps(found.get()) == 0) meetings[i].hits = std::move(found->hits);
    });
    return meetings;
}

/// Curves that touch are found to cross once or twice near that place, as their fits lie a little beside them. They meet where both run
/// the same way.
void settleOnTouch(zq_ccxd& hit, const zq_spline& a, const zq_spline& b, double gap) {
    constexpr int kSteps = 8;
    constexpr double kAlike = 0.1, kSettled = 1e-9;
    // Steps work on copies: whichever way this returns early, the hit stays as it was found.
    double t[] = {hit.t1, hit.t2};
    const zq_spline* const curves[] = {&a, &b};
    for (int step = 0; step < kSteps; ++step) {
        Vector place[2], way[2], bend[2];
        double speed[2];
        for (const int i : {0, 1}) {
            const auto d = derivativesAt(*curves[i], t[i]);
            speed[i] = d[1].length();
            if (!(speed[i] > 0)) return;
            place[i] = d[0], way[i] = d[1] / speed[i];
            // The curvature vector: what the second derivative has across the way, by length
            // instead of parameter. It is the same whichever way the curve runs.
            bend[i] = (d[2] - dot(d[2], way[i]) * way[i]) / (speed[i] * speed[i]);
        }
        const double sign = dot(way[0], way[1]) < 0 ? -1 : 1;
        const Vector turn = sign * way[1] - way[0], apart = bend[0] - bend[1];
        // Unit ways differ by 0.1 at nearly 6 degrees; beyond that it's a true crossing. With
        // equal curvatures no single place has equal ways.
        if (turn.length() > kAlike || !(apart.length2() > 0)) return;
        // Going a length s turns the ways by s times each curvature, so they agree at s = turn /
        // apart. With curvatures 1 and 0.5 and a turn of 0.01, that is 0.02. The second curve also
        // makes up for how far it lags along the way, and the speeds turn lengths into parameters.
        const double on = dot(turn, apart) / apart.length2(),
                     moves[] = {on / speed[0], sign * (on + dot(place[0] - place[1], way[0])) / speed[1]};
        for (const int i : {0, 1}) {
            const double start = curves[i]->start(), end = curves[i]->end();
            t[i] += moves[i];
            // Goes round once at most: from 0 to 1, 1.02 becomes 0.02. What is still outside then
            // ends the search.
            if (curves[i]->form == ZQ_FORM_PERIODIC && (t[i] < start || t[i] > end))
                t[i] += t[i] < start ? end - start : start - end;
            if (!(t[i] >= start && t[i] <= end)) return;
        }
        if (std::abs(moves[0]) + std::abs(moves[1]) > kSettled) continue;
        if ((place[0] - place[1]).length() > 2 * gap) return;
        const Point middle = Point((place[0] + place[1]) / 2);
        hit.t1 = t[0], hit.t2 = t[1];
        std::copy_n(middle.data(), 3, hit.point);
        return;
    }
}

/// Of each curve, where it passes a crossing.
std::vector<std::vector<Break>> crossingsOf(const std::vector<const zq_spline*>& curves, Graph& graph,
                                            double gap) {
    Places places(graph, 2 * gap);
    std::vector<std::vector<Break>> breaks(curves.size());
    const auto note = [&](int curve, double t, int vertex) {
        const auto isHere = [&](const Break& b) {
            // One vertex may be noted at several parameters, as at the start and end of a closed
            // curve; only the same place twice is dropped.
            return b.vertex == vertex && std::abs(b.t - t) < kSamePlace;
        };
        if (std::ranges::none_of(breaks[curve], isHere)) breaks[curve].push_back({t, vertex});
    };
    for (const auto& [a, b, hits] : meetingsOf(curves, gap))
        for (zq_ccxd hit : hits) {
            if (!hit.overlap) settleOnTouch(hit, *curves[a], *curves[b], gap);
            const int vertex = places.at(Point(hit.point));
            note(a, hit.t1, vertex), note(b, hit.t2, vertex);
            if (!hit.overlap) continue;
            // A common stretch gives both curves a break at either end of it.
            const int end = places.at(Point(hit.endPoint));
            note(a, hit.end1, end), note(b, hit.end2, end);
        }
    for (size_t i = 0; i < curves.size(); ++i) {
        const zq_spline& curve = *curves[i];
        const auto add = [&](double t) {
            double P[3];
            zq_eval_bs_0(t, &curve, P);
            note(static_cast<int>(i), t, places.at(Point(P)));
        };
        const bool isPeriodic = curve.form == ZQ_FORM_PERIODIC;
        // Open curves get no breaks at free ends, only where they meet something.
        if (!isPeriodic && !isClosed(curve, gap)) continue;
        // A loop with a corner begins and ends there.
        if (!isPeriodic || breaks[i].empty()) add(curve.start());
        if (!isPeriodic) add(curve.end());
        // Where it meets others in one place at most, it takes some more to go round.
        const bool isOnePlace = std::ranges::all_of(
            breaks[i], [&](const Break& its) { return its.vertex == breaks[i][0].vertex; });
        if (!isOnePlace) continue;
        // There is a break by now, as a closed curve without any got its start above. If that is
        // at 0.5 of 0 to 1, the others come at 0.75, 1 and 0.25.
        const double length = curve.end() - curve.start(), first = breaks[i][0].t;
        for (const double share : {0.25, 0.5, 0.75}) {
            const double t = first + share * length;
            add(t > curve.end() ? t - length : t);
        }
    }
    return breaks;
}

/// A curve at a crossing.
struct Passing {
    const DrawnCurve* curve;
    // Points into the lists of breaks, which mustn't grow or shrink meanwhile.
    Break* its;
};
/// Where drawn curves come nearest to each other, and on each of them; from places near that. Nothing where they all but touch.
std::optional<Point> meetingPlace(const std::vector<Passing>& passing, std::vector<double>& on) {
    constexpr int kSteps = 3;
    constexpr double kClear = 1e-3;
    Eigen::Vector3d middle;
    for (int step = 0; step < kSteps; ++step) {
        Eigen::Matrix3d across = Eigen::Matrix3d::Zero();
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        std::vector<Eigen::Vector3d> places, ways;
        for (size_t i = 0; i < passing.size(); ++i) {
            const DrawnCurve& curve = *passing[i].curve;
            ways.emplace_back(derivativesAt(*curve.quintic, on[i])[1].data());
            if (!curve.at(on[i], places.emplace_back().data()) || !(ways[i].norm() > 0)) return std::nullopt;
            // Takes away what lies along the way, so the sum below gives the point nearest to all
            // tangents by least squares.
            const Eigen::Matrix3d its =
                Eigen::Matrix3d::Identity() - ways[i] * ways[i].transpose() / ways[i].squaredNorm();
            across += its, sum += its * places[i];
        }
        // For two curves at an angle this is twice its squared sine, so those within about 1.3
        // degrees give nothing.
        if (!(across.determinant() > kClear)) return std::nullopt;
        middle = across.inverse() * sum;
        for (size_t i = 0; i < passing.size(); ++i) {
            const zq_spline& curve = *passing[i].curve->quintic;
            const double t = on[i] + (middle - places[i]).dot(ways[i]) / ways[i].squaredNorm(),
                         start = curve.start(), length = curve.end() - start;
            on[i] = curve.form == ZQ_FORM_PERIODIC ? t - length * std::floor((t - start) / length)
                                                   : std::clamp(t, start, start + length);
        }
    }
    return Point(middle.data());
}

/// Quintics cross nearly where the drawn curves do, and faces would follow what they are off by.
void settleCrossings(const std::vector<std::unique_ptr<DrawnCurve>>& drawn,
                     std::vector<std::vector<Break>>& breaks, Graph& graph, double gap) {
    std::vector<std::vector<Passing>> passing(graph.vertices.size());
    for (size_t i = 0; i < breaks.size(); ++i)
        for (Break& its : breaks[i]) passing[its.vertex].push_back({drawn[i].get(), &its});
    for (size_t v = 0; v < passing.size(); ++v) {
        Point& at = graph.vertices[v].at;
        if (passing[v].size() == 1) passing[v][0].curve->at(passing[v][0].its->t, at.data());
        // Joined crossings leave vertices that no break refers to. They stay, so that the numbers
        // of the others hold.
        if (passing[v].size() < 2) continue;
        std::vector<double> on;
        for (const Passing& one : passing[v]) on.push_back(one.its->t);
        const std::optional<Point> middle = meetingPlace(passing[v], on);
        // The parameters were changed in a copy, so vertex and breaks move together or not at all.
        if (!middle || distance(*middle, at) > gap) continue;
        at = *middle;
        for (size_t i = 0; i < on.size(); ++i) passing[v][i].its->t = on[i];
    }
}

/// Whether a curve would swing out far beyond its crossings to pass both.
bool isTooSteep(const zq_spline& curve, const Break& from, const Break& to, const Graph& graph) {
    constexpr double kSteep = 0.2;
    const Vector start = derivativesAt(curve, from.t)[0], end = derivativesAt(curve, to.t)[0],
                 middle = derivativesAt(curve, (from.t + to.t) / 2)[0];
    // How much the curve's offset must change between both crossings; an equal shift of both costs
    // nothing. A change of 0.3 over a length of 1 is too steep, 0.1 isn't. Measuring by way of the
    // middle keeps a loop back to its start from seeming short.
    const Vector moves =
        (graph.vertices[to.vertex].at - Point(end)) - (graph.vertices[from.vertex].at - Point(start));
    return moves.length() > kSteep * ((middle - start).length() + (end - middle).length());
}

/// Curves that run beside each other meet in some places and miss each other right behind them. Such crossings are one.
void joinCloseCrossings(const std::vector<const zq_spline*>& curves, std::vector<std::vector<Break>>& breaks,
                        const Graph& graph) {
    for (std::vector<Break>& its : breaks) std::ranges::sort(its, {}, &Break::t);
    // Joined vertices change the offsets on other curves too, so all are looked at again. It ends,
    // as each join drops a break.
    for (bool hasJoined = true; hasJoined;) {
        hasJoined = false;
        qx::Groups<int> groups(graph.vertices.size());
        for (size_t i = 0; i < curves.size(); ++i) {
            std::vector<Break> kept;
            for (const Break& its : breaks[i]) {
                if (kept.empty() || !isTooSteep(*curves[i], kept.back(), its, graph)) {
                    kept.push_back(its);
                    continue;
                }
                groups.join(kept.back().vertex, its.vertex);
                const Point& at = graph.vertices[groups.of(its.vertex)].at;
                const auto off = [&](const Break& b) {
                    return distance(Point(derivativesAt(*curves[i], b.t)[0]), at);
                };
                // Of both parameters the one nearer to the common vertex stays. The order by
                // parameter holds, as the next break lies behind both.
                if (off(its) < off(kept.back())) kept.back().t = its.t;
                hasJoined = true;
            }
            breaks[i] = std::move(kept);
        }
        for (std::vector<Break>& each : breaks)
            for (Break& its : each) its.vertex = groups.of(its.vertex);
    }
}

}  // namespace

std::vector<std::vector<Break>> findMeetings(const std::vector<std::unique_ptr<DrawnCurve>>& drawn,
                                             Graph& graph, double gap) {
    std::vector<const zq_spline*> curves;
    for (const auto& its : drawn) curves.push_back(its->quintic.get());
    std::vector<std::vector<Break>> breaks = crossingsOf(curves, graph, gap);
    // Joining comes first, as settling needs to know all curves that pass a vertex in the end.
    joinCloseCrossings(curves, breaks, graph);
    settleCrossings(drawn, breaks, graph, gap);
    return breaks;
}

}  // namespace curvenet
