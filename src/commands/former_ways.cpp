#include "commands/former_ways.h"

#include <algorithm>
#include <utility>

#include "commands/command.h"
#include "commands/places_over.h"
#include "commands/replaced_by_copy.h"
#include "geometry/world_copies.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"

namespace {

std::vector<NewParameters> stepsOf(const Turns& turns) {
    std::vector<NewParameters> steps;
    if (turns.swap) steps.push_back({.areSwapped = true});
    if (turns.reverseU) steps.push_back({.before = {1, 0, 0, 1}});
    if (turns.reverseV) steps.push_back({.before = {0, 1, 1, 0}});
    return steps;
}

}  // namespace

std::optional<std::vector<NewParameters>> MO_parameters_in_place(const DagNodeInstance& input,
                                                                 const DagNodeInstance& other) {
    if (input == other) return std::vector<NewParameters>();
    if (MO_copy_elsewhere(input, other)) return {};
    const auto turns = [&]() -> std::optional<Turns> {
        const auto before = MO_copy_world_surface(input.node(), input.path()),
                   now = MO_copy_world_surface(other.node(), other.path());
        if (before && now) return MO_turns_in_place(*before, *now);
        const auto curve = MO_copy_world_spline(input.node(), input.path()),
                   next = MO_copy_world_spline(other.node(), other.path());
        return curve && next ? MO_turns_in_place(*curve, *next) : std::nullopt;
    }();
    return turns ? std::optional(stepsOf(*turns)) : std::nullopt;
}

bool MO_follow_in_place(BaseCommand& command, const DagNodeInstance& former, const DagNodeInstance& now) {
    auto steps = MO_parameters_in_place(former, now);
    const bool isInPlace = steps.has_value();
    if (const auto copy = isInPlace ? std::nullopt : MO_copy_elsewhere(former, now))
        steps = stepsOf(copy->turns);
    if (!steps) return false;
    for (const NewParameters& step : *steps) command.onNewParameters(now.node(), step);
    return isInPlace;
}

std::array<double, 4> MO_parameter_ranges(const Dag_node* node) {
    if (const zq_surface* its = DAG_get_zq_surface(node))
        return {its->u.start(), its->v.start(), its->u.end(), its->v.end()};
    const zq_spline* its = DAG_get_zq_spline(node);
    return its ? std::array{its->start(), 0., its->end(), 1.} : std::array{0., 0., 1., 1.};
}

void FormerWays::follow(const NewParameters& now) {
    if (now.areSwapped) areSwapped = !areSwapped;
    isUReversed ^= now.isReversed(areSwapped);
    isVReversed ^= now.isReversed(!areSwapped);
}

void FormerWays::countBy(const NewParameters& now) {
    if (now.areSwapped) areSwapped = !areSwapped, std::swap(isUReversed, isVReversed);
    isUReversed ^= now.isReversed(false);
    isVReversed ^= now.isReversed(true);
}

std::array<double, 2> FormerWays::now(double u, double v) const {
    if (isUReversed) u = 1 - u;
    if (isVReversed) v = 1 - v;
    return areSwapped ? std::array{v, u} : std::array{u, v};
}

void FormerWays::bringBack(zq_surface& surface) const {
    if (areSwapped) zq_srf_trns(&surface);
    if (isUReversed) zq_srf_rev_dir_u(&surface);
    if (isVReversed) zq_srf_rev_dir_v(&surface);
}

FormerWays FormerWaysOf::of(const Dag_node* node) const {
    const auto its = std::ranges::find(m_all, node, &Entry::node);
    return its == m_all.end() ? FormerWays() : its->ways;
}

void FormerWaysOf::follow(Dag_node* node, const NewParameters& now) {
    FormerWays ways = of(node);
    ways.follow(now);
    set(node, ways);
}
void FormerWaysOf::countBy(Dag_node* node, const NewParameters& now) {
    FormerWays ways = of(node);
    ways.countBy(now);
    set(node, ways);
}
void FormerWaysOf::goOn(const Dag_node* former, Dag_node* now) {
    const FormerWays ways = of(former);
    forget(former);
    set(now, ways);
}
void FormerWaysOf::keepSide(const DagNodeInstance& former, const DagNodeInstance& now) {
    FormerWays ways = of(now.node());
    ways.showsOtherSide ^= former.isFlipped() != now.isFlipped();
    set(now.node(), ways);
}
bool FormerWaysOf::isFlipped(const DagNodeInstance& node) const {
    return node.isFlipped() != of(node.node()).showsOtherSide;
}
void FormerWaysOf::set(Dag_node* node, const FormerWays& ways) {
    forget(node);
    if (!(ways == FormerWays())) m_all.push_back({node, ways});
}

void FormerWaysOf::forget(const void* node) {
    std::erase_if(m_all, [=](const Entry& its) { return its.node == node; });
}
