// What lines tell of the sections that they lead from rib to rib.
#pragma once
#include <Eigen/Core>

namespace curvenet {

/// Between ribs a section is first mixed from these. By what lines are off that, it then moves as a whole.
class LedSections {
 public:
    struct Ribs {
        Eigen::MatrixXd crossings;  ///< three numbers for each line, a column for each rib
        Eigen::Matrix3Xd centres;
        Eigen::Matrix3d spread;  ///< of their places, about these
        double size;
        bool areLevel = false;  ///< in parallel planes
    };
    enum class How {
        Between,   ///< as from the first rib to the last one, and no more
        Changing,  ///< like that, and besides as when moving
        Moving,    ///< and growing and turning
        Growing    ///< and moving, without a turn
    };
    LedSections(const Ribs& ribs, How how);

    /// From 1, where the centres of sections lie on a line, to 0, where that bends by much of their radius.
    double straightness() const { return m_straightness; }
    /// By how much sections move in each way. `off` has a row for each place along the lines, and keeps what these don't agree on.
    Eigen::MatrixXd lead(Eigen::MatrixXd& off) const;

    static constexpr int kChanges = 2, kMoves = 7;
    using Ways = Eigen::Matrix<double, 3, kChanges + kMoves>;
    /// How a place moves in each way. It has a column for each rib.
    Ways waysOf(const Eigen::Matrix3Xd& places) const;

 private:
    void leadAlone(const Eigen::Matrix<double, 3, kMoves>& moves);

    Eigen::Vector3d m_up, m_middle;
    double m_size, m_straightness;
    bool m_risesAlike;       ///< everywhere, as between level ribs: also where both lie at one height
    Eigen::MatrixXd m_ways;  ///< of the crossings
    Eigen::MatrixXd m_byChanges, m_byMoves;  ///< what is off, times these, tells by how much
};

}  // namespace curvenet
