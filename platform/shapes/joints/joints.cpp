#include "shapes/joints/joints.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <set>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/joint_knots.h"
#include "shapes/joints/joint_solver.h"

using Surface = ZqOwned<zq_surface>;

namespace {

constexpr double kInfinite = std::numeric_limits<double>::infinity();

bool isUsable(const zq_surface& surface, std::span<const JointTask> tasks) {
    return nurbs::isSound(&surface) && surface.dim == 3 && surface.rational >= 0 &&
           std::ranges::all_of(tasks, [&](const JointTask& task) {
               return task.joint && nurbs::directionOf(surface, task.edge.constantV).form != ZQ_FORM_PERIODIC;
           });
}

/// By how much joints are off, in tolerances. Lower orders come first: an impossible one must not cost them.
constexpr double kNextOrder = 1e6;
double excess(const JointDeviation& left, const JointDeviation& most, JointOrder order) {
    const double shares[] = {left.gap / most.gap, left.angle / most.angle, left.curvature / most.curvature,
                             left.change / most.change};
    for (int k = 0; k <= static_cast<int>(order); ++k)
        if (!(shares[k] <= 1)) return std::pow(kNextOrder, 3 - k) * std::min(shares[k], 0.9 * kNextOrder);
    return 0;
}

constexpr double kSameCorners = 0.9;  ///< finer edges may swing a little

/// How long knots are tried that don't help yet.
enum class Patience { AsWorthIt, Long };

/// Adds knots until a surface can do what its joints ask.
class Settling {
 public:
    Settling(zq_surface& surface, std::span<const JointTask> tasks, const JointDeviation& tolerances,
             int maxSpans, bool isWhole, bool planarRows, Patience patience)
        : m_surface(surface),
          m_tasks(tasks),
          m_tolerances(tolerances),
          m_maxSpans(maxSpans),
          m_isWhole(isWhole),
          m_planarRows(planarRows),
          m_patience(patience) {}

    JointAlignment run() {
        if (const JointAlignment now = asItIs(); now.reached) return now;
        makeRoom();
        m_start.reset(zq_srf_copy(&m_surface));
        m_all.assign(m_tasks.begin(), m_tasks.end());
        if (m_isWhole) addPoints();
        // Knots that don't help are not worth having. But any edge can follow its line in the end, and get away from a contradiction,
        // unless that takes long.
        const auto patience = [&](double off) {
            if (isLong()) return 1;
            if (m_patience == Patience::Long) return 3;
            return m_all.size() == 1 ? 4 : off > std::pow(kNextOrder, 3) || m_isInDoubt ? 2 : 1;
        };
        double least = kInfinite;
        Surface best;
        JointAlignment result;
        for (int idle = 0; idle < patience(least);) {
            Surface now = moved();
            m_knots.clear();
            double off = 0;
            const JointAlignment next = measure(*now, off);
            ++idle;
            const double gain = m_isWhole ? 0.5 : 0.7;
            if (!best || off == 0 || off < gain * least)
                least = off, idle = 0, result = next, best = std::move(now);
            result.gaveUp = !isWorthMore(least, result.left.angle);
            if (off == 0 || (m_isWhole && leastExcess(*best) > gain * least) || result.gaveUp || !refine())
                break;
        }
        result.lacksSpans = m_lacksSpans;
        zq_surface* better = best.release();
        zq_srf_transfer(&better, &m_surface);
        return result;
    }

 private:
    JointDeviation tolerancesOf(const JointTask& task) const;
    JointAlignment asItIs() const;
    void makeRoom();
    bool leavesAlong(const JointGround& ground, SurfaceEdge side) const;
    void addPoints();
    bool isMet(const zq_surface& surface) const;
    void letLegsYield(zq_surface& surface);
    Surface moved();
    JointAlignment measure(const zq_surface& surface, double& off);
    double leastExcess(const zq_surface& surface) const;
    bool isLong() const;
    bool isWorthMore(double off, double angle) const;
    bool refine();

