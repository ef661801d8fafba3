/*
 * Turns the regular bicubic pieces around an irregular corner of a cage into control points for
 * one cell per face. `LimitCap::of` looks up the weights for a fan's kind; on first use Maker
 * states weighted linear conditions, and PlainSolver or RoundSolver solves them for the unknown
 * control points as sums of ring points. Maker solves twice: the first result, applied by `fill`
 * to a flat fan, gives the plane layout against which the second measures smoothness and fits a
 * polynomial. From then on `fill` only multiplies the points gathered by `addToRing` with the
 * stored weights. The solvers, `store` and `fill` must keep to one numbering of unknowns, and
 * `addToRing` and `pieceShare` to one order of pieces.
 */
#include "modelling/limit_caps.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <numbers>
#include <tuple>

#include "modelling/net_weights.h"
#include "nurbs/numbers/basis.h"

namespace qxDGA {

namespace {

using Complex = std::complex<double>;
using Eigen::MatrixXcd;
using Eigen::MatrixXd;
using Eigen::VectorXcd;
using Eigen::VectorXd;
using qxLinear::Point;

constexpr int kKnots = LimitCap::kKnots, kSide = LimitCap::kSide, kRing = LimitCap::kRing;
// Control point i belongs to knots i, i + 1 and i + 2. From i = 4 on it also shapes the span from
// 1 to 2, where a regular piece already lies, so only 0 to 3 are free.
constexpr int kFree = kKnots + 1;  ///< control points each way that are the cap's own
constexpr int kSpans = kKnots + 1;
// 3 + 9 = 12. The edge where a sector ends counts as the next one's, and the point in the middle
// is counted once for all sectors.
constexpr int kOwn =
    kKnots + kKnots * kKnots;  ///< unknowns of a sector: on the edge where it starts, and inside

constexpr int kDegree =
    6;  ///< of the polynomial; less leaves noses in reflection lines, more overshoots at three faces
// 7 * 8 / 2 = 28 terms up to degree 6, which must stay the length of `monomials()`.
constexpr int kGuide = (kDegree + 1) * (kDegree + 2) / 2;

// What the least squares count for. Harder joints would make the curvature jump in a ring about the point.
constexpr double kTangents = 300, kCurvature = 10, kFollow = 1, kFollowBesideCrease = 0.1, kCalm = 1e-3;

/// How the other control points follow from the pieces around: behind the cell lie three of them.
struct PieceShare {
    int first = 0;  ///< place of the piece in the sector's part of the ring
    NetWeights weights;
};
// The piece over [from, from + 1] has evenly spaced knots: for 0 they are -2 to 3, for 1 they are
// -1 to 4, with the piece between the middle two.
void pieceWeights(int from, const double* arguments, double* weights) {
    double knots[6];
    for (int k = 0; k < 6; ++k) knots[k] = from - 2 + k;
    blossomWeights(knots, arguments, weights);
}
// A control point of the cell is the blossom of the polynomial behind it, taken at the point's own
// three knots. In two directions the weights multiply, so 16 numbers tell it from the 16 points of
// one piece. As they depend on the knots alone, one table serves all kinds.
const PieceShare& pieceShare(int i, int j) {
    static const auto all = [] {
        std::array<PieceShare, kSide * kSide> shares{};
        for (int i = 0; i < kSide; ++i)
            for (int j = 0; j < kSide; ++j) {
                const bool x = i >= kFree, y = j >= kFree;
                double wx[4], wy[4];
                pieceWeights(x, &LimitCap::knots()[i], wx);
                pieceWeights(y, &LimitCap::knots()[j], wy);
                PieceShare& share = shares[kSide * i + j];
                // The order in which `addToRing` appends the pieces: behind in u at 0, behind in
                // both at 16, behind in v at 32.
                share.first = 16 * (x && y ? 1 : x ? 0 : 2);
                for (int k = 0; k < 16; ++k) share.weights.set(k / 4, k % 4, wx[k / 4] * wy[k % 4]);
            }
        return shares;
    }();
    return all[kSide * i + j];
}

// Key of the table of caps. Whatever changes the weights has to be a field here, or two different
// corners would share one cap.
struct Kind {
    int count;
    bool isClosed, isSharp, endsCrease;
    // A crease lies on one edge only, so a closed fan that has one does not look the same after a
    // turn by one sector and needs PlainSolver.
    bool isRound() const { return isClosed && !endsCrease; }
    auto operator<=>(const Kind&) const = default;
};

/// A linear condition: what its unknowns, the ring and the polynomial add up to is to be 0.
struct Condition {
    explicit Condition(int count)
        : own(VectorXd::Zero(count * kOwn + 1)), ring(VectorXd::Zero(count * kRing)) {
        guide.fill(0);
    }
    VectorXd own, ring;  ///< the last unknown is the point in the middle
    std::array<Complex, kGuide> guide;
};

/// The monomials z^a * conj(z)^b: turning z turns each of them by a - b times as much.
struct Monomial {
    int a, b;
};
// Sorted by degree, then by falling a: 1, z, conj(z), z^2 and so on. `Condition::guide` and both
// solvers count in this order.
const std::vector<Monomial>& monomials() {
    static const auto all = [] {
        std::vector<Monomial> list;
        for (int sum = 0; sum <= kDegree; ++sum)
            for (int a = sum; a >= 0; --a) list.push_back({a, sum - a});
        return list;
    }();
    return all;
}

/// Where everything stands: which control points of a sector are unknown, and how the others follow from the ring.
class Numbering {
 public:
    explicit Numbering(const Kind& kind) : m_kind(kind), m_outer(size_t(2 * kFree)) {
        if (!kind.isClosed) setOuterEdges();
    }

