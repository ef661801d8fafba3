#include "shapes/joints/pulled_legs.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/control_points.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/joint_solver.h"

using Eigen::Vector3d;

namespace {

void move(zq_surface& s, int point, const Vector3d& by) {
    put(s, point, placeOf(s, point) + by);
}

/// Of the surface, beside a column of its edge. 0 where it has none there.
Vector3d normalBeside(const zq_surface& s, SurfaceEdge edge, int column) {
    const EdgeRows rows(s, edge);
    const auto knots = rows.along().knots.begin() + column;
    const double t = std::accumulate(knots, knots + rows.along().degree, 0.) / rows.along().degree,
                 end = edge.atEnd ? rows.across().end() : rows.across().start();
    double place[4], u[4], v[4];
    zq_eval2_1(edge.constantV ? t : end, edge.constantV ? end : t, &s, place, u, v);
    return Vector3d(u).cross(Vector3d(v)).normalized();
}

/// All that a joint holds behind its edge, with the edge's own point and its column there.
template <class Visit>
void eachLeg(const zq_surface& s, SurfaceEdge edge, JointOrder order, Visit visit) {
    const EdgeRows rows(s, edge);
    const int last = std::min(static_cast<int>(order), rows.across().cvCount() - 1);
    for (int i = 0; i < rows.along().cvCount(); ++i)
        for (int row = 1; row <= last; ++row) visit(rows.point(row, i), rows.point(0, i), i);
}

/// From the edge, wherever that goes.
Vector3d legOf(const zq_surface& s, int point, int beside) {
    return placeOf(s, point) - placeOf(s, beside);
}

/// As seen from the edge, wherever the neighbour has taken that meanwhile.
void takeAlong(zq_surface& legs, const zq_surface& joined, std::span<const JointTask> tasks) {
    const ZqOwned<zq_surface> from(zq_srf_copy(&legs));
    const auto each = [&](auto visit) {
        for (const JointTask& task : tasks) eachLeg(joined, task.edge, task.order, visit);
    };
    each([&](int point, int beside, int) {
        put(legs, point, placeOf(joined, beside) + legOf(*from, point, beside));
    });
    each([&](int, int beside, int) { copyPoint(legs, joined, beside); });  // those in corners belong to both
    zq_boxdel(&legs);
}

/// A leg that isn't as the joint has left it.
struct Pull {
    int point, beside, column;
    SurfaceEdge edge;
    Vector3d by;
};
struct Pulls {
    std::vector<Pull> all;
    bool isDrawnAnew = false;  ///< a whole row, and not just moved
};

Pulls pullsOf(const zq_surface& now, const zq_surface& joined, std::span<const JointTask> tasks,
              std::span<const JoinedRows> elders) {
    Pulls pulls;
    std::vector<char> areKnown(joined.cvs.size() / joined.stride());  // those in corners belong to two joints
    for (const JointTask& task : tasks) {
        std::optional<Vector3d> first;
        bool areAll = true, areAlike = true;
        eachLeg(joined, task.edge, task.order, [&](int point, int beside, int column) {
            if (isJoined(joined, point, elders)) return;
            const Vector3d by = legOf(now, point, beside) - legOf(joined, point, beside);
            const bool isPulled = std::min(by.norm(), (placeOf(now, point) - placeOf(joined, point)).norm()) >
                                  ZQ_tol_dist;  // an edge is pulled without its legs
            areAll &= isPulled;
            if (!isPulled) return;
            if (!first) first = by;
            areAlike &= (by - *first).norm() <= ZQ_tol_dist;
            if (!std::exchange(areKnown[point], true))
                pulls.all.push_back({point, beside, column, task.edge, by});
        });
        pulls.isDrawnAnew |= first && areAll && !areAlike;
    }
    return pulls;
}

/// One that is seen where it was at first, or when its pull began, is back, and so is one that was pulled as far back as it had been pulled
/// away: then it answers true.
bool notePull(PulledLegs& legs, const Pull& pull, const zq_surface& now, const zq_surface& joined,
              double none) {
    const Vector3d normal = normalBeside(*legs.before, pull.edge, pull.column);
    const auto inPlane = [&](const Vector3d& way) -> Vector3d { return way - normal * normal.dot(way); };
    const Vector3d first = legOf(*legs.before, pull.point, pull.beside),
                   seen = inPlane(legOf(now, pull.point, pull.beside) - first),
                   sum = legOf(*legs.summed, pull.point, pull.beside) - first + pull.by;
    const bool wasAway = (placeOf(*legs.put, pull.point) - placeOf(*legs.before, pull.point)).norm() > none;
    if (!wasAway)
        put(*legs.begun, pull.point,
            placeOf(*legs.begun, pull.beside) + legOf(joined, pull.point, pull.beside));
    const Vector3d sinceBegun =
        inPlane(legOf(now, pull.point, pull.beside) - legOf(*legs.begun, pull.point, pull.beside));
    const bool isBack = std::min({seen.norm(), inPlane(sum).norm(), sinceBegun.norm()}) <= none;
    for (const auto& [shape, way] : {std::pair(legs.put.get(), &seen), {legs.summed.get(), &sum}}) {
        copyPoint(*shape, *legs.before, pull.point);
        if (!isBack) move(*shape, pull.point, *way);
    }
    return isBack && wasAway;
}

}  // namespace