    zq_surface& m_surface;
    const std::span<const JointTask> m_tasks;
    const JointDeviation m_tolerances;
    const int m_maxSpans;
    const bool m_isWhole, m_planarRows;
    const Patience m_patience;
    bool m_lacksSpans = false, m_isInDoubt = false;
    double m_work = 0;                          ///< that the last try took
    std::vector<JointTask> m_all;               ///< with those of sides that are points
    Surface m_start;                            ///< as it was, but for its knots
    std::set<std::pair<bool, double>> m_knots;  ///< that would help, in v or in u
};

JointDeviation Settling::tolerancesOf(const JointTask& task) const {
    constexpr double kSwing =
        0.02;  // that much of an angle may come from an edge that swings about its joint
    JointDeviation most = m_tolerances;
    if (task.manner.keepsEdge) most.gap = kInfinite;
    const auto start = task.joint.at(0, JointOrder::Position),
               middle = task.joint.at(0.5, JointOrder::Position);
    if (m_isWhole && task.order > JointOrder::Position && start && middle)
        most.gap = std::min(most.gap, kSwing * most.angle * distance(start->place, middle->place));
    return most;
}

/// A second run changes nothing: what holds already stays.
JointAlignment Settling::asItIs() const {
    JointAlignment result{!m_planarRows, {}, {}};
    for (const JointTask& task : m_tasks) {
        result.reached &= !task.manner.leans && !task.manner.evenLengths && !task.manner.calmRows;
        if (!result.reached) break;
        result.each.push_back(largest(measureSpans(m_surface, task, task.order)));
        result.reached = excess(result.each.back(), tolerancesOf(task), task.order) == 0;
    }
    result.left = largest(result.each);
    return result;
}

/// Each joint needs rows of its own, and an opposite edge without one stays where it is.
void Settling::makeRoom() {
    bool isAcross[2] = {m_isWhole, m_isWhole};
    int rows[2] = {}, degree[2] = {1, 1}, edges[2] = {};
    for (const JointTask& task : m_tasks) {
        const int order = static_cast<int>(task.order), d = task.edge.constantV;
        edges[d] += task.manner.takesAllRows ? 2 : 1;  // then the opposite edge goes along
        isAcross[d] = true;
        rows[d] += order + 1;
        degree[d] = std::max(degree[d], order);
    }
    zq_srf_mek(&m_surface, isAcross[0] ? 0 : -2, isAcross[1] ? 0 : -2);
    for (const int d : {0, 1}) {
        const auto& direction = nurbs::directionOf(m_surface, d);
        const int needed = m_isWhole ? std::max(3, rows[d]) : rows[d] + (edges[d] == 1);
        degree[d] = std::max(degree[d], direction.degree + std::max(0, needed - direction.cvCount()));
    }
    zq_srf_up_mu_mv(&m_surface, std::max(degree[0], m_surface.u.degree),
                    std::max(degree[1], m_surface.v.degree));
}

/// Both edges beside a side that is a point leave it along the ground.
bool Settling::leavesAlong(const JointGround& ground, SurfaceEdge side) const {
    return std::ranges::all_of(std::array{false, true}, [&](bool atEnd) {
        const zq_surface::Direction &along = side.constantV ? m_surface.u : m_surface.v,
                                    &across = side.constantV ? m_surface.v : m_surface.u;
        const double t = atEnd ? along.end() : along.start(),
                     fixed = side.atEnd ? across.end() : across.start();
        double place[4];
        qxLinear::Vector ways[2];
        return zq_eval2_1(side.constantV ? t : fixed, side.constantV ? fixed : t, &m_surface, place,
                          ways[0].data(), ways[1].data()) == 0 &&
               std::abs(dot(ground.normal, ways[side.constantV])) <=
                   m_tolerances.angle * ways[side.constantV].length();
    });
}

/// A side that is a point has the ground in which the joints beside it end, if both do: so the patch is smooth there.
void Settling::addPoints() {
    for (const SurfaceEdge side : {SurfaceEdge{true, false}, SurfaceEdge{false, true},
                                   SurfaceEdge{true, true}, SurfaceEdge{false, false}}) {
        const JointTask* beside = nullptr;
        bool isFree = true;
        for (const JointTask& task : m_tasks)
            if (task.edge.constantV != side.constantV)
                beside = !beside || task.order > beside->order ? &task : beside;
            else
                isFree &= task.edge.atEnd != side.atEnd;
        if (!isFree || !beside) continue;
        const auto ground = beside->joint.at(side.atEnd, beside->order);
        if (!ground) continue;
        JointTask point{side, {}, leavesAlong(*ground, side) ? beside->order : JointOrder::Position};
        point.joint.at = [ground](double, JointOrder) { return ground; };
        if (largest(measureSpans(m_surface, point, JointOrder::Position)).gap <= m_tolerances.gap)
            m_all.push_back(std::move(point));
    }
}

bool Settling::isMet(const zq_surface& surface) const {
    return std::ranges::all_of(m_tasks, [&](const JointTask& task) {
        std::vector<JointDeviation> faults;
        measureSpans(surface, task, task.order, &faults);
        return excess(largest(faults), tolerancesOf(task), task.order) == 0;
    });
}

/// Legs keep their lengths and leanings as far as the joint lets them. What they can do without more knots, they do.
void Settling::letLegsYield(zq_surface& surface) {
    constexpr int kTimes = 2;
    if (isMet(surface)) return;
    Surface next(zq_srf_copy(&surface));
    for (int i = 0; i < kTimes; ++i) {
        m_work += solveJoints(*next, {m_all, m_tolerances});  // from where they have come to
        if (!isMet(*next)) continue;
        surface.cvs = next->cvs;
        zq_boxdel(&surface);
        return;
    }
}

Surface Settling::moved() {
    constexpr double kNear = 1e-3,
                     kEnough = 1e-2;  // an edge that swings about its joint leaves the tangent planes
    Surface now(zq_srf_copy(m_start.get()));
    for (const JointTask& task : m_all) {
        if (task.manner.keepsEdge) continue;
        const auto gapOf = [&](const zq_surface& s) {
            return largest(measureSpans(s, task, JointOrder::Position)).gap;
        };
        const double enough = kEnough * m_tolerances.gap, exact = kNear * m_tolerances.gap;
        if (!m_isWhole) {
            const int last = task.manner.takesAllRows
                                 ? nurbs::directionOf(*now, task.edge.constantV).cvCount() - 1
                                 : static_cast<int>(task.order);
            fitEdge(*now, task, false, last, enough);
            continue;
        }
        if (gapOf(*now) <= exact) continue;
        Surface even(zq_srf_copy(now.get()));
        fitEdge(*now, task, false, 0, exact);
        if (gapOf(*now) <= enough) continue;  // rounding would choose
        fitEdge(*even, task, true, 0, exact);
        if (gapOf(*even) < 0.5 * gapOf(*now)) now = std::move(even);
    }
    m_work = solveJoints(*now, {m_all, m_tolerances, m_isWhole ? m_start.get() : nullptr, m_planarRows});
    if (!m_isWhole) letLegsYield(*now);
    for (const JointTask& task : m_all)
        if (!m_isWhole) calmRows(*now, task.edge, static_cast<int>(task.order) + 1, task.manner.calmRows);
    return now;
}

JointAlignment Settling::measure(const zq_surface& surface, double& off) {
    constexpr double kSurely = 0.99;  // doubts may be no more than rounding
    JointAlignment result{true, {}, {}};
    for (const JointTask& task : m_tasks) {
        const JointDeviation most = tolerancesOf(task);
        std::vector<JointDeviation> faults;
        result.each.push_back(largest(measureSpans(surface, task, task.order, &faults)));
        const double all = excess(result.each.back(), most, task.order),
                     ownFault = excess(largest(faults), most, task.order);
        result.reached &= all == 0, m_isInDoubt |= ownFault < kSurely * all;
        off = std::max(off, ownFault);
        std::vector<char> isOff;
        for (const JointDeviation& span : faults) isOff.push_back(excess(span, most, task.order) > 0);
        const auto& along = nurbs::directionOf(*m_start, !task.edge.constantV);
        for (const double t : helpfulKnots(along, isOff, task.joint.breaks))
            m_knots.emplace(!task.edge.constantV, t);
    }
    result.left = largest(result.each);
    return result;
}

/// Where joints contradict each other in a corner, no knots help.
double Settling::leastExcess(const zq_surface& surface) const {
    double least = 0;
    for (const JointTask& task : m_tasks) {
        JointDeviation fault;
        measureCorners(surface, task, &fault);
        fault.gap *= kSameCorners, fault.angle *= kSameCorners;
        least = std::max(least, excess(fault, tolerancesOf(task), task.order));
    }
    return least;
}

/// Twice as many spans are much more work.
bool Settling::isLong() const {
    constexpr double kMoreWork = 8;
    return kMoreWork * m_work > kMuchWork;
}

/// Who is far from the tangent planes after long work, as between curves that weave wildly, hardly ever reaches them.
bool Settling::isWorthMore(double off, double angle) const {
    constexpr double kFar = 0.2;
    const bool isInPlanes = off < std::pow(kNextOrder, 2);
    return !isLong() || isInPlanes || angle < kFar;
}

/// False when nothing is left to try.
bool Settling::refine() {
    if (m_knots.empty()) return false;
    m_lacksSpans = m_maxSpans == 0;
    if (m_lacksSpans) return false;
    for (const JointTask& task : m_tasks) {
        // One degree more bends further than many knots.
        const bool v = !task.edge.constantV;
        const int degree = std::min(3, task.joint.degree);
        if (nurbs::directionOf(*m_start, v).degree >= degree) continue;
        zq_srf_up_mu_mv(m_start.get(), v ? m_start->u.degree : degree, v ? degree : m_start->v.degree);
        return true;
    }
    int added[2] = {};
    for (const auto& [v, t] : m_knots) ++added[v];
    m_lacksSpans = (added[0] && m_start->u.spans + added[0] > m_maxSpans) ||
                   (added[1] && m_start->v.spans + added[1] > m_maxSpans);
    if (m_lacksSpans) return false;
    for (const auto& [v, t] : m_knots) {
        const auto& knots = nurbs::directionOf(*m_start, v).knots;
        zq_srf_add_kn(t, 1 + static_cast<int>(std::ranges::count(knots, t)), v, m_start.get(), 1e-9);
    }
    return true;
}

JointAlignment settle(zq_surface& surface, std::span<const JointTask> tasks, const JointDeviation& tolerances,
                      int maxSpans, bool isWhole, bool planarRows, Patience patience = Patience::AsWorthIt) {
    if (isUsable(surface, tasks) && !tasks.empty())
        return Settling(surface, tasks, tolerances, maxSpans, isWhole, planarRows, patience).run();
    const JointDeviation none{kInfinite, kInfinite, kInfinite, kInfinite};
    return {false, none, std::vector<JointDeviation>(tasks.size(), none)};
}

}  // namespace