    // Resolves a control point to what it depends on: points of the ring if it lies behind the
    // cell, an unknown of its own, or a fixed sum of the ring on the outer edge of an open fan.
    // Conditions can thus be written in control points without regard to where these lie.
    void add(Condition& to, int sector, int i, int j, double weight) const {
        if (i >= kFree || j >= kFree) {
            const PieceShare& share = pieceShare(i, j);
            for (int k = 0; k < 16; ++k)
                to.ring[sector * kRing + share.first + k] += weight * share.weights.at(k / 4, k % 4);
            return;
        }
        if (const int own = unknown(sector, i, j); own >= 0)
            to.own[own] += weight;
        else
            to.ring += weight * outer(sector, i, j);
    }
    /// -1 on the outer edges of an open fan.
    int unknown(int sector, int i, int j) const {
        // Shared points get one number from both sides. With 5 closed sectors, (0, 2) of sector 4
        // is unknown 0 * 12 + 1 = 1, just as (2, 0) of sector 0 is. Inside, (2, 3) of sector 0 is
        // 3 + 3 + 2 = 8.
        const int n = m_kind.count;
        if (!m_kind.isClosed && isOuter(sector, i, j)) return -1;
        if (i == 0 && j == 0) return n * kOwn;
        if (i == 0) return (sector + 1) % n * kOwn + j - 1;
        return sector * kOwn + (j == 0 ? i - 1 : kKnots + (i - 1) * kKnots + j - 1);
    }
    // The sector only tells the two edges apart, so `store` can pass the count itself to get the
    // last one. The middle can be read from either edge, hence both entries have to be equal.
    const VectorXd& outer(int sector, int i, int j) const {
        return m_outer[j == 0 && sector == 0 ? i : kFree + j];
    }

 private:
    // With a single sector both of its edges are outer ones, and only the 9 points inside stay
    // unknown.
    bool isOuter(int sector, int i, int j) const {
        return (i == 0 && j == 0) || (j == 0 && sector == 0) || (i == 0 && sector == m_kind.count - 1);
    }
    /// The edges of an open fan are cubics through their own vertices.
    void setOuterEdges() {
        const int last = m_kind.count - 1;
        std::array<VectorXd, 3> edges[2];
        for (int k = 0; k < 3; ++k) {
            // The knots k - 1, k, k + 1 pick out control point k along the edge. Three zeros
            // across give the value on the edge itself, with weights 1/6, 4/6, 1/6 and 0.
            const double along[] = {k - 1.0, double(k), k + 1.0}, across[] = {0, 0, 0};
            double w[4], z[4];
            pieceWeights(1, along, w);
            pieceWeights(0, across, z);
            for (const bool second : {false, true}) {
                VectorXd& row = edges[second][k] = VectorXd::Zero(m_kind.count * kRing);
                for (int a = 0; a < 4; ++a)
                    for (int b = 0; b < 4; ++b)
                        row[second ? last * kRing + 32 + 4 * b + a : 4 * a + b] = w[a] * z[b];
            }
        }
        for (const bool second : {false, true}) {
            const auto &own = edges[second], &other = edges[!second];
            // The control point before the corner. At a sharp one it is mirrored, so the curve
            // starts at (2p - q + 4p + q) / 6 = p without curvature. Otherwise it is the first of
            // the other edge, and both edges form one smooth curve through the point.
            const VectorXd before = m_kind.isSharp ? VectorXd(2 * own[0] - own[1]) : other[1];
            for (int i = 0; i < kFree; ++i) {
                double w[4];
                pieceWeights(0, &LimitCap::knots()[i], w);
                m_outer[second * kFree + i] = w[0] * before + w[1] * own[0] + w[2] * own[1] + w[3] * own[2];
            }
        }
        // Rounding could tell the two sums for the middle apart, but `outer` has to give the same
        // one for both edges.
        m_outer[kFree] = m_outer[0];
    }

