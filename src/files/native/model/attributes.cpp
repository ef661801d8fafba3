// What curves and surfaces were built as: the lists of attribute records on their first control nodes.
#include "base/os/memory.h"
#include "files/native/interfaces.h"
#include "files/native/model/hangers.h"
#include "scene/described/curve_attributes.h"
#include "scene/hanging/hangers.h"

template <class Io>
void fields(Io& io, Keypoint& k) {
    io("position", k.position);
    io("id", k.id);
    io("flags", k.flags);
    io("display", k.display);
}
template <class Io>
void fields(Io& io, ArcFields& a) {
    io("planeHeight", a.planeHeight);
    io("radius", a.radius);
    io("sweep", a.sweep);
    io("centre", a.centre);
    io("start", a.start);
    io("end", a.end);
    io("normal", a.normal);
    io("planarCentre", a.planarCentre);
    io("planarStart", a.planarStart);
    io("planarEnd", a.planarEnd);
    io("planarMatrix", a.planarMatrix);
}
template <class Io>
void fields(Io& io, LineFields& l) {
    io("first", l.first);
    io("second", l.second);
}
template <class Io>
void fields(Io& io, ConicFields& c) {
    io("coefficients", c.coefficients);
    io("height", c.height);
    io("planarStart", c.planarStart);
    io("planarEnd", c.planarEnd);
    io("planarCentre", c.planarCentre);
    io("matrix", c.matrix);
    io("form", c.form);
    io("centre", c.centre);
    io("majorEnd", c.majorEnd);
    io("minorEnd", c.minorEnd);
    io("oppositeMajor", c.oppositeMajor);
    io("oppositeMinor", c.oppositeMinor);
    io("start", c.start);
    io("end", c.end);
    io("sweep", c.sweep);
}
template <class Io>
void fields(Io& io, PlaneFields& p) {
    io("coefficients", p.coefficients);
    io("centre", p.centre);
    io("length", p.length);
    io("word2", p.word2);
}
template <class Io>
void fields(Io&, GeneralFields&) {}
template <class Io>
void fields(Io& io, RevolvedFields& r) {
    io("startAngle", r.startAngle);
    io("endAngle", r.endAngle);
}
template <class Io>
void fields(Io& io, CentreRadiusFields& c) {
    io("radius", c.radius);
    io("centre", c.centre);
}
template <class Io>
void fields(Io& io, RectangleFields& r) {
    io("centre", r.centre);
    io("edges", r.edges);
}

namespace {

/// A free curve brings its own spline, unless it is the one that it hangs on.
void writeOwn(hpfWriteInterface& out, const CurveFields& curve) {
    out.zq.writeZQSpline(curve.spline);
    out.io.writeReference(curve.spline);
    out.io(curve.form, curve.word2);
}
void readOwn(hpfReadInterface& read, CurveFields& curve) {
    curve.spline = read.zq.take<zq_spline>();
    read.io(curve.form, curve.word2);
}
template <class Fields>
void writeOwn(hpfWriteInterface& out, const Fields& own) {
    out.io(own);
}
template <class Fields>
void readOwn(hpfReadInterface& read, Fields& own) {
    read.io(own);
}

/// Calls the function with the record's own fields.
template <class... Records, class Record, class Visit>
void visitAs(Record* record, Visit visit) {
    const auto tryAs = [&]<class Known>(Known*) {
        if (auto* known = dynamic_cast<Known*>(record))
            visit(static_cast<typename Known::OwnFields&>(*known));
    };
    (tryAs(static_cast<Records*>(nullptr)), ...);
}
template <class Visit>
void visitOwnFields(Attributes* record, Visit visit) {
    visitAs<ArcAttributes, AxisAttributes, ConicAttributes, CurveAttributes, LineAttributes, PlaneAttributes,
            GeneralAttributes, RevolvedAttributes, CentreRadiusAttributes, RectangleAttributes>(record,
                                                                                                visit);
}

void writeList(hpfWriteInterface& out, const void* data) {
    for (auto* record = static_cast<const Attributes*>(data); record; record = record->next) {
        out.io(true, record->kind, record->second, record->word);
        for (const Keypoint* point = record->keyPoints; point; point = point->next) out.io(true, *point);
        out.io(false);
        visitOwnFields(const_cast<Attributes*>(record), [&](const auto& own) { writeOwn(out, own); });
    }
    out.io(false);
}

void* readList(hpfReadInterface& read) {
    Attributes *first = nullptr, *last = nullptr;
    while (read.io.getBool()) {
        int32_t kind = 0, second = 0;
        read.io(kind, second);
        Attributes* record = MO_alloc_attribute(kind, second);
        if (!record) {  // a kind that this version doesn't know: where its fields end can't be told
            read.io.rejectPacket();
            break;
        }
        (last ? last->next : first) = record;
        record->prev = last;
        last = record;
        read.io(record->word);
        for (Keypoint* lastPoint = nullptr; read.io.getBool();) {
            auto* point = qx::newRecord<Keypoint>();
            (lastPoint ? lastPoint->next : record->keyPoints) = point;
            point->prev = lastPoint;
            lastPoint = point;
            read.io(*point);
        }
        visitOwnFields(record, [&](auto& own) { readOwn(read, own); });
    }
    return first;
}

const hpfHangerKind attributes(HL_ATTRIBUTES, writeList, readList);

}  // namespace
