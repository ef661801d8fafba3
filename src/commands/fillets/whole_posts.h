// Who goes round a whole post goes on round all of it, though it gets more walls: a ring below it may become a rectangle.
#pragma once
#include <vector>

#include "commands/fillets/chain_results.h"

class WholePosts {
 public:
    using Walls = std::vector<Output<Dag_node*>>;
    /// Before a run changes them.
    explicit WholePosts(const Walls& walls);
    /// Sides with all former walls over a curve get those that have come over it. `below`: the curves of each wall; none where all belong
    /// together.
    void goOn(const Walls& walls, const std::vector<CurvesBelow>& below = {}) const;

 private:
    const Walls m_before;
    std::vector<Dag_node*> m_standing;
};
