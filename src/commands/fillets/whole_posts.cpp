#include "commands/fillets/whole_posts.h"

#include <algorithm>

#include "commands/commands.h"
#include "commands/fillets/reads_whole_posts.h"
#include "commands/history.h"
#include "commands/trim/absent.h"

namespace {

bool holds(const auto& nodes, const Dag_node* node) {
    return std::ranges::any_of(nodes, [=](const auto& its) { return its == node; });
}

bool shareCurve(const CurvesBelow& a, const CurvesBelow& b) {
    return std::ranges::any_of(a, [&](uint64_t curve) { return std::ranges::binary_search(b, curve); });
}

}  // namespace

WholePosts::WholePosts(const Walls& walls) : m_before(walls) {
    for (const Output<Dag_node*>& wall : walls)
        if (wall && !MO_is_absent(wall)) m_standing.push_back(wall);
}

void WholePosts::goOn(const Walls& walls, const std::vector<CurvesBelow>& below) const {
    const auto belong = [&](size_t i, size_t k) { return below.empty() || shareCurve(below[i], below[k]); };
    for (size_t i = 0; i < walls.size(); ++i) {
        if (!walls[i] || holds(m_before, walls[i])) continue;
        std::vector<Dag_node*> beside;
        for (size_t k = 0; k < walls.size(); ++k)
            if (holds(m_standing, walls[k]) && belong(i, k)) beside.push_back(walls[k]);
        if (beside.empty()) continue;
        const auto takeToo = [&](BaseCommand& reader) {
            auto* const its = dynamic_cast<ReadsWholePosts*>(&reader);
            return its && its->takeWall(walls[i], beside);
        };
        for (MO_Command* reader : MO_cmd_users(beside[0], NodeUse::Read))
            if (MO_cmd_is_history_type(reader)) MO_cmd_edit(reader, takeToo);
    }
}
