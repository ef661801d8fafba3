// Trim edges as polygons that the faces on both sides share.
#pragma once
#include <array>
#include <utility>
#include <vector>

#include "nurbs/faces/drawn_edge.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/triangles/cells.h"

namespace nurbs {

/// An edge and, where it has one, its twin, sampled once.
class EdgeLine {
 public:
    struct Point {
        double t, uv[2];          ///< on the edge
        double twinT, twinUV[2];  ///< on its twin
        double point[3];
        bool still = false;  ///< the piece that starts here is one point in space: it runs along a pole
    };

    /// What a face's surface has across the line.
    struct Across {
        Creases creases;        ///< the line has a point on each
        StepLines steps;        ///< likewise, unless another one lies close by
        bool isFolded = false;  ///< see liesFolded
    };
    EdgeLine(const zq_tedge* edge, const Across& across, const Across& acrossTwin, const MeshLimits& limits,
             int leastPieces);

    const zq_tedge* edge() const { return m_edge; }
    const zq_tedge* twin() const { return m_twin; }
    bool usable() const { return m_points.size() > 1; }
    bool twinRunsAgainst() const { return m_against; }
    const std::vector<Point>& points() const { return m_points; }

    /// The place on a piece that is nearest to a point.
    double footOn(int piece, const double* point, double* distance) const {
        return m_curve.nearest(point, m_points[piece].t, m_points[piece + 1].t, distance);
    }
    /// One more point in the middle of a piece. False when it is too short.
    bool halve(int piece);
    /// The number of the point there, which may be new; -1 where there is none.
    int addAt(double t);

    /// The one of two twins that is sampled, whichever of them somebody starts from.
    static const zq_tedge* leader(const zq_tedge* edge);

 private:
    bool pointAt(double t, Point& out);
    bool divide(int piece, double t);
    template <class Lines>
    void addCrossings(const Lines& own, const Lines& ofTwin, std::vector<double>& out);
    bool areOnePlace(double from, double to);
    std::vector<double> hardPoints(const Creases& creases, const Creases& twinCreases);
    void addSteps(const StepLines& own, const StepLines& ofTwin, std::vector<double>& hard);
    void samplePart(double from, double to, int least, const MeshLimits& limits);
    std::vector<double> piecesUpTo(double from, double to, const MeshLimits& limits) const;
    void follow(const std::vector<double>& places, const MeshLimits& limits);
    double errorOf(const Point& a, const Point& b) const;
    std::vector<double> windings(double from, double to, int steps) const;
    bool standsStill(double from, double to) const;
    void samplePole(double from, double to, const MeshLimits& limits);

    const zq_tedge* m_edge;
    const zq_tedge* m_twin = nullptr;
    TrimCurve m_curve, m_other;
    DrawnEdge m_drawn, m_otherDrawn;                            ///< once somebody looks for places there
    std::array<double, 2> m_samePlace{}, m_samePlaceOnOther{};  ///< so near in u and v are two points one
    bool m_isFolded, m_isOtherFolded;
    bool m_against = true, m_isRing = false;
    /// Where the twin crosses its lines, and the nearest place on the edge: gaps between them would lead past a crease on the way back.
    std::vector<std::pair<double, double>> m_twinPlaces;
    std::vector<Point> m_points;
};

}  // namespace nurbs
