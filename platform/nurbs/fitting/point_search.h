// Splines near points in a row, on as few knots as a search finds (numbers/span_search.h). Each point's parameter moves along
// to where the curve comes nearest ("The NURBS Book", chapter 9), so that only distances count and not how fast the curve runs.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/curves/points.h"
#include "nurbs/numbers/span_search.h"

namespace nurbs {

/// Points that are told apart, with the chords' lengths up to each. A periodic chain ends in its first point.
struct Chain {
    zq_cpl points;
    std::vector<double> lengths;
    bool isPeriodic = false;

    int count() const { return points.count(); }
    void add(const double* point, double length) {
        zq_cpl_app_pt(&points, point);
        lengths.push_back(length);
    }
};
/// Empty where they make no curve.
Chain chainOf(const zq_cpl* points, double apart);
/// The last point is left out where it lies that near to the first.
Chain periodicChainOf(const zq_cpl* points, double apart, double closing);
/// Every so many of them, and the last one.
Chain thinned(const Chain& chain, int step);
/// Lengths don't count any more how points jump about within a distance.
void calmDown(Chain& chain, double within);
/// Without those that follow another one sooner than that.
Chain spaced(const Chain& chain, double apart);
/// Points that have a corner between them and the next one: the way turns there, and hardly before and behind.
std::vector<int> cornersOf(const Chain& chain);
/// The same with points of a spline between those that are farther apart.
Chain denser(const Chain& chain, const Polygon& guide, double apart);

class PointSearch final : public SpanSearch {
 public:
    PointSearch(const Chain& chain, double tolerance, int degree, std::vector<double> fixedKnots = {})
        : SpanSearch(0, chain.lengths.back(), chain.points.dim, chain.isPeriodic, degree,
                     std::move(fixedKnots)),
          m_points(chain.points),
          m_chordal(chain.lengths),
          m_tolerance(tolerance),
          m_parameters(chain.lengths),
          m_feet(chain.lengths) {}

    const double* startDirection = nullptr;
    const double* endDirection = nullptr;

    /// Where the parameters moved to, over the chords' lengths.
    struct Course {
        std::vector<double> lengths, parameters;
    };
    Course course() const { return {m_chordal, m_feet}; }
    /// Starts with what a search among fewer points of the same chain came to.
    void follow(const Course& course);

    /// The spline through all points, each with a control point of its own: knots are means of neighbouring parameters ("The
    /// NURBS Book", 9.2.1). In higher degrees it may stray far between points that are spaced unevenly.
    std::optional<Polygon> through();
    /// With a knot at every point there is more freedom than they take: it runs as near as it can to other points between them.
    std::optional<Polygon> throughAlong(const Chain& dense) const;

    /// How far the farthest point is off, in tolerances.
    double farthest(const Polygon& spline);

    // Of the spline that was found, or measured, last

    /// True when it leaves the way from one point to the next by more than its length: nothing held it there.
    bool strays(const Polygon& spline) const;
    /// The widest gap between points, in shares of the spans it lies in.
    double widestGap(const Polygon& spline) const;

 private:
    bool fit(Polygon& spline, std::vector<double>& errors) override;
    bool solve(Polygon& spline, const std::vector<double>& parameters) const;
    /// The largest distance, after each parameter has taken a step or two towards the nearest place.
    double measure(const Polygon& spline, std::vector<double>& parameters, std::vector<double>& errors) const;
    template <int Size>
    double measureIn(const Polygon& spline, std::vector<double>& parameters,
                     std::vector<double>& errors) const;
    std::vector<double> cuts(double from, double to, int parts) const override;
    /// Parameters of points beside a seam may run past it.
    double inDomain(double t) const;

    const zq_cpl& m_points;  ///< has to live as long
    const std::vector<double>& m_chordal;
    const double m_tolerance;
    std::vector<double> m_parameters;  ///< ascending: what the next spline begins with
    std::vector<double> m_feet;        ///< on the last one that passed
    bool m_isSettled = false;
};

}  // namespace nurbs
