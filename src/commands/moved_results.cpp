#include "commands/moved_results.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <concepts>
#include <optional>
#include <vector>

#include "commands/beside.h"
#include "commands/commands.h"
#include "commands/directions.h"
#include "commands/history.h"
#include "commands/registry.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "scene/look/render_info.h"
#include "scene/places/drawn_space.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// From the space that the result was drawn in to that of the input, as they lay when it was shown last.
AffineMatrix toInput(const Dag_node* result) {
    return MO_hung_matrix(result, HL_TO_FIRST_INPUT);
}

constexpr std::array kShares = {0.05, 0.4, 0.85};
using Ways = std::array<Vector, 2>;

/// The ways between places all over it, along u and v.
std::vector<Ways> waysOver(const zq_surface& surface) {
    const auto at = [&](double u, double v) {
        return nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), u),
                              std::lerp(surface.v.start(), surface.v.end(), v));
    };
    std::vector<Ways> ways;
    for (const double share : kShares)
        for (size_t i = 1; i < kShares.size(); ++i)
            ways.push_back({at(kShares[i], share) - at(kShares[i - 1], share),
                            at(share, kShares[i]) - at(share, kShares[i - 1])});
    return ways;
}
std::vector<Ways> waysOver(const zq_spline& curve) {
    const auto at = [&](double t) { return nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), t)); };
    std::vector<Ways> ways;
    for (size_t i = 1; i < kShares.size(); ++i) ways.push_back({at(kShares[i]) - at(kShares[i - 1])});
    return ways;
}

/// How much the ways lead where the others did before the step: 1 where they do, but for their lengths.
double agreement(const AffineMatrix& step, const std::vector<Ways>& before, const std::vector<Ways>& now) {
    double least = 1;
    for (const int side : {0, 1}) {
        double same = 0, all = 0;
        for (size_t i = 0; i < before.size(); ++i) {
            const Vector way = before[i][side] * step;
            same += dot(way, now[i][side]), all += way.length() * now[i][side].length();
        }
        if (all > 0) least = std::min(least, same / all);
    }
    return least;
}

/// One was the other before the step, but for its size and what a fit makes of it. What stayed as it was, such as an upright wall on a line
/// that turns a little, has not taken it.
template <class Shape>
bool hasTaken(const AffineMatrix& step, const Shape& before, const Shape& now) {
    constexpr double kSameWay = 0.9, kAlike = 1e-6;
    const std::vector<Ways> from = waysOver(before), to = waysOver(now);
    const double taken = agreement(step, from, to);
    return taken >= kSameWay && taken >= agreement(AffineMatrix(), from, to) - kAlike;
}

bool turnsOrMirrors(const AffineMatrix& step) {
    constexpr double kStill = 1e-9;
    return std::ranges::any_of(std::array{Vector(1, 0, 0), Vector(0, 1, 0), Vector(0, 0, 1)},
                               [&](const Vector& axis) {
                                   const Vector now = axis * step;
                                   return dot(axis, now) < (1 - kStill) * now.length();
                               });
}

void notePlace(Dag_node* result, const AffineMatrix& toWorld, const AffineMatrix& input) {
    const auto toDrawnInput = input.inverse();
    if (!toDrawnInput) return;  // it is pressed flat
    const AffineMatrix now = MO_drawn_to_own(result) * toWorld * *toDrawnInput;
    constexpr double kStill = 1e-9;
    if (equivalent(now, toInput(result), kStill)) return;
    MO_hang_matrix(result, HL_TO_FIRST_INPUT, equivalent(now, AffineMatrix(), kStill) ? AffineMatrix() : now);
}

template <class Shape>
bool takeAlong(const MO_Command& command, Dag_node* result, const Shape* shown, Shape& made) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    if (!first.isValid() || first.node() == result || !shown) return false;
    const AffineMatrix input = MO_drawn_to_world(first),
                       toWorld = MO_cmd_place_of_result(command, result).worldMatrix();
    const auto back = toWorld.inverse(), toDrawn = MO_drawn_to_own(result).inverse();
    if (!back || !toDrawn) return false;
    const AffineMatrix step = *toDrawn * toInput(result) * input * *back;
    const bool mayMove = turnsOrMirrors(step);
    if (mayMove || !command.hasTurnedInputs) MO_cmd_run_on(command, result, step, made);
    const bool isMoved = mayMove && hasTaken(step, *shown, made);
    if (isMoved) {
        MO_note_taken_over(result, step);
        // Users go on seeing the side that they saw.
        if (std::same_as<Shape, zq_surface> && step.det3x3() < 0) DAG_show_other_side(result);
    }
    notePlace(result, toWorld, input);
    return isMoved;
}

}  // namespace

const MO_Command* MO_cmd_maker(const Dag_node* result) {
    const auto readers = MO_cmd_users(result, NodeUse::Read);
    for (const MO_Command* maker : MO_cmd_users(result, NodeUse::Made))
        if (!(maker->row.traits & (kIsNoHistory | kEndsWhenResultIsTrimmed)) &&
            std::ranges::find(readers, maker) == readers.end())
            return maker;
    return nullptr;
}

DagNodeInstance MO_cmd_first_input(const MO_Command& command) {
    for (const auto* input = VO_ll_last(command.constructors); input; input = input->prev)
        if (Dag_node* node = input->curve ? MO_cos_get_surface_node(input->curve) : input->node)
            return DagNodeInstance(node, input->path());
    return {};
}

void MO_cmd_note_place(const MO_Command& command, Dag_node* result) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    if (first.isValid() && first.node() != result)
        notePlace(result, MO_cmd_place_of_result(command, result).worldMatrix(), MO_drawn_to_world(first));
}

bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_surface& made) {
    return takeAlong(command, result, DAG_get_zq_surface(result), made);
}
bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_spline& made) {
    return takeAlong<zq_spline>(command, result, DAG_get_zq_spline(result), made);
}
