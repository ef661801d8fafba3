// Splines of every kind, and the measure that all edits are held to: how far the shape moved.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <ostream>
#include <random>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"

// zq_delete gets the address of the parameter, a copy, so the unique_ptr's own pointer stays as it
// was.
struct DeleteSpline {
    void operator()(zq_spline* s) const { zq_delete(&s); }
};
using Spline = std::unique_ptr<zq_spline, DeleteSpline>;

struct Kind {
    int degree, dim;
    bool rational;
    // The order must match the names in operator<<, which picks its text by this value.
    enum Ends { Clamped, Loose, Periodic } ends;
};
inline std::ostream& operator<<(std::ostream& out, const Kind& k) {
    static const char* ends[] = {"clamped", "loose", "periodic"};
    return out << "degree " << k.degree << ", dim " << k.dim << (k.rational ? ", rational, " : ", ")
               << ends[k.ends];
}

/// A random spline with uneven knots, one of them double where the degree allows, and weights from 0.5 to 2.
inline Spline makeSpline(const Kind& kind, int spans = 7, unsigned seed = 5) {
    // Degree 3 in 3 dimensions starts from 5 + 93 + 3 = 101 each time, so a failing kind fails
    // again.
    std::mt19937 engine(seed + kind.degree * 31 + kind.dim);
    std::uniform_real_distribution<double> unit(0, 1);
    // Degree 15 gets 15 spans rather than the default 7, so a periodic spline repeats a control
    // point once at most.
    spans = std::max(spans, kind.degree);
    const int form = kind.ends == Kind::Periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN;
    Spline s(zq_bld_bs_kn(kind.dim, nullptr, nullptr, 0, kind.degree, spans, kind.rational, form,
                          kind.ends == Kind::Clamped));
    const int m = kind.degree;
    for (int i = m; i < s->knotCount(); ++i) {
        // A knot repeats by adding nothing to the one before. With degree 3 and 7 spans, knot 5
        // falls on knot 4, and a clamped end puts knots 10 and 11 on knot 9.
        const bool repeated =
            (i == m + 2 && m > 1 && spans > 4) || (i >= m + spans && kind.ends == Kind::Clamped);
        s->knots[i] = s->knots[i - 1] + (repeated ? 0 : 0.5 + unit(engine));
    }
    if (kind.ends == Kind::Periodic) zq_bsp_end_kn(s.get());
    for (int i = 0; i < s->cvCount(); ++i) {
        double* cv = s->cv(i);
        // With degree 3 and 7 spans, points 7 to 9 are copies of 0 to 2, weights included, which
        // closes the curve.
        if (kind.ends == Kind::Periodic && i >= spans) {
            std::copy_n(s->cv(i - spans), s->stride(), cv);
            continue;
        }
        const double weight = kind.rational ? std::exp2(2 * unit(engine) - 1) : 1;
        // Points are stored multiplied by their weight, which leaves the coordinates themselves
        // between -5 and 5.
        for (int c = 0; c < kind.dim; ++c) cv[c] = weight * 10 * (unit(engine) - 0.5);
        if (kind.rational) cv[kind.dim] = weight;
    }
    return s;
}

inline std::vector<Kind> allKinds() {
    std::vector<Kind> kinds;
    for (const int degree : {1, 2, 3, 5, 8, 11, 15})
        for (const int dim : {1, 2, 3, 4})
            for (const bool rational : {false, true})
                for (const auto ends : {Kind::Clamped, Kind::Loose, Kind::Periodic})
                    kinds.push_back({degree, dim, rational, ends});
    return kinds;
}

/// The largest distance between a at t and b at map(t), over the domain of a.
template <class Map>
double deviation(const zq_spline& a, const zq_spline& b, Map map) {
    double worst = 0, p[5], q[5];
    for (int i = 0; i <= 211; ++i) {
        // The last sample takes the end as it is, since rounding in the sum could step past it.
        const double t = i == 211 ? a.end() : a.start() + (a.end() - a.start()) * i / 211;
        // A failed evaluation counts as infinitely far, so a test with an upper bound fails too.
        if (zq_eval_bs_0(t, &a, p) != 0 || zq_eval_bs_0(map(t), &b, q) != 0) return HUGE_VAL;
        for (int c = 0; c < a.dim; ++c) worst = std::max(worst, std::abs(p[c] - q[c]));
    }
    return worst;
}
inline double deviation(const zq_spline& a, const zq_spline& b) {
    return deviation(a, b, [](double t) { return t; });
}
