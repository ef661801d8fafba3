// Contacts in files: the places that commands read, on things that the file has by then.
#include <algorithm>
#include <limits>

#include "commands/command.h"
#include "files/native/history/paths.h"
#include "nurbs/records.h"
#include "scene/shapes/surface_curves.h"

namespace {

/// Trim edges have no packets: they go by their place among the faces, boundaries and edges of the surface.
struct EdgePlace {
    int32_t face = -1, boundary = 0, edge = 0;
};

template <class Visit>
void eachEdge(const Dag_node* node, Visit visit) {
    zq_face* const first = DAG_get_first_trim_region(node);
    EdgePlace place{0, 0, 0};
    for (zq_face* face = first; face; face = face->next == first ? nullptr : face->next, ++place.face) {
        place.boundary = 0;
        for (zq_boundary* b = face->outer; b;
             b = b->next == face->outer ? nullptr : b->next, ++place.boundary) {
            place.edge = 0;
            for (zq_tedge* edge = b->first; edge;
                 edge = edge->next == b->first ? nullptr : edge->next, ++place.edge)
                visit(place, edge);
        }
    }
}

}  // namespace

void fields(ioWriteContext& io, MoContact& contact) {
    const MO_CmdContact& what = contact.contact();
    EdgePlace place;
    if (what.edge)
        eachEdge(contact.node(), [&](const EdgePlace& at, const zq_tedge* edge) {
            if (edge == what.edge) place = at;
        });
    io(what.type, contact.isReversed(), what.curveNumber, what.value, what.min, what.max);
    io(place.face, place.boundary, place.edge);
    io.writeReference(contact.node());
    io.writeReference(what.curve);
    writePath(io, contact.instance().path());
    io.chunk();
    io(contact.trimStage());
}

void fields(ioWriteContext& io, DagNodeInstance& instance) {
    io.writeReference(instance.node());
    writePath(io, instance.path());
}
/// Invalid where the file doesn't have the way to it.
void fields(ioReadContext& io, DagNodeInstance& instance) {
    auto* node = io.getReference<Dag_node>();
    const auto path = readPath(io);
    instance =
        node && path ? DagNodeInstance(node, path->nodes.empty() ? nullptr : &*path) : DagNodeInstance();
}

MO_Curve_on_Surface* readOwnedCurve(ioReadContext& io) {
    auto* curve = io.lookAtReference<MO_Curve_on_Surface>();
    return curve && curve->surfaceNode ? curve : nullptr;
}

/// Invalid where the file doesn't have what it was on.
void fields(ioReadContext& io, MoContact& contact) {
    PickRecord record;
    MO_CmdContact& what = record.contact;
    EdgePlace place;
    io(what.type, record.reversed, what.curveNumber, what.value, what.min, what.max);
    io(place.face, place.boundary, place.edge);
    auto* node = io.getReference<Dag_node>();
    what.curve = io.lookAtReference<MO_Curve_on_Surface>();
    const auto path = readPath(io);
    int stage = std::numeric_limits<int>::max();  // older files only know the surface as it is
    io.chunk();
    io(stage);
    if (!node || !path) return;

    record.node = DagNodeInstance(node, path->nodes.empty() ? nullptr : &*path);
    switch (what.type) {
        case MO_CmdContact::AtU:
        case MO_CmdContact::AtV:
        case MO_CmdContact::FreeCurve:
            break;
        case MO_CmdContact::CurveOnSurface:
            if (!what.curve || what.curve->surfaceNode != node) return;
            break;
        case MO_CmdContact::TrimEdge:
            eachEdge(node, [&](const EdgePlace& at, zq_tedge* edge) {
                if (at.face == place.face && at.boundary == place.boundary && at.edge == place.edge)
                    what.edge = edge;
            });
            if (!what.edge) return;
            break;
        default:
            return;  // sections have no packets yet
    }
    contact = MoContact(record, std::max(stage, 0));
}