bool followPulledLegs(zq_surface& now, const zq_surface& joined, PulledLegs& legs,
                      std::span<const JointTask> tasks, const JointDeviation& tolerances,
                      std::span<const JoinedRows> elders, bool isMet) {
    const Pulls pulls = haveSameKnots(now, joined) ? pullsOf(now, joined, tasks, elders) : Pulls{{}, true};
    if (pulls.isDrawnAnew) legs = {};
    if (pulls.isDrawnAnew || pulls.all.empty()) return false;
    ZqOwned<zq_surface>* const all[] = {&legs.before, &legs.put, &legs.summed, &legs.begun};
    const auto isUsable = [&](const auto* shape) { return *shape && haveSameKnots(now, **shape); };
    if (!std::ranges::all_of(all, isUsable))
        for (ZqOwned<zq_surface>* shape : all) shape->reset(zq_srf_copy(&joined));
    for (ZqOwned<zq_surface>* shape : all) takeAlong(**shape, joined, tasks);
    constexpr double kNone = 0.2;  // gaps: solved legs are that near to where they were put
    bool isAnyBack = false;
    for (const Pull& pull : pulls.all) isAnyBack |= notePull(legs, pull, now, joined, kNone * tolerances.gap);
    if (isMet && !isAnyBack) return true;

    const ZqOwned<zq_surface> rows(zq_srf_copy(legs.put.get()));
    std::vector<int> held;
    for (const JointTask& task : tasks)
        eachLeg(joined, task.edge, task.order, [&](int point, int beside, int) {
            if (isJoined(joined, point, elders))
                move(*rows, point, legOf(now, point, beside) - legOf(*rows, point, beside));
            if ((placeOf(*rows, point) - placeOf(*legs.before, point)).norm() > ZQ_tol_dist)
                held.push_back(point);
        });
    zq_boxdel(rows.get());
    if (!held.empty()) {
        solveJoints(*rows, {tasks, tolerances, nullptr, false, held});
        solveJoints(*rows, {tasks, tolerances});  // the joint comes first
    }
    for (const JointTask& task : tasks)
        eachLeg(joined, task.edge, task.order, [&](int point, int beside, int) {
            if (!isJoined(joined, point, elders))
                move(now, point, legOf(*rows, point, beside) - legOf(now, point, beside));
        });
    zq_boxdel(&now);
    return true;
}

bool haveSameLegs(const zq_surface& a, const zq_surface& b, std::span<const JoinedRows> joints,
                  double tolerance) {
    bool areSame = haveSameKnots(a, b);
    for (const JoinedRows& joint : joints)
        if (areSame)
            eachLeg(a, joint.edge, joint.order, [&](int point, int beside, int) {
                areSame &= (legOf(a, point, beside) - legOf(b, point, beside)).norm() <= tolerance;
            });
    return areSame;
}
