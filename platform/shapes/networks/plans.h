// Faces seen from above: what lies inside them, and how the calmest surface between their sides runs there.
#pragma once
#include <Eigen/Core>
#include <optional>
#include <vector>

#include "base/box_tree.h"
#include "shapes/networks/graph.h"

namespace curvenet {

/// Its length is the area within a closed line, which goes round it counter-clockwise.
qxLinear::Vector areaOf(const std::vector<qxLinear::Point>& places);

/// Places round a face.
std::vector<qxLinear::Point> outlineOf(const Graph& graph, const Face& face);

/// An outline, counter-clockwise.
class Plan {
 public:
    explicit Plan(const std::vector<qxLinear::Point>& places);

    const qxLinear::Vector& up() const { return m_up; }
    double area() const { return m_size * m_size; }
    Flat flat(const qxLinear::Point& place) const {
        return {dot(place - m_origin, m_x), dot(place - m_origin, m_y)};
    }

    double heightOf(const qxLinear::Point& place) const { return dot(place - m_origin, m_up); }

    /// Whether the place is near enough to lie inside.
    bool mayHold(const qxLinear::Point& place) const;
    /// A box around all such places.
    qx::Box room() const;
    bool surrounds(const qxLinear::Point& place) const;
    /// Whether both are flat, and the places lie inside.
    bool holdsFlat(const std::vector<qxLinear::Point>& places) const;
    /// Whether a surface between the sides may well go through all the places: those of the calmest one are near.
    bool leadsThrough(const std::vector<qxLinear::Point>& places) const;
    /// How that one bends beside the place.
    WorldBend bendAt(const qxLinear::Point& place) const;

 private:
    qxLinear::Vector alongOutline(const std::vector<qxLinear::Point>& places) const;
    bool windsRound(const Flat& at) const;
    std::array<Flat, 2> stretchSeenFrom(const Flat& at, size_t i) const;
    double apart2(const Flat& a, const Flat& b) const;  ///< by the size of the face
    Eigen::VectorXd row(const Flat& at) const;
    double calmHeight(const Flat& at) const;

    qxLinear::Point m_origin;
    qxLinear::Vector m_up, m_x, m_y;
    double m_size = 0;
    std::vector<Flat> m_outline;
    std::vector<double> m_heights;
    std::vector<size_t> m_known;        ///< those of the outline that the calmest surface goes through
    mutable Eigen::VectorXd m_factors;  ///< of that; empty until it is asked for
    qx::Box m_box;
};

/// Whether a face that will get a middle has sides that turn in a small part of them, as in a round corner or over the edge of a lid: no
/// polynomial follows these, and crossings tell little of the face.
bool turnsSharply(const Graph& graph, const Face& face);

}  // namespace curvenet
