#include <algorithm>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/span_boxes.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/numbers/point4.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"

// As on curves, Bernstein coefficients of the squared distance bound every patch and tell where one walk downhill ends
// the search. Boxes around the control points of each span, made once, leave few patches to look at.

namespace nurbs {
namespace {

struct Patch {
    double bound;  ///< squared distance that no point of it undercuts
    int spanU, spanV;
    Window window;
    const Point4* bezier;                   ///< its Bezier points where they were made beforehand
    SurfacePoint foot{HUGE_VAL, HUGE_VAL};  ///< where a walk through the patch that it is a part of has ended
    friend bool operator<(const Patch& a, const Patch& b) { return a.bound > b.bound; }
};

/// More patches than this are only looked at where a surface keeps the same distance all over, to the last digits.
constexpr int kMostPatches = 20000;

}  // namespace

struct SurfaceSearch::Data {
    Data(const zq_surface& surface, Use use) : view(surface) {
        rational = view.stride > view.dim;
        copyPoints();
        if (!unbounded) findLine();
        weightsU = spanWeights(view.knotsU, view.degreeU, view.spansU);
        weightsV = spanWeights(view.knotsV, view.degreeV, view.spansV);
        std::vector<SpanBox> spans = boxSpans();
        if (use == Use::Many && !unbounded) makeBeziers(spans);
        const auto isNextRow = [&](const SpanBox& box) { return box.spanV != spans[0].spanV; };
        const auto firstRow = std::ranges::find_if(spans, isNextRow) - spans.begin();
        boxes = SpanBoxes(std::move(spans), static_cast<int>(firstRow));
    }

    /// Of a surface that lies flat in a line, where whole lines of parameters lead to the nearest place: nothing is nearer.
    double leastOnLine(const Point4& point) const {
        if (!isInLine) return 0;
        const Point4 away = point - lineFrom;
        const Point4 gap = away - std::clamp(product(away, lineAlong), 0.0, lineLength) * lineAlong;
        return std::sqrt(product(gap, gap)) + lineWidth;
    }

    int order() const { return (view.degreeU + 1) * (view.degreeV + 1); }

    /// Bezier points of a span or, with weights of its own, a part of one; v runs fastest. Degrees known at compile time
    /// run several times faster.
    template <int N, int M>
    void bezierPoints(int spanU, int spanV, const double* partU, const double* partV, Point4* out) const {
        const int n = N ? N : view.degreeU + 1, m = M ? M : view.degreeV + 1;
        if (!partU) partU = &weightsU[spanU * n * n], partV = &weightsV[spanV * m * m];
        Point4 row[kMaxDegree + 1];
        for (int i = 0; i < n; ++i) {
            for (int r = 0; r < m; ++r) {
                const Point4* from = &cv(spanU, spanV + r);
                Point4 sum;
#pragma GCC unroll 4
                for (int k = 0; k < n; ++k) sum += partU[i * n + k] * from[k];
                row[r] = sum;
            }
            for (int j = 0; j < m; ++j) {
                Point4 sum;
#pragma GCC unroll 4
                for (int k = 0; k < m; ++k) sum += partV[j * m + k] * row[k];
                *out++ = sum;
            }
        }
    }
    void bezierPoints(int spanU, int spanV, const double* partU, const double* partV, Point4* out) const {
        if (view.degreeU == 3 && view.degreeV == 3)
            bezierPoints<4, 4>(spanU, spanV, partU, partV, out);
        else
            bezierPoints<0, 0>(spanU, spanV, partU, partV, out);
    }

    const Point4& cv(int i, int j) const {
        return cvs[j * (view.spansU + view.degreeU) + i];
    }

    SurfaceView view;
    bool rational = false;
    double size = 0;                         ///< the largest coordinate
    std::vector<Point4> cvs;                 ///< multiplied by their weights, and these
    SpanBoxes boxes;                         ///< of the spans that aren't empty
    std::vector<Point4> beziers;             ///< of the same spans, when there will be many queries
    std::vector<double> weightsU, weightsV;  ///< `bezierWeights` of whole spans

 private:
    static std::vector<double> spanWeights(const double* knots, int degree, int spans) {
        const size_t size = (degree + 1) * (degree + 1);
        std::vector<double> weights(size * spans);
        for (int i = 0; i < spans; ++i)
            if (const double* t = knots + degree - 1 + i; t[0] < t[1])
                bezierWeights(knots, degree, i, t[0], t[1], weights.data() + size * i);
        return weights;
    }

