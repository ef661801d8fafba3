#include <algorithm>
#include <vector>

#include "nurbs/bezier.h"
#include "nurbs/closest.h"
#include "nurbs/point4.h"
#include "nurbs/records.h"
#include "nurbs/surface_walk.h"

// As on curves, Bernstein coefficients of the squared distance bound every patch and tell where one walk downhill ends
// the search. Boxes around the control points of each span, made once, leave few patches to look at.

namespace nurbs {
namespace {

struct Patch {
    double bound;  ///< squared distance that no point of it undercuts
    int spanU, spanV;
    Window window;
    bool isPart;  ///< not the whole span
    friend bool operator<(const Patch& a, const Patch& b) { return a.bound > b.bound; }
};

/// More patches than this are only looked at where a surface keeps the same distance all over, to the last digits.
constexpr int kMostPatches = 20000;

}  // namespace

struct SurfaceSearch::Data {
    struct Box {
        Point4 min, max;
        int spanU, spanV;
    };

    explicit Data(const zq_surface& surface) : view(surface) {
        rational = view.stride > view.dim;
        copyPoints();
        makeBoxes();
        bezierU = spanWeights(view.knotsU, view.degreeU, view.spansU);
        bezierV = spanWeights(view.knotsV, view.degreeV, view.spansV);
    }

    const Point4& cv(int i, int j) const { return cvs[j * (view.spansU + view.degreeU) + i]; }

    SurfaceView view;
    bool rational = false;
    double size = 0;                       ///< the largest coordinate
    std::vector<Point4> cvs;               ///< multiplied by their weights, and these
    std::vector<Box> boxes;                ///< of the spans that aren't empty
    std::vector<double> bezierU, bezierV;  ///< `bezierWeights` of whole spans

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
        }
    }

    void makeBoxes() {
        const int countU = view.spansU + view.degreeU, countV = view.spansV + view.degreeV;
        std::vector<Point4> rows(2 * static_cast<size_t>(view.spansU) * countV);
        std::vector<Point4> places(countU);
        for (int j = 0; j < countV; ++j) {
            for (int i = 0; i < countU; ++i) {
                const Point4& point = cv(i, j);
                places[i] = (1 / point[3]) * point;
                // Behind a weight that isn't positive the surface may be anywhere.
                if (!(point[3] > 0)) unbounded = true;
            }
            for (int span = 0; span < view.spansU; ++span) {
                Point4 min = places[span], max = min;
                for (int i = 1; i <= view.degreeU; ++i) {
                    min = lower(min, places[span + i]);
                    max = upper(max, places[span + i]);
                }
                Point4* row = &rows[2 * (static_cast<size_t>(j) * view.spansU + span)];
                row[0] = min, row[1] = max;
            }
        }
        const auto isEmpty = [](const double* knots, int degree, int span) {
            return !(knots[span + degree - 1] < knots[span + degree]);
        };
        const double infinity = HUGE_VAL;
        for (int spanV = 0; spanV < view.spansV; ++spanV) {
            if (isEmpty(view.knotsV, view.degreeV, spanV)) continue;
            for (int spanU = 0; spanU < view.spansU; ++spanU) {
                if (isEmpty(view.knotsU, view.degreeU, spanU)) continue;
                const Point4* row = &rows[2 * (static_cast<size_t>(spanV) * view.spansU + spanU)];
                Point4 min = row[0], max = row[1];
                for (int j = 1; j <= view.degreeV; ++j) {
                    row += 2 * view.spansU;
                    min = lower(min, row[0]);
                    max = upper(max, row[1]);
                }
                if (unbounded) {
                    min = Point4(-infinity, -infinity, -infinity, 0);
                    max = Point4(infinity, infinity, infinity, 0);
                } else {
                    for (int c = 0; c < 3; ++c) size = std::max({size, std::abs(min[c]), std::abs(max[c])});
                }
                boxes.push_back({min, max, spanU, spanV});
            }
        }
    }

    bool unbounded = false;
};

