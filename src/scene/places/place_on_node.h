// A place on what a node holds. When that takes over a transform, all of it moves in the node's own space, and symmetric shapes come to lie
// where they lay before: the place moves with them, and doesn't look for itself elsewhere.
#pragma once
#include "base/linear/matrix.h"
#include "shapes/regions/shape_place.h"

struct Dag_node;

class PlaceOnNode : public ShapePlace {
 public:
    PlaceOnNode() = default;
    PlaceOnNode(const Dag_node* node, const ShapePlace& place);

    // The same questions as of any place, on the shape as the node holds it now

    bool isOn(const Dag_node* node, const zq_ob* shape, const zq_surface* under = nullptr) const;
    bool follow(const Dag_node* node, const zq_ob* shape, bool corresponds = false,
                const zq_surface* under = nullptr);

    bool operator==(const PlaceOnNode&) const = default;

 private:
    void moveWith(const Dag_node* node, bool isOnSurface);

    qxLinear::AffineMatrix m_drawnToOwn;  ///< when the place was noted
};
