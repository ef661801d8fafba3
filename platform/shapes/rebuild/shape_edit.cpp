#include "shapes/rebuild/shape_edit.h"

#include <Eigen/Dense>
#include <algorithm>

#include "base/finite.h"
#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/matrices.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

void moveCv(zq_spline& curve, int i, const Vector& way) {
    const double weight = curve.weight(i);
    for (int c = 0; c < curve.dim; ++c) curve.cv(i)[c] += weight * way[c];
}

/// The mean of all products of `factors` of these values: what a power becomes over a control point's knots.
double meanProduct(const std::vector<double>& values, int factors) {
    std::vector<double> sums(factors + 1, 0.0);
    sums[0] = 1;
    double count = 1;
    for (const double value : values)
        for (int k = factors; k > 0; --k) sums[k] += value * sums[k - 1];
    for (int k = 1; k <= factors; ++k) count = count * (values.size() + 1 - k) / k;
    return sums[factors] / count;
}

/// How much of its control points' ways a place goes, and its derivatives, from the point `first` on.
struct PlaceShares {
    PlaceShares(const zq_spline& curve, double t, int order)
        : first(nurbs::findSpan(curve.knots.data(), curve.degree, curve.spans, t)), count(curve.degree + 1) {
        std::vector<double> basis((order + 1) * count), weighted((order + 1) * (count + 1));
        rows.resize((order + 1) * count);
        nurbs::basisDerivatives(curve.knots.data(), curve.degree, first, t, order, basis.data());
        for (int k = 0; k <= order; ++k)
            for (int i = 0; i < count; ++i) {
                const double weight = curve.weight(first + i);
                const double share = basis[k * count + i] * weight;
                weighted[k * (count + 1) + i] = share;
                weighted[k * (count + 1) + count] += share;
            }
        nurbs::divideByWeight(weighted.data(), order, count, rows.data());
    }
    double* row(int order) { return rows.data() + order * count; }

    const int first, count;
    std::vector<double> rows;
};

/// Changes what the control points follow as little as it takes for some sums of them.
class Correction {
 public:
    explicit Correction(std::vector<double>& follow) : m_follow(follow) {}

    /// The sum of these shares is to be `wanted`, and what was asked for before stays.
    bool ask(const double* shares, int first, int count, double wanted) {
        std::vector<double> row(m_follow.size());
        std::copy_n(shares, count, row.begin() + first);
        const int size = static_cast<int>(row.size());
        const double missing = wanted - zq_v_dot(row.data(), m_follow.data(), size),
                     length = zq_v_len(row.data(), size);
        for (const auto& before : m_rows)
            zq_V_AmbB(row.data(), zq_v_dot(row.data(), before.data(), size), before.data(), row.data(), size);
        const double left = zq_v_len(row.data(), size);
        if (!(left > qx::kNothing * length)) return std::abs(missing) <= qx::kNothing;
        zq_V_aA(1 / left, row.data(), row.data(), size);
        for (int i = 0; i < size; ++i) m_follow[i] += missing / left * row[i];
        m_rows.push_back(std::move(row));
        return true;
    }

 private:
    std::vector<double>& m_follow;
    std::vector<std::vector<double>> m_rows;  ///< at right angles to each other, of length 1
};

}  // namespace

MC_ShapeEdit::MC_ShapeEdit(zq_spline* curve, int degree, bool atEnd)
    : m_curve(nurbs::isSound(curve) && curve->dim <= 3 && degree >= 1 && degree <= curve->degree ? curve
                                                                                                 : nullptr),
      m_degree(degree),
      m_atEnd(atEnd) {
    if (m_curve) m_before = m_curve->cvs;
}