    const Kind m_kind;
    std::vector<VectorXd> m_outer;
};

/// Least squares for all unknowns at once.
class PlainSolver {
 public:
    explicit PlainSolver(const Kind& kind)
        : m_count(kind.count * kOwn + 1),
          m_left(MatrixXd::Zero(m_count + kGuide, m_count + kGuide)),
          m_right(MatrixXd::Zero(m_count + kGuide, kind.count * kRing)) {}

    // Adds the condition to the normal equations. Ring points are known, so they go to the right
    // side with the opposite sign. A condition touches few unknowns, and gathering the nonzero
    // ones first keeps the products short.
    void add(const Condition& c) {
        std::vector<std::pair<int, double>> left, right;
        for (int i = 0; i < m_count; ++i)
            if (c.own[i] != 0) left.push_back({i, c.own[i]});
        for (int k = 0; k < kGuide; ++k) {
            // Two that mirror each other are conjugate: the real parts of one and the imaginary ones of the other do for both.
            const auto [a, b] = monomials()[k];
            // For z and conj(z) this gives Re z and -Im z, which together span every real linear
            // function of the plane.
            const double value = a >= b ? c.guide[k].real() : c.guide[k].imag();
            if (value != 0) left.push_back({m_count + k, value});
        }
        for (int i = 0; i < c.ring.size(); ++i)
            if (c.ring[i] != 0) right.push_back({i, c.ring[i]});
        for (const auto& [i, x] : left) {
            for (const auto& [k, y] : left) m_left(k, i) += x * y;
            for (const auto& [k, y] : right) m_right(i, k) -= x * y;
        }
    }
    /// The unknowns as sums of the ring.
    MatrixXd solve() {
        // An unknown that no condition mentions, such as those on the outer edges of an open fan,
        // has an empty row. A 1 on the diagonal makes it 0 and keeps the matrix solvable.
        for (int i = 0; i < m_left.rows(); ++i)
            if (m_left(i, i) == 0) m_left(i, i) = 1;
        return m_left.ldlt().solve(m_right).topRows(m_count);
    }

 private:
    const int m_count;
    MatrixXd m_left, m_right;
};

/// Where all sectors are alike, waves that go round don't mix: a small system for each. Conditions are those of the first sector.
class RoundSolver {
 public:
    explicit RoundSolver(const Kind& kind) : m_count(kind.count) {
        // All input is real, so wave n - k is the conjugate of wave k and half of them will do: 0,
        // 1 and 2 for 5 sectors.
        for (int wave = 0; wave <= m_count / 2; ++wave) {
            Wave& w = m_waves.emplace_back();
            // A monomial belongs to the wave that turns with it. With 5 sectors, wave 1 takes z,
            // where a - b = 1, and conj(z)^4, where a - b = -4.
            for (int k = 0; k < kGuide; ++k)
                if ((monomials()[k].a - monomials()[k].b - wave) % m_count == 0) w.guide.push_back(k);
            const auto size = kOwn + 1 + Eigen::Index(w.guide.size());
            w.left = MatrixXcd::Zero(size, size);
            w.right = MatrixXcd::Zero(size, kRing);
        }
    }

    // Within a wave, the values of sector s are those of the first one times `turn(wave, s)`. A
    // condition across several sectors therefore shrinks to the 12 unknowns of one sector, the
    // middle and a few monomials.
    void add(const Condition& c) {
        struct Entry {
            int sector, place;
            double weight;
        };
        std::vector<Entry> own, ring;
        for (int i = 0; i < m_count * kOwn; ++i)
            if (c.own[i] != 0) own.push_back({i / kOwn, i % kOwn, c.own[i]});
        for (int i = 0; i < m_count * kRing; ++i)
            if (c.ring[i] != 0) ring.push_back({i / kRing, i % kRing, c.ring[i]});
        VectorXcd right(kRing);
        for (size_t wave = 0; wave < m_waves.size(); ++wave) {
            Wave& w = m_waves[wave];
            VectorXcd left = VectorXcd::Zero(w.left.rows());
            right.setZero();
            for (const Entry& e : own) left[e.place] += e.weight * turn(int(wave), e.sector);
            for (const Entry& e : ring) right[e.place] += e.weight * turn(int(wave), e.sector);
            // The middle stays put when the fan turns, so only wave 0 can move it. In the other
            // waves its diagonal stays 0, and `solve` puts a 1 there.
            if (wave == 0) left[kOwn] = c.own[m_count * kOwn];
            for (size_t k = 0; k < w.guide.size(); ++k) left[kOwn + 1 + k] = c.guide[w.guide[k]];
            w.left.noalias() += left.conjugate() * left.transpose();
            w.right.noalias() -= left.conjugate() * right.transpose();
        }
    }
    /// For each distance between sectors, what the ring of one gives to the unknowns of the other.
    std::vector<MatrixXd> solve() {
        std::vector<MatrixXd> blocks(m_count, MatrixXd::Zero(kOwn + 1, kRing));
        for (size_t wave = 0; wave < m_waves.size(); ++wave) {
            Wave& w = m_waves[wave];
            for (int i = 0; i < w.left.rows(); ++i)
                if (w.left(i, i) == 0.0) w.left(i, i) = 1;
            const MatrixXcd part = w.left.ldlt().solve(w.right).topRows(kOwn + 1);
            // A wave between the ends also stands for its conjugate and counts twice. For 6
            // sectors the factors are 1, 2, 2 and 1, which add up to 6.
            const bool isOwnMirror = wave == 0 || 2 * wave == size_t(m_count);
            for (int d = 0; d < m_count; ++d)
                blocks[d] += (isOwnMirror ? 1.0 : 2.0) / m_count * (part * turn(int(wave), d)).real();
        }
        return blocks;
    }