    void copyPoints() {
        const size_t count = static_cast<size_t>(view.spansU + view.degreeU) * (view.spansV + view.degreeV);
        cvs.resize(count);
        const double* from = view.cvs;
        for (Point4& to : cvs) {
            to = Point4(0, 0, 0, rational ? from[view.dim] : 1);
            for (int c = 0; c < view.dim; ++c) to.set(c, from[c]);
            from += view.stride;
            if (!(to[3] > 0))
                unbounded = true;
            else
                for (int c = 0; c < view.dim; ++c) size = std::max(size, std::abs(to[c]) / to[3]);
        }
    }

    static double product(const Point4& a, const Point4& b) {
        return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
    }

    /// From the control point furthest from the first one to that furthest from there, if all others lie between them.
    void findLine() {
        const auto furthest = [&](const Point4& from) {
            Point4 end = from;
            double most = 0;
            for (const Point4& cv : cvs) {
                const Point4 away = place(cv) - from;
                if (const double far = product(away, away); far > most) most = far, end = place(cv);
            }
            return end;
        };
        lineFrom = furthest(place(cvs[0]));
        const Point4 whole = furthest(lineFrom) - lineFrom;
        lineLength = std::sqrt(product(whole, whole));
        if (!(lineLength > 0)) return;
        lineAlong = (1 / lineLength) * whole;
        constexpr double kFlat = 1e-10;  // of its length: what rounding leaves
        for (const Point4& cv : cvs) {
            const Point4 away = place(cv) - lineFrom, gap = away - product(away, lineAlong) * lineAlong;
            lineWidth = std::max(lineWidth, std::sqrt(product(gap, gap)));
            if (lineWidth > kFlat * lineLength) return;
        }
        isInLine = true;
    }

    std::vector<SpanBox> boxSpans() {
        const auto isEmpty = [](const double* knots, int degree, int span) {
            return !(knots[span + degree - 1] < knots[span + degree]);
        };
        // The rows that one span reaches over, as boxes along u: large tables would cost more than the search.
        const int kept = view.degreeV + 1;
        std::vector<SpanBox> boxes, rows(static_cast<size_t>(kept) * view.spansU);
        boxes.reserve(static_cast<size_t>(view.spansU) * view.spansV);
        for (int j = 0; j < view.degreeV; ++j) boxRow(j, &rows[j * view.spansU]);
        for (int spanV = 0; spanV < view.spansV; ++spanV) {
            const int added = spanV + view.degreeV;
            boxRow(added, &rows[added % kept * view.spansU]);
            if (isEmpty(view.knotsV, view.degreeV, spanV)) continue;
            for (int spanU = 0; spanU < view.spansU; ++spanU) {
                if (isEmpty(view.knotsU, view.degreeU, spanU)) continue;
                SpanBox box = rows[spanU];
                for (int j = 1; j < kept; ++j) box.include(rows[j * view.spansU + spanU]);
                box.spanU = spanU, box.spanV = spanV;
                boxes.push_back(box);
            }
        }
        return boxes;
    }

    /// Bezier points lie closer to the surface than control points do, and so do their boxes.
    void makeBeziers(std::vector<SpanBox>& boxes) {
        beziers.resize(boxes.size() * order());
        Point4* points = beziers.data();
        for (SpanBox& box : boxes) {
            bezierPoints(box.spanU, box.spanV, nullptr, nullptr, points);
            box.min = box.max = place(*points);
            for (const Point4* end = points + order(); points < end; ++points) {
                box.min = lower(box.min, place(*points));
                box.max = upper(box.max, place(*points));
            }
        }
    }

    void boxRow(int j, SpanBox* row) {
        const Point4* points = &cv(0, j);
        for (int span = 0; span < view.spansU; ++span) {
            SpanBox& box = row[span];
            box.min = box.max = place(points[span]);
            for (int i = 1; i <= view.degreeU; ++i) {
                const Point4 point = place(points[span + i]);
                box.min = lower(box.min, point);
                box.max = upper(box.max, point);
            }
            if (!unbounded) continue;
            box.min = Point4(-HUGE_VAL, -HUGE_VAL, -HUGE_VAL, 0);
            box.max = Point4(HUGE_VAL, HUGE_VAL, HUGE_VAL, 0);
        }
    }

    Point4 place(const Point4& point) const {
        return rational ? (1 / point[3]) * point : point;
    }

