#include "commands/directions.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "base/os/memory.h"
#include "commands/history.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/described/attribute_edits.h"
#include "scene/hanging/hangers.h"
#include "scene/shapes/geometry.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// Hangs on the node, as 0 or 1: u and v are exchanged first, then turned round.
struct Turns {
    int32_t reverseU = 0, reverseV = 0, swap = 0;
    bool operator==(const Turns&) const = default;

    void add(UvChange change) {
        if (change == UvChange::Swap) std::swap(reverseU, reverseV), swap ^= 1;
        if (change == UvChange::ReverseU || change == UvChange::ReverseBoth) reverseU ^= 1;
        if (change == UvChange::ReverseV || change == UvChange::ReverseBoth) reverseV ^= 1;
    }
};

template <class Turn>
void forEachTurn(const Dag_node* node, Turn turn) {
    const Hanger* hanger = DAG_find_hanger(node, HL_REVERSED_SURFACE);
    if (!hanger) return;
    const Turns& turns = *static_cast<const Turns*>(hanger->data);
    if (turns.swap) turn(UvChange::Swap);
    if (turns.reverseU) turn(UvChange::ReverseU);
    if (turns.reverseV) turn(UvChange::ReverseV);
}

bool isRestored(const MO_Command& maker) {
    return maker.keepsDirection && maker.row.traits & kRestoresDirections;
}

void addTurn(Dag_node* node, UvChange change) {
    Hanger* hanger = DAG_find_hanger(node, HL_REVERSED_SURFACE);
    Turns turns = hanger ? *static_cast<const Turns*>(hanger->data) : Turns();
    turns.add(change);
    if (hanger) DAG_delete_hanger(node, hanger);
    if (turns == Turns()) return;
    auto* record = qx::newRecord<Turns>();
    *record = turns;
    DAG_add_hanger(node, HL_REVERSED_SURFACE, -1, record);
}

/// How far two shapes are from being the same, wherever they lie, or where the step has led the first. The gaps lead between places that
/// belong together.
template <size_t N>
double offBeside(const std::array<Vector, N>& gaps, const AffineMatrix* step) {
    Vector middle;
    for (const Vector& gap : gaps)
        if (!step) middle += gap / double(N);
    double off = 0;
    for (const Vector& gap : gaps) off = std::max(off, (gap - middle).length());
    return off;
}
constexpr double kShares[] = {0.05, 0.4, 0.85};  // no two of them lie alike from both ends
constexpr double kClearly = 0.05;                // a turned fit has its points in slightly other places

Point led(const Point& place, const AffineMatrix* step) {
    return step ? place * *step : place;
}

/// One of the surfaces is turned.
double offTurned(const zq_surface& a, const Turns& turns, const zq_surface& b, const AffineMatrix* step) {
    const auto at = [](const zq_surface& surface, double along, double across) {
        return nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), along),
                              std::lerp(surface.v.start(), surface.v.end(), across));
    };
    std::array<Vector, 9> gaps;
    for (size_t i = 0; i < gaps.size(); ++i) {
        const double u = kShares[i / 3], v = kShares[i % 3];
        double s = turns.swap ? v : u, t = turns.swap ? u : v;
        if (turns.swap ? turns.reverseV : turns.reverseU) s = 1 - s;
        if (turns.swap ? turns.reverseU : turns.reverseV) t = 1 - t;
        gaps[i] = at(b, u, v) - led(at(a, s, t), step);
    }
    return offBeside(gaps, step);
}

double offTurned(const zq_spline& a, bool isReversed, const zq_spline& b, const AffineMatrix* step) {
    const auto at = [](const zq_spline& curve, double share) {
        return nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share));
    };
    std::array<Vector, 3> gaps;
    for (size_t i = 0; i < gaps.size(); ++i)
        gaps[i] = at(b, kShares[i]) - led(at(a, isReversed ? 1 - kShares[i] : kShares[i]), step);
    return offBeside(gaps, step);
}

/// What makes the first run as the second does. None where that isn't clear.
Turns turnsBetween(const zq_surface& shown, const zq_surface& made, const AffineMatrix* step) {
    Turns turns;
    double off = kClearly * offTurned(shown, {}, made, step);
    for (int way = 1; way < 8; ++way) {
        const Turns its{way & 1, way >> 1 & 1, way >> 2};
        if (const double itsOff = offTurned(shown, its, made, step); itsOff < off) turns = its, off = itsOff;
    }
    return turns;
}
bool isTurned(const zq_spline& shown, const zq_spline& made, const AffineMatrix* step) {
    return offTurned(shown, true, made, step) < kClearly * offTurned(shown, false, made, step);
}

}  // namespace

void MO_cmd_turn_like(Dag_node* node, const zq_surface& made) {
    const zq_surface* shown = DAG_get_zq_surface(node);
    if (!nurbs::isSound(shown) || !nurbs::isSound(&made)) return;
    const Turns turns = turnsBetween(*shown, made, nullptr);
    if (turns.swap) mo_srf_node_reverse_dir(node, UvChange::Swap);
    if (turns.reverseU) mo_srf_node_reverse_dir(node, UvChange::ReverseU);
    if (turns.reverseV) mo_srf_node_reverse_dir(node, UvChange::ReverseV);
}

void MO_cmd_turn_like(Dag_node* node, const zq_spline& made) {
    if (isTurned(*DAG_get_zq_spline(node), made, nullptr)) MO_reverse_curve(DAG_get_spline_surface(node));
}

void MO_cmd_run_on(const MO_Command& maker, Dag_node* node, const AffineMatrix& step, zq_surface& made) {
    const zq_surface* shown = DAG_get_zq_surface(node);
    if (!isRestored(maker) || !nurbs::isSound(shown) || !nurbs::isSound(&made)) return;
    const Turns turns = turnsBetween(*shown, made, &step);
    const auto turnBack = [&](UvChange change) { MO_turn_surface(&made, change), addTurn(node, change); };
    if (turns.reverseV) turnBack(UvChange::ReverseV);
    if (turns.reverseU) turnBack(UvChange::ReverseU);
    if (turns.swap) turnBack(UvChange::Swap);
}

void MO_cmd_run_on(const MO_Command& maker, Dag_node* node, const AffineMatrix& step, zq_spline& made) {
    if (!isRestored(maker) || !isTurned(*DAG_get_zq_spline(node), made, &step)) return;
    zq_bs_dir_rev(&made);
    addTurn(node, UvChange::ReverseU);
}

void MO_cmd_record_node_direction(Dag_node* node, UvChange change) {
    const auto keepsIt = [](const MO_Command* maker) { return isRestored(*maker) && !maker->isActing(); };
    if (std::ranges::any_of(MO_cmd_users(node, NodeUse::Made), keepsIt)) addTurn(node, change);
}

void MO_cmd_restore_direction(const Dag_node* node, zq_spline* made) {
    forEachTurn(node, [=](UvChange) { zq_bs_dir_rev(made); });
}

void MO_cmd_restore_direction(const Dag_node* node, zq_surface* made) {
    forEachTurn(node, [=](UvChange change) { MO_turn_surface(made, change); });
}

void MO_cmd_restore_direction(const Dag_node* node, zq_face* faces) {
    double d[4];
    if (zq_domain(DAG_get_zq_surface(node), d) != 0) return;
    forEachTurn(node, [&](UvChange change) {
        MO_trim_faces_remap_uv(faces, MO_uv_change_matrix(change, d[0] + d[2], d[1] + d[3]));
    });
}
