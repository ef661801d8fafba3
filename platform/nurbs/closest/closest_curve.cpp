/*
 * Finds the nearest place of one spline by best-first branch and bound. run lists the spans with a
 * lower bound for each, offers both ends of the range, then takes the piece with the least bound
 * from a heap until none can beat the best place. examine tightens a piece's bound, walks downhill
 * in it, and either settles it or puts its halves back. m_best is the shared state: offer lowers
 * it, and limit derives from it which pieces are still worth a look. listSpans has to run first,
 * as it sets m_same, which limit and the stopping tests use.
 */
#include <algorithm>
#include <array>
#include <cstddef>
#include <memory_resource>
#include <vector>

#include "nurbs/closest/closest_search.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/numbers/rounding.h"

// The squared distance from a point is a polynomial on every piece, or a quotient of two. Its Bernstein coefficients
// bound it from below, and tell where it is convex: there one walk downhill ends the search.

namespace nurbs {
namespace {

// Room for five coordinates and a weight.
constexpr int kMaxStride = 6;
/// More pieces than this are only looked at where a curve keeps the same distance all along, to the last digits.
constexpr int kMostPieces = 20000;

struct Piece {
    double bound;  ///< squared distance that no point of it undercuts
    int span;
    double from, to;
    // Turned round on purpose: the standard heap keeps its greatest element in front, and this
    // makes it the piece with the least bound. Of bounds 4 and 1, the piece with 1 comes out
    // first.
    friend bool operator<(const Piece& a, const Piece& b) { return a.bound > b.bound; }
};

class Search {
 public:
    // m_best starts with `within` as its distance, so the caller's bar and the best place found
    // are one number. Only m_found tells whether a place stands behind it.
    Search(const SplineView& spline, const double* point, double within, double from, double to)
        : m_spline(spline), m_point(point), m_from(from), m_to(to), m_best{from, within} {
        // Takes the whole of m_room at once. The monotonic resource never reuses a block, so
        // growing step by step would waste the room on outgrown ones.
        m_pieces.reserve(kFewPieces);
    }

    bool run(CurvePoint& found) {
        listSpans();
        if (m_pieces.empty() && m_from < m_to) return false;
        // The ends are offered before the loop because a near one lowers the limit and saves
        // pieces. Each is evaluated from the side that lies in the range.
        offer(m_from, Side::Right);
        offer(m_to, Side::Left);
        std::make_heap(m_pieces.begin(), m_pieces.end());
        for (int i = 0; i < kMostPieces && !m_pieces.empty() && m_best.distance > m_same; ++i) {
            std::pop_heap(m_pieces.begin(), m_pieces.end());
            // A copy, since examine adds to m_pieces and may move its elements.
            const Piece piece = m_pieces.back();
            m_pieces.pop_back();
            // The heap gives the least bound first, so when this piece can't win, none of the rest
            // can.
            if (piece.bound >= limit()) break;
            examine(piece);
        }
        if (m_found) found = m_best;
        return m_found;
    }

 private:
    /// Nothing nearer than this by its square can be told from the best place.
    double limit() const {
        const double distance = std::max(0.0, m_best.distance - m_same);
        return distance * distance;
    }

    /// Every span that isn't empty, bounded by the box of its control points.
    void listSpans() {
        const int degree = m_spline.degree, dim = m_spline.dim;
        const bool rational = m_spline.stride > dim;
        double size = 0;
        for (int c = 0; c < dim; ++c) size = std::max(size, std::abs(m_point[c]));
        // The knots have no surplus one at either end: span s runs from knots[s + degree - 1] to
        // knots[s + degree].
        const double *knots = m_spline.knots + degree - 1, *end = knots + m_spline.spans;
        // Finds the span that holds m_from. With span borders 0, 1, 2, a start of 0.5 gives span 0
        // and a start of 1 gives span 1. The last border is left out of the search, so a start at
        // the very end still gives the last span.
        const int first = static_cast<int>(std::upper_bound(knots + 1, end, m_from) - knots) - 1;
        for (int span = first; span < m_spline.spans && knots[span] < m_to; ++span) {
            const double from = std::max(m_from, m_spline.knots[span + degree - 1]);
            const double to = std::min(m_to, m_spline.knots[span + degree]);
            if (!(from < to)) continue;
            double bound = 0;
            bool positive = true;
            for (int c = 0; c < dim; ++c) {
                double low = HUGE_VAL, high = -HUGE_VAL;
                const double* cv = m_spline.cvs + static_cast<size_t>(span) * m_spline.stride;
                for (int i = 0; i <= degree; ++i, cv += m_spline.stride) {
                    const double weight = rational ? cv[dim] : 1;
                    // The curve stays within the box of its control points only if the weights are
                    // positive. Otherwise the bound falls back to 0 below, and the span is looked
                    // at in any case.
                    if (!(weight > 0)) {
                        positive = false;
                        continue;
                    }
                    low = std::min(low, cv[c] / weight);
                    high = std::max(high, cv[c] / weight);
                }
                if (low > high) continue;
                size = std::max({size, std::abs(low), std::abs(high)});
                // Zero while the point is within the box on this axis. For a box from 2 to 5, a
                // point at 1 gives 1 and a point at 3 gives 0.
                const double gap = std::max({0.0, low - m_point[c], m_point[c] - high});
                bound += gap * gap;
            }
            if (!positive) bound = 0;
            if (bound < m_best.distance * m_best.distance) m_pieces.push_back({bound, span, from, to});
        }
        m_same = 10 * kRounding * size;
    }

