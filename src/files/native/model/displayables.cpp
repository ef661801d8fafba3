// What users put onto a scene to measure by: points on curves and surfaces, and checks between surfaces. They stand behind what
// they rest on, in the order of their list.
#include "display/entities/displayables.h"

#include <algorithm>
#include <cmath>

#include "commands/command.h"
#include "display/continuity_checks.h"
#include "display/entities/curve_points.h"
#include "display/entities/surface_points.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

// ---- What makes one of each kind. Readers answer null where the file doesn't have what it rests on.

void writePoint(hpfWriteInterface& out, const VO_Displayable& point) {
    int32_t curveNumber = 1;
    double u = 0, v = 0;  // curves go by the first parameter alone
    if (point.kind() == DISP_SURFACE_POINT) {
        DISP_surface_point_uv(&point, &u, &v);
    } else {
        curveNumber = DISP_curve_point_number(&point);
        u = DISP_curve_point_parameter(&point);
    }
    out.io(curveNumber, u, v);
    out.io.writeReference(point.node);
    out.io.writeReference(point.curve);
}

std::unique_ptr<VO_Displayable> readPoint(hpfReadInterface& read, int kind) {
    int32_t curveNumber = 0;
    double u = 0, v = 0;
    read.io(curveNumber, u, v);
    auto* node = read.io.getReference<Dag_node>();
    auto* curve = read.io.lookAtReference<MO_Curve_on_Surface>();
    if (!node || !std::isfinite(u) || !std::isfinite(v)) return nullptr;
    if (kind == DISP_SURFACE_POINT) return DISP_create_surface_point(node, u, v);
    if (kind == DISP_CURVE_POINT) return DISP_create_curve_point(node, u, curveNumber);
    return curve && curve->surfaceNode == node ? DISP_create_cos_point(curve, u) : nullptr;
}

void writeCheck(hpfWriteInterface& out, const DISP_ContinuityCheck& check) {
    const MS_CheckSettings& settings = check.settings;
    out.io(check.contacts()[0], check.contacts()[1], settings.angles, settings.curvatures, settings.inSpan);
}

/// It has looked at nothing yet.
std::unique_ptr<VO_Displayable> readCheck(hpfReadInterface& read) {
    constexpr int kMostInSpan = 100;
    MoContact first, second;
    MS_CheckSettings settings;
    read.io(first, second, settings.angles, settings.curvatures, settings.inSpan);
    settings.inSpan = std::clamp(settings.inSpan, 0, kMostInSpan);
    if (!first.isOnSurface() || !second.isOnSurface()) return nullptr;
    return std::make_unique<DISP_ContinuityCheck>(first, second, settings);
}

// ---- What all have

void readDisplayable(hpfReadInterface& read) {
    int32_t kind = 0;
    read.io(kind);
    std::unique_ptr<VO_Displayable> displayable;
    if (DISP_is_point(static_cast<DISP_Kind>(kind))) displayable = readPoint(read, kind);
    if (kind == DISP_CONTINUITY_CHECK) displayable = readCheck(read);
    if (!displayable) return read.io.invalidPacket();
    std::array<uint32_t, 4> uuid{};
    read.io(displayable->layer, displayable->flags, displayable->name, uuid);
    displayable->flags &= DISP_INVISIBLE;
    displayable->uuid = qxOS::Uuid(uuid);
    DISP_add_stored(std::move(displayable));
}
const hpfPacketKind displayables("qx.ht.displayable", readDisplayable);

void write(hpfWriteInterface& out, const VO_Displayable& displayable) {
    out.io.startPacket(displayables.name, &displayable);
    out.io(int32_t{displayable.kind()});
    if (displayable.kind() == DISP_CONTINUITY_CHECK)
        writeCheck(out, static_cast<const DISP_ContinuityCheck&>(displayable));
    else
        writePoint(out, displayable);
    out.io(displayable.layer, displayable.flags & DISP_INVISIBLE, displayable.name, displayable.uuid.get());
    out.io.endPacket();
}

}  // namespace

void hpfStoreDisplayables(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.displayables) return;
    const auto isIn = [&](const Dag_node* node, const MO_Curve_on_Surface* curve) {
        return out.stores(node) && out.io.isReferenceDefined(node) &&
               (!curve || out.io.isReferenceDefined(curve));
    };
    for (const auto& each : universe.displayables->all)
        if (!(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO) && isIn(each->node, each->curve) &&
            (!each->otherNode || isIn(each->otherNode, each->otherCurve)))
            write(out, *each);
}

/// The surfaces are as they will be.
bool SR_prepareDisplayables(SR_WireFileAttributes&) {
    for (DISP_ContinuityCheck* check : DISP_all_continuity_checks()) check->evaluate();
    return true;
}