    bool isInLine = false;
    Point4 lineFrom, lineAlong;
    double lineLength = 0, lineWidth = 0;
    bool unbounded = false;  ///< behind a weight that isn't positive the surface may be anywhere
};

namespace {

using Data = SurfaceSearch::Data;
using Accept = SurfaceSearch::Accept;

class Search {
 public:
    Search(const Data& data, const double* point, double within, const Accept* accept, double enough)
        : m_data(data), m_view(data.view), m_accept(accept) {
        m_best.distance = within;
        double size = data.size;
        for (int c = 0; c < m_view.dim; ++c) m_point[c] = point[c], size = std::max(size, std::abs(point[c]));
        m_same = 10 * kRounding * size;
        m_precision = 0.1 * m_same;
        m_enough =
            std::max({enough, m_same, data.leastOnLine(Point4(m_point[0], m_point[1], m_point[2], 0))});
    }

    bool run(const double* start, SurfacePoint& found) {
        if (!reachesAnything()) return false;
        const Window all = domain();
        if (start)
            walkDown(all, std::clamp(start[0], all.from[0], all.to[0]),
                     std::clamp(start[1], all.from[1], all.to[1]));
        else
            startAtNearestPoint(all);
        const SurfacePoint first = m_best;
        const bool isGuessed = start && m_found;
        if (m_best.distance > m_enough) searchPatches();
        if (isGuessed && first.distance <= m_best.distance + m_same) m_best = first;
        if (m_found) found = m_best, found.patches = m_patchesSeen;
        return m_found;
    }

 private:
    double limit() const {
        const double distance = std::max(0.0, m_best.distance - m_same);
        return distance * distance;
    }

    Window domain() const {
        const double *u = m_view.knotsU + m_view.degreeU - 1, *v = m_view.knotsV + m_view.degreeV - 1;
        return {{u[0], v[0]}, {u[m_view.spansU], v[m_view.spansV]}};
    }

    /// Under a control point lies a place not far from it: where its basis function is largest, nearly.
    void startAtNearestPoint(const Window& all) {
        const Point4 point(m_point[0], m_point[1], m_point[2], 1);
        const auto square = [](const Point4& r) { return r[0] * r[0] + r[1] * r[1] + r[2] * r[2]; };
        const SpanBox& box =
            m_data.boxes.near([&](const SpanBox& b) { return square(0.5 * (b.min + b.max) - point); });
        double least = HUGE_VAL;
        int nearest[2] = {box.spanU, box.spanV};
        for (int j = box.spanV; j <= box.spanV + m_view.degreeV; ++j)
            for (int i = box.spanU; i <= box.spanU + m_view.degreeU; ++i) {
                const Point4& cv = m_data.cv(i, j);
                const double here = square(m_data.rational ? (1 / cv[3]) * cv - point : cv - point);
                if (here < least) least = here, nearest[0] = i, nearest[1] = j;
            }
        const auto place = [](const double* knots, int degree, int i) {
            double sum = 0;
            for (int k = 0; k < degree; ++k) sum += knots[i + k];
            return sum / degree;
        };
        walkDown(all, std::clamp(place(m_view.knotsU, m_view.degreeU, nearest[0]), all.from[0], all.to[0]),
                 std::clamp(place(m_view.knotsV, m_view.degreeV, nearest[1]), all.from[1], all.to[1]));
    }

    /// No point of the box has a smaller squared distance.
    double boundOf(const SpanBox& box) const {
        const Point4 point(m_point[0], m_point[1], m_point[2], 1), zero;
        const Point4 gap = upper(zero, upper(box.min - point, point - box.max));
        return gap[0] * gap[0] + gap[1] * gap[1] + gap[2] * gap[2];
    }

    /// Most walks of a search in a small circle would end beyond it.
    bool reachesAnything() const {
        const double reach = m_best.distance + m_same;
        bool isFound = false;
        m_data.boxes.visitNear(
            [&](const SpanBox& box) { return !isFound && !(boundOf(box) > reach * reach); },
            [&](size_t) { isFound = true; });
        return isFound;
    }

