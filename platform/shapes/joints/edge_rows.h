// A surface seen from one of its edges: rows of control points, counted inwards, and the places along the edge with what its joint
// has there.
#pragma once
#include <Eigen/Dense>
#include <vector>

#include "nurbs/records.h"
#include "shapes/joints/joints.h"

/// A place of an edge, and the ground it stands on.
struct EdgePlace {
    int span = 0;
    double t = 0;       ///< of the edge
    double share = 0;   ///< of the joint
    double length = 0;  ///< of the whole joint
    JointGround ground;
    Eigen::Vector3d along;              ///< the derivative along the edge
    Eigen::Vector3d across[4];          ///< the place, and the derivatives across the edge
    Eigen::Vector3d alongTwice, mixed;  ///< the other second derivatives
    bool isCorner = false;              ///< other joints end there

    Eigen::Vector3d normal() const { return Eigen::Vector3d(ground.normal.data()); }
    /// At right angles to the edge, in the tangent plane.
    Eigen::Vector3d aside() const { return normal().cross(along).normalized(); }
    /// How far the first derivative leads off the edge, which may be a point.
    double width() const;
};

/// How far a derivative across the joint leaves the ground, and how that changes with this derivative and the lower ones.
struct JointDemand {
    double off = 0;
    Eigen::Vector3d by[4];
};
JointDemand demandOf(const EdgePlace& place, int order);
/// What a height of this order counts in the measure, where curvature is at most so strong.
double perHeight(const EdgePlace& place, int order, double strongest);

class EdgeRows {
 public:
    EdgeRows(const zq_surface& surface, SurfaceEdge edge) : m_surface(surface), m_edge(edge) {}

    const zq_surface::Direction& along() const { return m_edge.constantV ? m_surface.u : m_surface.v; }
    const zq_surface::Direction& across() const { return m_edge.constantV ? m_surface.v : m_surface.u; }
    /// Numbers of control points are those of the surface's array.
    int point(int row, int i) const {
        const int columns = m_surface.u.cvCount();
        return m_edge.constantV ? inwards(row) * columns + i : i * columns + inwards(row);
    }
    int rowOf(int point) const {
        const int columns = m_surface.u.cvCount();
        return inwards(m_edge.constantV ? point / columns : point % columns);
    }
    /// Along the edge
    int columnOf(int point) const {
        const int columns = m_surface.u.cvCount();
        return m_edge.constantV ? point % columns : point / columns;
    }
    double weight(int point) const { return m_surface.rational ? m_surface.cvs[4 * point + 3] : 1; }

    /// How the place and its derivatives across the edge come from a span's points: a row for each, columns row by row inwards.
    Eigen::MatrixXd basis(int span, double t, int order) const;
    /// The numbers of these points.
    std::vector<int> points(int span, int order) const;

    /// All over each span, and over each part of one between breaks of the joint. At knots and breaks places stay on their own side:
    /// curvatures may jump there. `meet` tells the joint's share for a place and its share of the edge.
    template <class Meet>
    std::vector<EdgePlace> places(const Joint& joint, JointOrder order, int perSpan, Meet meet) const {
        const std::vector<std::pair<int, double>> asked = parameters(joint, perSpan);
        std::vector<EdgePlace> all;
        all.reserve(asked.size());
        for (const auto& [span, t] : asked) {
            EdgePlace place;
            place.span = span, place.t = t;
            if (!readOwn(place, order, fixed())) continue;
            const double share = (t - along().start()) / (along().end() - along().start());
            place.isCorner = along().form != ZQ_FORM_PERIODIC && (share <= 0 || share >= 1);
            place.share = meet(place.across[0], share);
            if (const auto ground = joint.at(place.share, order))
                place.ground = *ground;
            else
                continue;
            if (place.isCorner) place.ground.beyond = {};  // another side may end there
            all.push_back(place);
        }
        if (turnsAtSeam(all)) all.front().isCorner = all.back().isCorner = false;
        tellLength(all);
        return all;
    }
    /// A surface that stands still on its way off the edge leaves it as it runs on right behind that: for who measures, not for who moves
    /// points.
    void lookBehindRest(std::vector<EdgePlace>& places, JointOrder order) const;

 private:
    int inwards(int row) const { return m_edge.atEnd ? across().cvCount() - 1 - row : row; }
    double fixed() const { return m_edge.atEnd ? across().end() : across().start(); }
    std::vector<std::pair<int, double>> parameters(const Joint& joint, int perSpan) const;
    bool readOwn(EdgePlace& place, JointOrder order, double acrossAt) const;
    /// No other joint ends where a ring does: a corner there is like any other.
    bool turnsAtSeam(const std::vector<EdgePlace>& places) const;
    static void tellLength(std::vector<EdgePlace>& places);

    const zq_surface& m_surface;
    const SurfaceEdge m_edge;
};

/// The joint's share that belongs to a place: downhill from a guess. With a direction, what lies along it doesn't count. Corners
/// belong together.
double nearestShare(const JointTask& task, const Eigen::Vector3d& place, double share);

/// Of all these places of one edge, beyond what the ground contradicts itself by.
JointDeviation largestFault(std::span<const EdgePlace> places, JointOrder order, bool atEnd);
/// The largest deviation in each span of the edge. `faults` are what is left of them where the ground contradicts itself.
std::vector<JointDeviation> measureSpans(const zq_surface& surface, const JointTask& task, JointOrder order,
                                         std::vector<JointDeviation>* faults = nullptr);
/// Gap and angle in the corners alone, where edges decide them. `fault` as above.
JointDeviation measureCorners(const zq_surface& surface, const JointTask& task,
                              JointDeviation* fault = nullptr);
JointDeviation largest(std::span<const JointDeviation> deviations);