bool MC_ShapeEdit::moveEnd(const Vector& way, bool keepTangent) {
    if (!m_curve || m_curve->cvs.size() != m_before.size()) return false;
    zq_spline& curve = *m_curve;
    curve.cvs = m_before;
    const double still = m_atEnd ? curve.start() : curve.end(), moved = m_atEnd ? curve.end() : curve.start();
    // The falloff is x^n for x from 0 at the end that stays to 1, or n x^(n-1) - (n-1) x^n, which is level at 1.
    const int n = m_degree;
    std::vector<double> follow;
    for (int i = 0; i < curve.cvCount(); ++i) {
        std::vector<double> places;
        for (int k = 0; k < curve.degree; ++k)
            places.push_back((curve.knots[i + k] - still) / (moved - still));
        double share = meanProduct(places, n);
        if (keepTangent && n > 1) share = n * meanProduct(places, n - 1) - (n - 1) * share;
        follow.push_back(share);
    }
    // Weights bend the falloff, and with it what an end does that lies between control points.
    const bool isPeriodic = curve.form == ZQ_FORM_PERIODIC, isLevel = keepTangent && n > 1;
    PlaceShares there(curve, moved, isLevel), here(curve, still, 0);
    Correction correction(follow);
    if (!correction.ask(there.row(0), there.first, there.count, 1) ||
        (isLevel && !correction.ask(there.row(1), there.first, there.count, 0)) ||
        (!isPeriodic && !correction.ask(here.row(0), here.first, here.count, 0)))
        return false;
    for (int i = 0; i < curve.cvCount(); ++i) moveCv(curve, i, way * follow[i]);
    // A periodic curve goes on as it begins, or the other way round.
    const int period = curve.spans * curve.stride(), overlap = curve.degree * curve.stride();
    if (isPeriodic) {
        const auto begin = curve.cvs.begin();
        if (m_atEnd)
            std::copy_n(begin + period, overlap, begin);
        else
            std::copy_n(begin, overlap, begin + period);
    }
    zq_boxdel(&curve);
    return true;
}

MC_PointDrag::MC_PointDrag(zq_spline* curve, double t, int continuity, int extraPoints) : m_curve(curve) {
    if (!nurbs::isSound(curve) || curve->dim > 3 || !(t >= curve->start() && t <= curve->end())) return;
    const int order = std::clamp(continuity, 0, std::min(2, curve->degree - 1));
    PlaceShares shares(*curve, t, order);
    // A span of a short ring may hold its first point once more as its last one.
    const int around = nurbs::pointsAround(*curve), count = std::min(shares.count, around);
    for (int k = 0; k <= order; ++k)
        for (int i = count; i < shares.count; ++i) shares.row(k)[i - around] += shares.row(k)[i];

    // The least moves that bring the place there and leave the derivatives alone: the shares, less what they do to those.
    double* moves = shares.row(0);
    for (int k = 1; k <= order; ++k) {
        double* row = shares.row(k);
        for (int j = 1; j < k; ++j)
            zq_V_AmbB(row, zq_v_dot(row, shares.row(j), count), shares.row(j), row, count);
        if (zq_V_unit_eps(row, count, 0) != 0) zq_V_aA(0, row, row, count);
    }
    std::vector<double> least(moves, moves + count);
    for (int k = 1; k <= order; ++k)
        zq_V_AmbB(least.data(), zq_v_dot(moves, shares.row(k), count), shares.row(k), least.data(), count);
    const double reach = zq_v_dot(least.data(), moves, count);
    if (!(reach > 1e-12)) return;
    for (double& share : least) share /= reach;

    // Further points follow their neighbour, ever less; round a ring as far as there are any.
    const bool isRing = around < curve->cvCount();
    const int extra = std::clamp(extraPoints, 0, isRing ? (around - count) / 2 : around);
    m_first = shares.first - extra;
    for (int i = -extra; i < count + extra; ++i) {
        const int outside = std::max({-i, i - (count - 1), 0});
        m_shares.push_back(least[std::clamp(i, 0, count - 1)] * (1 - outside / (extra + 1.0)));
    }
}

bool MC_PointDrag::translate(const Vector& way) {
    if (!isUsable()) return false;
    const int count = m_curve->cvCount(), around = nurbs::pointsAround(*m_curve);
    for (int k = 0; k < static_cast<int>(m_shares.size()); ++k) {
        int i = m_first + k;
        if (around < count) i = (i % around + around) % around;
        for (; i >= 0 && i < count; i += around) moveCv(*m_curve, i, way * m_shares[k]);
    }
    zq_boxdel(m_curve);
    return true;
}

