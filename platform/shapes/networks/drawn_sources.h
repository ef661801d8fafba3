// Those of a network's curves that can be used.
#pragma once
#include <span>
#include <vector>

#include "nurbs/curves/knots.h"
#include "shapes/networks/curve_network.h"
#include "shapes/networks/graph.h"

namespace curvenet {

struct DrawnSources {
    std::vector<Source> sources;
    std::vector<int> numbers;  ///< of the curves that they are

    explicit DrawnSources(std::span<const NetworkCurve> curves) {
        for (const NetworkCurve& curve : curves)
            if (nurbs::isSound(curve.curve) && curve.curve->dim == 3) {
                sources.push_back({curve.curve, curve.neighbour, curve.isCrease, curve.isTangent});
                numbers.push_back(static_cast<int>(&curve - curves.data()));
            }
    }
};

}  // namespace curvenet