namespace {

using Data = SurfaceSearch::Data;
using Accept = SurfaceSearch::Accept;

class Search {
 public:
    Search(const Data& data, const double* point, double within, const Accept* accept)
        : m_data(data), m_view(data.view), m_accept(accept) {
        m_best.distance = within;
        double size = data.size;
        for (int c = 0; c < m_view.dim; ++c) m_point[c] = point[c], size = std::max(size, std::abs(point[c]));
        m_same = 1e-13 * size;
        m_precision = 0.1 * m_same;
    }

    bool run(const double* start, SurfacePoint& found) {
        const Window all = domain();
        if (start)
            walkDown(all, std::clamp(start[0], all.from[0], all.to[0]),
                     std::clamp(start[1], all.from[1], all.to[1]));
        else
            startAtNearestPoint(all);
        if (m_best.distance > m_same) searchPatches();
        if (m_found) found = m_best;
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
        double least = HUGE_VAL;
        size_t nearest = 0;
        for (size_t i = 0; i < m_data.cvs.size(); ++i) {
            const Point4& cv = m_data.cvs[i];
            const Point4 r = m_data.rational ? (1 / cv[3]) * cv - point : cv - point;
            const double square = r[0] * r[0] + r[1] * r[1] + r[2] * r[2];
            if (square < least) least = square, nearest = i;
        }
        const int row = m_view.spansU + m_view.degreeU;
        const auto place = [](const double* knots, int degree, int i) {
            double sum = 0;
            for (int k = 0; k < degree; ++k) sum += knots[i + k];
            return sum / degree;
        };
        walkDown(all,
                 std::clamp(place(m_view.knotsU, m_view.degreeU, static_cast<int>(nearest % row)),
                            all.from[0], all.to[0]),
                 std::clamp(place(m_view.knotsV, m_view.degreeV, static_cast<int>(nearest / row)),
                            all.from[1], all.to[1]));
    }

    void searchPatches() {
        const Point4 point(m_point[0], m_point[1], m_point[2], 1), zero;
        for (const Data::Box& box : m_data.boxes) {
            const Point4 gap = upper(zero, upper(box.min - point, point - box.max));
            const double bound = gap[0] * gap[0] + gap[1] * gap[1] + gap[2] * gap[2];
            if (bound >= limit() || isBehindPlane(box, 0.5 * (box.min + box.max) - point)) continue;
            const double *u = m_view.knotsU + m_view.degreeU - 1 + box.spanU,
                         *v = m_view.knotsV + m_view.degreeV - 1 + box.spanV;
            m_patches.push_back({bound, box.spanU, box.spanV, {{u[0], v[0]}, {u[1], v[1]}}, false});
        }
        if (m_patches.empty()) return;
        makeRoom();
        std::make_heap(m_patches.begin(), m_patches.end());
        for (int i = 0; i < kMostPatches && !m_patches.empty() && m_best.distance > m_same; ++i) {
            std::pop_heap(m_patches.begin(), m_patches.end());
            const Patch patch = m_patches.back();
            m_patches.pop_back();
            if (patch.bound >= limit()) break;
            examine(patch);
        }
    }

    /// Whether a plane across the direction keeps a span's control points further off than the best place.
    bool isBehindPlane(const Data::Box& box, const Point4& to) const {
        const Point4 point(m_point[0], m_point[1], m_point[2], 0);
        const double least = std::max(0.0, m_best.distance - m_same) *
                             std::sqrt(to[0] * to[0] + to[1] * to[1] + to[2] * to[2]);
        for (int j = 0; j <= m_view.degreeV; ++j) {
            const Point4* cv = &m_data.cv(box.spanU, box.spanV + j);
            for (int i = 0; i <= m_view.degreeU; ++i) {
                const Point4 r = cv[i] - cv[i][3] * point;
                if (!(r[3] > 0 && to[0] * r[0] + to[1] * r[1] + to[2] * r[2] >= least * r[3])) return false;
            }
        }
        return true;
    }

