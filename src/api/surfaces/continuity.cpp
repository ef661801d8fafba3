// What programs read of the checks between surfaces.
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "api/core/guards.h"
#include "base/linear/points.h"
#include "base/uuid.h"
#include "commands/history.h"
#include "display/measures/surface_continuity.h"
#include "events/events.h"
#include "scene/shapes/geometry.h"
#include "shapes/chains/continuity.h"
#include "vorel/VoContinuityChecker.h"
#include "vorel/VoSurfaceNode.h"

using Point = VoContinuityCheckerPoint;

namespace {

/// Checks have an order of their own; programs see the surface that they ask about first.
Point seenFrom(const Dag_node* node, const DISP_ContinuityCheck& check, const MS_CheckResult& result) {
    const bool isFirst = check.node == node;
    const MS_EdgeSample &own = isFirst ? result.first : result.second,
                        &other = isFirst ? result.second : result.first;
    Point point;
    std::copy_n(own.point.data(), 3, point.point1);
    std::copy_n(other.point.data(), 3, point.point2);
    std::copy_n(own.normal.data(), 3, point.normal1);
    std::copy_n(other.normal.data(), 3, point.normal2);
    point.curvature1 = result.curvatures[!isFirst];
    point.curvature2 = result.curvatures[isFirst];
    point.g0 = result.gap, point.g1 = result.angle, point.g2 = result.curvature;
    return point;
}

VoSurfaceNode* wrapperOf(Dag_node* node) {
    return DAG_get_zq_surface(node) ? VoFriend::constructSurfaceNode(node) : nullptr;
}

}  // namespace

// ---- One boundary

struct VoContinuityCheckerBoundary::Inside {
    qxOS::Uuid check;
    std::unique_ptr<VoSurfaceNode> first, second;
    std::vector<Point> points;

    const Point* largest(double Point::*deviation) const {
        const auto found = std::ranges::max_element(points, {}, deviation);
        return found == points.end() ? nullptr : &*found;
    }
    void read(const DISP_ContinuityCheck& from) {
        points.clear();
        for (const MS_CheckResult& result : from.results())
            points.push_back(seenFrom(recordOf<Dag_node>(first.get()), from, result));
    }
};

VoContinuityCheckerBoundary::VoContinuityCheckerBoundary(std::unique_ptr<Inside> inside)
    : m_inside(std::move(inside)) {}
VoContinuityCheckerBoundary::~VoContinuityCheckerBoundary() = default;

int VoContinuityCheckerBoundary::getNumPoints() const {
    return static_cast<int>(m_inside->points.size());
}
const Point* VoContinuityCheckerBoundary::getPoint(int i) const {
    return i >= 0 && i < getNumPoints() ? &m_inside->points[i] : nullptr;
}
const Point* VoContinuityCheckerBoundary::getMaxG0Point() const {
    return m_inside->largest(&Point::g0);
}
const Point* VoContinuityCheckerBoundary::getMaxG1Point() const {
    return m_inside->largest(&Point::g1);
}
const Point* VoContinuityCheckerBoundary::getMaxG2Point() const {
    return m_inside->largest(&Point::g2);
}
VoSurfaceNode* VoContinuityCheckerBoundary::getFirstSurfaceNode() const {
    return m_inside->first.get();
}
VoSurfaceNode* VoContinuityCheckerBoundary::getSecondSurfaceNode() const {
    return m_inside->second.get();
}

// ---- All of a surface

VoContinuityCheckerSurface::VoContinuityCheckerSurface(const VoSurfaceNode* node) {
    auto* record = recordOf<Dag_node>(node);
    if (!record) return;
    for (const DISP_ContinuityCheck* check : DISP_continuity_checks(record)) {
        auto inside = std::make_unique<VoContinuityCheckerBoundary::Inside>();
        inside->check = check->uuid;
        inside->first.reset(wrapperOf(record));
        inside->second.reset(wrapperOf(check->node == record ? check->otherNode : check->node));
        inside->read(*check);
        m_boundaries.push_back(new VoContinuityCheckerBoundary(std::move(inside)));
    }
}
VoContinuityCheckerSurface::~VoContinuityCheckerSurface() {
    for (VoContinuityCheckerBoundary* boundary : m_boundaries) delete boundary;
}

