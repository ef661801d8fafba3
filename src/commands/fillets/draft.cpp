#include "commands/fillets/draft.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "commands/fillets/chain_lines.h"
#include "commands/registry.h"

namespace {

const CommandRow row(Draft::kNumber, kMakesSurfaces, makeCommand<Draft>);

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

int Draft::validate() const {
    return curves.empty() || ((reachesTargets || standsOnTargets) && targets.empty()) ? -5
                                                                                      : CommandOf::validate();
}

int Draft::run() {
    const DirectionLaw pulls = standsOnSurface ? DirectionLaw() : pull.law(picked);
    const ChainLines lines(curves, {}, pulls ? pulls(0.5) : qxLinear::Vector::zAxis);
    if (!lines.chain().isComplete()) return IsIncomplete;
    std::optional<PickedSide> target;
    if (reachesTargets || standsOnTargets)
        target.emplace(targets, std::vector<Output<MO_Curve_on_Surface*>>(), false);
    const FlangeLaw angles = lines.law(angle, 0, std::numbers::pi / 180), heights = lines.law(height, 10);
    WallTask task;
    task.lean = isRadial ? WallTask::Lean::Radial : WallTask::Lean::Draft;
    if (standsOnSurface && isLed) task.lead = lead.law(picked)(0.5);
    if (reachesTargets) task.target = &target->faces();
    if (hasCrown) task.crown = SectionCrown{crownShare, crownHeight, crownShape, crownBias};
    task.isHeight = measuresUpright, task.isTurned = isFlipped;

    std::vector<WallSide> sides;
    for (const ChainStretch& stretch : lines.betweenCorners(control, {&angle, &height})) {
        WallSide side{stretch.line, task, stretch.options};
        side.task.angle = stretch.part(angles), side.task.length = stretch.part(heights);
        side.task.pull = standsOnTargets ? towards(target->faces(), stretch.line) : stretch.part(pulls);
        if (hasRange) side.options.from = from, side.options.to = to, side.options.isClosed = false;
        sides.push_back(std::move(side));
    }
    std::vector<ZqOwned<zq_surface>> made;
    const auto build = [&](double lowest, double highest) {
        for (WallSide& side : sides) side.task.lowest = lowest, side.task.highest = highest;
        for (auto& wall : MS_walls(sides, lines.chain().isClosed())) made.push_back(std::move(wall));
    };
    build(isDoubleSided && isOneSurface ? -1 : 0, 1);
    if (isDoubleSided && !isOneSurface) build(0, -1);
    if (!std::ranges::all_of(made, [](const auto& wall) { return bool(wall); })) return HasNoWall;
    for (const auto& wall : made) control.raiseDegrees(wall.get());
    showAll(walls, std::move(made), "Draft");
    gather(group, {walls.begin(), walls.end()}, "Draft");
    return 0;
}
