#include "construction/contacts/copied_contacts.h"

#include <algorithm>
#include <vector>

#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/copies/copied_places.h"
#include "scene/shapes/surface_curves.h"

namespace {

std::vector<zq_tedge*> edgesOf(const Dag_node* surface) {
    std::vector<zq_tedge*> edges;
    zq_for_ring_edges(DAG_get_first_trim_region(surface), [&](zq_tedge* edge) { edges.push_back(edge); });
    return edges;
}
zq_tedge* sameEdge(zq_tedge* edge, const Dag_node* original, const Dag_node* copy) {
    const std::vector<zq_tedge*> from = edgesOf(original), to = edgesOf(copy);
    const auto place = static_cast<size_t>(std::ranges::find(from, edge) - from.begin());
    return place < to.size() ? to[place] : nullptr;
}

}  // namespace

MoContact MO_contact_on_copy(const MoContact& contact, const CopiedPlaces& copied) {
    PickRecord record{contact.contact(), copied.onCopy(contact.instance()), contact.isReversed()};
    const Dag_node* const copy = record.node.node();
    if (auto& curve = record.contact.curve) curve = MO_curve_on_copy(curve, copy);
    if (auto& edge = record.contact.edge) edge = sameEdge(edge, contact.node(), copy);
    return MoContact(record, contact.trimStage());
}
