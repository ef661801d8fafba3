// A user drags one curve of a network, and the others follow: all of them go on crossing each other.
#pragma once
#include <memory>
#include <vector>

#include "commands/surfaces/curve_network.h"
#include "shapes/networks/dragged_curve.h"

class NetworkDrag {
 public:
    /// As the curves are now. Those on surfaces stay, and so does what is no node of its own.
    NetworkDrag(const CurveNet& net, const Dag_node* dragged);

    /// After each move of the dragged curve's control points. False, and nothing follows, when there are more or fewer of them than
    /// before, or none of the network's.
    bool follow();

 private:
    std::vector<MoContact> m_curves;
    size_t m_dragged = 0;
    std::unique_ptr<DraggedCurve> m_drag;
};
