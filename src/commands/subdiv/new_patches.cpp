#include "commands/subdiv/new_patches.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "bodies/patch_heirs.h"
#include "commands/commands.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/other_grounds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

using Side = std::pair<Point, Point>;

/// In the cage, as the line runs.
std::optional<Side> sideOf(const qxDMD::PatchInCage& patch, const MO_CmdContact& line) {
    const zq_surface& its = *DAG_get_zq_surface(patch.node);
    const auto& [start, uEnd, end, vEnd] = patch.corners;
    if (line.type == MO_CmdContact::AtU && line.value == its.u.start()) return Side(start, vEnd);
    if (line.type == MO_CmdContact::AtU && line.value == its.u.end()) return Side(uEnd, end);
    if (line.type == MO_CmdContact::AtV && line.value == its.v.start()) return Side(start, uEnd);
    if (line.type == MO_CmdContact::AtV && line.value == its.v.end()) return Side(vEnd, end);
    return {};
}

/// Where it lies along the other one, by shares of that. Nothing where it leaves it.
std::optional<std::pair<double, double>> stretchOn(const Side& side, const Side& other) {
    constexpr double kNear = 1e-3;
    const Vector way = other.second - other.first;
    const auto shareOf = [&](const Point& p) { return dot(p - other.first, way) / dot(way, way); };
    const auto isOn = [&](const Point& p) {
        const double share = shareOf(p);
        return share > -kNear && share < 1 + kNear &&
               distance(other.first + way * share, p) < kNear * way.length();
    };
    if (!isOn(side.first) || !isOn(side.second)) return {};
    return std::pair(shareOf(side.first), shareOf(side.second));
}

/// Those of the heirs, one after the other, as the edge runs.
std::vector<MoContact> sidesAlong(const MoContact& edge, const qxDMD::PatchHeirs& its) {
    const std::optional<Side> former = sideOf(its.patch, edge.contact());
    if (!former) return {};
    std::vector<std::pair<double, MoContact>> found;
    for (const qxDMD::PatchInCage& heir : its.heirs) {
        const zq_surface& surface = *DAG_get_zq_surface(heir.node);
        const std::pair<MO_CmdContact::Type, double> lines[] = {{MO_CmdContact::AtU, surface.u.start()},
                                                                {MO_CmdContact::AtU, surface.u.end()},
                                                                {MO_CmdContact::AtV, surface.v.start()},
                                                                {MO_CmdContact::AtV, surface.v.end()}};
        for (const auto& [type, value] : lines) {
            MoContact side(DagNodeInstance(heir.node), type, value);
            const std::optional<Side> now = sideOf(heir, side.contact());
            if (!now) continue;
            const auto part = stretchOn(*now, *former), whole = stretchOn(*former, *now);
            if (!part && !whole) continue;
            const auto [from, to] = part ? *part : *whole;
            if ((from > to) != edge.isReversed()) side.reverse();
            side.setJoined(edge.isChained());
            found.emplace_back(edge.isReversed() ? -from - to : from + to, std::move(side));
        }
    }
    std::ranges::sort(found, {}, [](const auto& side) { return side.first; });
    std::vector<MoContact> sides;
    for (auto& side : found) sides.push_back(std::move(side.second));
    return sides;
}

}  // namespace

void MO_patch_gives_way(const qxDMD::PatchHeirs& its) {
    Dag_node* const patch = its.patch.node;
    if (its.heirs.empty()) return;
    std::vector<Dag_node*> heirs;
    for (const qxDMD::PatchInCage& heir : its.heirs) heirs.push_back(heir.node);
    for (MO_Command* reader : MO_cmd_users(patch, NodeUse::Read)) {
        MO_replace_edges(*reader, [&](const MoContact& edge) {
            return edge.node() == patch ? sidesAlong(edge, its) : std::vector<MoContact>();
        });
        MO_cmd_edit(reader, [&](BaseCommand& object) { return object.handOn(patch, heirs); });
    }
}

/// Of the edges that they go along, some may go.
static bool canLoseEdges(const BaseCommand& object) {
    return dynamic_cast<const Draft*>(&object) || dynamic_cast<const TubeFlange*>(&object) ||
           dynamic_cast<const FilletFlange*>(&object) || dynamic_cast<const TubularOffset*>(&object);
}

bool MO_is_followed_on_patch(const Dag_node* patch, std::span<const Dag_node* const> leaving) {
    return std::ranges::any_of(MO_cmd_users(patch, NodeUse::Read), [=](const MO_Command* reader) {
        if (!MO_cmd_is_history_type(reader)) return false;
        bool isAny = false;
        for (const MO_CmdReference* its = reader->constructors; its; its = its->next) {
            if (!its->contact) continue;
            if (canLoseEdges(*reader->object) &&
                std::ranges::find(leaving, its->contact->node()) == leaving.end())
                return false;
            isAny |= its->contact->node() == patch && !its->contact->contact().isLine();
        }
        return isAny;
    });
}

void MO_draw_beside_patch(const Dag_node* patch) {
    std::vector<MO_Command*> drawers;
    for (const auto* drawn = DAG_get_curves_on_surface(patch); drawn; drawn = drawn->next)
        for (MO_Command* drawer : MO_cmd_users(drawn, NodeUse::Made))
            if (std::ranges::find(drawers, drawer) == drawers.end()) drawers.push_back(drawer);
    const CommandsInUse inUse;
    for (MO_Command* drawer : drawers)
        if (!drawer->isDeleted && !drawer->isFreed && MO_is_followed_on_lost_ground(*drawer))
            MO_cmd_execute(drawer);
}