    void searchPatches() {
        const Point4* bezier = m_data.beziers.data();
        const double most = limit();
        const auto isNear = [&](const SpanBox& box) { return boundOf(box) < most; };
        m_data.boxes.visitNear(isNear, [&](size_t i) {
            const SpanBox& box = m_data.boxes[i];
            const double *u = m_view.knotsU + m_view.degreeU - 1 + box.spanU,
                         *v = m_view.knotsV + m_view.degreeV - 1 + box.spanV;
            m_patches.push_back({boundOf(box),
                                 box.spanU,
                                 box.spanV,
                                 {{u[0], v[0]}, {u[1], v[1]}},
                                 bezier ? bezier + i * m_data.order() : nullptr});
        });
        if (m_patches.empty()) return;
        makeRoom();
        std::make_heap(m_patches.begin(), m_patches.end());
        for (int i = 0; i < kMostPatches && !m_patches.empty() && m_best.distance > m_enough; ++i) {
            std::pop_heap(m_patches.begin(), m_patches.end());
            const Patch patch = m_patches.back();
            m_patches.pop_back();
            if (patch.bound >= limit()) break;
            ++m_patchesSeen;
            examine(patch);
        }
    }

    void makeRoom() {
        const int n = m_view.degreeU + 1, m = m_view.degreeV + 1;
        m_weights.resize(n * n + m * m);
        m_points.resize(n * m);
        m_bezier.resize(4 * n * m);
        m_squares.resize(2 * (2 * n - 1) * (2 * m - 1));
    }

    void examine(Patch patch) {
        const int countU = 2 * m_view.degreeU + 1, countV = 2 * m_view.degreeV + 1, count = countU * countV;
        const bool bicubic = m_view.degreeU == 3 && m_view.degreeV == 3;
        setBezier(patch);
        if (isBehindPlane()) return;
        bicubic ? setSquares<4, 4>() : setSquares<0, 0>();
        const double *square = m_squares.data(), *weight = square + count;
        double bound = HUGE_VAL;
        int nearest = 0;
        for (int k = 0; k < count; ++k) {
            const double ratio = !m_data.rational ? square[k] : weight[k] > 0 ? square[k] / weight[k] : 0;
            if (ratio < bound) bound = ratio, nearest = k;
        }
        if (bound >= limit()) return;

        const Window& w = patch.window;
        const auto isHere = [&](double u, double v) {
            return w.from[0] <= u && u <= w.to[0] && w.from[1] <= v && v <= w.to[1];
        };
        const bool isKnown = !m_accept && isHere(patch.foot.u, patch.foot.v);
        if (!isKnown)
            patch.foot =
                m_found && isHere(m_best.u, m_best.v)
                    ? walkDown(w, m_best.u, m_best.v)
                    : walkDown(w, w.from[0] + (w.to[0] - w.from[0]) * (nearest / countV) / (countU - 1),
                               w.from[1] + (w.to[1] - w.from[1]) * (nearest % countV) / (countV - 1));
        if (bound >= limit()) return;
        // Where places are turned down the lowest ones may stay forever. Only those count from which no way leads down.
        if (m_accept && (isSlope(square, weight, bound) || isTiny(w))) return;
        double bendU = 0, bendV = 0;
        if (isConvex(square, weight, patch.foot.distance, bendU, bendV)) {
            if (isKnown) walkDown(w, patch.foot.u, patch.foot.v);  // now it arrives for sure
            return;
        }
        split(patch, bound, bendU < bendV ? 1 : 0);
    }

    void split(const Patch& patch, double bound, int direction) {
        const Window& w = patch.window;
        for (int tries = 0; tries < 2; ++tries, direction = 1 - direction) {
            const double middle = 0.5 * (w.from[direction] + w.to[direction]);
            if (!(w.from[direction] < middle && middle < w.to[direction])) continue;
            for (const bool second : {false, true}) {
                Patch half = patch;
                half.bound = bound;
                half.bezier = nullptr;
                (second ? half.window.from : half.window.to)[direction] = middle;
                m_patches.push_back(half);
                std::push_heap(m_patches.begin(), m_patches.end());
            }
            return;
        }
    }

    /// Bezier points seen from the searched point, times their binomials, coordinate by coordinate.
    void setBezier(const Patch& patch) {
        const int n = m_view.degreeU + 1, m = m_view.degreeV + 1, count = n * m;
        const Point4* from = patch.bezier;
        if (!from) {
            const Window& w = patch.window;
            double *partU = m_weights.data(), *partV = partU + n * n;
            bezierWeights(m_view.knotsU, n - 1, patch.spanU, w.from[0], w.to[0], partU);
            bezierWeights(m_view.knotsV, m - 1, patch.spanV, w.from[1], w.to[1], partV);
            m_data.bezierPoints(patch.spanU, patch.spanV, partU, partV, m_points.data());
            from = m_points.data();
        }
        const double *binomialU = binomials(n - 1), *binomialV = binomials(m - 1);
        const Point4 point(m_point[0], m_point[1], m_point[2], 0);
        double* x = m_bezier.data();
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < m; ++j, ++x, ++from) {
                const Point4 seen = binomialU[i] * binomialV[j] * (*from - (*from)[3] * point);
                x[0] = seen[0], x[count] = seen[1], x[2 * count] = seen[2], x[3 * count] = seen[3];
            }
    }

