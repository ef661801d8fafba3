/*
 * Fits a linear map plus a shift, by least squares over a section's length, that takes places on
 * the section to the directions asked for there. placesOn samples both, wayFromPole sums up their
 * means and moments, and stretchOf turns the moments into a matrix that is kept from folding. The
 * map then goes over the section's control points, so the result has the same layout as they do.
 */
#include "nurbs/fitting/pole_way.h"

#include <Eigen/Dense>
#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/integrate.h"

namespace nurbs {

namespace {

using Vector = Eigen::Vector3d;
using Matrix = Eigen::Matrix3d;

Vector asEigen(const qxLinear::Vector& v) {
    return {v.x(), v.y(), v.z()};
}

struct Places {
    Vector section, way;
    double weight;
};

/// On all of the section, by its length.
std::vector<Places> placesOn(const zq_spline& section, const std::function<qxLinear::Vector(double)>& asked) {
    std::vector<Places> places;
    const SplineView view(section);
    // From the first knot of the domain to its last: with degree 3 and knots 0 0 0 1 1 1 these are
    // indices 2 and 3.
    forPlacesBetween({section.knots.begin() + section.degree - 1, section.knots.end() - section.degree + 1},
                     [&](double t, double weight) {
                         double its[2 * 3];
                         evaluate(view, t, 1, its);
                         // The speed makes it a weight by length, so how the parameter runs
                         // doesn't matter.
                         places.push_back({Vector(its), asEigen(asked(t)), weight * Vector(its + 3).norm()});
                     });
    return places;
}

/// One that stretches alike to all sides, and as much of what is left as can't turn anything over.
Matrix stretchOf(const Matrix& spread, const Matrix& led) {
    // Not below 0: where the directions mostly point inwards the whole matrix becomes zero, and
    // only the mean way is left.
    const double even = std::max(0., led.trace() / spread.trace());
    // A flat section has a singular spread, so a plain inverse won't do; across its plane only the
    // even part acts.
    const Eigen::CompleteOrthogonalDecomposition<Matrix> within(spread);
    const Matrix uneven = led * within.pseudoInverse() - even * spread * within.pseudoInverse();
    constexpr double kMost = 0.5;
    // With even = 2 and an uneven norm of 4, the latter is scaled by 1/4 to 1: any direction still
    // goes forward by at least 2 - 1 = 1 of its length.
    const double most = kMost * even, its = uneven.norm();
    return even * Matrix::Identity() + (its > most ? most / its : 1) * uneven;
}

}  // namespace

std::vector<double> wayFromPole(const zq_spline& beside,
                                const std::function<qxLinear::Vector(double)>& asked) {
    const std::vector<Places> places = placesOn(beside, asked);
    double sum = 0;
    Vector middle = Vector::Zero(), way = Vector::Zero();
    for (const Places& at : places)
        sum += at.weight, middle += at.weight * at.section, way += at.weight * at.way;
    middle /= sum, way /= sum;
    Matrix spread = Matrix::Zero(), led = Matrix::Zero();
    for (const Places& at : places) {
        const Vector out = at.section - middle;
        spread += at.weight * out * out.transpose(), led += at.weight * (at.way - way) * out.transpose();
    }
    const Matrix stretch = stretchOf(spread, led);
    std::vector<double> row(beside.cvs.size());
    for (int i = 0; i < beside.cvCount(); ++i) {
        const double weight = beside.weight(i);
        // Control points are taken as multiplied by their weight, so both means are too.
        const Vector its =
            weight * way + stretch * (Eigen::Map<const Vector>(beside.cv(i)) - weight * middle);
        // In a rational row the fourth number stays 0: the weight doesn't change on the way.
        std::copy_n(its.data(), 3, row.data() + i * beside.stride());
    }
    return row;
}

}  // namespace nurbs
