/*
 * Joins two sets of faces by blending from them to a rail, and trims the sides where they end
 * before their edges. run() turns the rail into one joint and finds out for both sides whether
 * they reach it, which decides about seams and trims. The faces that close the groove are built
 * from the seams before these are handed over. Faults that leave nothing to show return before an
 * output is touched; rough, unsmooth or untrimmed results are shown first and reported afterwards.
 */
#include "commands/construction/auto_stitch.h"

#include <algorithm>
#include <cmath>

#include "commands/drawn_curves.h"
#include "commands/fillets/ends_at_fillets.h"
#include "commands/fillets/picked_side.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/curves/measure.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/patchworks/facing.h"
#include "shapes/patchworks/groove_end.h"
#include "shapes/reading/pinches.h"

namespace {

const CommandRow row(AutoStitch::kNumber, kDrawsOnSurfaces, makeCommand<AutoStitch>);

}  // namespace

template class CommandOf<AutoStitch>;

int AutoStitch::run() {
    const MoMultiContact chain(rail);
    const auto isTrimEdge = [](const MoContact& contact) {
        return contact.contact().type == MO_CmdContact::TrimEdge;
    };
    if (!chain.isComplete() || std::ranges::any_of(chain, isTrimEdge)) return BadRail;
    if (!chain.isContinuous()) return RailHasGaps;
    const auto whole = chain.spaceCurve();
    // The negated comparison also turns down a length that is not a number. With a gap of 0.01, a
    // rail of exactly 0.01 fails too.
    if (whole && !(zq_len_bs(whole.get(), ZQ_tol_dist10) > tolerances.gap)) return BadRail;
    const Joint along = chainAsNeighbour({chain.begin(), chain.end()});

    // In the loops below, the index &side == sides picks the opposite side: 1 while at the first,
    // 0 while at the second.
    struct Side {
        PickedFaces faces;
        std::optional<FacingFaces> facing = {};
        bool isReached = false, ends = false;  ///< by the rail; before it, or there
        Joint edge = {};                       ///< that its seam leaves; none without one
        ZqOwned<zq_surface> seam = nullptr;
        SurfaceEnds trims = {};
    } sides[] = {{PickedFaces(first)}, {PickedFaces(last)}};
    BlendOptions options;
    options.orders[0] = JointOrder(continuity);
    options.orders[1] = chain.anyFreeCurve() ? JointOrder::Position : options.orders[0];
    options.staysBetween = staysInGap, options.leavesStraight = {true, true};
    options.tolerances = {tolerances.gap, tolerances.angle,
                          options.orders[0] > JointOrder::Tangent ? tolerances.curvature : 0};
    bool isRough = false, areCut = true, areSmooth = true;
    for (Side& side : sides) {
        // A first side without faces keeps an empty facing, and the later loops skip it. The
        // second must have faces, so its facing is dereferenced below without a check.
        const bool mayBeMissing = &side == sides && !chain.anyFreeCurve();  // the rail's own surfaces
        if (!side.faces.all().empty())
            side.facing.emplace(side.faces.all(), sides[&side == sides].faces.all(), along, setback,
                                tolerances.together);
        else if (!mayBeMissing)
            return NoSide;
    }
    // Both answers are taken before the next loop, where endAtLine() can change a side that the
    // other is compared with.
    const bool areCrossed[] = {sides[0].facing && sides[0].facing->areCrossed(*sides[1].facing),
                               sides[0].facing && sides[1].facing->areCrossed(*sides[0].facing)};
    for (Side& side : sides) {
        if (!side.facing) continue;
        side.isReached = side.facing->reachLine(tolerances.gap);
        // Nothing is left to do for this side: ends stays false, so it gets neither seam nor trim.
        if (side.isReached && !chain.anyFreeCurve()) continue;
        if (side.isReached || areCrossed[&side - sides]) side.facing->endAtLine();
        side.ends = !side.isReached || side.facing->passLine(tolerances.gap);
        // A side that runs past the rail with a setback of 0 gets no edge and so no seam, but can
        // still be trimmed at the line. With a setback of 5 it ends short of the rail, and a seam
        // has to fill that.
        if (side.ends && (!side.isReached || setback > 0)) side.edge = side.facing->joint();
    }
    for (Side& side : sides) {
        if (!side.ends) continue;
        if (side.edge) {
            const Joint& across = sides[&side == sides].edge;
            options.across = across ? &across : nullptr;
            SurfaceBlend blend = MS_blend_joints(side.edge, along, options, {}, chain.isClosedSmooth());
            // Where the side reaches the rail, a failed blend is no fault, and it goes on without
            // a seam.
            if (!blend.surface && !side.isReached) return NoSeam;
            areSmooth &= !blend.surface || (blend.isWithin(options.tolerances) &&
                                            !MS_ends_cross(*blend.surface, tolerances.gap));
            side.seam = std::move(blend.surface);
        }
        if ((setback == 0 && !side.facing->endsAtLine()) || trim == EndTrim::None) continue;
        FilletEnds ends(tolerances);
        const double reach = 2 * (setback + side.facing->gap());  // where the side's own borders slant
        auto lines = side.facing->lines(tolerances.gap, isRough);
        areCut &= lines.has_value();
        if (!lines) continue;
        for (FaceLine& line : *lines)
            ends.add(side.faces.nodeOf(line.face), *side.faces.all()[line.face], std::move(line.line),
                     {line.behind[0], line.behind[1]}, reach, setback);
        side.trims = ends.take();
        areCut &= ends.cutAll();
    }

    std::vector<ZqOwned<zq_surface>> closing, made;
    // The seams are lent as plain pointers, null for a side without one, so this has to come
    // before they move into made.
    for (const bool atEnd : {false, true}) {
        if (!closesEnds[atEnd] || chain.isClosed()) continue;
        for (ZqOwned<zq_surface>& stitch :
             MS_close_groove({sides[0].seam.get(), sides[1].seam.get()}, along, atEnd, tolerances.gap))
            closing.push_back(std::move(stitch));
    }
    for (Side& side : sides)
        if (side.seam) made.push_back(std::move(side.seam));
    if (!showAll(seams, std::move(made), "seam")) keepMade(0, seams);
    if (!showAll(stitches, std::move(closing), "stitch")) keepMade(0, stitches);
    std::vector<Dag_node*> results(seams.begin(), seams.end());
    results.insert(results.end(), stitches.begin(), stitches.end());
    gather(group, results, "autostitch", 1);
    sides[1].trims = MO_without_doubles(sides[0].trims, std::move(sides[1].trims), tolerances.together);
    showEnds(onFirst, std::move(sides[0].trims), trim);
    showEnds(onLast, std::move(sides[1].trims), trim);
    if (isRough) return HasTooManySpans;
    if (!areSmooth) return IsNotSmooth;
    areCut &= !MO_leave_uncut(onFirst, tolerances) && !MO_leave_uncut(onLast, tolerances);
    return trim == EndTrim::Surfaces && !areCut ? IsNotTrimmed : 0;
}
