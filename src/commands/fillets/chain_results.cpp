#include "commands/fillets/chain_results.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "commands/results_of.h"
#include "commands/trim/absent.h"

namespace {

struct Known {
    Output<Dag_node*> result;
    CurvesBelow below;
    bool isGiven = false;
};

bool isWaitedFor(Dag_node* result) {
    return command_fields::isInScene(result) && MO_is_built_on(result);
}

size_t countShared(const CurvesBelow& a, const CurvesBelow& b) {
    return static_cast<size_t>(
        std::ranges::count_if(a, [&](uint64_t curve) { return std::ranges::binary_search(b, curve); }));
}

/// Some of the new shapes, and of the results that may go on as these. Among them places tell which is which.
struct Places {
    std::vector<size_t> shapes;
    std::vector<Known*> known;

    void give(const MO_Command& command, const std::vector<const zq_surface*>& made,
              std::vector<Known*>& given) const {
        std::vector<const zq_surface*> its;
        std::vector<Output<Dag_node*>> sorted;
        for (const size_t i : shapes) its.push_back(made[i]);
        for (const Known* each : known) sorted.push_back(each->result);
        command_fields::keepPlaces(command, its, sorted, ShapeOrder::AlongSurfaces);
        for (size_t i = 0; i < std::min(shapes.size(), sorted.size()); ++i) {
            const auto found = std::ranges::find_if(known, [&](const Known* each) {
                return !each->isGiven && sorted[i].value && each->result == sorted[i];
            });
            if (found != known.end()) given[shapes[i]] = *found, (*found)->isGiven = true;
        }
    }
};

}  // namespace

std::vector<Input<MoContact>> ResultsAlongCurves::inOrder(std::vector<Input<MoContact>>& picked) {
    curves.follow(MO_sources_of(picked));
    std::vector<std::pair<ptrdiff_t, size_t>> places;
    for (size_t i = 0; i < picked.size(); ++i) {
        if (std::ranges::find(order, curves.numbers[i]) != order.end()) continue;
        const auto before = i == 0 ? order.begin() : std::ranges::find(order, curves.numbers[i - 1]) + 1;
        order.insert(before, curves.numbers[i]);
    }
    for (size_t i = 0; i < picked.size(); ++i)
        places.emplace_back(std::ranges::find(order, curves.numbers[i]) - order.begin(), i);
    if (std::ranges::is_sorted(places)) return picked;
    std::ranges::sort(places);
    MO_run_as_first(picked);
    std::vector<Input<MoContact>> sorted;
    for (const auto& [place, i] : places) sorted.push_back(picked[i]);
    return sorted;
}

CurvesBelow ResultsAlongCurves::of(const ChainLines& lines, const ChainStretch& stretch) const {
    CurvesBelow its;
    for (const size_t i : stretch.contacts) its.push_back(curves.numberOf(DrawnSource(lines.chain()[i])));
    std::erase(its, 0);
    std::ranges::sort(its);
    return its;
}

void ResultsOverCurves::follow(const MO_Command& command, const std::vector<const zq_surface*>& made,
                               const std::vector<CurvesBelow>& now, std::vector<Output<Dag_node*>>& results) {
    below.resize(results.size());
    std::vector<Known> known;
    for (size_t i = 0; i < results.size(); ++i) known.push_back({results[i], std::move(below[i])});
    std::vector<Known*> given(now.size());
    const auto placesOf = [&](auto isAmong) {
        Places its;
        for (size_t i = 0; i < now.size(); ++i)
            if (!given[i] && isAmong(now[i])) its.shapes.push_back(i);
        for (Known& each : known)
            if (!each.isGiven && isAmong(each.below)) its.known.push_back(&each);
        return its;
    };
    for (size_t i = 0; i < now.size(); ++i)
        if (!given[i] && !now[i].empty())
            placesOf([&](const CurvesBelow& its) { return its == now[i]; }).give(command, made, given);

    std::vector<std::tuple<bool, size_t, size_t, Known*>> shared;
    for (Known& each : known)
        for (size_t i = 0; i < now.size() && !each.isGiven; ++i)
            if (const size_t count = given[i] ? 0 : countShared(now[i], each.below))
                shared.emplace_back(isWaitedFor(each.result), count, i, &each);
    std::ranges::stable_sort(shared, [](const auto& a, const auto& b) {
        return std::pair(std::get<0>(a), std::get<1>(a)) > std::pair(std::get<0>(b), std::get<1>(b));
    });
    for (const auto& [isBuiltOn, count, i, its] : shared)
        if (!given[i] && !its->isGiven) given[i] = its, its->isGiven = true;
    placesOf([](const CurvesBelow&) { return true; }).give(command, made, given);

    results.clear();
    below = now;
    for (const Known* its : given) results.push_back(its ? its->result : Output<Dag_node*>());
    for (const bool areWaitedFor : {true, false})
        for (Known& its : known)
            if (!its.isGiven && isWaitedFor(its.result) == areWaitedFor)
                results.push_back(its.result), below.push_back(std::move(its.below));
}