    void offer(double t, Side side) {
        double place[5];
        if (!evaluate(m_spline, t, 0, place, side)) return;
        double sum = 0;
        for (int c = 0; c < m_spline.dim; ++c) sum += (place[c] - m_point[c]) * (place[c] - m_point[c]);
        const double distance = std::sqrt(sum);
        // Written so that a distance that is no number is refused as well. Of equally near places
        // the first one stays.
        if (!(distance < m_best.distance)) return;
        m_best = {t, distance};
        m_found = true;
    }

    void examine(const Piece& piece) {
        const int count = 2 * m_spline.degree + 1;
        setSquares(piece);
        const double *square = m_squares, *weight = square + count;
        double bound = HUGE_VAL;
        int nearest = 0;
        for (int k = 0; k < count; ++k) {
            // With positive weights the quotient can't fall below the least ratio of coefficients.
            // Where a weight isn't positive, 0 is taken, which claims nothing.
            const double ratio = weight[k] > 0 ? square[k] / weight[k] : 0;
            if (ratio < bound) bound = ratio, nearest = k;
        }
        if (bound >= limit()) return;

        const double middle = 0.5 * (piece.from + piece.to);
        // Starts the walk at the parameter that belongs to the least coefficient: for a cubic
        // there are seven, and number 2 lies a third of the way along.
        const double foot = walkDown(piece, piece.from + (piece.to - piece.from) * nearest / (count - 1));
        // The limit is asked again because the walk may just have lowered it. The test of the
        // middle ends the halving when no number is left between the two ends.
        if (bound >= limit() || isConvex(square, weight, foot) || !(piece.from < middle && middle < piece.to))
            return;
        for (const auto& [from, to] : {std::pair{piece.from, middle}, std::pair{middle, piece.to}}) {
            // The halves inherit the bound of the whole, which holds for both. They get a sharper
            // one only if they come up for examination.
            m_pieces.push_back({bound, piece.span, from, to});
            std::push_heap(m_pieces.begin(), m_pieces.end());
        }
    }

    /// Bernstein coefficients of the squared numerator, then of the squared denominator.
    void setSquares(const Piece& piece) {
        const int degree = m_spline.degree, dim = m_spline.dim, count = 2 * degree + 1;
        const bool rational = m_spline.stride > dim;
        const double *binomial = binomials(degree), *square = binomials(2 * degree);
        bezierWeights(m_spline.knots, degree, piece.span, piece.from, piece.to, m_weights);
        for (int j = 0; j <= degree; ++j) {
            double* b = m_bezier + j * kMaxStride;
            std::fill_n(b, kMaxStride, 0.0);
            const double* cv = m_spline.cvs + static_cast<size_t>(piece.span) * m_spline.stride;
            for (int i = 0; i <= degree; ++i, cv += m_spline.stride) {
                const double share = m_weights[j * (degree + 1) + i] * binomial[j];
                const double weight = rational ? cv[dim] : 1;
                // Moves the point to the origin while the coordinates are still multiplied by
                // their weights, so the squared distance is simply the sum of squares over the
                // squared weight.
                for (int c = 0; c < dim; ++c) b[c] += share * (cv[c] - weight * m_point[c]);
                b[dim] += share * weight;
            }
        }
        std::fill_n(m_squares, 2 * count, 0.0);
        for (int i = 0; i <= degree; ++i)
            for (int j = i; j <= degree; ++j) {
                const double *a = m_bezier + i * kMaxStride, *b = m_bezier + j * kMaxStride;
                const int times = i == j ? 1 : 2;
                double sum = 0;
                for (int c = 0; c < dim; ++c) sum += a[c] * b[c];
                // With the binomials multiplied in, the product of two polynomials is a plain sum
                // over i + j, and the division at the end takes out those of the doubled degree.
                // For degree 1 this gives a0 * a0, a0 * a1 and a1 * a1.
                m_squares[i + j] += times * sum;
                m_squares[count + i + j] += times * a[dim] * b[dim];
            }
        for (int k = 0; k < count; ++k) m_squares[k] /= square[k], m_squares[count + k] /= square[k];
    }

