// Between the ends of a side, its field follows what lies opposite.
#pragma once
#include <Eigen/Core>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Conditions on some of the numbers of all crossings, in ascending order: the products times these are to be what is right.
struct FaceBlock {
    std::vector<int> numbers;
    Eigen::MatrixXd products;
    Eigen::VectorXd right;
    double off = 0;  ///< by how much the numbers that are there miss them, in doubts
};
/// `units`: of the numbers of a shape. Nothing for faces with other than four sides.
FaceBlock blockOfOppositeSides(const Graph& graph, const Face& face, const double* units);
/// Where opposite sides are long and near, they know all along how the face lies: so far their tilts follow that.
void followOppositeSides(Graph& graph);

}  // namespace curvenet