    /// Whether a plane keeps all Bezier points further off than the best place. It stands across the way to their middle:
    /// there is none for a point that lies there.
    bool isBehindPlane() const {
        const int count = (m_view.degreeU + 1) * (m_view.degreeV + 1);
        const double *x = m_bezier.data(), *y = x + count, *z = y + count, *w = z + count;
        double to[3] = {};
        for (int i = 0; i < count; ++i) to[0] += x[i], to[1] += y[i], to[2] += z[i];
        const double length = std::sqrt(to[0] * to[0] + to[1] * to[1] + to[2] * to[2]);
        if (!(length > 0)) return false;
        const double least = std::max(0.0, m_best.distance - m_same) * length;
        for (int i = 0; i < count; ++i)
            if (!(w[i] > 0 && to[0] * x[i] + to[1] * y[i] + to[2] * z[i] >= least * w[i])) return false;
        return true;
    }

    /// Bernstein coefficients of the squared numerator, then of the squared denominator.
    template <int N, int M>
    void setSquares() {
        const int n = N ? N : m_view.degreeU + 1, m = M ? M : m_view.degreeV + 1, countV = 2 * m - 1;
        const int count = (2 * n - 1) * countV;
        std::fill(m_squares.begin(), m_squares.end(), 0.0);
        const double *x = m_bezier.data(), *y = x + n * m, *z = y + n * m, *w = z + n * m;
        for (int a = 0; a < n * m; ++a) {
            // Pairs of different rows count twice.
            double ax = x[a], ay = y[a], az = z[a], aw = w[a];
            double* row = m_squares.data() + 2 * (a / m) * countV + a % m;
            for (int b = a / m * m; b < n * m; row += countV) {
#pragma GCC unroll 4
                for (int j = 0; j < m; ++j) row[j] += ax * x[b + j] + ay * y[b + j] + az * z[b + j];
                if (m_data.rational)
                    for (int j = 0; j < m; ++j) row[count + j] += aw * w[b + j];
                if (b == a / m * m) ax *= 2, ay *= 2, az *= 2, aw *= 2;
                b += m;
            }
        }
        const double *binomialU = binomials(2 * n - 2), *binomialV = binomials(2 * m - 2);
        double* square = m_squares.data();
        for (int k = 0; k < 2 * n - 1; ++k)
            for (int l = 0; l < countV; ++l, ++square) {
                const double share = 1 / (binomialU[k] * binomialV[l]);
                square[0] *= share;
                if (m_data.rational) square[count] *= share;
            }
    }

    /// Whether the distance grows all over the patch along u, or along v, or falls: then no local minimum lies inside.
    bool isSlope(const double* square, const double* weight, double bound) const {
        const int countU = 2 * m_view.degreeU + 1, countV = 2 * m_view.degreeV + 1;
        // A minimum is no higher than the patch: the slopes of the weights would hide those of the distance far above it.
        double top = bound;
        if (m_data.rational)
            for (int k = 0; k < countU * countV; ++k)
                top = std::max(top, weight[k] > 0 ? square[k] / weight[k] : HUGE_VAL);
        const double levels[2] = {bound, std::min(top, limit())};
        bool grows[2] = {true, true}, falls[2] = {true, true};
        for (const double level : levels) {
            const auto rest = [&](int k) { return square[k] - (m_data.rational ? level * weight[k] : 0); };
            for (int i = 0; i < countU; ++i)
                for (int j = 0; j < countV; ++j) {
                    const int k = i * countV + j;
                    for (const int v : {0, 1}) {
                        if (v ? j + 1 == countV : i + 1 == countU) continue;
                        const double step = rest(k + (v ? 1 : countV)) - rest(k);
                        grows[v] = grows[v] && step > 0, falls[v] = falls[v] && step < 0;
                    }
                }
        }
        return grows[0] || falls[0] || grows[1] || falls[1];
    }

