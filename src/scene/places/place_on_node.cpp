/*
 * Lets a place on a shape survive when a node's transform goes into its geometry. Each place keeps
 * the drawn-to-own matrix it was noted under; moveWith carries it over by the difference before
 * ShapePlace is asked.
 */
#include "scene/places/place_on_node.h"

#include <algorithm>
#include <utility>

#include "scene/places/drawn_space.h"

using qxLinear::AffineMatrix;

static const Dag_node* withOtherParameters = nullptr;

// The former node is kept and put back by the destructor, so these objects can be nested.
OtherParameters::OtherParameters(const Dag_node* node) : m_outer(std::exchange(withOtherParameters, node)) {}
OtherParameters::~OtherParameters() {
    withOtherParameters = m_outer;
}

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
    // Moves a copy, as asking must not change the place.
    now.moveWith(node, under);
    return now.ShapePlace::isOn(shape, under);
}

bool PlaceOnNode::follow(const Dag_node* node, const zq_ob* shape, bool corresponds,
                         const zq_surface* under) {
    moveWith(node, under);
    if (node && node == withOtherParameters && !under) return stay(shape);
    return ShapePlace::follow(shape, corresponds, under);
}

void LeftPlaces::add(const PlaceOnNode& place) {
    constexpr size_t kMost = 100;
    // At 100 places the oldest goes to make room.
    if (m_places.size() == kMost) m_places.erase(m_places.begin());
    m_places.push_back(place);
}

bool LeftPlaces::takeBack(PlaceOnNode& place, const Dag_node* node, const zq_ob* shape,
                          const zq_surface* under) {
    const auto was = [&](const PlaceOnNode& left) { return left.isOn(node, shape, under); };
    // Searched from the end, so the latest fitting place wins.
    const auto found = std::find_if(m_places.rbegin(), m_places.rend(), was);
    if (found == m_places.rend()) return false;
    // The slot takes the given place in exchange, ready for the opposite step.
    std::swap(*found, place);
    return true;
}