 private:
    struct Wave {
        std::vector<int> guide;  ///< the monomials that turn as it does
        MatrixXcd left, right;
    };
    Complex turn(int wave, int sector) const {
        // Taking the product modulo the count first keeps the angle below a full turn, and equal
        // turns come out as equal numbers.
        return std::polar(1.0, 2 * std::numbers::pi * (int64_t(wave) * sector % m_count) / m_count);
    }

    const int m_count;
    std::vector<Wave> m_waves;
};

/// A flat fan of the kind, three faces wide.
CagePart flatFan(const Kind& kind) {
    constexpr int kWide = 3;
    constexpr double pi = std::numbers::pi;
    const int n = kind.count;
    // The angle of the whole fan, shared evenly by its sectors. A sharp one spans 72 degrees with
    // one sector and 135 with two or more.
    const double angle = kind.isClosed  ? 2 * pi
                         : kind.isSharp ? pi * std::min(0.75, n * 0.4)
                         : n == 1       ? pi * 0.75
                                        : pi;
    CagePart part;
    std::map<std::array<int, 3>, int> known;
    const auto vertex = [&](int sector, int i, int j) {
        // Each point needs one key, or the faces would not hang together: the middle goes to
        // sector 0, and (0, j) becomes (j, 0) of the next sector. In an open fan the last edge
        // gets a sector number of its own instead of wrapping round to the first.
        if (i == 0 && j == 0) sector = 0;
        if (i == 0 && j > 0)
            std::tie(sector, i, j) = std::tuple(kind.isClosed ? (sector + 1) % n : sector + 1, j, 0);
        const auto [at, isNew] = known.insert({{sector, i, j}, int(part.points.size())});
        if (isNew) {
            // Two faces that fill the plane are no parallelograms.
            const Complex place =
                kind.isClosed && n <= 2
                    ? std::polar(std::hypot(i, j), angle * (sector + std::atan2(j, i) * 2 / pi) / n)
                    : double(i) * std::polar(1.0, angle * sector / n) +
                          double(j) * std::polar(1.0, angle * (sector + 1) / n);
            part.points.emplace_back(place.real(), place.imag(), 0.0);
        }
        return at->second;
    };
    // The middle becomes point 0, which the list of sharp points below counts on.
    vertex(0, 0, 0);
    for (int s = 0; s < n; ++s)
        for (int i = 0; i < kWide; ++i)
            for (int j = 0; j < kWide; ++j) {
                part.sides.push_back(4);
                part.isWanted.push_back(i == 0 && j == 0);
                for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}})
                    part.corners.push_back(vertex(s, i + x, j + y));
            }
    // The crease runs along the u edge of sector 0, the one edge where `joinBefore` lets the
    // surface break.
    if (kind.endsCrease)
        for (int i = 0; i < kWide; ++i) part.creases.push_back({vertex(0, i, 0), vertex(0, i + 1, 0), 10});
    if (kind.isSharp) part.sharpPoints.push_back(0);
    part.hasSharpCorners = false;
    return part;
}

}  // namespace

struct LimitCap::Maker {
    explicit Maker(const Kind& of) : kind(of), numbering(of) {}

