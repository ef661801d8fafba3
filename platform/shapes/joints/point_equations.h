// Least squares for the moves of points of which only those with near numbers have something to do with each other.
#pragma once
#include <Eigen/Dense>
#include <vector>

class PointEquations {
 public:
    /// Numbers of points that belong together differ by at most `reach`.
    PointEquations(int points, int reach);

    /// Conditions that are off by so much, and change by so much with the coordinates of these points. Points below 0 don't move.
    void add(const std::vector<int>& points, const Eigen::MatrixXd& changes, const Eigen::VectorXd& off);
    /// The quadratic form of two points: pulls both towards having moves of the same kind.
    void addForm(int a, int b, double value);
    void addPull(int point, const Eigen::Vector3d& pull) { m_right.segment<3>(3 * point) += pull; }
    /// Keeps a point on a line in this direction, of length 1. What is added has to leave the others alone.
    void holdAcross(int point, const Eigen::Vector3d& way);
    /// The moves, by Cholesky's method. What nothing determines hardly moves.
    Eigen::Matrix3Xd solve();

 private:
    double& at(int i, int j) { return m_rows(i, j - i + m_reach); }

    const int m_reach;
    /// Up to the diagonal, and two columns more, since points come as blocks.
    Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> m_rows;
    Eigen::VectorXd m_right;
};