namespace {

bool turnAbout(zq_spline& spline, const Point* from, const Point* to, bool keepScale) {
    const int still = distance2(from[0], to[0]) > distance2(from[1], to[1]);
    const Vector before = from[1 - still] - from[still], now = to[1 - still] - to[still];
    if (equivalent(before, Vector(), qxLinear::epsilonTol) || equivalent(now, Vector(), qxLinear::epsilonTol))
        return false;
    double turn[4][4];
    GM_get_vector_rotation(before.data(), now.data(), turn);
    qxLinear::AffineMatrix place(turn);
    if (!keepScale) place.scale(now.length() / before.length());
    place.translate(-Vector(from[still]));
    place.postMult([&] {
        qxLinear::AffineMatrix back;
        back.translate(Vector(from[still]));
        return back;
    }());
    double matrix[4][4];
    place.get(matrix);
    return zq_transform(&spline, matrix) == 1;
}

/// Adds the polynomial that goes the way of each place at its parameter. On a closed curve it comes back to where it begins, smoothly.
bool addWays(zq_spline& spline, int count, const Point* from, const Point* to, const double* parameters) {
    const auto [low, high] = std::minmax_element(parameters, parameters + count);
    if (!(*high - *low >= ZQ_tol_mach)) return false;
    const ZqOwned<zq_spline> changed(zq_bs_copy(&spline));
    if (changed->form == ZQ_FORM_PERIODIC && zq_bs_mek(changed.get()) != 0) return false;
    const bool isRing = zq_q_bs_clsd(changed.get());
    const int asked = isRing ? count + 2 : count;
    const int terms =
        isRing ? asked + 1 : count;  // one to spare: with as many, places may lie so that there is none
    if (changed->degree < terms - 1 && zq_set_deg_bs(changed.get(), terms - 1) != 0) return false;

    // How far each control point goes along with each power of the parameter.
    const double first = isRing ? changed->start() : *low, last = isRing ? changed->end() : *high;
    const double middle = (first + last) / 2, half = (last - first) / 2;
    const int points = changed->cvCount();
    Eigen::MatrixXd powers(points, terms), met(asked, terms), ways = Eigen::MatrixXd::Zero(asked, 3);
    for (int i = 0; i < points; ++i) {
        std::vector<double> knots(changed->knots.begin() + i, changed->knots.begin() + i + changed->degree);
        for (double& knot : knots) knot = (knot - middle) / half;
        for (int k = 0; k < terms; ++k) powers(i, k) = meanProduct(knots, k);
    }
    for (int i = 0; i < count; ++i) {
        PlaceShares shares(*changed, parameters[i], 0);
        const Eigen::Map<const Eigen::RowVectorXd> row(shares.row(0), shares.count);
        met.row(i) = row * powers.middleRows(shares.first, shares.count);
        for (int c = 0; c < 3; ++c) ways(i, c) = to[i][c] - from[i][c];
    }
    for (int k = 0; isRing && k < terms;
         ++k) {  // between -1 and 1 nothing is left of the place, and of the derivative
        const bool isOdd = k % 2 == 1;
        met(count, k) = isOdd, met(count + 1, k) = isOdd ? 0 : k;
    }
    const Eigen::CompleteOrthogonalDecomposition<Eigen::MatrixXd> solver(met);
    if (solver.rank() < asked) return false;
    const Eigen::MatrixXd moves = powers * solver.solve(ways);
    if (!moves.allFinite()) return false;
    for (int i = 0; i < points; ++i) moveCv(*changed, i, Vector(moves(i, 0), moves(i, 1), moves(i, 2)));
    nurbs::setPolygon(spline, nurbs::polygonOf(*changed));
    spline.form = changed->form;
    zq_set_form_bs(&spline);
    return true;
}

}  // namespace

int MO_warp_spline_by_points(zq_spline* spline, int count, const Point* from, const Point* to,
                             const double* parameters, bool rigid, bool keepScale) {
    if (!nurbs::isSound(spline) || spline->dim != 3 || count < 2 || count > nurbs::kMaxDegree || !from || !to)
        return 0;
    if (rigid && count == 2) return turnAbout(*spline, from, to, keepScale);
    return parameters && qx::areFinite(parameters, count) && addWays(*spline, count, from, to, parameters);
}