    /// Derivative (p, q) of a sector's surface.
    void addDerivative(Condition& to, int sector, double u, double v, int p, int q, double weight) const {
        eachTerm(u, v, p, q, [&](int i, int j, double w) { numbering.add(to, sector, i, j, weight * w); });
    }
    template <class Visit>
    static void eachTerm(double u, double v, int p, int q, Visit visit) {
        // Any place in the cell depends on 4 by 4 control points. Row p of `a` and row q of `b`
        // hold the derivatives of that order, up to the third.
        const double* knots = LimitCap::knots().data();
        const int i = nurbs::findSpan(knots, 3, kSpans, u), j = nurbs::findSpan(knots, 3, kSpans, v);
        double a[16], b[16];
        nurbs::basisDerivatives(knots, 3, i, u, 3, a);
        nurbs::basisDerivatives(knots, 3, j, v, 3, b);
        for (int x = 0; x < 4; ++x)
            for (int y = 0; y < 4; ++y) visit(i + x, j + y, a[4 * p + x] * b[4 * q + y]);
    }
    /// The same of the flat layout.
    Complex laidOut(int sector, double u, double v, int p, int q) const {
        // Needs `layout`, so the conditions that call it can only be set up after `layOut`.
        Complex sum = 0;
        eachTerm(u, v, p, q,
                 [&](int i, int j, double w) { sum += w * layout[(sector * kSide + i) * kSide + j]; });
        return sum;
    }
    /// Places in the spans of a cell: `shares` of each.
    static std::vector<double> samples(std::initializer_list<double> shares) {
        // Knots 2 to 6 bound the four spans, from 0 to 1. Shares of 0 and 0.5 give 8 places; the
        // far end at 1 is not among them.
        std::vector<double> places;
        for (int span = 0; span < kSpans; ++span)
            for (const double share : shares)
                places.push_back(std::lerp(LimitCap::knots()[span + 2], LimitCap::knots()[span + 3], share));
        return places;
    }

    template <class Solver>
    void keepCalm(Solver& solver, int sector, double weight) const {
        // Asks for vanishing third derivatives. Squared, the factors 1, sqrt 3, sqrt 3, 1 are the
        // binomials 1, 3, 3, 1, so the sum does not depend on how the axes are turned. There are 8
        // * 8 places at 1/8 each, and the squares form a mean.
        const auto places = samples({0.2113, 0.7887});  // as Gauss integrates
        for (const double u : places)
            for (const double v : places)
                for (int p = 0; p <= 3; ++p) {
                    Condition c(kind.count);
                    const double times = p == 0 || p == 3 ? 1 : std::numbers::sqrt3;
                    addDerivative(c, sector, u, v, p, 3 - p, weight * times / double(places.size()));
                    solver.add(c);
                }
    }
    /// One of the two sectors at an edge: how it runs along the edge, and away from it.
    struct Side {
        int sector;
        bool isLeft;  ///< its own u runs along the edge, else its v
    };
    // Left sides meet the edge at v = 0, right ones at u = 0, so place and orders of derivative
    // change places between the two.
    void addDerivative(Condition& to, Side side, double at, int along, int away, double weight) const {
        if (side.isLeft)
            addDerivative(to, side.sector, at, 0, along, away, weight);
        else
            addDerivative(to, side.sector, 0, at, away, along, weight);
    }
    Complex laidOut(Side side, double at, int along, int away) const {
        return side.isLeft ? laidOut(side.sector, at, 0, along, away)
                           : laidOut(side.sector, 0, at, away, along);
    }
    /// The other side T goes on from this one, S: T_v = b S_u - a S_v, and T_vv = b² S_uu - 2ab S_uv + a² S_vv + c S_u + d S_v, with u
    /// along the edge. Every smooth surface over the layout fulfils both.
    template <class Solver>
    void goOn(Solver& solver, Side s, Side t, double at, double weight, bool isBent) const {
        const Complex su = laidOut(s, at, 1, 0), sv = laidOut(s, at, 0, 1);
        // Splits a vector of the plane into parts along S_u and S_v by cross products. This needs
        // a layout that does not fold flat at the edge, or the area would be 0.
        const auto shares = [&](Complex of) {
            const double area = (std::conj(su) * sv).imag();
            return std::pair{(std::conj(of) * sv).imag() / area, (std::conj(su) * of).imag() / area};
        };
        // If three sectors leave the point 120 degrees apart, the directions add up to 0: T_v =
        // -S_u - S_v, so b = -1 and a = 1. On a regular grid b is 0 and a is 1.
        const auto [b, minusA] = shares(laidOut(t, at, 0, 1));
        const double a = -minusA;
        Condition tangents(kind.count);
        const double w1 = kTangents * weight;
        addDerivative(tangents, t, at, 0, 1, w1);
        addDerivative(tangents, s, at, 1, 0, -w1 * b);
        addDerivative(tangents, s, at, 0, 1, w1 * a);
        solver.add(tangents);
        if (!isBent) return;

        // What the first-order terms leave over of the layout's own second derivative. Split along
        // S_u and S_v it gives c and d, so the flat layout fulfils the condition exactly.
        const Complex bent = laidOut(t, at, 0, 2) - b * b * laidOut(s, at, 2, 0) +
                             2 * a * b * laidOut(s, at, 1, 1) - a * a * laidOut(s, at, 0, 2);
        const auto [c, d] = shares(bent);
        Condition curvature(kind.count);
        const double w2 = kCurvature * weight;
        addDerivative(curvature, t, at, 0, 2, w2);
        addDerivative(curvature, s, at, 2, 0, -w2 * b * b);
        addDerivative(curvature, s, at, 1, 1, 2 * w2 * a * b);
        addDerivative(curvature, s, at, 0, 2, -w2 * a * a);
        addDerivative(curvature, s, at, 1, 0, -w2 * c);
        addDerivative(curvature, s, at, 0, 1, -w2 * d);
        solver.add(curvature);
    }
    /// Where two sectors meet. Each goes on from the other, or else mirror images of cages had other surfaces.
    template <class Solver>
    void joinBefore(Solver& solver, int sector) const {
        // The u edge of this sector is the v edge of the one before. For sector 0 of a closed fan
        // that is the last one, or the sector itself if there is no other.
        const Side left{sector, true}, right{(sector + kind.count - 1) % kind.count, false};
        const bool isCrease = kind.endsCrease && sector == 0;
        const auto places = samples({0, 0.25, 0.5, 0.75});
        const double weight = 1 / std::numbers::sqrt2 / double(places.size());
        for (const double at : places) {
            // Along a crease the two sides may differ in slope. Only at the point itself, the
            // first place in the rising list, are the tangent planes to agree, and there without
            // the curvature.
            if (isCrease && at > 0) break;
            goOn(solver, left, right, at, weight, !isCrease);
            goOn(solver, right, left, at, weight, !isCrease);
        }
    }
    /// Place, first and second derivatives are those of one polynomial over the layout.
    template <class Solver>
    void followPolynomial(Solver& solver, int sector) const {
        auto places = samples({0, 0.5});
        places.push_back(1);
        constexpr double e = 1e-3;
        // The polynomial fits less well where a crease ends or the fan is open, so it pulls ten
        // times less there.
        const double weight = (kind.isRound() ? kFollow : kFollowBesideCrease) / double(places.size());
        const auto valuesAt = [&](double u, double v) {
            const Complex z = laidOut(sector, u, v, 0, 0);
            Complex powers[kDegree + 1] = {1};
            for (int i = 1; i <= kDegree; ++i) powers[i] = powers[i - 1] * z;
            Eigen::Matrix<Complex, kGuide, 1> values;
            for (int k = 0; k < kGuide; ++k)
                values[k] = powers[monomials()[k].a] * std::conj(powers[monomials()[k].b]);
            return values;
        };
        for (const double atU : places)
            for (const double atV : places) {
                // The differences below reach one step to each side, and that must not leave the
                // cell.
                const double u = std::clamp(atU, e, 1 - e), v = std::clamp(atV, e, 1 - e);
                Eigen::Matrix<Complex, kGuide, 1> f[3][3];
                // The monomials are functions of the layout's z. Their derivatives in u and v are
                // taken by central differences, with the place itself at f[1][1].
                for (int x = 0; x < 3; ++x)
                    for (int y = 0; y < 3; ++y) f[x][y] = valuesAt(u + (x - 1) * e, v + (y - 1) * e);
                const auto follow = [&](int p, int q, const auto& values, double w) {
                    Condition c(kind.count);
                    addDerivative(c, sector, u, v, p, q, w);
                    // Surface minus polynomial is to be 0. The coefficients are unknowns common to
                    // all sectors, which ties the cells together beyond their edges.
                    for (int k = 0; k < kGuide; ++k) c.guide[k] = -w * values[k];
                    solver.add(c);
                };
                follow(0, 0, f[1][1], weight);
                follow(1, 0, (f[2][1] - f[0][1]) / (2 * e), weight);
                follow(0, 1, (f[1][2] - f[1][0]) / (2 * e), weight);
                follow(2, 0, (f[2][1] - 2 * f[1][1] + f[0][1]) / (e * e), weight);
                follow(0, 2, (f[1][2] - 2 * f[1][1] + f[1][0]) / (e * e), weight);
                follow(1, 1, (f[2][2] - f[2][0] - f[0][2] + f[0][0]) / (4 * e * e),
                       weight * std::numbers::sqrt2);
            }
    }