    void makeRoom() {
        const int n = m_view.degreeU + 1, m = m_view.degreeV + 1;
        m_weights.resize(n * n + m * m);
        m_rows.resize(n * m);
        m_bezier.resize(4 * n * m);
        m_squares.resize(2 * (2 * n - 1) * (2 * m - 1));
    }

    void examine(const Patch& patch) {
        const int countU = 2 * m_view.degreeU + 1, countV = 2 * m_view.degreeV + 1, count = countU * countV;
        const bool bicubic = m_view.degreeU == 3 && m_view.degreeV == 3;
        bicubic ? setBezier<4, 4>(patch) : setBezier<0, 0>(patch);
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
        walkDown(w, w.from[0] + (w.to[0] - w.from[0]) * (nearest / countV) / (countU - 1),
                 w.from[1] + (w.to[1] - w.from[1]) * (nearest % countV) / (countV - 1));
        if (bound >= limit()) return;
        double bendU = 0, bendV = 0;
        if (isConvex(square, weight, bendU, bendV)) return;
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
                half.isPart = true;
                (second ? half.window.from : half.window.to)[direction] = middle;
                m_patches.push_back(half);
                std::push_heap(m_patches.begin(), m_patches.end());
            }
            return;
        }
    }

    /// Bezier points seen from the searched point, times their binomials, coordinate by coordinate. Degrees known at
    /// compile time run several times faster.
    template <int N, int M>
    void setBezier(const Patch& patch) {
        const int n = N ? N : m_view.degreeU + 1, m = M ? M : m_view.degreeV + 1;
        const Window& w = patch.window;
        const double* weightsU = m_data.bezierU.data() + patch.spanU * n * n;
        const double* weightsV = m_data.bezierV.data() + patch.spanV * m * m;
        if (patch.isPart) {
            bezierWeights(m_view.knotsU, n - 1, patch.spanU, w.from[0], w.to[0], m_weights.data());
            bezierWeights(m_view.knotsV, m - 1, patch.spanV, w.from[1], w.to[1], m_weights.data() + n * n);
            weightsU = m_weights.data(), weightsV = weightsU + n * n;
        }
        const double *binomialU = binomials(n - 1), *binomialV = binomials(m - 1);
        const Point4 point(m_point[0], m_point[1], m_point[2], 0);
        for (int r = 0; r < m; ++r) {
            const Point4* cv = &m_data.cv(patch.spanU, patch.spanV + r);
            for (int i = 0; i < n; ++i) {
                Point4 sum;
#pragma GCC unroll 4
                for (int k = 0; k < n; ++k) sum += weightsU[i * n + k] * cv[k];
                m_rows[i * m + r] = binomialU[i] * (sum - sum[3] * point);
            }
        }
        double* x = m_bezier.data();
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < m; ++j, ++x) {
                Point4 sum;
#pragma GCC unroll 4
                for (int k = 0; k < m; ++k) sum += weightsV[j * m + k] * m_rows[i * m + k];
                sum = binomialV[j] * sum;
                x[0] = sum[0], x[n * m] = sum[1], x[2 * n * m] = sum[2], x[3 * n * m] = sum[3];
            }
    }

    /// Whether a plane keeps all Bezier points further off than the best place. It stands across the way to their middle.
    bool isBehindPlane() const {
        const int count = (m_view.degreeU + 1) * (m_view.degreeV + 1);
        const double *x = m_bezier.data(), *y = x + count, *z = y + count, *w = z + count;
        double to[3] = {};
        for (int i = 0; i < count; ++i) to[0] += x[i], to[1] += y[i], to[2] += z[i];
        const double length = std::sqrt(to[0] * to[0] + to[1] * to[1] + to[2] * to[2]);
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
            const double ax = x[a], ay = y[a], az = z[a], aw = w[a];
            double* row = m_squares.data() + (a / m) * countV + a % m;
            for (int i = 0; i < n; ++i, row += countV)
#pragma GCC unroll 4
                for (int j = 0, b = i * m; j < m; ++j, ++b) row[j] += ax * x[b] + ay * y[b] + az * z[b];
            if (!m_data.rational) continue;
            row = m_squares.data() + count + (a / m) * countV + a % m;
            for (int i = 0; i < n; ++i, row += countV)
                for (int j = 0, b = i * m; j < m; ++j, ++b) row[j] += aw * w[b];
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

    /// Whether at most one place of the patch undercuts the best distance: the rest of the polynomial curves upwards in
    /// every direction. Tells how much it bends along u and v as well.
    bool isConvex(const double* square, const double* weight, double& bendU, double& bendV) const {
        const int p = 2 * m_view.degreeU, q = 2 * m_view.degreeV, row = q + 1;
        const double best = m_data.rational ? m_best.distance * m_best.distance : 0;
        const auto rest = [&](int k) { return square[k] - (best != 0 ? best * weight[k] : 0); };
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

    void walkDown(const Window& window, double u, double v) {
        const SurfacePoint foot = nurbs::walkDown(m_view, m_point, window, u, v, m_precision);
        if (!(foot.distance < m_best.distance) || (m_accept && !(*m_accept)(foot.u, foot.v))) return;
        m_best = foot;
        m_found = true;
    }

    const Data& m_data;
    const SurfaceView& m_view;
    const Accept* m_accept;
    double m_point[3] = {};
    SurfacePoint m_best;
    bool m_found = false;
    double m_same, m_precision;  ///< distances this close are one; how near a walk has to get
    std::vector<Patch> m_patches;
    std::vector<double> m_weights, m_bezier, m_squares;
    std::vector<Point4> m_rows;
};

bool isSound(const zq_surface* s) {
    if (!s || s->dim < 1 || (s->rational < 0 ? s->dim + 1 : s->dim) > 3) return false;
    for (const zq_surface::Direction* d : {&s->u, &s->v}) {
        if (d->degree < 1 || d->degree > kMaxDegree || d->spans < 1) return false;
        if (d->knots.size() != static_cast<size_t>(d->knotCount())) return false;
        for (size_t i = 0; i < d->knots.size(); ++i)
            if (!std::isfinite(d->knots[i]) || (i > 0 && d->knots[i] < d->knots[i - 1])) return false;
        if (!(d->start() < d->end())) return false;
    }
    if (s->cvs.size() != static_cast<size_t>(s->u.cvCount()) * s->v.cvCount() * s->stride()) return false;
    return std::all_of(s->cvs.begin(), s->cvs.end(), [](double x) { return std::isfinite(x); });
}

}  // namespace

SurfaceSearch::SurfaceSearch(const zq_surface* surface) {
    if (isSound(surface)) m_data = std::make_unique<const Data>(*surface);
}
SurfaceSearch::~SurfaceSearch() = default;
SurfaceSearch::SurfaceSearch(SurfaceSearch&&) noexcept = default;
SurfaceSearch& SurfaceSearch::operator=(SurfaceSearch&&) noexcept = default;

bool SurfaceSearch::isUsable() const {
    return m_data != nullptr;
}

bool SurfaceSearch::closest(const double* point, SurfacePoint& found, double within, const double* start,
                            const Accept* accept) const {
    if (!m_data || !point) return false;
    for (int c = 0; c < m_data->view.dim; ++c)
        if (!std::isfinite(point[c])) return false;
    if (start && !(std::isfinite(start[0]) && std::isfinite(start[1]))) start = nullptr;
    return Search(*m_data, point, within, accept).run(start, found);
}

}  // namespace nurbs
