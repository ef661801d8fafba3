#include "shapes/curves/end_derivatives.h"

#include <algorithm>

#include "nurbs/records.h"

SplineEnd MO_spline_end(const zq_spline& spline, int end) {
    SplineEnd result{spline.degree, spline.dim, spline.rational > 0, {}};
    const int last = spline.knotCount() - 1;
    for (int i = 0; i < 3; ++i) {
        const int knot = std::min(spline.degree - 1 + i, last);
        result.knots[i] = spline.knots[end ? last - knot : knot];
    }
    return result;
}

namespace {

/// The first and second derivative of one stored coordinate.
struct Stored {
    double first, second;
    Stored(const SplineEnd& e, double a0, double a1, double a2) {
        const double h = e.knots[1] - e.knots[0], h2 = e.knots[2] - e.knots[0];
        first = e.degree / h * (a1 - a0);
        second = e.degree > 1 ? (e.degree - 1) / h * (e.degree / h2 * (a2 - a1) - first) : 0;
    }
};

double weight(const SplineEnd& end, const double* P) {
    return end.rational ? P[end.dim] : 1;
}

}  // namespace

void MO_end_deriv1(const SplineEnd& end, const double* P0, const double* P1, double* derivative) {
    const double w0 = weight(end, P0), w1 = weight(end, P1);
    const double factor = end.degree / (end.knots[1] - end.knots[0]) * w1 / w0;
    for (int c = 0; c < end.dim; ++c) derivative[c] = factor * (P1[c] / w1 - P0[c] / w0);
}

void MO_end_deriv2(const SplineEnd& end, const double* P0, const double* P1, const double* P2,
                   double* derivative) {
    const double w0 = weight(end, P0);
    const Stored w(end, w0, weight(end, P1), weight(end, P2));
    for (int c = 0; c < end.dim; ++c) {
        const Stored a(end, P0[c], P1[c], P2[c]);
        const double place = P0[c] / w0, first = (a.first - w.first * place) / w0;
        derivative[c] = (a.second - 2 * w.first * first - w.second * place) / w0;
    }
}

void MO_cv1_from_deriv1(const SplineEnd& end, const double* P0, const double* derivative, double* P1) {
    const double w0 = weight(end, P0), w1 = weight(end, P1);
    const double step = w0 * (end.knots[1] - end.knots[0]) / end.degree;
    for (int c = 0; c < end.dim; ++c) P1[c] = w1 / w0 * P0[c] + step * derivative[c];
}

void MO_cv0_from_deriv1(const SplineEnd& end, const double* P1, const double* derivative, double* P0) {
    const double w0 = weight(end, P0), w1 = weight(end, P1);
    const double step = w0 / w1 * (end.knots[1] - end.knots[0]) / end.degree;
    for (int c = 0; c < end.dim; ++c) P0[c] = w0 * (P1[c] / w1 - step * derivative[c]);
}

bool MO_cv2_from_deriv2(const SplineEnd& end, const double* P0, const double* first, const double* second,
                        double* P1, double* P2) {
    if (end.degree < 2) {
        MO_cv1_from_deriv1(end, P0, first, P1);
        return false;
    }
    const double w0 = weight(end, P0);
    const Stored w(end, w0, weight(end, P1), weight(end, P2));
    const double h = end.knots[1] - end.knots[0], h2 = end.knots[2] - end.knots[0];
    for (int c = 0; c < end.dim; ++c) {
        const double place = P0[c] / w0;
        const double a1 = w0 * first[c] + w.first * place;
        const double a2 = w0 * second[c] + 2 * w.first * first[c] + w.second * place;
        P1[c] = P0[c] + h / end.degree * a1;
        P2[c] = P1[c] + h2 / end.degree * (a1 + h / (end.degree - 1) * a2);
    }
    return true;
}