    template <class Solver, class Add>
    void solve(LimitCap& cap, Add addConditions) const {
        Solver solver(kind);
        // RoundSolver takes the conditions of sector 0 as those of every sector; adding the others
        // would count them again.
        for (int sector = 0; sector < (kind.isRound() ? 1 : kind.count); ++sector)
            addConditions(solver, sector);
        store(cap, solver.solve());
    }
    void store(LimitCap& cap, const std::vector<MatrixXd>& blocks) const {
        cap.m_weights.clear();
        for (const MatrixXd& block : blocks) {
            // Eigen stores by columns unless told otherwise, while `fill` maps the weights by
            // rows. Blocks follow one another by distance, each with kOwn + 1 rows.
            const Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> rows = block;
            cap.m_weights.insert(cap.m_weights.end(), rows.data(), rows.data() + rows.size());
        }
    }
    /// One row for each control point that isn't the next sector's: the middle, then kOwn of each sector, then the last edge.
    void store(LimitCap& cap, const MatrixXd& unknowns) const {
        const int n = kind.count;
        Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> rows(n * kOwn + 1 + kKnots,
                                                                                    n * kRing);
        rows.topRows(n * kOwn + 1) = unknowns;
        rows.bottomRows(kKnots).setZero();
        if (!kind.isClosed) {
            // The solver left these rows of an open fan at 0, since its edges are no unknowns.
            // Here they get their fixed sums, and the last edge fills the rows at the bottom.
            rows.row(n * kOwn) = numbering.outer(0, 0, 0).transpose();
            for (int i = 1; i < kFree; ++i) {
                rows.row(i - 1) = numbering.outer(0, i, 0).transpose();
                rows.row(n * kOwn + i) = numbering.outer(n, 0, i).transpose();
            }
        }
        cap.m_weights.assign(rows.data(), rows.data() + rows.size());
    }

