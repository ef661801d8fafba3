#include "scene/places/place_on_node.h"

#include "scene/places/drawn_space.h"

using qxLinear::AffineMatrix;

PlaceOnNode::PlaceOnNode(const Dag_node* node, const ShapePlace& place)
    : ShapePlace(place), m_drawnToOwn(MO_drawn_to_own(node)) {}

void PlaceOnNode::moveWith(const Dag_node* node, bool isOnSurface) {
    const AffineMatrix now = MO_drawn_to_own(node);
    if (now == m_drawnToOwn) return;
    // What was pressed flat has no way back: the parameters have to do.
    if (const auto back = m_drawnToOwn.inverse()) move(*back * now, isOnSurface);
    m_drawnToOwn = now;
}

bool PlaceOnNode::isOn(const Dag_node* node, const zq_ob* shape, const zq_surface* under) const {
    PlaceOnNode now = *this;
    now.moveWith(node, under);
    return now.ShapePlace::isOn(shape, under);
}

bool PlaceOnNode::follow(const Dag_node* node, const zq_ob* shape, bool corresponds,
                         const zq_surface* under) {
    moveWith(node, under);
    return ShapePlace::follow(shape, corresponds, under);
}
