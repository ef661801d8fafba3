// Who goes round a whole post goes on round all of it, though it gets more walls: a ring below it may become a rectangle.
#pragma once
#include <vector>

#include "commands/fillets/chain_results.h"

/// A kind that goes between sides of several surfaces.
class GoesBetweenSides {
 public:
    using Side = std::vector<Input<Dag_node*>>;
    virtual std::vector<Side*> sides() = 0;

 protected:
    ~GoesBetweenSides() = default;
};

class WholePosts {
 public:
    using Walls = std::vector<Output<Dag_node*>>;
    /// Before a run changes them.
    explicit WholePosts(const Walls& walls);
    /// Sides with all former walls over a curve get those that have come over it.
    void goOn(const ResultsAlongCurves& along, const Walls& walls) const;

 private:
    const Walls m_before;
    std::vector<Dag_node*> m_standing;
};
