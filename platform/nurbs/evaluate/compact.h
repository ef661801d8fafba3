// Splines and surfaces as flat copies for the time of a call: what searches, fits, warps and tessellators work on.
// Who writes into the arrays calls `modified` afterwards.
#pragma once
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace qxZQ {

struct zqCompactSpline {
    zqCompactSpline() = default;
    explicit zqCompactSpline(const zq_spline* spline);

    void initialize(int degree, int spans, int dimension, int form, bool rational);
    zq_spline* toZQ() const;  ///< owned by the caller; null when the numbers make no spline

    int dimh() const { return dim + (rat ? 1 : 0); }
    int getNumCVs() const { return span + deg; }
    int getNumKnots() const { return static_cast<int>(knots.size()); }
    void getDomain(double& start, double& end) const;
    /// Of the control points; false without any.
    bool getBoundingBox(double* min, double* max) const;

    double* CV(int i) { return cvs.data() + static_cast<size_t>(i) * dimh(); }
    const double* CV(int i) const { return cvs.data() + static_cast<size_t>(i) * dimh(); }
    /// The domain's knots: the start of span i, and after the last span its end.
    double spanKnot(int i) const { return knots[deg - 1 + i]; }

    /// Inserts knots, ascending, where the shape allows.
    void insertKnots(const std::vector<double>& values);
    /// Weights that all agree within the tolerance are dropped. Answers whether the spline is still rational.
    bool setReallyRational(double tolerance);
    /// Drops what was derived from the arrays.
    void modified() {}

    /// Point and derivatives up to `order`, one after the other, `dim` doubles each.
    bool eval(double t, int order, double* out, nurbs::Side side = nurbs::Side::Right) const {
        return nurbs::evaluate(view(), t, order, out, side);
    }
    nurbs::SplineView view() const;

    int deg = 0, span = 0, dim = 0, form = 0;
    bool rat = false;
    std::vector<double> knots, cvs;  ///< as in `zq_spline`
};

/// The control points of one u row follow each other.
struct zqCompactSurface {
    zqCompactSurface() = default;
    explicit zqCompactSurface(const zq_surface* surface);

    void initialize(int degreeU, int degreeV, int spansU, int spansV, int dimension, int formU, int formV,
                    bool rational);
    zq_surface* toZQ() const;

    int dimh() const { return dim + (rat ? 1 : 0); }
    int getNumUCVs() const { return spanu + degu; }
    int getNumVCVs() const { return spanv + degv; }
    int getNumUKnots() const { return static_cast<int>(knotsu.size()); }
    int getNumVKnots() const { return static_cast<int>(knotsv.size()); }
    void getUDomain(double& start, double& end) const;
    void getVDomain(double& start, double& end) const;
    int rowStride() const { return getNumUCVs() * dimh(); }  ///< doubles from one row to the next

    double* CV(int i, int j) {
        return cvs.data() + static_cast<size_t>(i) * dimh() + static_cast<size_t>(j) * rowStride();
    }
    const double* CV(int i, int j) const { return const_cast<zqCompactSurface*>(this)->CV(i, j); }
    void modified() {}

    /// Point, Pu, Pv, Puu, Puv, Pvv as far as the order asks, `dim` doubles each.
    bool eval(double u, double v, int order, double* out) const {
        return nurbs::evaluate(view(), u, v, order, out);
    }
    nurbs::SurfaceView view() const;

    int degu = 0, degv = 0, spanu = 0, spanv = 0, dim = 0, formu = 0, formv = 0;
    bool rat = false;
    std::vector<double> knotsu, knotsv, cvs;
};

int numNonTrivialSpans(const zqCompactSpline& spline);
int numNonTrivialUSpans(const zqCompactSurface& surface);
int numNonTrivialVSpans(const zqCompactSurface& surface);

/// Point, and the first derivative where asked for. False when there is none.
bool evaluate(const zq_spline* spline, double t, double* point, double* derivative = nullptr);
/// The same for a curve in the parameter plane of a surface, in space.
bool evaluate(const zq_spline* uvSpline, double t, const zq_surface* surface, double* point,
              double* derivative = nullptr);

}  // namespace qxZQ
