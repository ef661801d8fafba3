#include "commands/editors/kept_rows.h"

#include <algorithm>

#include "commands/commands.h"
#include "commands/history.h"

int MO_rows_kept_before(const Dag_node* node, const MO_Command* command, bool acrossV,
                        std::span<const SurfaceEdge> own) {
    int count = 0;
    for (const MO_Command* other : MO_cmd_users(node, NodeUse::Made)) {
        if (other == command || (command && other->age() > command->age())) continue;
        const auto* const keeper = dynamic_cast<const KeepsRows*>(other->object.get());
        if (!keeper) continue;
        for (const JoinedRows& its : keeper->rowsKept(node)) {
            const auto isIts = [&](const SurfaceEdge& edge) {
                return edge.constantV == its.edge.constantV && edge.atEnd == its.edge.atEnd;
            };
            if (its.edge.constantV == acrossV && std::ranges::none_of(own, isIts))
                count += static_cast<int>(its.order) + 1 + its.calmRows;
        }
    }
    return count;
}