    template <class Solver>
    void make(LimitCap& cap) {
        // These have to be set before `layOut`, which already calls `fill` on the half-finished
        // cap.
        cap.m_count = kind.count;
        cap.m_isClosed = kind.isClosed;
        cap.m_isRound = kind.isRound();
        // The layout first, as calm as it can be.
        solve<Solver>(cap, [&](Solver& solver, int sector) { keepCalm(solver, sector, 1); });
        // Uses the weights just stored, before the second solve overwrites them.
        layOut(cap);
        solve<Solver>(cap, [&](Solver& solver, int sector) {
            if (kind.isClosed || sector > 0) joinBefore(solver, sector);
            followPolynomial(solver, sector);
            keepCalm(solver, sector, kCalm);
        });
    }
    void layOut(const LimitCap& cap) {
        LimitPieces pieces;
        limitPieces(flatFan(kind), pieces);
        const auto isMiddle = [](const LimitFan& fan) {
            return std::any_of(fan.sectors.begin(), fan.sectors.end(),
                               [](const LimitSector& s) { return s.square == 0 && s.corner == 0; });
        };
        LimitFan fan = *std::find_if(pieces.fans.begin(), pieces.fans.end(), isMiddle);
        // Sector 0 of the layout has to be the first face of the flat fan, where its crease runs.
        // The loop ends only because `isMiddle` has found a fan with that square in it.
        while (fan.sectors.front().square != 0)
            std::rotate(fan.sectors.begin(), fan.sectors.begin() + 1, fan.sectors.end());
        std::vector<Point> ring;
        for (const LimitSector& sector : fan.sectors) addToRing(pieces, sector, ring);
        for (const Point& p : cap.fill(ring)) layout.emplace_back(p.x(), p.y());
        const Complex middle = layout[0];
        // Control point (6, 0) belongs to knots 1, 2, 3 and lies about two cells out. Half its
        // distance makes a cell about 1 long, so sixth powers stay moderate in the equations.
        const double unit = std::abs(layout[(kSide - 1) * kSide] - middle) / 2;
        for (Complex& place : layout) place = (place - middle) / unit;
    }

    const Kind kind;
    const Numbering numbering;
    std::vector<Complex> layout;
};

// Nine numbers for seven control points: three zeros, the inner knots, then 1, 2, 3. The usual
// extra knot at each end is left out.
const std::array<double, kSide + 2>& LimitCap::knots() {
    static const auto all = [] {
        std::array<double, kSide + 2> knots{};
        // Closer to the point, where the surface bends most.
        for (int i = 0; i < kKnots; ++i) knots[3 + i] = std::pow((i + 1.0) / (kKnots + 1), 0.65);
        for (int i = 0; i < 3; ++i) knots[3 + kKnots + i] = i + 1;
        return knots;
    }();
    return all;
}

const LimitCap& LimitCap::of(const LimitFan& fan) {
    static std::map<Kind, std::unique_ptr<LimitCap>> known;
    static std::mutex mutex;
    thread_local std::map<Kind, const LimitCap*>
        own;  // cores that wait for each other would take longer than all the rest
    const Kind kind{int(fan.sectors.size()), fan.isClosed, fan.isSharp, fan.endsCrease};
    // A reference into the map of this thread, so the assignment at the end fills the slot. Later
    // calls for the same kind return without the lock.
    const LimitCap*& mine = own[kind];
    if (mine) return *mine;
    // Held while a cap is made, so no other thread can see one half finished. The map keeps its
    // caps behind pointers and removes none here, so the returned reference stays valid as it
    // grows.
    const std::lock_guard lock(mutex);
    std::unique_ptr<LimitCap>& cap = known[kind];
    if (!cap) {
        cap = std::make_unique<LimitCap>();
        Maker maker(kind);
        kind.isRound() ? maker.make<RoundSolver>(*cap) : maker.make<PlainSolver>(*cap);
    }
    return *(mine = cap.get());
}

