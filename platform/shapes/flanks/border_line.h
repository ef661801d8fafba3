// A line beside which surfaces grow: a mesh's border, which may be ragged, or a curve on it.
#pragma once
#include <vector>

#include "base/linear/points.h"

class BorderLine {
 public:
    /// A closed one has its first point again as the last. No two neighbours are equal.
    explicit BorderLine(std::vector<qxLinear::Point> points, bool startsInCorner = false);

    const std::vector<qxLinear::Point>& points() const { return m_points; }
    bool isClosed() const { return m_points.front() == m_points.back(); }
    /// Closed, without a corner there.
    bool isRing() const { return isClosed() && !m_startsInCorner; }
    double length() const { return m_ways.back(); }
    double wayTo(size_t point) const { return m_ways[point]; }

    /// After so much of its way. A closed one goes round and round.
    qxLinear::Point at(double way) const;
    /// The same on a smooth curve through its points. The sides of triangles only cut that short.
    qxLinear::Point smoothAt(double way) const;
    /// Its direction, from so far before to so far behind.
    qxLinear::Vector directionAt(double way, double reach) const;

    /// How far the smooth curve may be off where it bends most: that much its points don't tell.
    double vagueness() const;
    /// How far the borders of scans jump to and fro. Bends that all go one way are none.
    double raggedness() const;
    /// From corner to corner; all of it where there is none. `side` is how long triangles are beside it.
    std::vector<BorderLine> parts(double side, double tolerance, double noise) const;

 private:
    std::vector<size_t> corners(double side, double tolerance, double noise) const;
    size_t sideAt(double way) const;  ///< the number of its end
    qxLinear::Vector slopeAt(size_t point) const;
    qxLinear::Vector jumpAt(size_t point) const;  ///< to the point from its neighbours' line

    std::vector<qxLinear::Point> m_points;
    std::vector<double> m_ways;
    bool m_startsInCorner;
};
