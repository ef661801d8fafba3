// Finds few spans for a spline that has to keep within a tolerance: spans that fail are divided, and once all pass, the knots
// are spread anew by how strongly the curve bends, as long as fewer will do.
#pragma once
#include <algorithm>
#include <optional>
#include <vector>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

/// A polygon over spans between these knots, with all points yet to be found.
Polygon polygonOver(const std::vector<double>& knots, int degree, int size, bool periodic);

class SpanNeeds;

class SpanSearch {
 public:
    /// Ascending `fixed` places get a knot whatever happens.
    SpanSearch(double from, double to, int size, bool periodic, int degree, std::vector<double> fixed = {});
    virtual ~SpanSearch() = default;

    /// Nothing when spans fail that can't be divided, or with more than so many.
    /// The search starts with spans between these places, or with as few as can be. `fewest` is what it takes at least.
    std::optional<Polygon> run(int mostSpans, std::vector<double> start = {}, int fewest = 1);

    /// For a spline that runs like another one of the same degree: the search starts with as many spans as that one needs within
    /// the tolerance, and places them alike.
    std::optional<Polygon> runLike(const SpanNeeds& needs, double tolerance, int mostSpans);

 protected:
    /// Fills the points, and each span's error in units of the tolerance. False when there is no such spline.
    virtual bool fit(Polygon& spline, std::vector<double>& errors) = 0;
    /// Where to divide a span into about so many parts; nothing when it is too short.
    virtual std::vector<double> cuts(double from, double to, int parts) const;

    const double m_from, m_to;
    const int m_size, m_degree;
    const bool m_periodic;

 private:
    /// True when every span passes.
    bool attempt(const std::vector<double>& knots, Polygon& spline);
    bool divideFailing(const Polygon& spline, std::vector<double>& knots) const;
    /// How many spans would do if all were off by as much as they may.
    double spansWanted() const;
    /// With fewer a periodic spline meets its own end within a span.
    int fewestSpans() const { return m_periodic ? m_degree + 1 : 1; }
    std::vector<double> spread(const SpanNeeds& needs, int spans) const;
    int fewerSpans(int spares) const;
    Polygon thinnedOut(Polygon best, int tooFew);

    const std::vector<double> m_fixed;
    std::vector<double> m_errors;
};

/// The point at t.
void evaluatePolygon(const Polygon& polygon, double t, double* out);

}  // namespace nurbs
