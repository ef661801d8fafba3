#include "geometry/edits/copied_parts.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "geometry/edits/copied_shapes.h"
#include "geometry/trims/trim_records.h"
#include "scene/edits.h"
#include "scene/hanging/node_records.h"
#include "scene/node.h"
#include "scene/symmetry/symmetry_view.h"

using Parts = std::vector<Dag_node*>;

namespace {

Parts partsOf(const Dag_node* group) {
    Parts parts;
    if (DAG_get_type(group) != DAG_GROUP) return parts;
    for (Dag_node* part = MO_symm_first_child(group); part; part = MO_symm_next_sibling(part))
        parts.push_back(part);
    return parts;
}

uint64_t numberOn(const Dag_node* part, HangerType type) {
    const auto* const its = DAG_record_on<uint64_t>(part, type);
    return its ? *its : 0;
}

/// A duplicate beside its original has come with the number of that.
void numberParts(const Parts& parts) {
    std::unordered_set<uint64_t> taken{0};
    for (Dag_node* part : parts)
        if (!taken.insert(numberOn(part, HL_PART_NUMBER)).second)
            taken.insert(DAG_obtain_record_on<uint64_t>(part, HL_PART_NUMBER) = MO_new_trim_owner());
}

void note(const Parts& from, const Parts& to) {
    for (size_t i = 0; i < from.size(); ++i)
        DAG_obtain_record_on<uint64_t>(to[i], HL_PART_OF_ORIGINAL) = numberOn(from[i], HL_PART_NUMBER);
}

/// It comes and goes only with others.
bool isLinked(const Dag_node* part) {
    return part->prevInstance || part->nextInstance || MO_symm_wrapper(part);
}

}  // namespace

void MO_note_copied_parts(const Dag_node* original, const Dag_node* copy) {
    const Parts from = partsOf(original), to = partsOf(copy);
    if (from.size() != to.size()) return;
    numberParts(from);
    note(from, to);
    for (size_t i = 0; i < from.size(); ++i) MO_note_copied_parts(from[i], to[i]);
}

std::optional<std::vector<std::pair<Dag_node*, Dag_node*>>> MO_follow_parts(const Dag_node* original,
                                                                            Dag_node* copy) {
    const Parts from = partsOf(original);
    Parts to = partsOf(copy);
    numberParts(from);
    const auto isNoted = [](const Dag_node* part) { return numberOn(part, HL_PART_OF_ORIGINAL) != 0; };
    if (std::ranges::any_of(to, isNoted)) std::erase_if(to, std::not_fn(isNoted));
    std::unordered_map<uint64_t, Dag_node*> standing;
    for (Dag_node* part : to) standing.emplace(numberOn(part, HL_PART_OF_ORIGINAL), part);
    const auto isKnown = [&](const Dag_node* part) {
        return standing.contains(numberOn(part, HL_PART_NUMBER));
    };
    // Files of older versions don't tell, nor does another group that has taken the original's place.
    if (std::ranges::none_of(from, isKnown)) {
        if (from.size() != to.size()) return {};
        note(from, to);
        standing.clear();
        for (Dag_node* part : to) standing.emplace(numberOn(part, HL_PART_OF_ORIGINAL), part);
    }
    std::vector<std::pair<Dag_node*, Dag_node*>> pairs;
    Dag_node* last = nullptr;
    for (Dag_node* part : from) {
        const uint64_t number = numberOn(part, HL_PART_NUMBER);
        Dag_node*& its = standing[number];
        if (!its) {
            if (isLinked(part) || (last && isLinked(last))) return {};
            its = MO_copy_to_follow(part);
            if (!its) return {};
            DAG_obtain_record_on<uint64_t>(its, HL_PART_OF_ORIGINAL) = number;
            last ? DAG_insert_beside(last, its) : DAG_insert_below(copy, its);
            if (!last) DAG_group_general(copy, its, false, false);
        }
        pairs.emplace_back(part, last = its);
        standing.erase(number);
    }
    for (Dag_node* part : to) {
        const auto its = standing.find(numberOn(part, HL_PART_OF_ORIGINAL));
        if (its == standing.end() || its->second != part) continue;
        if (isLinked(part)) return {};
        DAG_delete_node(part);
    }
    return pairs;
}

std::vector<Dag_node*> MO_others_in_copy(const Dag_node* copy) {
    const Parts parts = partsOf(copy);
    Parts others;
    for (Dag_node* part : parts)
        if (numberOn(part, HL_PART_OF_ORIGINAL) == 0)
            others.push_back(part);
        else
            std::ranges::copy(MO_others_in_copy(part), std::back_inserter(others));
    return others.size() == parts.size() ? Parts() : others;
}
