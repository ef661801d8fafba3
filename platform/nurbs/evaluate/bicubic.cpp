// A visit to one of many surfaces mostly waits for memory. The less there is to do beside that, the earlier the
// processor gets to the next visit and asks for its data too; hence no loops over unknown counts, u and v in two lanes
// of one register, and points as whole registers.
#include "nurbs/evaluate/bicubic.h"

#include <atomic>

#include "nurbs/records.h"

namespace nurbs {
namespace {

typedef double Pair __attribute__((vector_size(16)));
typedef double Point4 __attribute__((vector_size(32), aligned(8)));

__attribute__((always_inline)) inline void store(const Point4& p, double* out) {
    if (out) out[0] = p[0], out[1] = p[1], out[2] = p[2];
}

/// One of four points in a row. Those without weights are read as wide; the last one with what stands before it, for
/// behind it there may be nothing.
template <bool Rational, int I>
__attribute__((always_inline)) inline void load(const double* cv, Point4& point) {
    constexpr int kStride = Rational ? 4 : 3;
    if constexpr (Rational || I < 3) {
        point = *reinterpret_cast<const Point4*>(cv + kStride * I);
    } else {
        typedef long long Order __attribute__((vector_size(32)));
        point = __builtin_shuffle(*reinterpret_cast<const Point4*>(cv + kStride * I - 1), Order{1, 2, 3, 0});
    }
}

template <bool Rational>
__attribute__((always_inline)) inline bool evaluateHere(const zq_surface& s, double u, double v, double* P,
                                                        double* Pu, double* Pv) {
    // The spans, from the proportion. Any comparison with a number that isn't one fails.
    const double *ku = s.u.knots.data() + 2, *kv = s.v.knots.data() + 2;
    const Pair t = {u, v}, start = {ku[0], kv[0]}, end = {ku[s.u.spans], kv[s.v.spans]};
    const Pair share = (t - start) / (end - start) * Pair{double(s.u.spans), double(s.v.spans)};
    if (!(share[0] >= 0 && share[0] < s.u.spans && share[1] >= 0 && share[1] < s.v.spans)) return false;
    const int i = static_cast<int>(share[0]), j = static_cast<int>(share[1]);
    ku += i, kv += j;
    if (!(ku[0] < u && u < ku[1] && kv[0] < v && v < kv[1])) return false;

    // The four functions of each direction and their derivatives over 3.
    const auto knot = [&](int k) __attribute__((always_inline)) {
        return Pair{ku[k], kv[k]};
    };
    const Pair l1 = t - knot(0), l2 = t - knot(-1), l3 = t - knot(-2);
    const Pair r1 = knot(1) - t, r2 = knot(2) - t, r3 = knot(3) - t;
    const Pair a = 1 / (r1 + l1);
    const Pair b0 = r1 * a / (r1 + l2), b1 = l1 * a / (r2 + l1);
    const Pair c0 = r1 * b0 / (r1 + l3), c1 = (l2 * b0 + r2 * b1) / (r2 + l2), c2 = l1 * b1 / (r3 + l1);
    const Pair n[4] = {r1 * c0, l3 * c0 + r2 * c1, l2 * c1 + r3 * c2, l1 * c2};
    const Pair d[4] = {-c0, c0 - c1, c1 - c2, c2};

    constexpr int kStride = Rational ? 4 : 3;
    const size_t row = static_cast<size_t>(s.u.spans + 3) * kStride;
    const double* cv = s.cvs.data() + j * row + i * kStride;
    Point4 p = {}, pu = {}, pv = {};
    for (int k = 0; k < 4; ++k, cv += row) {
        Point4 first, second, third, fourth;
        load<Rational, 0>(cv, first), load<Rational, 1>(cv, second);
        load<Rational, 2>(cv, third), load<Rational, 3>(cv, fourth);
        const Point4 along = n[0][0] * first + n[1][0] * second + n[2][0] * third + n[3][0] * fourth;
        const Point4 slope = d[0][0] * first + d[1][0] * second + d[2][0] * third + d[3][0] * fourth;
        p += n[k][1] * along;
        pu += n[k][1] * slope;
        pv += d[k][1] * along;
    }
    if constexpr (Rational) {
        const double w = 1 / p[3];
        p *= w;
        pu = (pu - pu[3] * p) * w, pv = (pv - pv[3] * p) * w;
    }
    store(p, P);
    store(3 * pu, Pu);
    store(3 * pv, Pv);
    return true;
}

__attribute__((always_inline)) inline bool evaluateEither(const zq_surface& s, double u, double v, double* P,
                                                          double* Pu, double* Pv) {
    if (s.u.degree != 3 || s.v.degree != 3 || s.dim != 3 || s.u.spans < 1 || s.v.spans < 1) return false;
    if (s.rational == 1) return evaluateHere<true>(s, u, v, P, Pu, Pv);
    return s.rational == 0 && evaluateHere<false>(s, u, v, P, Pu, Pv);
}

using Evaluate = bool (*)(const zq_surface&, double, double, double*, double*, double*);

bool plain(const zq_surface& s, double u, double v, double* P, double* Pu, double* Pv) {
    return evaluateEither(s, u, v, P, Pu, Pv);
}

#ifdef __x86_64__
/// Registers that hold a whole point. Fused operations stay off, so that every machine gives the same bits.
__attribute__((target("avx2"))) bool wide(const zq_surface& s, double u, double v, double* P, double* Pu,
                                          double* Pv) {
    return evaluateEither(s, u, v, P, Pu, Pv);
}
#endif

bool choose(const zq_surface& s, double u, double v, double* P, double* Pu, double* Pv);

std::atomic<Evaluate> best{choose};

/// Stands in for the right one until the first call.
bool choose(const zq_surface& s, double u, double v, double* P, double* Pu, double* Pv) {
    Evaluate chosen = plain;
#ifdef __x86_64__
    if (__builtin_cpu_supports("avx2")) chosen = wide;
#endif
    best.store(chosen, std::memory_order_relaxed);
    return chosen(s, u, v, P, Pu, Pv);
}

}  // namespace

bool evaluateBicubic(const zq_surface& s, double u, double v, double* P, double* Pu, double* Pv) {
    return best.load(std::memory_order_relaxed)(s, u, v, P, Pu, Pv);
}

}  // namespace nurbs