JointAlignment alignEdges(zq_surface& surface, std::span<const JointTask> tasks,
                          const JointDeviation& tolerances, int maxSpans) {
    const Surface start(isUsable(surface, tasks) ? zq_srf_copy(&surface) : nullptr);
    const JointAlignment result = settle(surface, tasks, tolerances, maxSpans, false, false);
    const bool asksForTangents =
        std::ranges::any_of(tasks, [](const JointTask& task) { return task.order > JointOrder::Position; });
    if (!start || result.reached || !asksForTangents || maxSpans == 0 ||
        !(result.left.gap <= tolerances.gap) || !(result.left.angle > tolerances.angle))
        return result;

    // Knots come where a joint is off. An edge that may lie anywhere within a wide gap gets few of them, and then swings about its joint.
    constexpr double kTighter = 0.1;
    JointDeviation tight = tolerances;
    tight.gap *= kTighter;
    Surface closer(zq_srf_copy(start.get()));
    const JointAlignment next = settle(*closer, tasks, tight, maxSpans, false, false);
    if (!next.reached) return result;
    zq_surface* better = closer.release();
    zq_srf_transfer(&better, &surface);
    return next;
}

namespace {

/// What to ask for, and within which tolerances.
struct Closing {
    std::span<const JointTask> tasks;
    const JointDeviation& tolerances;
    int maxSpans;
    bool planarRows;

