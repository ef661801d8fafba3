#include "commands/former_ways.h"

#include <algorithm>
#include <utility>

#include "nurbs/surfaces/surfaces.h"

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
void FormerWaysOf::set(Dag_node* node, const FormerWays& ways) {
    forget(node);
    if (!(ways == FormerWays())) m_all.push_back({node, ways});
}

void FormerWaysOf::forget(const void* node) {
    std::erase_if(m_all, [=](const Entry& its) { return its.node == node; });
}