std::vector<Point> LimitCap::fill(const std::vector<Point>& ring) const {
    using Rows = Eigen::Matrix<double, Eigen::Dynamic, 3, Eigen::RowMajor>;
    using Columns = Eigen::Matrix<double, Eigen::Dynamic,
                                  3>;  // one after another: three products with vectors are cheaper
    using Weights = Eigen::Map<const Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>>;
    static_assert(sizeof(Point) == 3 * sizeof(double));
    const int n = m_count;
    // `ring` must hold 48 points for each sector, in the fan's order, as the count is not checked.
    // The assertion above lets them be read as plain rows of numbers.
    const Columns in = Eigen::Map<const Rows>(ring[0].data(), n * kRing, 3);
    Columns out = Columns::Zero(n * kOwn + 1 + kKnots, 3);
    // Weights depend only on how far apart two sectors are. With 5 of them, the ring of sector 4
    // acts on sector 1 through block (1 - 4 + 5) % 5 = 2.
    if (m_isRound) {
        constexpr int kBlock = (kOwn + 1) * kRing;
        for (int s = 0; s < n; ++s)
            for (int t = 0; t < n; ++t)
                for (int c = 0; c < 3; ++c)
                    out.col(c).segment<kOwn>(s * kOwn).noalias() +=
                        Weights(&m_weights[(s - t + n) % n * kBlock], kOwn, kRing) *
                        in.col(c).segment<kRing>(t * kRing);
        // Only wave 0 feeds the middle, so its row is the same in all blocks and the first one
        // serves every sector.
        for (int t = 0; t < n; ++t)
            out.row(n * kOwn) +=
                Weights(&m_weights[kOwn * kRing], 1, kRing) * in.middleRows<kRing>(t * kRing);
    } else {
        for (int c = 0; c < 3; ++c)
            out.col(c).noalias() = Weights(m_weights.data(), out.rows(), n * kRing) * in.col(c);
    }

    std::vector<Point> net(size_t(n) * kSide * kSide);
    for (int s = 0; s < n; ++s) {
        const auto at = [&](int i, int j) -> Point& { return net[(s * kSide + i) * kSide + j]; };
        const auto row = [&](int i) { return Point(out(i, 0), out(i, 1), out(i, 2)); };
        const bool isLast = !m_isClosed && s == n - 1;
        at(0, 0) = row(n * kOwn);
        // The end of this sector is read from the very rows where the next one starts, so both get
        // identical points. Only the last edge of an open fan has rows of its own.
        for (int j = 1; j < kFree; ++j) at(0, j) = row(isLast ? n * kOwn + j : (s + 1) % n * kOwn + j - 1);
        for (int i = 1; i < kFree; ++i) {
            at(i, 0) = row(s * kOwn + i - 1);
            for (int j = 1; j < kFree; ++j) at(i, j) = row(s * kOwn + kKnots + (i - 1) * kKnots + j - 1);
        }
        // The points behind the cell come straight from the ring. They are the ones with i or j of
        // at least kFree.
        for (int i = 0; i < kSide; ++i)
            for (int j = i < kFree ? kFree : 0; j < kSide; ++j) {
                const PieceShare& share = pieceShare(i, j);
                at(i, j) = share.weights.sum(&ring[s * kRing + share.first], 4);
            }
    }
    return net;
}

void addToRing(const LimitPieces& pieces, const LimitSector& sector, std::vector<Point>& ring) {
    const double cell = pieces.cells[sector.square][sector.corner];
    // Centres of the three cells around the sector's own, in units of its size. `pieceShare` and
    // `setOuterEdges` rely on this order.
    for (const auto& [x, y] : {std::pair{1.5, 0.5}, {1.5, 1.5}, {0.5, 1.5}}) {
        const auto [u, v] = placeInSquare(sector.corner, x * cell, y * cell);
        const auto& points = pieces.at(sector.square, u, v)->points;
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) {
                // Turns the net of a piece so that i and j run in the sector's directions. The
                // point at (0, 0) is number 0, 12, 15 or 3 for corners 0 to 3.
                const int at[] = {4 * i + j, 4 * (3 - j) + i, 4 * (3 - i) + 3 - j, 4 * j + 3 - i};
                ring.push_back(points[at[sector.corner]]);
            }
    }
}

// De Boor's scheme with a separate argument in each of the three rounds. Three times the same
// argument gives a point of the curve: knots -2 to 3 and arguments 0, 0, 0 yield 1/6, 4/6, 1/6, 0.
// Knots 2 and 3 of the six must differ, or the last round divides by 0.
void blossomWeights(const double* knots, const double* arguments, double* weights) {
    double part[4][4] = {{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}};
    for (int r = 1; r <= 3; ++r)
        for (int i = 3; i >= r; --i) {
            const double share = (arguments[r - 1] - knots[i - 1]) / (knots[i + 3 - r] - knots[i - 1]);
            for (int k = 0; k < 4; ++k) part[i][k] = (1 - share) * part[i - 1][k] + share * part[i][k];
        }
    std::copy_n(part[3], 4, weights);
}

}  // namespace qxDGA
