/*
 * Works out how strongly each profile counts at a share of the way, as weights for a smooth curve
 * through all of them. The constructor solves once for the second derivatives of a cubic spline,
 * and `findSlopes` gets the first ones from them; both are kept as a row per place with a column
 * per profile, so no profile is needed yet. `calm` may then mix these rows with gentler ones once
 * the profiles are known, so it has to run before `at` is asked. `at` finds the stretch and blends
 * its two neighbours, and `add` brings in the derivatives at both ends.
 */
#include "shapes/sweeps/profile_weights.h"

#include <Eigen/Dense>
#include <Eigen/SparseLU>
#include <algorithm>
#include <cmath>

using qxLinear::Vector;

double MO_ratio_slope(double ratio) {
    // With a as slope at the start and 1 / a at the end, being 1/2 at the ratio is a quadratic
    // equation in a; this is its positive solution. For 0.5 the root is 0.5, and -0.5 / -0.5 = 1:
    // a straight line.
    const double r = std::clamp(ratio, 0.17, 0.83), r2 = r * r, r3 = r2 * r;
    const double root = std::sqrt(std::max(0.0, 1 + 24 * r3 - 12 * r2 * r2 - 12 * r2));
    return (4 * r3 - 4 * r2) / (4 * r3 - 6 * r2 + 1 - root);
}
double MO_ratio_blend(double share, double ratio) {
    const double atStart = MO_ratio_slope(ratio), atEnd = 1 / atStart;
    return (((atEnd + atStart - 2) * share + 3 - 2 * atStart - atEnd) * share + atStart) * share;
}

namespace {

/// From 0 to 1 as the share does, but for what lies between: the ratio is halfway. Curvature goes on at both ends, whatever comes there.
double shifted(double share, double ratio) {
    constexpr double kLeast = 1. / 3;  // further aside it would turn back
    const double r = std::clamp(ratio, kLeast, 1 - kLeast);
    // Its first and second derivatives vanish at 0 and 1, so slope and curvature at the places
    // stay as they are. For a ratio of 0.4, a share of 0.4 gets 0.1 added and becomes 0.5.
    const auto bump = [](double x) { return std::pow(x * (1 - x), 3); };
    return share + (0.5 - r) * bump(share) / bump(r);
}

}  // namespace

ProfileWeights::ProfileWeights(std::vector<double> places, const ProfileReach& reach)
    : m_places(std::move(places)), m_reach(reach) {
    // Second derivatives of the cubic spline through values at the places: left * them = right * values.
    const int count = static_cast<int>(m_places.size());
    if (count < 2) return;
    Eigen::SparseMatrix<double> left(count, count);
    Eigen::MatrixXd right = Eigen::MatrixXd::Zero(count, count);
    const auto step = [&](int i) { return lengthFrom(i); };
    // Adds up instead of assigning: in a ring of two, the places before and behind are the same
    // one, and both parts belong in one entry.
    const auto join = [&](int row, int before, int at, int behind, double h0, double h1) {
        left.coeffRef(row, before) += h0 / 6, left.coeffRef(row, at) += (h0 + h1) / 3;
        left.coeffRef(row, behind) += h1 / 6;
        right(row, before) += 1 / h0, right(row, at) -= 1 / h0 + 1 / h1, right(row, behind) += 1 / h1;
    };
    for (int i = 1; i + 1 < count; ++i) join(i, i - 1, i, i + 1, step(i - 1), step(i));
    const auto end = [&](int row, int beside, int next, double h0, double h1, bool isLevel) {
        if (isLevel) {
            // The slope is 0 here, as `at` keeps the weights constant beyond this end. With both
            // ends level, two profiles blend as 3q² - 2q³.
            left.coeffRef(row, row) = h0 / 3, left.coeffRef(row, beside) = h0 / 6;
            right(row, beside) = 1 / h0, right(row, row) = -1 / h0;
        } else {
            // The third derivative goes on through the next place. Of three, all lie on a parabola; two are joined evenly.
            left.coeffRef(row, row) = count > 3 ? h1 : 1;
            if (count > 3) left.coeffRef(row, next) = h0;
            if (count > 2) left.coeffRef(row, beside) = count > 3 ? -h0 - h1 : -1;
        }
    };
    if (m_reach.closed) {
        join(0, count - 1, 0, 1 % count, step(count - 1), step(0));
        join(count - 1, count - 2, count - 1, 0, step(count - 2), step(count - 1));
    } else {
        // Two count alike in the middle only if both ends are of a kind.
        const bool isEven = count == 2 && (m_reach.goesBefore || m_reach.goesBehind);
        end(0, 1, std::min(2, count - 1), step(0), count > 2 ? step(1) : 1, m_reach.goesBefore || isEven);
        end(count - 1, count - 2, std::max(count - 3, 0), step(count - 2), count > 2 ? step(count - 3) : 1,
            m_reach.goesBehind || isEven);
    }
    left.makeCompressed();
    // Row i, column k: the second derivative at place i for one unit of profile k. Each row of the
    // right side sums to 0, so these do too, and the weights can keep their sum of 1.
    const Eigen::MatrixXd bends = Eigen::SparseLU<Eigen::SparseMatrix<double>>(left).solve(right);
    for (int i = 0; i < count; ++i)
        for (int k = 0; k < count; ++k) m_ends.bends.push_back(bends(i, k));
    findSlopes();
}

