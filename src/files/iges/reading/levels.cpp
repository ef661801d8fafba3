/*
 * Puts nodes on layers, into selection sets, or both, by the level of their entity. A positive
 * level is the number itself; a negative one points to an entity that lists several levels, and
 * the node then joins a set for each of them. Layers are made when their level is first met, while
 * sets collect members until finish() makes exclusive those whose members all came with a single
 * level, so finish() has to come last.
 */
#include "files/iges/reading/levels.h"

#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"

namespace iges {

namespace {

std::string nameOfLevel(int level) {
    return "LEVEL" + std::to_string(level);
}

}  // namespace

int LevelPlacer::layerOf(int level) {
    if (!m_asLayers || !layer_table_valid_number(level)) return 0;
    // insert() tells whether the level is new, so a layer that is in use already isn't named
    // again.
    if (!m_layers.insert(level).second) return level;
    if (!LY_ensure_layer(level)) return 0;
    const MO_Layer* const known = m_target ? layer_table_find(*m_target, level) : nullptr;
    LY_set_name(level, known ? known->name.c_str() : nameOfLevel(level).c_str());
    return level;
}

void LevelPlacer::addToSet(int level, Dag_node* node, bool isOnlyLevel) {
    Set* const set = ST_findOrCreateSet(nameOfLevel(level).c_str(), false);
    set->joinsNamesake = true;
    ST_addItem(set, ST_NODE, node, nullptr);
    const auto [place, isNew] = m_sets.emplace(level, isOnlyLevel);
    // One member with several levels rules out exclusivity for good: true, then false, then true
    // leaves false.
    place->second = place->second && isOnlyLevel;
}

Problem LevelPlacer::addToSets(const Entity& entity, Dag_node* node) {
    const Ref own = m_file.refOf(entity);
    if (!m_asSets || entity.level == 0) return {Reason::None, own};
    if (entity.level > 0) {
        addToSet(entity.level, node, true);
        return {Reason::None, own};
    }
    const Ref several = File::refAt(-entity.level);
    const auto levels = m_file.as<Levels>(several);
    if (!levels || m_file.at(several)->form != Levels::kind.form) return {Reason::NoLevels, own, several};
    for (const int level : levels->levels) addToSet(level, node, false);
    return {Reason::None, own};
}

/// Of several levels none becomes the layer: a node is on one alone.
Problem LevelPlacer::place(const Entity& entity, Dag_node* node) {
    if (const int layer = layerOf(entity.level)) DAG_assign_layer(node, layer);
    return addToSets(entity, node);
}

void LevelPlacer::placeLike(const Entity& entity, Dag_node* copy) {
    if (copy) addToSets(entity, copy);
}

void LevelPlacer::finish() {
    for (const auto& [level, isExclusive] : m_sets)
        if (Set* const set = ST_findSet(nameOfLevel(level).c_str());
            set && isExclusive && ST_canBeExclusive(set))
            ST_setExclusive(set, true);
}

}  // namespace iges
