/*
 * Lays a smooth spline surface through places along curves, then brings points, curves and whole
 * faces onto it. `lying` picks the axes and tries finer and finer grids with `fit`; `through` adds
 * a test of steepness, while `over` fits places that its ball has spread out flat and calls `bend`
 * last. Later requests go one way: `seen` into the frame of the fit, `parametersAt` into its
 * cells, then the surface. After `bend` the surface holds bent places, but the axes and `m_cell`
 * still belong to the flat frame.
 */
#include "shapes/networks/sheet.h"

#include <Eigen/Dense>
#include <Eigen/Sparse>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/boolean_sum.h"

using qxLinear::Point;
using qxLinear::Vector;
using Sparse = Eigen::SparseMatrix<double>;

namespace curvenet {
namespace {

// At simple knots, degree five keeps even the fourth derivatives continuous, so the third ones
// weighed in `fit` have no jumps.
constexpr int kDegree = 5, kOrder = kDegree + 1;

/// Differences of control points that follow each other in both directions, so often.
Sparse differences(int countU, int countV, int timesU, int timesV) {
    // The factors of a repeated difference, a list for u and one for v: {1} becomes {-1, 1}, then
    // {1, -2, 1}, then {-1, 3, -3, 1}.
    std::vector<double> factors[2];
    for (const int d : {0, 1}) {
        factors[d] = {1};
        for (int k = 0; k < (d ? timesV : timesU); ++k) {
            factors[d].push_back(0);
            // From the back, as a factor needs its left neighbour as it was the round before.
            for (size_t i = factors[d].size() - 1; i > 0; --i)
                factors[d][i] = factors[d][i - 1] - factors[d][i];
            factors[d][0] = -factors[d][0];
        }
    }
    std::vector<Eigen::Triplet<double>> all;
    // A difference reaches over one more control point than it is taken times: seven in a row have
    // five second differences.
    const int rowsU = countU - timesU, rowsV = countV - timesV;
    for (int j = 0; j < rowsV; ++j)
        for (int i = 0; i < rowsU; ++i)
            for (int b = 0; b <= timesV; ++b)
                for (int a = 0; a <= timesU; ++a)
                    all.emplace_back(j * rowsU + i, (j + b) * countU + i + a, factors[0][a] * factors[1][b]);
    // Columns run through u first, as do the unknown heights in `fit`; otherwise control points
    // that aren't neighbours would be tied together.
    Sparse result(rowsU * rowsV, countU * countV);
    result.setFromTriplets(all.begin(), all.end());
    return result;
}

/// How the change of a sheet round a place bends, both in cells: 0 for what is turned about that. By even steps, as parts of an area.
Sparse bendsOfTurn(const zq_surface& sheet, double aboutU, double aboutV) {
    // The two Gauss places of a unit cell, about 0.211 and 0.789, where two values integrate a
    // cubic exactly.
    const double steps[] = {0.5 - std::sqrt(1. / 12), 0.5 + std::sqrt(1. / 12)};
    double along[2][4 * kOrder];  // knots are even: all spans are alike
    for (const int k : {0, 1})
        nurbs::basisDerivatives(sheet.u.knots.data(), kDegree, 0, steps[k], 3, along[k]);
    std::vector<Eigen::Triplet<double>> all;
    int row = 0;
    for (int j = 0; j < sheet.v.spans; ++j)
        for (int i = 0; i < sheet.u.spans; ++i)
            for (const int v : {0, 1})
                for (const int u : {0, 1}) {
                    const double x = i + steps[u] - aboutU, y = j + steps[v] - aboutV;
                    for (int b = 0; b < kOrder; ++b)
                        for (int a = 0; a < kOrder; ++a) {
                            // `along` keeps kOrder values for each order of derivative, from 0 to
                            // 3, so a mixed derivative is a product of one entry for u and one for
                            // v.
                            const auto d = [&](int timesU, int timesV) {
                                return along[u][timesU * kOrder + a] * along[v][timesV * kOrder + b];
                            };
                            // The second derivatives of x d/dv - y d/du
                            const double uu = x * d(2, 1) - y * d(3, 0) + 2 * d(1, 1),
                                         uv = x * d(1, 2) - y * d(2, 1) + d(0, 2) - d(2, 0),
                                         vv = x * d(0, 3) - y * d(1, 2) - 2 * d(1, 1);
                            const int column = (j + b) * sheet.u.cvCount() + i + a;
                            // A row is squared later, so it holds the root of its weight. Each of
                            // the four places stands for a quarter of the cell, hence 1/2; the
                            // mixed derivative counts twice, hence the root of 2/4.
                            all.emplace_back(row, column, uu / 2);
                            all.emplace_back(row + 1, column, uv / std::numbers::sqrt2);
                            all.emplace_back(row + 2, column, vv / 2);
                        }
                    row += 3;
                }
    Sparse result(row, sheet.u.cvCount() * sheet.v.cvCount());
    result.setFromTriplets(all.begin(), all.end());
    return result;
}

using Flat = std::array<double, 2>;
/// What a tape round them would touch, counter-clockwise.
std::vector<Flat> taped(std::vector<Flat> places) {
    std::ranges::sort(places);
    std::vector<Flat> round;
    for (int half = 0; half < 2; ++half, std::ranges::reverse(places)) {
        // Popping stops where this half began, so that the way back can't undo the way there.
        const size_t first = round.size();
        for (const Flat& place : places) {
            const auto turnsLeft = [&] {
                const Flat &a = round[round.size() - 2], &b = round.back();
                // A place in line with the last two doesn't turn left, so the middle one of them
                // drops out and a straight side keeps its ends alone.
                return (b[0] - a[0]) * (place[1] - b[1]) > (b[1] - a[1]) * (place[0] - b[0]);
            };
            while (round.size() > first + 1 && !turnsLeft()) round.pop_back();
            round.push_back(place);
        }
        round.pop_back();  // the other half begins there
    }
    return round;
}

/// Along the smallest rectangle round them, which shares a side with the tape: by its cosine and sine.
Flat alongRectangle(const std::vector<Flat>& places) {
    const std::vector<Flat> round = taped(places);
    Flat along{1, 0};
    const auto areaAlong = [&](const Flat& way) {
        double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
        for (const Flat& place : round)
            for (const int c : {0, 1}) {
                // The first coordinate runs along `way`, the second a quarter turn to its left. As
                // `way` has length 1, their extents multiply to a true area.
                const double at =
                    c ? way[0] * place[1] - way[1] * place[0] : way[0] * place[0] + way[1] * place[1];
                low[c] = std::min(low[c], at), high[c] = std::max(high[c], at);
            }
        return (high[0] - low[0]) * (high[1] - low[1]);
    };
    // Round a circle all rectangles are as small.
    constexpr double kLess = 1 - 1e-6, kClearly = 1 - 1e-3;
    const double first = areaAlong(along);
    // The axis given at first stays unless a side saves more than a thousandth of its area, and a
    // later side has to beat the best by a millionth. So rounding doesn't decide between
    // rectangles that are equal.
    double least = kClearly * first;
    for (size_t i = 0; i < round.size(); ++i) {
        const Flat &a = round[i], &b = round[(i + 1) % round.size()];
        // Where all places coincide, this is 0 and `way` is no number. The comparisons in
        // `areaAlong` then leave the bounds infinite, so the area is infinite, too, and isn't
        // taken.
        const double length = std::hypot(b[0] - a[0], b[1] - a[1]);
        const Flat way{(b[0] - a[0]) / length, (b[1] - a[1]) / length};
        if (const double area = areaAlong(way); area < kLess * least) least = area, along = way;
    }
    return along;
}

}  // namespace

std::shared_ptr<Sheet> Sheet::lying(std::span<const Point> places, const Vector& up, double tolerance,
                                    const std::optional<HalfBall>& ball) {
    // Put as a negation, this turns away an `up` whose length is no number as well as one of
    // length 0.
    if (places.size() < 3 || !(up.length() > 0)) return nullptr;
    const std::shared_ptr<Sheet> sheet(new Sheet);
    sheet->m_ball = ball;
    sheet->m_up = up, sheet->m_up.normalize();
    // These axes depend on how `up` lies in the world. They serve to flatten the places, until the
    // rectangle tells how far to turn them.
    const Vector x = sheet->m_up.orthogonalVector(), y = cross(sheet->m_up, x);
    std::vector<Flat> flat;
    for (const Point& place : places) flat.push_back({dot(place - places[0], x), dot(place - places[0], y)});
    const Flat along = alongRectangle(flat);  // wherever the places lie in the world, their sheet is the same
    sheet->m_x = along[0] * x + along[1] * y, sheet->m_y = cross(sheet->m_up, sheet->m_x);
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (const Point& place : places)
        for (const int c : {0, 1}) {
            const double at = dot(place - places[0], c ? sheet->m_y : sheet->m_x);
            low[c] = std::min(low[c], at), high[c] = std::max(high[c], at);
        }
    constexpr double kBeside = 0.02;
    // The margin goes on after `m_size` is taken: places 100 by 40 give a size of 100, but a sheet
    // of 104 by 44. So the places stay off the border, where fewer of them would hold it.
    sheet->m_width = high[0] - low[0], sheet->m_height = high[1] - low[1];
    sheet->m_size = std::max(sheet->m_width, sheet->m_height);
    const double beside = kBeside * sheet->m_size;
    sheet->m_width += 2 * beside, sheet->m_height += 2 * beside;
    // It lies in the plane through the first place, square to `m_up`; heights are measured from
    // there.
    sheet->m_middle = places[0] + (low[0] + high[0]) / 2 * sheet->m_x + (low[1] + high[1]) / 2 * sheet->m_y;

    constexpr int kFewCells = 12, kManyCells = 48;
    constexpr double kTooFar = 0.01;
    // Over a ball hardly anything is left to follow.
    const double enough = (ball ? 4 : 1) * tolerance;
    double off = HUGE_VAL;
    for (int cells = kFewCells; cells <= kManyCells && off > enough; cells *= 2) {
        // `fit` replaces the surface, so the last grid tried is the one that stays. In the first
        // round `before` is infinite and the test below can't stop it.
        const double before = std::exchange(off, sheet->fit(places, cells, tolerance));
        // What finer cells hardly change is how far the curves miss each other.
        constexpr double kHardly = 0.25, kNearly = 20;
        // With a tolerance of 0.01, going from 0.1 to 0.05 ends it: more than a quarter is left,
        // and 0.05 is below 0.2. Going from 0.5 to 0.3 doesn't, as 0.3 is still too far off.
        if (off > kHardly * before && off < kNearly * tolerance) break;
    }
    // This is looser than the tolerance: being off by up to a hundredth of the size is accepted. A
    // `fit` that found nothing answers HUGE_VAL and fails here.
    return off < kTooFar * sheet->m_size ? sheet : nullptr;
}

std::shared_ptr<const Sheet> Sheet::through(std::span<const Point> places, const Vector& up, double tolerance,
                                            double leastUpright) {
    const std::shared_ptr<const Sheet> sheet = lying(places, up, tolerance);
    if (!sheet) return nullptr;
    // Tested at the places alone, not between them. The absolute value lets the normal point
    // either way, and a place without a ground counts as steep.
    const bool isSteep = std::ranges::any_of(places, [&](const Point& place) {
        double uv[2];
        sheet->parametersAt(place, uv);
        const auto ground = groundOn(*sheet->m_surface, uv, JointOrder::Tangent);
        return !ground || std::abs(dot(ground->normal, sheet->m_up)) < leastUpright;
    });
    return isSteep ? nullptr : sheet;
}

std::shared_ptr<const Sheet> Sheet::over(const HalfBall& ball, std::span<const Point> places,
                                         double tolerance) {
    std::vector<Point> seen;
    for (const Point& place : places) seen.push_back(ball.spread(place));
    // Spread out, the ball is seen along z, whatever way it faces in the world. `bend` has to wait
    // until `lying` is done, since `fit` measures heights in the flat frame.
    const std::shared_ptr<Sheet> sheet = lying(seen, {0, 0, 1}, tolerance, ball);
    if (sheet) sheet->bend();
    return sheet;
}

/// From where it is spread out flat to where it lies.
void Sheet::bend() {
    ZqOwned<zq_surface> bent(zq_bld_srf(3, kDegree, kDegree, m_surface->u.spans, m_surface->v.spans, 1,
                                        ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // With the same knots a parameter means the same place before and after, so `parametersAt`
    // still holds.
    bent->u.knots = m_surface->u.knots, bent->v.knots = m_surface->v.knots;
    for (int j = 0; j < bent->v.cvCount(); ++j)
        for (int i = 0; i < bent->u.cvCount(); ++i) {
            const Point flat(m_surface->cv(i, j));
            // Over even knots the control points of x^2 lie half a cell's square below that.
            const double square = flat[0] * flat[0] + flat[1] * flat[1] - m_cell * m_cell;
            std::ranges::copy(m_ball->bent(flat, square), bent->cv(i, j));
        }
    m_surface = std::move(bent);
}

// The point has to be in the frame of the fit already. Its height doesn't matter, and beyond the
// border it gets the parameters of the border.
void Sheet::parametersAt(const Point& seen, double* uv) const {
    const Vector from = seen - m_origin;
    uv[0] = std::clamp(dot(from, m_x) / m_cell, m_surface->u.start(), m_surface->u.end());
    uv[1] = std::clamp(dot(from, m_y) / m_cell, m_surface->v.start(), m_surface->v.end());
}

/// By least squares, with the least third derivatives: quadratic surfaces come out as they are. Over a ball these hardly count, but for how
/// the sheet changes round that: what is turned comes out as it is. Answers how far it is off.
double Sheet::fit(std::span<const Point> places, int cells, double tolerance) {
    m_cell = std::max(m_width, m_height) / cells;
    // The longer side divides into `cells` exactly but for rounding, which the 1e-9 keeps from
    // adding a cell. The shorter one is rounded up: 44 by cells of 104 / 12 is 5.08, so 6.
    const int spans[] = {static_cast<int>(std::ceil(m_width / m_cell - 1e-9)),
                         static_cast<int>(std::ceil(m_height / m_cell - 1e-9))};
    m_origin = m_middle - m_cell / 2 * (spans[0] * m_x + spans[1] * m_y);  // both sides of a body are alike
    m_surface.reset(zq_bld_srf(3, kDegree, kDegree, spans[0], spans[1], 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (const bool v : {false, true}) {
        std::vector<double>& knots = nurbs::directionOf(*m_surface, v).knots;
        // The knots begin at -4, so that the parameters run from 0 to the number of spans and
        // count cells.
        for (size_t i = 0; i < knots.size(); ++i) knots[i] = static_cast<double>(i) - (kDegree - 1);
    }
    const int countU = m_surface->u.cvCount(), countV = m_surface->v.cvCount(), count = countU * countV;

    std::vector<Eigen::Triplet<double>> rows;
    Eigen::VectorXd heights(places.size());
    for (size_t p = 0; p < places.size(); ++p) {
        double uv[2], values[2][kOrder];
        int first[2];
        parametersAt(places[p], uv);
        for (const int d : {0, 1}) {
            const auto& knots = nurbs::directionOf(*m_surface, d).knots;
            first[d] = nurbs::findSpan(knots.data(), kDegree, spans[d], uv[d]);
            nurbs::basisValues(knots.data(), kDegree, first[d], uv[d], values[d]);
        }
        // A row has the 36 control points that reach this place, weighted so that their heights
        // add up to that of the surface there.
        for (int j = 0; j < kOrder; ++j)
            for (int i = 0; i < kOrder; ++i)
                rows.emplace_back(static_cast<int>(p), (first[1] + j) * countU + first[0] + i,
                                  values[0][i] * values[1][j]);
        // Divided by the size, heights are the same for small and large faces, and so are the
        // weights below.
        heights[p] = dot(places[p] - m_origin, m_up) / m_size;
    }
    Sparse at(static_cast<Eigen::Index>(places.size()), count);
    at.setFromTriplets(rows.begin(), rows.end());

    constexpr double kLeast = 1e-14, kOff = 30, kHardly = 1e-5;
    const double calm = m_ball ? 1e-9 : 1e-11;  // over a ball it would follow what its curves are off by
    // Places of a circle tell too little: a dome over it would cost nothing, and even follow what its curves are off by.
    const double off = kOff * tolerance / m_size, flat = std::max(kLeast, off * off);
    // How stiff it is goes by the width of its faces: else that of a long lid would pass beside narrow edges.
    constexpr double kLong = 1.5;
    const double cell = m_cell / std::min(m_size, kLong * std::min(m_width, m_height));
    // A mean instead of a sum: sampling the curves more densely doesn't make the sheet less stiff.
    Sparse equations = Sparse(at.transpose() * at) / static_cast<double>(places.size());
    for (const int order : {2, 3})
        for (int k = 0; k <= order; ++k) {
            const Sparse bends = differences(countU, countV, order - k, k);
            // Mixed differences count as often as they occur, 1 2 1 or 1 3 3 1, so the axes aren't
            // preferred. The powers of the cell turn squared differences into squared derivatives
            // times an area: finer cells keep the stiffness.
            const double times = k % order ? order : 1,
                         weight = order == 2 ? flat / (cell * cell) : calm / std::pow(cell, 4);
            equations += (m_ball ? kHardly : 1) * times * weight * Sparse(bends.transpose() * bends);
        }
    if (m_ball) {
        // The centre of the turn, taken from the corner where the parameters are 0 and then in
        // cells, as `bendsOfTurn` counts.
        const Vector top = Point() - m_origin;
        const Sparse bends = bendsOfTurn(*m_surface, dot(top, m_x) / m_cell, dot(top, m_y) / m_cell);
        equations += calm / (cell * cell) * Sparse(bends.transpose() * bends);
    }
    // The differences also tie control points that no place reaches, which the places alone would
    // leave undetermined.
    const Eigen::VectorXd found = Eigen::SimplicialLDLT<Sparse>(equations).solve(
        at.transpose() * heights / static_cast<double>(places.size()));
    if (!found.allFinite()) return HUGE_VAL;
    for (int j = 0; j < countV; ++j)
        for (int i = 0; i < countU; ++i) {
            // Control point i belongs to the mean of its five knots, i - 4 to i, so to i - 2.
            // Placed like this, the position across `m_up` is linear in the parameters, on which
            // `parametersAt` relies.
            constexpr double kFirst = (kDegree - 1) / 2.;
            const Point point = m_origin + m_cell * (i - kFirst) * m_x + m_cell * (j - kFirst) * m_y +
                                m_size * found[j * countU + i] * m_up;
            std::copy_n(point.data(), 3, m_surface->cv(i, j));
        }
    // The largest miss at the places, along `m_up` and back in units of length; between them
    // nothing is measured.
    return m_size * (at * found - heights).lpNorm<Eigen::Infinity>();
}

// Takes points that `seen` has been applied to. They are replaced in place, so after a false some
// may already have moved.
bool Sheet::laySeen(std::span<Point> points) const {
    for (Point& point : points) {
        double uv[2];
        parametersAt(point, uv);
        Point on;
        if (zq_eval_srf_0(uv[0], uv[1], m_surface.get(), on.data()) != 0) return false;
        // Without a ball the point moves along `m_up` alone and keeps its position across it, even
        // beyond the border. With one it was in the flat frame, so the bent point replaces it
        // entirely.
        point = m_ball ? on : point + dot(on - point, m_up) * m_up;
    }
    return true;
}
bool Sheet::lay(std::span<Point> points) const {
    for (Point& point : points) point = seen(point);
    return laySeen(points);
}

Point Sheet::below(const Point& place) const {
    Point point = place;
    lay({&point, 1});
    return point;
}

JointGround Sheet::groundAt(const Point& place, const Vector& along, JointOrder order) const {
    double uv[2];
    parametersAt(seen(place), uv);
    JointGround ground = groundOn(*m_surface, uv, order).value_or(JointGround{});
    // The ground belongs to the curve's own place, even where the sheet passes beside it.
    ground.place = place, ground.beyond = {};
    if (order == JointOrder::Position) return ground;
    if (!(along.length2() > 0)) return ground;
    // Takes out of the normal what points along the curve, of whatever length `along` is: (0, 0,
    // 1) with (2, 0, 1) gives 1/5, leaving (-0.4, 0, 0.8), which is square to it.
    const double off = dot(ground.normal, along) / along.length2();
    ground.normal -= off * along;
    ground.normal.normalize();
    return ground;
}

ZqOwned<zq_spline> Sheet::laidOn(const zq_spline& curve, double tolerance) const {
    ZqOwned<zq_spline> start(zq_bs_copy(&curve));
    const int last = curve.cvCount() - 1;
    // The outer control points are taken as the ends of the curve.
    const Point ends[] = {seen(Point(curve.cv(0))), seen(Point(curve.cv(last)))};
    for (int i = 0; m_ball && i <= last; ++i)
        std::copy_n((ends[0] + double(i) / last * (ends[1] - ends[0])).data(), 3, start->cv(i));
    double off;
    // `laySeen` and not `lay`: over a ball the start is already spread out, and a second time
    // would misplace it.
    ZqOwned<zq_spline> laid = nurbs::fitWarped(
        *start, [this](std::span<Point> points) { return laySeen(points); }, nurbs::WarpKnots::AsNeeded,
        tolerance, off);
    if (!laid) return laid;
    // The fit puts the ends on the sheet, which may pass slightly beside the curve. Giving them
    // back keeps it joined to what meets it there.
    std::copy_n(curve.cv(0), 3, laid->cv(0));
    std::copy_n(curve.cv(last), 3, laid->cv(laid->cvCount() - 1));
    return laid;
}

/// The sum of the sides as they are seen: beside an upright rim that of the sides themselves may fold.
ZqOwned<zq_surface> Sheet::sumSeen(const ZqOwned<zq_spline> (&sides)[4]) const {
    constexpr double kNear = 1e-6;  // of the ball
    ZqOwned<zq_spline> curves[4];
    for (int i = 0; i < 4; ++i) {
        const auto see = [this](std::span<Point> points) {
            for (Point& point : points) point = seen(point);
            return true;
        };
        double off;
        // The sides have to be bent into the flat frame as curves, which moving control points
        // wouldn't do exactly; without a ball both frames are one and a copy will do.
        curves[i] = m_ball ? nurbs::fitWarped(*sides[i], see, nurbs::WarpKnots::AsNeeded, kNear, off)
                           : ZqOwned<zq_spline>(zq_bs_copy(sides[i].get()));
        if (!curves[i]) return nullptr;
    }
    return ZqOwned<zq_surface>(
        zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
}

ZqOwned<zq_surface> Sheet::between(const ZqOwned<zq_spline> (&sides)[4], double tolerance,
                                   int mostSpans) const {
    const ZqOwned<zq_surface> sum = sumSeen(sides);
    if (!sum) return nullptr;
    // A side that is a line would give a degree too low to follow the sheet, so it is raised to
    // that of the sheet first.
    zq_srf_up_mu_mv(sum.get(), std::max(kDegree, sum->u.degree), std::max(kDegree, sum->v.degree));
    // Infinite at first, so a fit that reports no distance goes on to the second way.
    double off = HUGE_VAL;
    ZqOwned<zq_surface> laid = nurbs::fitWarped(
        *sum, [this](std::span<Point> points) { return laySeen(points); }, nurbs::WarpKnots::AsNeeded,
        tolerance, off, mostSpans);
    constexpr double kFar = 100;  // beside spans that are far too short it swings
    if (off < kFar * tolerance) return laid;
    // This one is made from the sides themselves, not as they are seen, since `nearlyLaid` adds
    // moves to places in the world.
    const ZqOwned<zq_surface> plain(
        zq_srf_4bs(sides[0].get(), sides[1].get(), sides[2].get(), sides[3].get()));
    return plain ? nearlyLaid(*plain) : nullptr;
}

/// What has to be moved is smooth: one polynomial tells it.
ZqOwned<zq_surface> Sheet::nearlyLaid(const zq_surface& surface) const {
    using Square = Eigen::Matrix<double, kOrder, kOrder>;
    Square basis, moves[3];
    double places[kOrder];
    for (int i = 0; i < kOrder; ++i) {
        // Chebyshev places, closer together towards the borders, which keeps a polynomial through
        // them from swinging there. The outermost are about 0.017 from the border, not on it.
        const double t = places[i] = (1 - std::cos((i + 0.5) * std::numbers::pi / kOrder)) / 2;
        double binomial = 1;
        // k is already the next one when the factor is updated, which gives 1, 5, 10, 10, 5, 1.
        for (int k = 0; k < kOrder; ++k, binomial = binomial * (kOrder - k) / k)
            basis(i, k) = binomial * std::pow(t, k) * std::pow(1 - t, kDegree - k);
    }
    const auto at = [&](const zq_surface::Direction& d, int i) {
        return std::lerp(d.start(), d.end(), places[i]);
    };
    for (int i = 0; i < kOrder; ++i)
        for (int j = 0; j < kOrder; ++j) {
            Point point;
            if (zq_eval_srf_0(at(surface.u, i), at(surface.v, j), &surface, point.data()) != 0)
                return nullptr;
            const Vector its = below(point) - point;
            for (int c = 0; c < 3; ++c) moves[c](i, j) = its[c];
        }
    const Square inverse = basis.inverse();
    // The moves are basis * control points * transposed basis, so the inverse from both sides
    // gives the control points. The result meets the sheet at the 36 places and is close to it
    // elsewhere as far as the moves are smooth.
    for (Square& its : moves) its = inverse * its * inverse.transpose();
    const ZqOwned<zq_surface> move(zq_bld_srf_Bez(3, kDegree, kDegree, 0));
    for (int i = 0; i < kOrder; ++i)
        for (int j = 0; j < kOrder; ++j)
            for (int c = 0; c < 3; ++c) move->cv(i, j)[c] = moves[c](i, j);
    // Both have to run over the same parameters before they are added, or a move would land at
    // another place than it was measured for.
    zq_srf_chv_lnu(move.get(), surface.u.start(), surface.u.end());
    zq_srf_chv_lnv(move.get(), surface.v.start(), surface.v.end());
    return ZqOwned<zq_surface>(MS_sum(1, &surface, 1, move.get()));
}

}  // namespace curvenet
