#include "commands/fillets/draft.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "commands/fillets/chain_lines.h"
#include "commands/fillets/off_bodies.h"
#include "commands/fillets/whole_posts.h"
#include "commands/registry.h"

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
    const int winding = MO_winding(MoMultiContact(curves, {}), up);
    const bool isMirrored = curves[0]->instance().isMirrored() != areSidesAsSeen();
    return winding < 0 || (winding == 0 && isMirrored) ? -up : up;
}

struct Draft::Made {
    std::vector<SheetAlong> walls;
    std::vector<CurvesBelow> below;  ///< of each
};

bool Draft::build(const std::vector<Input<MoContact>>& chain, const qxLinear::Vector& outer,
                  const FaceSide* target, Made (&made)[2]) {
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
    std::vector<CurvesBelow> below;
    for (const ChainStretch& stretch : lines.betweenCorners(tolerances, control, {&angle, &height})) {
        WallSide side{stretch.line, task, stretch.options};
        side.task.angle = stretch.part(angles), side.task.length = stretch.part(heights);
        side.task.pull = standsOnTargets ? towards(*target, stretch.line) : stretch.part(pulls);
        if (hasRange) side.options.from = from, side.options.to = to, side.options.isClosed = false;
        sides.push_back(std::move(side));
        below.push_back(along.of(lines, stretch));
    }
    const auto add = [&](Made& its, double lowest, double highest) {
        std::vector<SheetAlong>& walls = its.walls;
        its.below.insert(its.below.end(), below.begin(), below.end());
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

int Draft::run() {
    if (!MoMultiContact(curves).isComplete()) return IsIncomplete;
    if (walls.empty()) {
        MO_run_as_outlines(curves);
        (standsOnSurface ? MO_stand_off_bodies : MO_lead_off_bodies)(curves, turnedGrounds);
    }
    std::optional<PickedSide> target;
    if (reachesTargets || standsOnTargets) target.emplace(targets, false, tolerances);
    Made made[2];
    const qxLinear::Vector outer = outerSide();
    for (const auto& chain : MO_separate_chains(along.inOrder(curves)))
        if (!build(chain, outer, target ? &target->faces() : nullptr, made)) return HasNoWall;
    const JointDeviation within{tolerances.gap, tolerances.angle, 0, 0};
    std::vector<ZqOwned<zq_surface>> parts;
    std::vector<CurvesBelow> below;
    bool areAsAsked = true, areWhole = true;
    for (Made& its : made)
        for (size_t i = 0; i < its.walls.size(); ++i) {
            SheetAlong& wall = its.walls[i];
            areWhole &= !wall.isOpen;
            areAsAsked &= control.form(wall.surface, within) && !wall.isRough;
            std::ranges::move(control.parts(std::move(wall.surface)), std::back_inserter(parts));
            below.resize(parts.size(), its.below[i]);
        }
    std::vector<const zq_surface*> shapes;
    for (const auto& part : parts) shapes.push_back(part.get());
    const WholePosts posts(walls);
    along.follow(*command(), shapes, below, walls);
    keepMade(parts.size(), walls);
    for (size_t i = 0; i < parts.size(); ++i) show(walls[i], parts[i].release(), "draft");
    posts.goOn(walls, along.below);
    gather(group, {walls.begin(), walls.end()}, "draft_group");
    if (!areWhole) return HasOpenCorner;
    return areAsAsked ? 0 : HasTooManySpans;
}
