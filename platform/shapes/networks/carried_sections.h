// A section that is carried round a ring, as that of a frame or a funnel.
#pragma once
#include <Eigen/Core>

#include "shapes/networks/grid.h"

namespace curvenet {

/// What tells between lines how their section stands there.
enum class StandsBy {
    Ribs,     ///< their places alone: a section is mixed from these
    Normals,  ///< and the surface between them, on which it stands, however that leans
    Space     ///< and what it is in space, as where it stands upright all round
};

class CarriedSections {
 public:
    /// `crossings`: three numbers for each line, a column for each rib and one for their normals.
    CarriedSections(const Eigen::MatrixXd& crossings, StandsBy by, double size);
    /// The same sections, with their crossings as these are seen from elsewhere.
    CarriedSections seenAs(const Eigen::MatrixXd& crossings) const {
        return {crossings, m_by, m_size, m_ofNormals};
    }

    /// By how much the section moves in each way. `off` has a row for each place along the lines, and keeps what these don't agree on.
    Eigen::MatrixXd lead(Eigen::MatrixXd& off) const;
    /// By how much lines move with the section.
    Eigen::MatrixXd movedBy(const Eigen::MatrixXd& led) const { return led * m_ways.transpose(); }
    /// How a place moves in each way. It has a column for each rib, and one for their normals.
    Eigen::MatrixXd waysOf(const Eigen::Matrix3Xd& places) const;

 private:
    CarriedSections(const Eigen::MatrixXd& crossings, StandsBy by, double size, double ofNormals);

    StandsBy m_by;
    double m_size, m_ofNormals;
    Eigen::MatrixXd m_ways;  ///< of the crossings
    Eigen::MatrixXd m_byOff;
};

/// Sections that lead from ring to ring become surfaces where they agree on how they stand. False where they don't.
bool carrySections(Graph& graph, const Grid& grid, double gap);

}  // namespace curvenet
