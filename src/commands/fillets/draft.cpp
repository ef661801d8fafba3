#include "commands/fillets/draft.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <utility>

#include "commands/fillets/chain_lines.h"
#include "commands/registry.h"
#include "commands/trim/absent.h"

namespace {

const CommandRow row(Draft::kNumber, kPlainCommand, makeCommand<Draft>);

/// The way from a line to what is nearest to it there, or, where it lies on that, off it.
DirectionLaw towards(const FaceSide& targets, const Joint& line) {
    return [&targets, line](double share) {
        const auto ground = line.at(share, JointOrder::Position);
        const auto place = ground ? targets.nearest(ground->place, HUGE_VAL) : std::nullopt;
        Foot foot;
        if (!place || !targets.footAt(place->face, place->uv, foot)) return qxLinear::Vector();
        constexpr double kOn = 1e-3;
        return place->distance > kOn ? foot.at - ground->place : foot.normal;
    };
}

}  // namespace

template class CommandOf<Draft>;

int Draft::validate() const {
    return curves.empty() || ((reachesTargets || standsOnTargets) && targets.empty()) ? -5
                                                                                      : CommandOf::validate();
}

/// A straight line has no outer side but as a part of what all run round. Those that run round nothing have walls to their right, as they
/// were drawn.
qxLinear::Vector Draft::outerSide() const {
    const DirectionLaw pulls = standsOnSurface ? DirectionLaw() : pull.law(picked);
    const qxLinear::Vector up = pulls ? pulls(0.5) : qxLinear::Vector::zAxis;
    const int winding = MO_winding(MoMultiContact(curves), up);
    const bool isMirrored = curves[0]->instance().isMirrored() != areSidesAsSeen();
    return winding < 0 || (winding == 0 && isMirrored) ? -up : up;
}

bool Draft::build(const std::vector<Input<MoContact>>& chain, const qxLinear::Vector& outer,
                  const FaceSide* target, std::vector<SheetAlong> (&made)[2]) {
    const DirectionLaw pulls = standsOnSurface ? DirectionLaw() : pull.law(picked);
    const ChainLines lines(chain, {turnedGrounds.has(chain[0]->node()), areSidesAsSeen()}, outer);
    MO_keep_in_line(curves, lines, turnedGrounds);
    static constexpr double kLowest = 0.001;
    const FlangeLaw angles = [its = lines.law(angle, 0, std::numbers::pi / 180)](double share) {
        return std::clamp(its(share), -std::numbers::pi, std::numbers::pi);
    };
    const FlangeLaw heights = [its = lines.law(height, 10)](double share) {
        return std::max(its(share), kLowest);
    };
    WallTask task;
    task.lean = isRadial ? WallTask::Lean::Radial : WallTask::Lean::Draft;
    if (standsOnSurface && isLed) task.lead = lead.law(picked)(0.5);
    if (reachesTargets) task.target = target;
    if (hasCrown) task.crown = SectionCrown{crownShare, crownHeight, crownShape, crownBias};
    task.isHeight = measuresUpright, task.isTurned = isFlipped;

    std::vector<WallSide> sides;
    for (const ChainStretch& stretch : lines.betweenCorners(tolerances, control, {&angle, &height})) {
        WallSide side{stretch.line, task, stretch.options};
        side.task.angle = stretch.part(angles), side.task.length = stretch.part(heights);
        side.task.pull = standsOnTargets ? towards(*target, stretch.line) : stretch.part(pulls);
        if (hasRange) side.options.from = from, side.options.to = to, side.options.isClosed = false;
        sides.push_back(std::move(side));
    }
    const auto add = [&](std::vector<SheetAlong>& walls, double lowest, double highest) {
        for (WallSide& side : sides) side.task.lowest = lowest, side.task.highest = highest;
        if (meetsInCorners)
            std::ranges::move(MS_walls(sides, lines.chain().isClosed()), std::back_inserter(walls));
        else
            for (const WallSide& side : sides) walls.push_back(MS_wall(side.line, side.task, side.options));
        return std::ranges::all_of(walls, [](const SheetAlong& wall) { return bool(wall.surface); });
    };
    return add(made[0], isDoubleSided && isOneSurface ? -1 : 0, 1) &&
           (!isDoubleSided || isOneSurface || add(made[1], 0, -1));
}

/// A window's pieces may be moved one by one: its wall comes apart, and is one again. It is the one that others are built on, wherever that
/// part of it was last.
void Draft::leaveJoined(size_t made) {
    const auto count = static_cast<int32_t>(curves.size());
    if (std::exchange(lastCount, count) != count) return;
    const auto stands = [](Dag_node* wall) { return command_fields::isInScene(wall) && !MO_is_absent(wall); };
    size_t standing = static_cast<size_t>(std::ranges::count_if(walls, stands)), staying = walls.size();
    for (size_t i = walls.size(); i-- > 0 && standing > made;)
        if (stands(walls[i]) && !MO_is_built_on(walls[i])) {
            std::rotate(walls.begin() + ptrdiff_t(i), walls.begin() + ptrdiff_t(i) + 1, walls.end());
            --standing, --staying;
        }
    keepFirst(staying, walls);
}

int Draft::run() {
    if (!MoMultiContact(curves).isComplete()) return IsIncomplete;
    if (walls.empty()) MO_run_as_outlines(curves);
    std::optional<PickedSide> target;
    if (reachesTargets || standsOnTargets) target.emplace(targets, false, tolerances);
    std::vector<SheetAlong> made[2];
    const qxLinear::Vector outer = outerSide();
    for (const auto& chain : MO_separate_chains(curves))
        if (!build(chain, outer, target ? &target->faces() : nullptr, made)) return HasNoWall;
    std::ranges::move(made[1], std::back_inserter(made[0]));
    const JointDeviation within{tolerances.gap, tolerances.angle, 0, 0};
    std::vector<ZqOwned<zq_surface>> parts;
    bool areAsAsked = true, areWhole = true;
    for (SheetAlong& wall : made[0]) {
        areWhole &= !wall.isOpen;
        areAsAsked &= control.form(wall.surface, within) && !wall.isRough;
        std::ranges::move(control.parts(std::move(wall.surface)), std::back_inserter(parts));
    }
    leaveJoined(parts.size());
    showAll(walls, std::move(parts), "draft");
    gather(group, {walls.begin(), walls.end()}, "draft_group");
    if (!areWhole) return HasOpenCorner;
    return areAsAsked ? 0 : HasTooManySpans;
}
