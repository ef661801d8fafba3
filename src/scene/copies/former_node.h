// What users have said of a node that has gone, for the one that takes its place: its name, layer and looks, where it stood among others,
// the sets that it was in, and what programs have written down about it.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/uuid.h"
#include "scene/records.h"

struct FormerNode {
    FormerNode() = default;
    /// Of one that is still there.
    explicit FormerNode(const Dag_node* node);

    /// A node of that type which holds nothing and is in no scene. It has the name, the identifier, and all that nodes carry themselves.
    struct FreeRecord {
        void operator()(Dag_node* node) const;
    };
    static std::unique_ptr<Dag_node, FreeRecord> newRecord(uint32_t type);
    std::unique_ptr<Dag_node, FreeRecord> record;

    // By their identifiers: they may go, and others come. None: the default layer, the top level, and no neighbour.
    qxOS::Uuid layer, group, before, behind;
    std::vector<std::string> sets;
};

/// Each node gets what was said of the other one. Names that others have taken meanwhile get a number; who was on a layer that has gone is
/// on the default layer, as all that lay there. Groups come before what lies in them. `made` are groups that aren't the user's: from one
/// to another nobody is brought. Undoable.
using FormerWithHeir = std::pair<const FormerNode*, Dag_node*>;
void DAG_continue_as(std::span<const FormerWithHeir> all, const std::unordered_set<const Dag_node*>& made);
