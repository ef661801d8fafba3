#include "shapes/joints/own_knots.h"

#include <Eigen/Dense>
#include <algorithm>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using Eigen::MatrixXd;

namespace {

/// The control points of a net, line by line along u or v.
struct Lines {
    int count, length, next, step;  ///< from line to line, and along them
    Lines(const zq_surface& s, bool v)
        : count((v ? s.u : s.v).cvCount()),
          length((v ? s.v : s.u).cvCount()),
          next(v ? 1 : s.u.cvCount()),
          step(v ? s.u.cvCount() : 1) {}
    int point(int line, int i) const { return line * next + i * step; }
};

/// With its weight, so that knots change all numbers of it alike.
auto storedAt(const zq_surface& s, int point) {
    return Eigen::Map<const Eigen::RowVectorXd>(&s.cvs[size_t(point) * s.stride()], s.stride());
}
auto storedAt(zq_surface& s, int point) {
    return Eigen::Map<Eigen::RowVectorXd>(&s.cvs[size_t(point) * s.stride()], s.stride());
}

/// How the finer net's points come from the shape's own, along each line.
MatrixXd refinement(const zq_surface& shape, const zq_surface& finer, bool v) {
    constexpr int kAtOnce = 3;  // a place has room for so many of them
    const Lines own(shape, v), its(finer, v);
    MatrixXd all(its.length, own.length);
    for (int first = 0; first < own.length; first += kAtOnce) {
        const int count = std::min(kAtOnce, own.length - first);
        const ZqOwned<zq_surface> units(zq_srf_copy(&shape)), same(zq_srf_copy(&finer));
        for (int i = 0; i < own.length; ++i) storedAt(*units, own.point(0, i)).head<kAtOnce>().setZero();
        for (int k = 0; k < count; ++k) storedAt(*units, own.point(0, first + k))[k] = 1;
        nurbs::makeCompatible(*units, *same, v);
        for (int i = 0; i < its.length; ++i)
            all.row(i).segment(first, count) = storedAt(*units, its.point(0, i)).head(count);
    }
    return all;
}

}  // namespace

bool followFinerShape(zq_surface& shape, const zq_surface& finer,
                      const std::function<bool(int point)>& counts) {
    const auto isFiner = [&](bool v) {
        return nurbs::directionOf(finer, v).knots != nurbs::directionOf(shape, v).knots;
    };
    const auto isRing = [](const zq_surface& s) {
        return s.u.form == ZQ_FORM_PERIODIC || s.v.form == ZQ_FORM_PERIODIC;
    };
    const bool v = isFiner(true);
    if (isFiner(false) == v || shape.stride() != finer.stride() || isRing(shape) || isRing(finer))
        return false;
    constexpr double kMuch = 4;  // else neighbours would swing
    const MatrixXd all = refinement(shape, finer, v);
    const Lines own(shape, v), its(finer, v);
    const ZqOwned<zq_surface> moved(zq_srf_copy(&shape));
    for (int line = 0; line < own.count; ++line) {
        MatrixXd before(own.length, shape.stride()), after(its.length, shape.stride());
        for (int i = 0; i < own.length; ++i) before.row(i) = storedAt(shape, own.point(line, i));
        std::vector<int> counted;
        for (int i = 0; i < its.length; ++i) {
            after.row(i) = storedAt(finer, its.point(line, i));
            if (counts(its.point(line, i))) counted.push_back(i);
        }
        if (counted.empty()) continue;
        const MatrixXd there = all(counted, Eigen::all), ways = after(counted, Eigen::all) - there * before;
        const double farthest = ways.cwiseAbs().maxCoeff();
        if (farthest <= ZQ_tol_dist) continue;
        const MatrixXd moves = there.completeOrthogonalDecomposition().solve(ways);
        const bool isThere = (there * moves - ways).cwiseAbs().maxCoeff() <= ZQ_tol_dist;
        if (!isThere || !(moves.cwiseAbs().maxCoeff() <= kMuch * farthest)) return false;
        for (int i = 0; i < own.length; ++i) storedAt(*moved, own.point(line, i)) += moves.row(i);
    }
    shape.cvs = moved->cvs;
    zq_boxdel(&shape);
    return true;
}
