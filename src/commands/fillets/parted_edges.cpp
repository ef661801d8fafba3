#include "commands/fillets/parted_edges.h"

#include <algorithm>
#include <vector>

#include "commands/commands.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/history.h"
#include "commands/surfaces/accelerated_surface.h"
#include "scene/shapes/waiting_curves.h"

namespace {

std::vector<Input<MoContact>>* edgesOf(BaseCommand& object) {
    if (auto* tube = dynamic_cast<TubeFlange*>(&object)) return &tube->edges;
    if (auto* flange = dynamic_cast<FilletFlange*>(&object)) return &flange->edges;
    if (auto* beading = dynamic_cast<TubularOffset*>(&object)) return &beading->edges;
    if (auto* gap = dynamic_cast<PanelGap*>(&object)) return &gap->edges;
    if (auto* walls = dynamic_cast<Draft*>(&object)) return &walls->curves;
    if (auto* surfaces = dynamic_cast<AcceleratedSurface*>(&object)) return &surfaces->contacts;
    return nullptr;
}

}  // namespace

void MO_go_on_along(const MO_Curve_on_Surface* standing, MO_Curve_on_Surface* part) {
    for (MO_Command* reader : MO_cmd_users(standing, NodeUse::Read)) {
        if (!edgesOf(*reader->object)) continue;
        MO_cmd_edit(reader, [=](BaseCommand& object) {
            auto& edges = *edgesOf(object);
            const auto its = std::ranges::find_if(
                edges, [=](const auto& edge) { return edge->contact().curve == standing; });
            if (its == edges.end()) return false;
            edges.emplace(its + 1, MoContact(DagNodeInstance(part->surfaceNode), part));
            return true;
        });
    }
}

void MO_go_on_along_whole(const MO_Curve_on_Surface* part, MO_Curve_on_Surface* whole) {
    const std::vector<MO_Command*> others = MO_cmd_users(whole, NodeUse::Read);
    for (MO_Command* reader : MO_cmd_users(part, NodeUse::Read)) {
        const auto isLikeIt = [=](const MO_Command* other) { return &other->row == &reader->row; };
        const auto* edges = edgesOf(*reader->object);
        if (edges && std::ranges::find(others, reader) != others.end()) {
            MO_cmd_edit(reader, [=](BaseCommand& object) {
                return std::erase_if(*edgesOf(object),
                                     [=](const auto& edge) { return edge->contact().curve == part; }) > 0;
            });
            continue;
        }
        if (!edges || edges->size() != 1 || std::ranges::any_of(others, isLikeIt)) continue;
        MO_cmd_edit(reader, [=](BaseCommand& object) {
            edgesOf(object)->front() = MoContact(DagNodeInstance(whole->surfaceNode), whole);
            return true;
        });
    }
}

EdgesThere::EdgesThere(BaseCommand& object) : m_edges(edgesOf(object)) {
    if (!m_edges) return;
    std::vector<Input<MoContact>> there;
    for (size_t i = 0; i < m_edges->size(); ++i) {
        const Input<MoContact>& edge = (*m_edges)[i];
        const MO_Curve_on_Surface* const curve = edge->contact().curve;
        if (curve && DAG_is_curve_waiting(curve))
            m_waiting.emplace_back(i, edge);
        else
            there.push_back(edge);
    }
    if (!m_waiting.empty()) *m_edges = std::move(there);
}

EdgesThere::~EdgesThere() {
    for (const auto& [place, edge] : m_waiting)
        m_edges->insert(m_edges->begin() + ptrdiff_t(std::min(place, m_edges->size())), edge);
}