/// To the next place, round the ring behind the last one.
double ProfileWeights::lengthFrom(size_t place) const {
    // The whole ring has length 1: from 0.8 on to 0.2 it is -0.6 + 1 = 0.4. A difference of 0 also
    // becomes 1, so places have to ascend strictly.
    const double length = m_places[(place + 1) % count()] - m_places[place];
    return length > 0 ? length : length + 1;
}

/// Of the cubics that have these second derivatives.
void ProfileWeights::findSlopes() {
    const size_t n = count();
    m_ends.slopes.assign(n * n, 0);
    for (size_t i = 0; i < n; ++i) {
        const bool isLast = !m_reach.closed && i + 1 == n;
        // The last place of an open way has no stretch behind it, so its slope is taken at the far
        // end of the one before.
        const size_t from = isLast ? i - 1 : i, to = (from + 1) % n;
        const double length = lengthFrom(from), atFrom = isLast ? 1. / 6 : -1. / 3,
                     atTo = isLast ? 1. / 3 : -1. / 6;
        double* slope = &m_ends.slopes[i * n];
        slope[from] -= 1 / length, slope[to] += 1 / length;
        for (size_t k = 0; k < n; ++k)
            slope[k] += length * (atFrom * m_ends.bends[from * n + k] + atTo * m_ends.bends[to * n + k]);
    }
}

/// Each place is passed in the direction from its neighbour before to the one behind.
ProfileWeights::Derivatives ProfileWeights::calmDerivatives() const {
    const size_t n = count();
    Derivatives calm{std::vector<double>(n * n), std::vector<double>(n * n)};
    for (size_t i = 0; i < n; ++i) {
        // These rows stay 0, which is already right for an end where the rail goes on: the weights
        // come to rest there.
        if (!m_reach.closed && (i == 0 || i + 1 == n)) continue;
        const size_t before = (i + n - 1) % n, behind = (i + 1) % n;
        const double in = lengthFrom(before), out = lengthFrom(i), both = in + out;
        double *slope = &calm.slopes[i * n], *bend = &calm.bends[i * n];
        slope[before] -= 1 / both, slope[behind] += 1 / both;
        // The usual second difference, made smaller where the stretches are unlike: with 0.1
        // before and 0.4 behind, only a quarter of it is left.
        const double part = 2 / both * std::min(in, out) / std::max(in, out);
        bend[before] += part / in, bend[i] -= part / in + part / out, bend[behind] += part / out;
    }
    if (m_reach.closed) return calm;
    // A parabola leads on to the ends.
    const auto end = [&](size_t at, size_t beside, double length) {
        // A parabola's slope at the middle is the mean of those at its ends, so this one is twice
        // the way between both profiles per length, less the neighbour's slope. The negative
        // length passed for the last place turns the signs round.
        for (size_t k = 0; k < n; ++k) {
            calm.slopes[at * n + k] = -calm.slopes[beside * n + k];
            calm.bends[at * n + k] = calm.bends[beside * n + k];
        }
        calm.slopes[at * n + at] -= 2 / length, calm.slopes[at * n + beside] += 2 / length;
    };
    if (!m_reach.goesBefore) end(0, 1, lengthFrom(0));
    if (!m_reach.goesBehind) end(n - 1, n - 2, -lengthFrom(n - 2));
    return calm;
}

