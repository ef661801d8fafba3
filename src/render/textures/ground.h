// What an image lies on, pixel by pixel.
#pragma once
#include <memory>

#include "render/textures/prepared.h"

struct Dag_node;

class AR_Ground {
 public:
    virtual ~AR_Ground() = default;
    /// Where the pixel lies in the world. `right` and `up` lead from its middle to other places in it, from -0.5 to 0.5. False
    /// where there is nothing.
    virtual bool spotOf(int column, int row, double right, double up, AR_Spot& spot) const = 0;
};

/// For an image of `size` pixels each way, the lowest row first. Null for nodes that no image lies on.
std::unique_ptr<const AR_Ground> AR_ground(const Dag_node* node, int size);
