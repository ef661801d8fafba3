#include "commands/construction/auto_stitch.h"

#include <algorithm>
#include <cmath>

#include "commands/fillets/picked_side.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/patchworks/facing.h"

using qxLinear::Point;

namespace {

const CommandRow row(AutoStitch::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<AutoStitch>);

/// The face between a seam's end and the straight way over the groove's mouth, up to above the rail. Null where there is no groove.
ZqOwned<zq_surface> stitchAt(const zq_surface& seam, bool atEnd, const Point& middle, double tolerance) {
    const ZqOwned<zq_spline> end(zq_bs_srf_e(&seam, atEnd ? 2 : 0));
    ZqOwned<zq_spline> mouth(zq_copy(end.get()));
    const int last = end->cvCount() - 1;
    const Point side(end->cv(0));
    const qxLinear::Vector across = middle - side;
    double deep = 0;
    for (int i = 0; i <= last; ++i) {
        // Right above the seam: lines between them that slant might cross.
        const double share = dot(Point(end->cv(i)) - side, across) / across.length2();
        const Point place = side + across * (std::isfinite(share) ? std::clamp(share, 0., 1.) : 0);
        deep = std::max(deep, distance(place, Point(end->cv(i))));
        std::copy_n(place.data(), 3, mouth->cv(i));
    }
    return ZqOwned<zq_surface>(deep > tolerance ? zq_srf_rule(end.get(), mouth.get(), 0, 1) : nullptr);
}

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
    if (whole && !(zq_len_bs(whole.get(), ZQ_tol_dist10) > tolerances.gap)) return BadRail;
    const Joint along = chainAsNeighbour({chain.begin(), chain.end()});

    struct Side {
        PickedFaces faces;
        std::optional<FacingFaces> facing = {};
        ZqOwned<zq_surface> seam = nullptr;
        SurfaceEnds ends = {};
    } sides[] = {{PickedFaces(first, onFirst)}, {PickedFaces(last, onLast)}};
    BlendOptions options;
    options.orders[0] = JointOrder(continuity);
    options.orders[1] = chain.anyFreeCurve() ? JointOrder::Position : options.orders[0];
    options.staysBetween = staysInGap;
    options.tolerances = {tolerances.gap, tolerances.angle,
                          options.orders[0] > JointOrder::Tangent ? tolerances.curvature : 0};
    bool isRough = false, areCut = true;
    for (Side& side : sides) {
        const bool mayBeMissing = &side == sides && !chain.anyFreeCurve();  // the rail's own surfaces
        if (!side.faces.all().empty())
            side.facing.emplace(side.faces.all(), along, setback);
        else if (!mayBeMissing)
            return NoSide;
    }
    const bool areCrossed[] = {sides[0].facing && sides[0].facing->areCrossed(*sides[1].facing),
                               sides[0].facing && sides[1].facing->areCrossed(*sides[0].facing)};
    for (Side& side : sides) {
        if (!side.facing) continue;
        const Side& other = sides[&side == sides];
        const bool isReached = side.facing->reachLine(tolerances.gap);
        if (isReached && !chain.anyFreeCurve()) continue;
        if (isReached || areCrossed[&side - sides]) side.facing->endAtLine(other.faces.all());
        if (isReached && !side.facing->passLine(tolerances.gap)) continue;
        if (!isReached || setback > 0) {
            options.leavesStraight = side.facing->endsAtLine();
            side.seam =
                MS_blend_joints(side.facing->joint(), along, options, {}, chain.isClosedSmooth()).surface;
            if (!side.seam && !isReached) return NoSeam;
        }
        if ((setback == 0 && !side.facing->endsAtLine()) || trim == EndTrim::None) continue;
        FilletEnds ends(tolerances);
        const double reach = 2 * (setback + side.facing->gap());  // where the side's own borders slant
        auto lines = side.facing->lines(tolerances.gap, isRough);
        areCut &= lines.has_value();
        if (!lines) continue;
        for (FaceLine& line : *lines)
            ends.add(side.faces.nodeOf(line.face), *side.faces.all()[line.face], std::move(line.line),
                     {line.behind[0], line.behind[1]}, reach);
        side.ends = ends.take();
        areCut &= ends.cutAll();
    }

    std::vector<ZqOwned<zq_surface>> closing, made;
    for (const bool atEnd : {false, true}) {
        if (!closesEnds[atEnd] || chain.isClosed()) continue;
        const Point there = along.at(atEnd, JointOrder::Position)->place;
        Point mouth[2] = {there, there};
        for (const int i : {0, 1})
            if (const zq_surface* seam = sides[i].seam.get())
                zq_eval_srf_0(seam->u.start(), atEnd ? seam->v.end() : seam->v.start(), seam,
                              mouth[i].data());
        const qxLinear::Vector across = mouth[1] - mouth[0];
        const double share = std::clamp(dot(there - mouth[0], across) / across.length2(), 0., 1.);
        const Point middle = mouth[0] + across * (std::isfinite(share) ? share : 0);
        for (const Side& side : sides)
            if (ZqOwned<zq_surface> stitch =
                    side.seam ? stitchAt(*side.seam, atEnd, middle, tolerances.gap) : nullptr)
                closing.push_back(std::move(stitch));
    }
    for (Side& side : sides)
        if (side.seam) made.push_back(std::move(side.seam));
    if (!showAll(seams, std::move(made), "seam")) keepFirst(0, seams);
    if (!showAll(stitches, std::move(closing), "stitch")) keepFirst(0, stitches);
    std::vector<Dag_node*> results(seams.begin(), seams.end());
    results.insert(results.end(), stitches.begin(), stitches.end());
    gather(group, results, "autostitch", 1);
    showEnds(onFirst, std::move(sides[0].ends), trim);
    showEnds(onLast, std::move(sides[1].ends), trim);
    if (isRough) return HasTooManySpans;
    areCut &= !MO_leave_uncut(onFirst, tolerances) && !MO_leave_uncut(onLast, tolerances);
    return trim == EndTrim::Surfaces && !areCut ? IsNotTrimmed : 0;
}