int VoContinuityCheckerSurface::calculate() {
    if (m_boundaries.empty()) return 0;
    std::map<qxOS::Uuid, DISP_ContinuityCheck*> checks;
    for (DISP_ContinuityCheck* check :
         DISP_continuity_checks(recordOf<Dag_node>(m_boundaries[0]->getFirstSurfaceNode())))
        checks[check->uuid] = check;
    for (const VoContinuityCheckerBoundary* boundary : m_boundaries) {
        boundary->m_inside->points.clear();
        const auto found = checks.find(boundary->m_inside->check);
        if (found == checks.end()) continue;
        found->second->evaluate();
        boundary->m_inside->read(*found->second);
    }
    return 0;
}

int VoContinuityCheckerSurface::getNumBoundaries() const {
    return static_cast<int>(m_boundaries.size());
}
const VoContinuityCheckerBoundary* VoContinuityCheckerSurface::getBoundary(int i) const {
    return i >= 0 && i < getNumBoundaries() ? m_boundaries[i] : nullptr;
}

// ---- The worst of a surface

int VoContinuity_findMaxBndy(const VoSurfaceNode* node, Point* g0, Point* g1, Point* g2) {
    const auto* record = recordOf<Dag_node>(node);
    if (!record) return 1;
    const std::vector<DISP_ContinuityCheck*> checks = DISP_continuity_checks(record);
    for (DISP_ContinuityCheck* check : checks) {
        check->evaluate();
        const auto raise = [&](Point* largest, double MS_CheckResult::*found, double Point::*known) {
            const MS_CheckResult* worst = largest ? MS_worst_of(check->results(), found) : nullptr;
            if (worst && worst->*found > largest->*known) *largest = seenFrom(record, *check, *worst);
        };
        raise(g0, &MS_CheckResult::gap, &Point::g0);
        raise(g1, &MS_CheckResult::angle, &Point::g1);
        raise(g2, &MS_CheckResult::curvature, &Point::g2);
    }
    return checks.empty() ? 1 : 0;
}

int VoContinuity_findMaxDeviation(const VoSurfaceNode* node, double* g0, double* g1, double* g2) {
    Point largest[3];
    const int status =
        g0 || g1 || g2 ? VoContinuity_findMaxBndy(node, &largest[0], &largest[1], &largest[2]) : 1;
    if (g0) *g0 = std::max(largest[0].g0, 0.0);
    if (g1) *g1 = std::max(largest[1].g1, 0.0);
    if (g2) *g2 = std::max(largest[2].g2, 0.0);
    return status;
}

void VoContinuity_G2DeviationSetMethod(int method, int updateLocators, int rebuildHistory) {
    MO_set_G2_deviation_mode(method);
    if (!updateLocators) return;
    DISP_all_changed(DISP_CURVE_CONTINUITY);
    for (DISP_ContinuityCheck* check : DISP_all_continuity_checks()) {
        if (!check->settings.curvatures) continue;
        check->evaluate();
        if (!rebuildHistory) continue;
        for (const Dag_node* node : {check->node, check->otherNode})
            for (MO_Command* command : MO_cmd_users(node, NodeUse::Made)) MO_cmd_modified(command);
    }
    if (rebuildHistory) MSG_send_update();
}

int continuity(const double a[][3], const double b[][3], int count) {
    if (!a || !b) return -1;
    constexpr double kNear = 1e-5;
    int agreed = -1;
    while (agreed + 1 < count && std::equal(a[agreed + 1], a[agreed + 1] + 3, b[agreed + 1],
                                            [](double x, double y) { return std::abs(x - y) < kNear; }))
        ++agreed;
    if (agreed != 1 || count < 3) return agreed;
    // By the first derivative's square, as the curves may be run through at another pace.
    const auto bend = [](const double d[][3]) {
        const qxLinear::Vector first(d[1][0], d[1][1], d[1][2]), second(d[2][0], d[2][1], d[2][2]);
        return cross(first, second) * (1 / std::max(std::pow(first.length(), 3), 1e-300));
    };
    return (bend(a) - bend(b)).length() < kNear ? 2 : 1;
}
