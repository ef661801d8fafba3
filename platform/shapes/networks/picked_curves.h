// Curves as users picked them. A network is the same in whatever order and directions they did.
#pragma once
#include <span>
#include <vector>

#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

class PickedCurves {
 public:
    explicit PickedCurves(std::span<const NetworkCurve> picked);

    std::vector<Source> sources;  ///< those that can be used, as their places alone order and turn them
    std::vector<int> numbers;     ///< of each, as it was picked

    /// Names stretches as curves were drawn, and has faces and edges follow each other as these do.
    void tell(std::vector<NetworkFace>& faces, std::vector<NetworkEdge>* edges) const;

 private:
    std::vector<ZqOwned<zq_spline>> m_turned;
    std::vector<char> m_isTurned;  ///< of each that was picked
};

}  // namespace curvenet