    JointAlignment settled(zq_surface& surface, const JointDeviation& within,
                           Patience patience = Patience::AsWorthIt) const {
        return settle(surface, tasks, within, maxSpans, true, planarRows, patience);
    }
};

void take(Surface& better, zq_surface& surface) {
    zq_surface* its = better.release();
    zq_srf_transfer(&its, &surface);
}

/// Curvatures that contradict each other, as where round fillets meet, mustn't cost the tangent planes.
void keepPlanes(const Closing& closing, const zq_surface& start, zq_surface& surface,
                JointAlignment& result) {
    constexpr double kLoose = 1000, kGain = 0.5;
    const auto isLost = [&](const JointTask& task) {
        return kSameCorners * measureCorners(surface, task).angle > kGain * result.left.angle;
    };
    if (std::ranges::any_of(closing.tasks, isLost)) return;
    JointDeviation loose = closing.tolerances;
    loose.curvature *= kLoose, loose.change *= kLoose;
    Surface smooth(zq_srf_copy(&start));
    JointAlignment next = closing.settled(*smooth, loose);
    if (!(next.left.angle < kGain * result.left.angle)) return;
    next.reached = false;
    take(smooth, surface), result = std::move(next);
}

/// Some faces need a few more spans before any of them helps: then they have tangent planes and curvature.
void tryLonger(const Closing& closing, const zq_surface& start, zq_surface& surface, JointAlignment& result) {
    Surface finer(zq_srf_copy(&start));
    JointAlignment next = closing.settled(*finer, closing.tolerances, Patience::Long);
    if (next.left.gap <= closing.tolerances.gap && next.left.angle <= closing.tolerances.angle &&
        next.left.curvature < result.left.curvature / 2)
        take(finer, surface), result = std::move(next);
}

}  // namespace

JointAlignment closeJoints(zq_surface& surface, std::span<const JointTask> tasks,
                           const JointDeviation& tolerances, int maxSpans, bool planarRows) {
    const Surface start(isUsable(surface, tasks) ? zq_srf_copy(&surface) : nullptr);
    const Closing closing{tasks, tolerances, maxSpans, planarRows};
    JointAlignment result = closing.settled(surface, tolerances);
    const bool asksForBends =
        std::ranges::any_of(tasks, [](const JointTask& task) { return task.order > JointOrder::Tangent; });
    if (!start || !asksForBends || result.gaveUp) return result;
    if (result.left.angle > tolerances.angle) keepPlanes(closing, *start, surface, result);
    constexpr double kMuch = 5;
    if (maxSpans > 0 && result.left.angle <= tolerances.angle &&
        result.left.curvature > kMuch * tolerances.curvature)
        tryLonger(closing, *start, surface, result);
    return result;
}