    bool isTiny(const Window& w) const {
        constexpr double kTiny = 1e-7;  // of the domain: a distance tells its place to half of all digits
        const Window all = domain();
        return w.to[0] - w.from[0] < kTiny * (all.to[0] - all.from[0]) &&
               w.to[1] - w.from[1] < kTiny * (all.to[1] - all.from[1]);
    }

    /// Whether no place of the patch is nearer than the one where a walk has ended, this far off: what the squared distance
    /// has beyond it curves upwards in every direction. Tells how much it bends along u and v as well.
    bool isConvex(const double* square, const double* weight, double foot, double& bendU,
                  double& bendV) const {
        const int p = 2 * m_view.degreeU, q = 2 * m_view.degreeV, row = q + 1;
        const double level = m_data.rational ? foot * foot : 0;
        const auto rest = [&](int k) { return square[k] - (level != 0 ? level * weight[k] : 0); };
        double leastU = HUGE_VAL, leastV = HUGE_VAL, twist = 0;
        for (int i = 0; i <= p; ++i)
            for (int j = 0; j <= q; ++j) {
                const int k = i * row + j;
                const double here = rest(k);
                if (i > 0 && i < p) {
                    const double bend = p * (p - 1) * (rest(k - row) - 2 * here + rest(k + row));
                    leastU = std::min(leastU, bend), bendU = std::max(bendU, std::abs(bend));
                }
                if (j > 0 && j < q) {
                    const double bend = q * (q - 1) * (rest(k - 1) - 2 * here + rest(k + 1));
                    leastV = std::min(leastV, bend), bendV = std::max(bendV, std::abs(bend));
                }
                if (i < p && j < q)
                    twist = std::max(
                        twist, p * q * std::abs(here - rest(k + 1) - rest(k + row) + rest(k + row + 1)));
            }
        return leastU > 0 && leastV > 0 && leastU * leastV > twist * twist;
    }

    SurfacePoint walkDown(const Window& window, double u, double v) {
        const SurfacePoint foot = nurbs::walkDown(m_view, m_point, window, u, v, m_precision);
        if (!(foot.distance < m_best.distance) || (m_accept && !(*m_accept)(foot.u, foot.v))) return foot;
        m_best = foot;
        m_found = true;
        return foot;
    }

    const Data& m_data;
    const SurfaceView& m_view;
    const Accept* m_accept;
    double m_point[3] = {};
    SurfacePoint m_best;
    bool m_found = false;
    int m_patchesSeen = 0;
    double m_same, m_precision;  ///< distances this close are one; how near a walk has to get
    double m_enough;             ///< nobody asks for a nearer place
    std::vector<Patch> m_patches;
    std::vector<double> m_weights, m_bezier, m_squares;
    std::vector<Point4> m_points;
};

}  // namespace

SurfaceSearch::SurfaceSearch(const zq_surface* surface, Use use) {
    if (isSound(surface) && SurfaceView(*surface).dim <= 3)
        m_data = std::make_unique<const Data>(*surface, use);
}
SurfaceSearch::~SurfaceSearch() = default;
SurfaceSearch::SurfaceSearch(SurfaceSearch&&) noexcept = default;
SurfaceSearch& SurfaceSearch::operator=(SurfaceSearch&&) noexcept = default;

bool SurfaceSearch::isUsable() const {
    return m_data != nullptr;
}

bool SurfaceSearch::closest(const double* point, SurfacePoint& found, double within, const double* start,
                            const Accept* accept, double enough) const {
    if (!m_data || !point) return false;
    for (int c = 0; c < m_data->view.dim; ++c)
        if (!std::isfinite(point[c])) return false;
    if (start && !(std::isfinite(start[0]) && std::isfinite(start[1]))) start = nullptr;
    return Search(*m_data, point, within, accept, enough).run(start, found);
}

void SurfaceSearch::forSpansNear(const double* min, const double* max, double margin,
                                 const std::function<void(int, int)>& visit) const {
    if (!m_data) return;
    const auto isNear = [&](const SpanBox& box) {
        for (int c = 0; c < 3; ++c)
            if (!(box.min[c] <= max[c] + margin && box.max[c] >= min[c] - margin)) return false;
        return true;
    };
    m_data->boxes.visitNear(isNear, [&](size_t i) { visit(m_data->boxes[i].spanU, m_data->boxes[i].spanV); });
}

}  // namespace nurbs
