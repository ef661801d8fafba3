// A place on what a node holds. When that takes over a transform, all of it moves in the node's own space, and symmetric shapes come to lie
// where they lay before: the place moves with them, and doesn't look for itself elsewhere.
#pragma once
#include <vector>

#include "base/linear/matrix.h"
#include "shapes/regions/shape_place.h"

struct Dag_node;

/// While one lives, the node's shape is known to stay what it is and to get other parameters: places on it that hear of a change
/// stay in space, where they would go by their parameters.
class OtherParameters {
 public:
    explicit OtherParameters(const Dag_node* node);
    ~OtherParameters();
    OtherParameters(const OtherParameters&) = delete;
    OtherParameters& operator=(const OtherParameters&) = delete;

 private:
    const Dag_node* m_outer;
};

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

/// Places that edits took away, the last one at the end. An undo finds them on the shape that it brings back, and a redo those that
/// the undo took.
class LeftPlaces {
 public:
    void add(const PlaceOnNode& place);
    /// Exchanges the place for one of them that is on the shape. False when none is.
    bool takeBack(PlaceOnNode& place, const Dag_node* node, const zq_ob* shape, const zq_surface* under);
    void clear() { m_places.clear(); }

 private:
    std::vector<PlaceOnNode> m_places;
};
