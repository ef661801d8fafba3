// Surfaces of every kind for searches and intersections.
#pragma once
#include <cmath>
#include <memory>
#include <ostream>
#include <random>
#include <vector>

#include "face_fixtures.h"
#include "fixtures.h"

namespace meeting {

// zq_delete takes the address of a pointer, here that of the deleter's own copy.
struct DeleteCurve {
    void operator()(zq_curve* c) const { zq_delete(&c); }
};
using Curve = std::unique_ptr<zq_curve, DeleteCurve>;

// Degree and ends are set for each direction, while weights belong to the whole surface.
struct WildKind {
    int degreeU, degreeV;
    bool rational;
    Kind::Ends endsU, endsV;
};
inline std::ostream& operator<<(std::ostream& out, const WildKind& k) {
    return out << "u " << Kind{k.degreeU, 3, k.rational, k.endsU} << "v "
               << Kind{k.degreeV, 3, k.rational, k.endsV};
}

inline std::vector<WildKind> wildKinds() {
    using enum Kind::Ends;
    // Degrees from 1 to 11, with and without weights, and each sort of ends in at least one
    // direction.
    return {{1, 1, false, Clamped, Clamped},   {2, 1, true, Clamped, Clamped},
            {3, 3, false, Clamped, Clamped},   {3, 3, true, Clamped, Clamped},
            {3, 3, false, Periodic, Clamped},  {3, 3, true, Periodic, Periodic},
            {5, 3, false, Loose, Clamped},     {4, 7, true, Clamped, Loose},
            {11, 11, false, Clamped, Clamped}, {11, 2, true, Clamped, Periodic}};
}

/// Spans and points of a random surface: the product of two random splines' knots, and points spread over a box of 10.
inline Surface makeWild(const WildKind& kind, unsigned seed = 3) {
    // The seeds differ by one, so that u and v don't get the same random knots.
    const Spline u = makeSpline({kind.degreeU, 3, kind.rational, kind.endsU}, 5, seed);
    const Spline v = makeSpline({kind.degreeV, 3, kind.rational, kind.endsV}, 4, seed + 1);
    Surface s(zq_bld_srf(3, kind.degreeU, kind.degreeV, u->spans, v->spans, kind.rational, u->form, v->form));
    s->u.knots = u->knots, s->v.knots = v->knots;
    std::mt19937 engine(seed);
    std::uniform_real_distribution<double> unit(0, 1);
    // In a periodic direction the points after the first d.spans repeat those from the start.
    const auto wrapped = [](int i, const zq_spline& d) {
        return d.form == ZQ_FORM_PERIODIC ? i % d.spans : i;
    };
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            double* cv = s->cv(i, j);
            const int fromI = wrapped(i, *u), fromJ = wrapped(j, *v);
            // The source has indices no larger than i and j, so the loops have filled it already.
            // Copying weight and all makes the surface close exactly.
            if (fromI != i || fromJ != j) {
                std::copy_n(s->cv(fromI, fromJ), s->stride(), cv);
                continue;
            }
            // Between 1/2 and 2, evenly spread on a logarithmic scale.
            const double weight = kind.rational ? std::exp2(2 * unit(engine) - 1) : 1;
            const double across = s->u.cvCount(), along = s->v.cvCount();
            // Each point stays in its own cell of a grid, so neighbours keep their order: with 8
            // columns the first has x from -5 to -3.75. Coordinates are stored multiplied by the
            // weight.
            cv[0] = weight * 10 * ((i + unit(engine)) / across - 0.5);
            cv[1] = weight * 10 * ((j + unit(engine)) / along - 0.5);
            cv[2] = weight * 10 * (unit(engine) - 0.5);
            if (kind.rational) cv[3] = weight;
        }
    return s;
}

/// A full circle about the z axis, exact, from four quarters on [0, 4].
inline Spline makeCircle(double radius, int dim = 3) {
    Spline s(zq_bld_bs(dim, nullptr, nullptr, 0, 2, 7, 1, ZQ_FORM_CLOSED));
    // The doubled inner knots let each quarter end on the circle, at points 0, 2, 4, 6 and 8.
    s->knots = {0, 0, 1, 1, 2, 2, 3, 3, 4, 4};
    static constexpr double corners[9][2] = {{1, 0},   {1, 1},  {0, 1},  {-1, 1}, {-1, 0},
                                             {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
    for (int i = 0; i < 9; ++i) {
        // Odd points are corners of the square around the circle and weigh cos 45°. The middle of
        // a quarter then lies at (0.7071, 0.7071) times the radius.
        const double weight = i % 2 ? std::sqrt(0.5) : 1;
        s->cv(i)[0] = weight * radius * corners[i][0];
        s->cv(i)[1] = weight * radius * corners[i][1];
        // The weight follows the last coordinate, so its index is dim. In space z isn't set here
        // and relies on new points being zero.
        s->cv(i)[dim] = weight;
    }
    return s;
}

/// Open at both ends; u runs round, v along the z axis.
inline Surface makeTube(double r, double from, double to) {
    return revolve({{{r, from, 1}, {r, 0.5 * (from + to), 1}, {r, to, 1}}, ZQ_FORM_OPEN});
}

inline Spline makeLine(std::array<double, 3> a, std::array<double, 3> b, int dim = 3) {
    Spline s(zq_bld_bs_kn(dim, nullptr, nullptr, 1, 1, 1, 0, ZQ_FORM_OPEN, 1));
    // For dim 2 the third coordinate is dropped, so callers may leave it out.
    std::copy_n(a.data(), dim, s->cv(0));
    std::copy_n(b.data(), dim, s->cv(1));
    return s;
}

}  // namespace meeting

using namespace meeting;
