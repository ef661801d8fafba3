// The geometry records of curves, surfaces, faces and shells. The kernel's packets stand before them.
#include "scene/shapes/geometry.h"

#include <utility>

#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/model/surface_curves.h"
#include "files/native/registry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

namespace {

// The reader and the writer share this list, so a field added here goes both ways.
template <class Io>
void recordFields(Io& io, Spline_surface& ss) {
    io("precisionU", ss.precisionU);
    io("precisionV", ss.precisionV);
    io("drawFlags", ss.drawFlags);
    io("tangentLocked", ss.tangentLocked);
    io("switches", ss.switches);
}

// The step to the next record comes before the free, as the link lies in the record being freed.
void freeRecords(Spline_surface* ss) {
    while (ss) DAG_free_spline_surface(nullptr, std::exchange(ss, ss->next));
}

// Takes the parts in the order in which writeRecords puts them into the packet: geometry, next
// record, fields, surface curves, hangers. A change to one needs the same change to the other.
void readRecord(hpfReadInterface& read) {
    auto* ss = DAG_new_spline_surface();
    read.io.defineReference<freeRecords>(ss);
    ss->geometry = read.zq.take<zq_ob>();
    // The next record must already have been read, which is why the writer starts at the end. For
    // a chain A, B, C the file holds C, B, A, and A takes B with C already behind it.
    ss->next = read.io.takeReference<Spline_surface>();
    if (ss->next) ss->next->prev = ss;
    recordFields(read.io, *ss);
    takeSurfaceCurves(read, *ss);
    readHangers(read, ss->hangers);
}
const hpfPacketKind records("qx.ht.splineSurface", readRecord);

/// The last one first: each owns those behind it.
void writeRecords(hpfWriteInterface& out, Dag_node* node) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    while (ss && ss->next) ss = ss->next;
    for (; ss; ss = ss->prev) {
        out.zq.writePF(ss->geometry);
        // Written before the packet starts, like the geometry above; the packet itself then holds
        // references to them.
        writeSurfaceCurves(out, *ss);
        out.io.startPacket(records.name, ss);
        out.io.writeReference(ss->geometry);
        out.io.writeReference(ss->next);
        recordFields(out.io, *ss);
        writeSurfaceCurveReferences(out, *ss);
        writeHangers(out, ss->hangers);
        out.io.endPacket();
    }
}

// A face expects splines, like the curves. Any type not named here counts as a surface, so a new
// type in the list of node contents below may need its own case.
ZqKind kindOn(uint32_t type) {
    if (type == DAG_SHELL) return ZqKind::Shell;
    return type == DAG_CURVE || type == DAG_CURVE_2 || type == DAG_FACE ? ZqKind::Spline : ZqKind::Surface;
}

}  // namespace

// Converts a spline or surface in place if needed, then tests it again, because only the result
// decides. Other kinds, such as shells, pass unchanged.
bool makeSpatial(zq_ob* geometry) {
    const auto isSpatial = [](const auto* object) { return object->dim == 3 && object->rational == 1; };
    if (geometry->kind == ZqKind::Spline) {
        auto* spline = static_cast<zq_spline*>(geometry);
        if (!isSpatial(spline)) DAG_prepare_zq_spline(spline);
        return isSpatial(spline);
    }
    if (geometry->kind == ZqKind::Surface) {
        auto* surface = static_cast<zq_surface*>(geometry);
        if (!isSpatial(surface)) DAG_prepare_zq_surface(surface);
        return isSpatial(surface);
    }
    return true;
}

namespace {

// Only a face may have more than one record: two splines fit a face but not a curve node. An empty
// chain fits nothing. Records checked before a failing one may already have been converted.
bool isFitFor(const Dag_node* node, Spline_surface* ss) {
    const uint32_t type = DAG_get_type(node);
    if (!ss || (ss->next && type != DAG_FACE)) return false;
    for (; ss; ss = ss->next)
        if (!ss->geometry || ss->geometry->kind != kindOn(type) || !makeSpatial(ss->geometry)) return false;
    return true;
}

/// What doesn't fit stays where it is until the file is read: other packets may still look at it.
void* takeRecords(hpfReadInterface& read, Dag_node* node) {
    const uint32_t id = read.io.readReferenceId();
    auto* first = read.io.lookAtReferenceDefinition<Spline_surface>(id);
    // The chain is only looked at until it has passed the check, and ownership moves with the take
    // that follows.
    if (!isFitFor(node, first) || !read.io.takeReferenceDefinition<Spline_surface>(id)) return nullptr;
    for (Spline_surface* ss = first; ss; ss = ss->next)
        MO_cos_list_set_surface_node(ss->curvesOnSurface, node);
    // Files may hold shells that share a surface. The reader has a share of each until all is read.
    if (DAG_get_type(node) == DAG_SHELL) TR_own_surfaces(static_cast<zq_shell*>(first->geometry), 1);
    return first;
}

const hpfNodeContents geometry({DAG_CURVE, DAG_SURFACE, DAG_FACE, DAG_SURFACE_WITH_CURVES,
                                DAG_SURFACE_TRIMMED, DAG_CURVE_2, DAG_SHELL},
                               writeRecords, takeRecords);

}  // namespace
