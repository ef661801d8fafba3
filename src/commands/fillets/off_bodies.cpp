#include "commands/fillets/off_bodies.h"

#include <algorithm>
#include <optional>

#include "commands/commands.h"
#include "commands/fillets/chain_lines.h"
#include "commands/fillets/picked_side.h"
#include "commands/surfaces/intersect.h"
#include "commands/trim/drawers.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/patchworks/enclosing_sheets.h"

namespace {

/// Who has met a body knows on which side of its walls that is. Nothing for sheets that enclose nothing.
std::optional<bool> isTurned(const Intersect& meeting, const Dag_node* wall) {
    for (const EnclosingSheets* its : {&meeting.firstSheets, &meeting.targetSheets}) {
        const auto place = std::ranges::find(its->sheets, wall);
        if (place != its->sheets.end() && its->rings.size() == its->sheets.size() &&
            its->rings[place - its->sheets.begin()])
            return its->turned.has(wall);
    }
    return std::nullopt;
}

class BodiesMet {
 public:
    std::optional<bool> isWallTurned(const MoContact& line) {
        const Intersect* const meeting = meetingOf(line);
        return meeting ? isTurned(*meeting, line.node()) : std::nullopt;
    }
    /// On a sheet that a body's wall has met
    bool isBodyToTheRight(const MoContact& line) {
        const Intersect* const meeting = meetingOf(line);
        const Dag_node* const wall = meeting ? m_drawings.sourceOf(line.contact().curve) : nullptr;
        if (!wall || isTurned(*meeting, line.node()) || !isTurned(*meeting, wall)) return false;
        const CosInside inside = MO_cos_inside(line.contact().curve);
        return inside == (line.isReversed() ? CosInside::Left : CosInside::Right);
    }

 private:
    const Intersect* meetingOf(const MoContact& line) {
        const MO_Curve_on_Surface* const curve = line.contact().curve;
        const MO_Command* const drawer = curve ? m_drawings.of(curve).drawer : nullptr;
        return drawer ? dynamic_cast<const Intersect*>(drawer->object.get()) : nullptr;
    }
    CurveDrawings m_drawings;
};

}  // namespace

void MO_lead_off_bodies(std::vector<Input<MoContact>>& picked, TurnedGrounds& grounds) {
    BodiesMet bodies;
    for (const std::vector<Input<MoContact>>& line : MO_separate_chains(picked)) {
        if (!bodies.isBodyToTheRight(line[0])) continue;
        for (Input<MoContact>& its : picked)
            if (std::ranges::find(line, its) != line.end()) its.value.reverse();
    }

    const PickedFaces walls(MO_surfaces_below(picked));
    std::vector<std::optional<bool>> areKnown;
    for (int i = 0; i < std::ssize(walls.all()); ++i) {
        const auto line = std::ranges::find(picked, walls.nodeOf(i), &MoContact::node);
        const auto its = bodies.isWallTurned(*line);
        areKnown.push_back(its ? std::optional(*its != line->value.instance().isMirrored()) : std::nullopt);
    }
    constexpr double kTogether = 0.01;
    const std::vector<size_t> rings = MS_sheets_in_rings(walls.all(), kTogether);
    const std::vector<bool> areInwards = MS_sheets_facing_inwards(walls.all(), areKnown, kTogether);
    for (size_t i = 0; i < rings.size(); ++i)
        if (areKnown[i] || std::ranges::count(rings, rings[i]) > 1 ||
            nurbs::UvDomain(*walls.all()[i]->surface).closesAnywhere()) {
            Dag_node* const wall = walls.nodeOf(int(i));
            grounds.set(wall, areInwards[i] != DagNodeInstance(wall).isMirrored());
        }
}

void MO_stand_off_bodies(std::vector<Input<MoContact>>& picked, TurnedGrounds& grounds) {
    for (const MoContact& line : picked)
        if (line.isOnSurface())
            grounds.set(line.node(), line.instance().isFlipped() != line.instance().isMirrored());
    if (MO_surfaces_below(picked).size() > 1) MO_lead_off_bodies(picked, grounds);
}
