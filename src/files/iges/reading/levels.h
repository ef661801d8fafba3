// The levels of a file as layers, as selection sets, or as both.
#pragma once
#include <map>
#include <set>

#include "files/iges/reading/file.h"
#include "files/iges/reading/reasons.h"

struct Dag_node;
struct LayerTable;

namespace iges {

class LevelPlacer {
 public:
    /// Layers are those of the current scene. Their names are taken from `target`, which they will join, where it has them.
    LevelPlacer(const File& file, bool asLayers, bool asSets, const LayerTable* target)
        : m_file(file), m_asLayers(asLayers), m_asSets(asSets), m_target(target) {}

    /// Answers what is wrong with the entity's levels.
    Problem place(const Entity& entity, Dag_node* node);
    /// A copy is on its layer already.
    void placeLike(const Entity& entity, Dag_node* copy);
    /// The layer of a level, made where there is none yet. 0 where levels don't become layers.
    int layerOf(int level);
    /// Sets of single levels share no members.
    void finish();

    int layerCount() const { return static_cast<int>(m_layers.size()); }
    int setCount() const { return static_cast<int>(m_sets.size()); }

 private:
    Problem addToSets(const Entity& entity, Dag_node* node);
    void addToSet(int level, Dag_node* node, bool isOnlyLevel);

    const File& m_file;
    const bool m_asLayers, m_asSets;
    const LayerTable* const m_target;
    std::set<int> m_layers;
    std::map<int, bool> m_sets;  ///< by level: its members have no other one
};

}  // namespace iges
