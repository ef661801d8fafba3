/*
 * Builds a fillet between two sides that also touches a third set of faces, the bridge, then trims
 * the two sides and changes how the bridge is displayed. build() does the geometry and the
 * outputs, and run() passes its status on to drawBridge(). The display change is remembered in
 * drawn and drawnSo, so that a later run, an undo or leaving can take it back.
 */
#include "commands/construction/bridge_fillet.h"

#include <algorithm>
#include <cmath>

#include "commands/drawn_curves.h"
#include "commands/fillets/ends_at_fillets.h"
#include "commands/fillets/picked_side.h"
#include "commands/fillets/settings.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "nurbs/evaluate/places.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "shapes/fillets/ball_room.h"
#include "shapes/fillets/bridge.h"

namespace {

const CommandRow row(BridgeFillet::kNumber, kDrawsOnSurfaces, makeCommand<BridgeFillet>);

SurfaceEnds endsOn(const PickedSide& side, std::vector<FilletContact>& contacts, const FilletCover& cover,
                   int which, EndTrim trim, const Tolerances& tolerances, bool& areCut) {
    FilletEnds ends(tolerances);
    for (FilletContact& contact : contacts) {
        // Read before the contact is handed over: arguments are evaluated in no fixed order, so
        // its face might otherwise be read after the move.
        const int face = contact.face;
        ends.add(side.nodeOf(face), *side.faces()[face].face, std::move(contact), *cover.surface, which);
    }
    ends.addCovered(side, {&cover, 1}, which);
    SurfaceEnds taken = side.picked().inGiven(ends.take(trim), areCut);
    areCut &= ends.cutAll();
    return taken;
}

BridgeFillet::Status faultOf(const Patchwork& side) {
    if (side.faces.empty()) return BridgeFillet::NoSurfaces;
    return side.hasGaps ? BridgeFillet::IsInPieces : BridgeFillet::IsNotSmooth;
}

}  // namespace

template class CommandOf<BridgeFillet>;

/// Who has hidden it otherwise keeps it so.
void BridgeFillet::drawBridge(Bridge how) {
    std::vector<Dag_node*> now;
    if (how != Bridge::Stays) now.assign(bridge.begin(), bridge.end());
    // When nothing has changed the flags aren't touched, so what somebody has set by hand since
    // then survives another run.
    if (how == drawn && now == drawnSo) return;
    // With 0 it clears the flags of last time, so drawn and drawnSo may change only between the
    // two calls. Going from nodes A and B to B alone clears both and then sets B.
    const auto set = [&](int isOn) {
        if (drawn == Bridge::Stays) return;
        for (Dag_node* node : drawnSo)
            DU_set_dagnode_display_type(node, drawn == Bridge::Hides ? DU_INVISIBLE : DU_TEMPLATE, isOn);
    };
    set(0);
    drawn = how, drawnSo = std::move(now);
    set(1);
}

int BridgeFillet::run() {
    const int status = build();
    // These three statuses come with a fillet on show. After any other one the bridge gets its
    // former display back.
    drawBridge(status == 0 || status == IsNotTrimmed || status == HasTooManySpans ? shown : Bridge::Stays);
    return status;
}

int BridgeFillet::build() {
    PickedSide sides[] = {
        {first, false, tolerances}, {second, false, tolerances}, {bridge, false, tolerances}};
    for (const PickedSide& side : sides)
        if (!side.isUsable()) return faultOf(side.patchwork());
    std::array isTurned = MS_turned_to_ball({&sides[0].faces(), &sides[1].faces(), &sides[2].faces()});
    // A flip reverses what was found for the bridge: if that was to be turned already, it now
    // stays as picked.
    isTurned[2] ^= isFlipped;
    for (int i = 0; const auto* picked : {&first, &second, &bridge}) {
        if (isTurned[i]) sides[i] = PickedSide(*picked, true, tolerances);
        ++i;
    }

    BridgeOptions options;
    options.gap = tolerances.gap, options.angle = tolerances.angle;
    options.reach = std::max(tolerances.together, tolerances.gap);
    TouchingFillet made = MS_bridge_fillet(sides[0].faces(), sides[1].faces(), sides[2].faces(), options);
    if (!made.surface || !(from < to)) return NoFillet;
    // The trims need the whole surface, but the next line gives the original away to be cut down
    // to a part. The cover below points to this copy.
    const ZqOwned<zq_surface> whole(zq_srf_copy(made.surface.get()));
    show(fillet, MO_part_of_fillet(std::move(made.surface), from, to).release(), "fillet");
    std::vector<ZqOwned<zq_spline>> curves;
    if (showsContact && made.bridge) curves.push_back(std::move(made.bridge));
    if (!showAll(contact, std::move(curves), "bridge")) keepFirst(0, contact);
    std::vector<Dag_node*> results{fillet};
    results.insert(results.end(), contact.begin(), contact.end());
    gather(group, results, "fillet", 1);

    // A shortened fillet trims nothing: from 0.2 to 1 both ends stay empty, and showEnds() still
    // gets them.
    const bool isCut = trim != EndTrim::None && from <= 0 && to >= 1;
    const FilletCover cover{whole.get(), {!made.isClosed, !made.isClosed}};
    bool areCut = true;
    SurfaceEnds ends[2];
    for (int i = 0; isCut && i < 2; ++i)
        ends[i] = endsOn(sides[i], made.contacts[i], cover, i, trim, tolerances, areCut);
    ends[1] = MO_without_doubles(ends[0], std::move(ends[1]), tolerances.together);
    showEnds(onFirst, std::move(ends[0]), trim);
    showEnds(onSecond, std::move(ends[1]), trim);
    areCut &= !MO_leave_uncut(onFirst, tolerances) && !MO_leave_uncut(onSecond, tolerances);
    if (isCut && made.isRough) return HasTooManySpans;
    return trim == EndTrim::Surfaces && !areCut ? IsNotTrimmed : 0;
}

void BridgeFillet::forget(const void* record) {
    CommandOf::forget(record);
    // A node that is gone must not be left here, as the next drawBridge() would set flags on it.
    std::erase_if(drawnSo, [=](const Dag_node* node) { return node == record; });
}

void BridgeFillet::onLeaving() {
    if (!fillet || DAG_is_deleted(fillet)) drawBridge(Bridge::Stays);
}

int BridgeFillet::undo() {
    // Comes first, while drawnSo still tells which nodes to give their display back.
    drawBridge(Bridge::Stays);
    return CommandOf::undo();
}
