#include "files/native/model/surface_curves.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/registry.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"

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
    if (!cos->spline || !makeSpatial(cos->spline)) read.io.rejectPacket();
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
    std::unordered_set<const MO_Curve_on_Surface*> own;
    for (const MO_Curve_on_Surface* cos = surface.curvesOnSurface; cos; cos = cos->next) own.insert(cos);
    for (const auto& selector : surface.trimInfo->selectors) {
        std::erase_if(selector->edges,
                      [&](const trim_selector::Edge& edge) { return !own.contains(edge.curve); });
        for (trim_selector::Edge& edge : selector->edges) edge.course = MO_trim_course(*edge.curve);
    }
}

// ---- Divides

namespace {

const MO_Curve_on_Surface* readCurveIn(hpfReadInterface& read, const Dag_node* node) {
    const auto* curve = read.io.lookAtReference<MO_Curve_on_Surface>();
    return curve && curve->surfaceNode == node ? curve : nullptr;
}

void readPiece(hpfReadInterface& read, const Dag_node* divided, TrimDivideMap& piece) {
    piece.node = read.io.getReference<Dag_node>();
    while (read.io.getBool()) {
        const auto* curve = readCurveIn(read, divided);
        const auto* counterpart = readCurveIn(read, piece.node);
        if (curve && counterpart)
            piece.curves.emplace(const_cast<MO_Curve_on_Surface*>(curve),
                                 const_cast<MO_Curve_on_Surface*>(counterpart));
    }
}

void readDivides(hpfReadInterface& read) {
    const auto* node = read.io.getReference<Dag_node>();
    const Trim_info* trims = node ? DAG_get_trim_face(node) : nullptr;
    while (trims && read.io.getBool()) {
        uint32_t selector = 0;
        TrimDivideList list;
        read.io(selector, list.valid);
        while (read.io.getBool()) readPiece(read, node, list.pieces.emplace_back());
        std::erase_if(list.pieces, [](const TrimDivideMap& piece) { return !piece.node; });
        if (selector >= trims->selectors.size()) return read.io.rejectPacket();
        trims->selectors[selector]->divides = std::make_unique<TrimDivideList>(std::move(list));
    }
}
const hpfPacketKind divides("qx.ht.trimDivides", readDivides);

}  // namespace

void writeDivides(hpfWriteInterface& out, const Dag_node* node) {
    const auto selectors = MO_trim_record_selectors(DAG_get_trim_face(node));
    if (std::ranges::none_of(selectors, [](const auto& selector) { return selector->divides != nullptr; }))
        return;
    out.io.startPacket(divides.name, nullptr);
    out.io.writeReference(node);
    for (uint32_t i = 0; i < selectors.size(); ++i) {
        TrimDivideList* const list = selectors[i]->divides.get();
        if (!list) continue;
        out.io(true, i, list->valid);
        for (TrimDivideMap& piece : list->pieces) {
            out.io(true);
            out.io.writeReference(piece.node);
            for (const auto& [curve, counterpart] : MO_trim_map_merge_pending(piece)) {
                out.io(true);
                out.io.writeReference(curve);
                out.io.writeReference(counterpart);
            }
            out.io(false);
        }
        out.io(false);
    }
    out.io(false);
    out.io.endPacket();
}