/// How much of it keeps within what neighbouring profiles differ by.
double ProfileWeights::calmPart(const Derivatives& swing, const Profiles& profiles) const {
    const size_t n = count(), stretches = n - (m_reach.closed ? 0 : 1);
    double size = 0;
    for (const Vector& point : profiles[0]) size = std::max(size, (point - profiles[0][0]).length());
    std::vector<double> steps(stretches + 2);  // with one more at each end
    for (size_t i = 0; i < stretches; ++i)
        for (size_t k = 0; k < profiles[i].size(); ++k)
            steps[i + 1] = std::max(steps[i + 1], (profiles[(i + 1) % n][k] - profiles[i][k]).length());
    // In an open way these two stay 0, and so don't count in the maximum below.
    if (m_reach.closed) steps.front() = steps[stretches], steps.back() = steps[1];

    // Evenly spaced profiles that grow and shrink in turn come near that, smooth shapes never do.
    constexpr double kFar = 0.45, kSeen = 1e-4;
    constexpr int kLooks = 4;
    double part = 1;
    std::vector<double> weights(n);
    for (size_t i = 0; i < stretches; ++i) {
        // The second limit keeps tiny swings from counting where neighbouring profiles are nearly
        // the same.
        const double most = std::max(kFar * std::max({steps[i], steps[i + 1], steps[i + 2]}), kSeen * size);
        for (int look = 1; look < kLooks; ++look) {
            std::ranges::fill(weights, 0);
            add(swing, i, static_cast<double>(look) / kLooks, weights.data());
            for (size_t k = 0; k < profiles[0].size(); ++k) {
                Vector off;
                for (size_t j = 0; j < n; ++j) off += profiles[j][k] * weights[j];
                // Only ever shrinks, so that every look so far keeps its limit. If profiles differ
                // by 10, most is 4.5, and a swing of 9 leaves 0.5. An `off` of 0 never gets to the
                // division.
                if (off.length() * part > most) part = most / off.length();
            }
        }
    }
    return part;
}

void ProfileWeights::calm(const Profiles& profiles) {
    const size_t n = count();
    // Two profiles on an open way have no place between them from which calm derivatives could be
    // taken.
    if (n < 2 || (n == 2 && !m_reach.closed)) return;
    const Derivatives calm = calmDerivatives();
    Derivatives swing = m_ends;
    for (size_t i = 0; i < n * n; ++i) swing.slopes[i] -= calm.slopes[i], swing.bends[i] -= calm.bends[i];
    const double part = calmPart(swing, profiles);
    // Mixed derivatives no longer belong to one cubic per stretch, so where it has to stay cubic
    // nothing is changed, and the swing is only reported.
    m_swings = part < 1 && m_reach.staysCubic;
    if (part == 1 || m_swings) return;
    for (size_t i = 0; i < n * n; ++i) {
        // Both stretches beside a place share these rows, so slope and curvature still go on
        // smoothly through it.
        m_ends.slopes[i] = calm.slopes[i] + part * swing.slopes[i];
        m_ends.bends[i] = calm.bends[i] + part * swing.bends[i];
    }
}

/// What derivatives at both ends of a stretch add between them.
void ProfileWeights::add(const Derivatives& ends, size_t from, double q, double* weights) const {
    const size_t n = count(), to = (from + 1) % n;
    const double p = 1 - q, length = lengthFrom(from), square = length * length / 2;
    // These four quintics are 0 at both ends, and each has just one derivative there that isn't:
    // the slope or the bend it is multiplied by. From the spline's own derivatives they give back
    // its cubic exactly.
    const double leaves = q * p * p * p * (1 + 3 * q) * length,
                 arrives = -p * q * q * q * (1 + 3 * p) * length;
    const double bendsFrom = q * q * p * p * p * square, bendsTo = p * p * q * q * q * square;
    for (size_t k = 0; k < n; ++k)
        weights[k] += leaves * ends.slopes[from * n + k] + arrives * ends.slopes[to * n + k] +
                      bendsFrom * ends.bends[from * n + k] + bendsTo * ends.bends[to * n + k];
}

void ProfileWeights::at(double share, double* weights) const {
    const int last = static_cast<int>(count()) - 1;
    std::fill_n(weights, count(), 0.0);
    int from = static_cast<int>(std::ranges::upper_bound(m_places, share) - m_places.begin()) - 1;
    if (last > 0 && m_reach.closed) {
        // Before the first place runs the stretch that began at the last one. With places 0.2 and
        // 0.8, a share of 0.1 becomes 1.1, and q = 0.3 / 0.4 = 0.75.
        if (from < 0) from = last, share += 1;
    } else if (from < 0 || from >= last) {
        weights[std::clamp(from, 0, last)] = 1;
        return;
    }
    double q = (share - m_places[from]) / lengthFrom(from);
    const bool isPair = last == 1 && !m_reach.closed;
    // A pair has no further stretch to join smoothly, so its slopes at the ends may change, which
    // lets the middle lie further aside than `shifted` can take it.
    if (m_reach.middle != 0.5) q = isPair ? MO_ratio_blend(q, m_reach.middle) : shifted(q, m_reach.middle);
    // Level and without curvature at both ends, so that there the derivatives come from `add`
    // alone.
    const double part = q * q * q * (10 - 15 * q + 6 * q * q);
    weights[from] += 1 - part, weights[(from + 1) % count()] += part;
    add(m_ends, from, q, weights);
}
