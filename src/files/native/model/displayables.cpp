// What users put onto a scene to measure by: points on curves and surfaces, so far. They stand behind what they rest on, in the
// order of their list.
#include "display/displayables.h"

#include <cmath>

#include "display/curve_points.h"
#include "display/surface_points.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

/// What makes a point. Curves go by the first parameter alone.
struct Place {
    int32_t kind = 0, curveNumber = 1;
    Dag_node* node = nullptr;
    MO_Curve_on_Surface* curve = nullptr;
    double u = 0, v = 0;
};

Place placeOf(const VO_Displayable& point) {
    Place place{.kind = point.kind(), .node = point.node, .curve = point.curve};
    if (point.kind() == DISP_SURFACE_POINT) {
        DISP_surface_point_uv(&point, &place.u, &place.v);
    } else {
        place.curveNumber = DISP_curve_point_number(&point);
        place.u = DISP_curve_point_parameter(&point);
    }
    return place;
}

/// Null where the file doesn't have what it rests on.
std::unique_ptr<VO_Displayable> newPoint(const Place& place) {
    if (!place.node || !std::isfinite(place.u) || !std::isfinite(place.v)) return nullptr;
    switch (place.kind) {
        case DISP_CURVE_POINT:
            return DISP_create_curve_point(place.node, place.u, place.curveNumber);
        case DISP_SURFACE_POINT:
            return DISP_create_surface_point(place.node, place.u, place.v);
        case DISP_COS_POINT:
            if (!place.curve || place.curve->surfaceNode != place.node) return nullptr;
            return DISP_create_cos_point(place.curve, place.u);
        default:
            return nullptr;
    }
}

void readPoint(hpfReadInterface& read) {
    Place place;
    read.io(place.kind, place.curveNumber, place.u, place.v);
    place.node = read.io.getReference<Dag_node>();
    place.curve = read.io.lookAtReference<MO_Curve_on_Surface>();
    auto point = newPoint(place);
    if (!point) return read.io.invalidPacket();
    std::array<uint32_t, 4> uuid{};
    read.io(point->layer, point->flags, point->name, uuid);
    point->flags &= DISP_INVISIBLE;
    point->uuid = qxOS::Uuid(uuid);
    DISP_add_stored(std::move(point));
}
const hpfPacketKind points("qx.ht.displayable", readPoint);

void writePoint(hpfWriteInterface& out, const VO_Displayable& point) {
    const Place place = placeOf(point);
    out.io.startPacket(points.name, &point);
    out.io(place.kind, place.curveNumber, place.u, place.v);
    out.io.writeReference(place.node);
    out.io.writeReference(place.curve);
    out.io(point.layer, point.flags & DISP_INVISIBLE, point.name, point.uuid.get());
    out.io.endPacket();
}

}  // namespace

void hpfStoreDisplayables(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.displayables) return;
    const auto isIn = [&](const void* ground) { return !ground || out.io.isReferenceDefined(ground); };
    for (const auto& each : universe.displayables->all)
        if (DISP_is_point(each->kind()) && !(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO) &&
            out.stores(each->node) && isIn(each->node) && isIn(each->curve))
            writePoint(out, *each);
}
