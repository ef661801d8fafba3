// Blend curves in files: each is a packet with its points, behind what these lie on and the node that shows it.
#include "construction/blends/blend_curves.h"

#include <algorithm>

#include "construction/blends/blend_moves.h"
#include "display/entities/displayables.h"
#include "files/native/history/dependents.h"
#include "files/native/history/points.h"
#include "files/native/interfaces.h"
#include "files/native/registry.h"

using Pt = MO_Blend_Curve_Pt;

namespace {

/// Of a part of a scene, what its points lie on has to be there whole. The node is an ordinary curve then.
bool isStored(const hpfWriteInterface& out, const MO_Blend_Curve& curve) {
    if (curve.node ? !out.io.isReferenceDefined(curve.node) : out.options.activeOnly) return false;
    return std::ranges::all_of(curve.points,
                               [&](const auto& point) { return isGroundStored(out.io, *point->place); });
}

void readCurve(hpfReadInterface& read) {
    const qx::Reference<MO_Blend_Curve> curve(new MO_Blend_Curve);
    curve->node = read.io.getReference<Dag_node>();
    bool isStale = false;
    read.io(isStale, *curve);
    for (size_t count = read.io.getCount(); count > 0; --count) {
        qx::Reference<qxDMD::Point> place;
        read.io(place);
        if (!place) return read.io.invalidPacket();
        curve->points.emplace_back(new Pt(curve.get(), place));
        read.io(*curve->points.back());
    }
    read.io.chunk();
    curve->plane = read.io.lookAtReference<VO_Displayable>();
    if (curve->plane && curve->plane->kind() != DISP_PLANE) curve->plane = nullptr;
    if (!MO_blend_curve_install(curve.get())) return read.io.invalidPacket();
    if (isStale) return curve->touch();
    MO_blend_note_place(*curve);  // older files don't tell
}
const hpfPacketKind curves("qx.ht.cmd.blendCurve", readCurve);

}  // namespace

void hpfStoreBlendCurve(hpfWriteInterface& out, MO_Blend_Curve& curve) {
    if (!isStored(out, curve)) return;
    out.io.startPacket(curves.name, &curve);
    out.io.writeReference(curve.node);
    out.io(curve.isStale(), curve);
    out.io(static_cast<uint64_t>(curve.points.size()));
    for (const auto& point : curve.points) out.io(point->place, *point);
    out.io.chunk();
    out.io.writeReference(out.io.isReferenceDefined(curve.plane) ? curve.plane : nullptr);
    out.io.endPacket();
}
