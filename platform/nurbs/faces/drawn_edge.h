// A trim edge drawn in space once, for many questions about where it runs.
#pragma once
#include <cmath>
#include <vector>

#include "base/linear/shapes.h"
#include "nurbs/build.h"

namespace nurbs {

class TrimCurve;

/// Cubic pieces between the knots of the edge's curve and of its surface. Only there can it leave its course all of a sudden, so few
/// places on each tell how another curve runs beside it.
class DrawnEdge {
 public:
    struct Piece {
        double start, end;  ///< parameters of the edge
        qxLinear::Point from;
        qxLinear::Vector c[3];  ///< the powers 1 to 3 of how far on it is, from 0 to 1

        double shareAt(double t) const { return (t - start) / (end - start); }
        qxLinear::Point at(double t) const {
            const double s = shareAt(t);
            return from + s * (c[0] + s * (c[1] + s * c[2]));
        }
        qxLinear::Range3d box() const;
    };

    DrawnEdge() = default;
    /// Stays within the tolerance of the edge.
    DrawnEdge(const zq_tedge& edge, double tolerance);
    /// The same for any curve in the surface's parameters.
    DrawnEdge(const zq_curve& uvCurve, const zq_surface& surface, double tolerance);

    const std::vector<Piece>& pieces() const { return m_pieces; }
    double start() const { return m_pieces.front().start; }
    double end() const { return m_pieces.back().end; }
    double length() const { return m_length; }  ///< about; 0 for what can't be drawn

    const Piece& pieceAt(double t) const;
    qxLinear::Point at(double t) const { return pieceAt(t).at(t); }
    qxLinear::Vector directionAt(double t) const;  ///< its derivative

    struct Foot {
        double t = 0, distance = HUGE_VAL;
    };
    /// The nearest place that a walk from `guess` comes to, between two parameters.
    Foot footFrom(const qxLinear::Point& point, double guess, double low, double high) const;
    /// The same from the best of some places on each piece.
    Foot foot(const qxLinear::Point& point, double low, double high) const;

 private:
    void draw(const TrimCurve& curve, const zq_curve* uvCurve, double tolerance);

    std::vector<Piece> m_pieces;
    double m_length = 0;
};

/// In cubic spans with the same parameters. Null for what can't be drawn.
ZqOwned<zq_spline> splineOf(const DrawnEdge& edge);

}  // namespace nurbs
