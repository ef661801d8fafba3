#include "files/native/model/surface_curves.h"

#include <algorithm>
#include <utility>

#include "construction/trim_records.h"
#include "files/native/model/hangers.h"
#include "files/native/registry.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/surface_curves.h"

// ---- Curves on surface

template <class Io>
void fields(Io& io, MO_Curve_on_Surface& cos) {
    io(cos.flags, cos.displayValue, cos.precision, cos.points, cos.uvPoint, cos.trimStage);
}

namespace {

void freeCurve(MO_Curve_on_Surface* cos) {
    MO_cos_free(&cos);
}

void readCurve(hpfReadInterface& read) {
    MO_Curve_on_Surface* cos = MO_cos_alloc(nullptr);
    read.io.defineReference<freeCurve>(cos);
    cos->spline = read.zq.take<zq_spline>();
    read.io(*cos);
    cos->flags &= ~COS_LEAVING;
    readHangers(read, cos->hangers);
    if (!cos->spline) read.io.rejectPacket();
}
const hpfPacketKind curves("qx.ht.curveOnSurface", readCurve);

void writeCurve(hpfWriteInterface& out, const MO_Curve_on_Surface& cos) {
    out.zq.writeZQSpline(cos.spline);
    out.io.startPacket(curves.name, &cos);
    out.io.writeReference(cos.spline);
    out.io(cos);
    writeHangers(out, cos.hangers);
    out.io.endPacket();
}

}  // namespace

// ---- Trims

template <class Io>
void fields(Io& io, TrimEdgeRange& range) {
    io(range.low, range.high, range.increasing);
}
template <class Io>
void fields(Io& io, trim_selector::Edge& edge) {
    if constexpr (Io::isReading)
        edge.curve = io.template lookAtReference<MO_Curve_on_Surface>();
    else
        io.writeReference(edge.curve);
    io(edge.ranges);
}
template <class Io>
void fields(Io& io, trim_selector& selector) {
    io(selector.u, selector.v, selector.side, selector.stage, selector.edges);
}

namespace {

void freeTrims(Trim_info* trims) {
    delete trims;
}

void readTrims(hpfReadInterface& read) {
    auto* trims = new Trim_info;
    read.io.defineReference<freeTrims>(trims);
    trims->face = read.zq.take<zq_face>();
    read.io(trims->stageCount, trims->currentStage, trims->flags);
    while (read.io.getBool()) trims->stageFaces.push_back(read.zq.take<zq_face>());
    while (read.io.getBool()) {
        trims->selectors.push_back(std::make_unique<trim_selector>());
        read.io(*trims->selectors.back());
    }
}
const hpfPacketKind trims("qx.ht.trimInfo", readTrims);

void writeTrims(hpfWriteInterface& out, const Trim_info& info) {
    for (const zq_face* face : info.stageFaces) out.zq.writeZQFaceList(face);
    out.zq.writeZQFaceList(info.face);
    out.io.startPacket(trims.name, &info);
    out.io.writeReference(info.face);
    out.io(info.stageCount, info.currentStage, info.flags);
    for (const zq_face* face : info.stageFaces) {
        out.io(true);
        out.io.writeReference(face);
    }
    out.io(false);
    for (const auto& selector : info.selectors) out.io(true, *selector);
    out.io(false);
    out.io.endPacket();
}

}  // namespace

// ---- With the surface

void writeSurfaceCurves(hpfWriteInterface& out, const Spline_surface& surface) {
    for (const MO_Curve_on_Surface* cos = surface.curvesOnSurface; cos; cos = cos->next)
        writeCurve(out, *cos);
    if (surface.trimInfo) writeTrims(out, *surface.trimInfo);
}

void writeSurfaceCurveReferences(hpfWriteInterface& out, const Spline_surface& surface) {
    for (const MO_Curve_on_Surface* cos = surface.curvesOnSurface; cos; cos = cos->next) {
        out.io(true);
        out.io.writeReference(cos);
    }
    out.io(false);
    out.io.writeReference(surface.trimInfo.get());
}

void takeSurfaceCurves(hpfReadInterface& read, Spline_surface& surface) {
    MO_Curve_on_Surface* last = nullptr;
    while (read.io.getBool()) {
        auto* cos = read.io.takeReference<MO_Curve_on_Surface>();
        if (!cos) continue;
        (last ? last->next : surface.curvesOnSurface) = cos;
        cos->prev = last;
        last = cos;
    }
    surface.trimInfo.reset(read.io.takeReference<Trim_info>());
    if (!surface.trimInfo) return;
    // A damaged file can name curves that lie elsewhere, or that nobody keeps.
    for (const auto& selector : surface.trimInfo->selectors)
        std::erase_if(selector->edges, [&](const trim_selector::Edge& edge) {
            const MO_Curve_on_Surface* cos = surface.curvesOnSurface;
            while (cos && cos != edge.curve) cos = cos->next;
            return !cos;
        });
}
