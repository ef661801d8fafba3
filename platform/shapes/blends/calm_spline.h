// The spline that stretches, bends and changes its bend least, of all that meet some conditions.
#pragma once
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/compact.h"
#include "shapes/joints/band_solver.h"

class CalmSpline {
 public:
    /// What the squares of its first three derivatives weigh.
    struct Calm {
        double tension, stiffness, flow;
    };
    /// A derivative, or the point itself for order 0.
    struct Condition {
        double t;
        int order;
        qxLinear::Vector along;  ///< only this component of it; zero for all of it
        bool isWhole() const { return along == qxLinear::Vector(); }
        bool operator==(const Condition&) const = default;
    };

    /// `breaks` are where its spans meet, from its start to its end.
    CalmSpline(int degree, const std::vector<double>& breaks, const Calm& calm);

    /// Draws the spline towards a point. Before the conditions.
    void pull(double t, const qxLinear::Vector& place, double weight);
    /// False when they contradict each other. The same ones again cost nothing.
    bool setConditions(std::vector<Condition> conditions);
    /// What the derivatives have to be, in the order of the conditions; a component stands first. It can be asked again and again.
    bool solve(const std::vector<qxLinear::Vector>& values);

    qxLinear::Vector at(double t, int order) const;
    double length(double from, double to) const;
    const qxZQ::zqCompactSpline& spline() const { return m_spline; }

 private:
    int count() const { return m_spline.getNumCVs(); }

    qxZQ::zqCompactSpline m_spline;
    std::vector<BandSolver::Entry> m_energy;  ///< the same for each coordinate
    std::vector<qxLinear::Vector> m_pulled;
    std::vector<Condition> m_conditions;
    bool m_isSolvable = false;                        ///< under these
    int m_linked = 3;                                 ///< so many coordinates share equations
    std::vector<int> m_rowOfPoint, m_rowOfCondition;  ///< where they stand in the equations
    BandSolver m_solver;
};

/// Breaks for a spline of this degree that can meet, at ascending places, so many of its derivatives each (1: the point). There
/// is one at every place, and as few between them as do.
std::vector<double> breaksFor(int degree, std::span<const double> places, std::span<const int> derivatives);