    /// Whether no place of the piece is nearer than the one where a walk has ended, with this square: what the squared
    /// distance has beyond it curves upwards.
    bool isConvex(const double* square, const double* weight, double foot) const {
        // All second differences being positive makes the rest convex. For a line from (-1, 0) to
        // (1, 0) and the point (0, 1) the squares are 2, 0, 2 and the foot is 1. The rest is 1,
        // -1, 1 with second difference 4, so the piece is settled although its bound of 0 lies
        // below 1.
        for (int k = 1; k < 2 * m_spline.degree; ++k) {
            const auto rest = [&](int i) { return square[i] - foot * weight[i]; };
            if (!(rest(k - 1) - 2 * rest(k) + rest(k + 1) > 0)) return false;
        }
        return true;
    }

    /// Returns the squared distance of where it ends.
    double walkDown(const Piece& piece, double t) {
        const int dim = m_spline.dim;
        double d[3 * 5];
        double last = HUGE_VAL, lastT = t, lastSlope = 0;
        for (int step = 0; step < 40; ++step) {
            // At the far end the derivatives have to come from the left, as the next span may go
            // off in another direction.
            const Side side = t >= piece.to ? Side::Left : Side::Right;
            if (!evaluate(m_spline, t, 2, d, side)) return last;
            double square = 0, slope = 0, speed = 0, bend = 0;
            for (int c = 0; c < dim; ++c) {
                const double r = d[c] - m_point[c];
                square += r * r, slope += r * d[dim + c], speed += d[dim + c] * d[dim + c];
                bend += r * d[2 * dim + c];
            }
            // The last term is negative for a step downhill, so a step has to gain a share of what
            // the slope promised. In the first round `last` is infinite and nothing is refused.
            if (square > last * (1 + kRounding) + kLeastGain * lastSlope * (t - lastT)) {
                // Too far: back half of the way.
                t = 0.5 * (t + lastT);
                if (t == lastT) break;
                continue;
            }
            last = square, lastT = t, lastSlope = slope;
            // Where the full second derivative is negative or tiny, a Newton step could lead
            // uphill or far away. The squared speed alone still points downhill.
            const double curvature = speed + bend > 0.01 * speed ? speed + bend : speed;
            if (!(curvature > 0)) break;
            const double next = std::clamp(t - slope / curvature, piece.from, piece.to);
            if (std::abs(next - t) * std::sqrt(speed) <= 0.1 * m_same || next == t) break;
            t = next;
        }
        // Offers lastT and not t, which may be a trial step that was refused.
        offer(lastT, lastT >= piece.to ? Side::Left : Side::Right);
        return last;
    }

    const SplineView& m_spline;
    const double* m_point;
    const double m_from, m_to;
    CurvePoint m_best;
    bool m_found = false;
    double m_same = 0;  ///< distances this close are one: what rounding leaves of coordinates of this size
    // Most searches are over before they need more room than there is here.
    static constexpr int kFewPieces = 16;
    // Room, resource and vector have to be declared in this order: each uses the one before it,
    // and they are destroyed the other way round.
    alignas(Piece) std::array<std::byte, kFewPieces * sizeof(Piece)> m_room;
    std::pmr::monotonic_buffer_resource m_memory{m_room.data(), m_room.size()};
    std::pmr::vector<Piece> m_pieces{&m_memory};
    double m_weights[(kMaxDegree + 1) * (kMaxDegree + 1)], m_bezier[(kMaxDegree + 1) * kMaxStride];
    double m_squares[2 * (2 * kMaxDegree + 1)];
};

}  // namespace

// The range is cut down to the spline's domain, so callers may pass limits beyond it.
bool closestOnSpline(const SplineView& spline, const double* point, CurvePoint& found, double within,
                     double from, double to) {
    const double *first = spline.knots + spline.degree - 1, *last = first + spline.spans;
    return Search(spline, point, within, std::max(from, *first), std::min(to, *last)).run(found);
}

}  // namespace nurbs
