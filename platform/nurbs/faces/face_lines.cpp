// Lines of constant u and v on trimmed faces.
#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/seams.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;

namespace {

/// A line of constant u (c = 0) or v (1). On a periodic surface boundaries may run on beyond the domain.
struct Line {
    int c;
    double at;
    double start, end;  ///< of the other parameter
    const zq_surface& surface;

    std::vector<double> repeated(int direction, double value) const {
        const zq_surface::Direction& along = directionOf(surface, direction);
        std::vector<double> values{value};
        if (along.form == ZQ_FORM_PERIODIC)
            for (const int turn : {-1, 1}) values.push_back(value + turn * (along.end() - along.start()));
        return values;
    }
};

/// Where boundaries cross the line, and its ends, in order: between two of them it lies inside or outside all along.
std::vector<double> cutsOf(const Line& line, const zq_face* face) {
    const int other = 1 - line.c;
    const std::vector<double> lines = line.repeated(line.c, line.at);
    std::vector<double> cuts{line.start, line.end};
    const FaceLoops loops(face);
    for (const auto& loop : loops.all())
        for (const zq_tedge* edge : loop) {
            const TrimCurve curve(edge->pedge, &line.surface);
            if (!curve) continue;
            std::vector<double> crossings = curve.breaks();
            curve.addCrossings(lines, line.c, crossings);
            for (const double t : crossings) {
                double uv[2];
                const auto isAt = [&](double value) { return std::abs(uv[line.c] - value) <= ZQ_tol_knot; };
                if (!curve.at(t, uv, nullptr) || std::ranges::none_of(lines, isAt)) continue;
                for (const double cut : line.repeated(other, uv[other]))
                    cuts.push_back(std::clamp(cut, line.start, line.end));
            }
        }
    std::ranges::sort(cuts);
    return cuts;
}

std::vector<std::pair<double, double>> partsInside(const Line& line, const zq_face* face) {
    const std::vector<double> cuts = cutsOf(line, face);
    const Region region(face);
    std::vector<std::pair<double, double>> inside;
    double from = cuts[0];
    for (const double to : cuts) {
        if (to - from <= ZQ_tol_knot) continue;
        const double middle = 0.5 * (from + to);
        if (region.contains(line.c ? middle : line.at, line.c ? line.at : middle, ZQ_tol_knot)) {
            if (!inside.empty() && inside.back().second == from)
                inside.back().second = to;
            else
                inside.push_back({from, to});
        }
        from = to;
    }
    return inside;
}

zq_curve* lineOn(const zq_face* face, bool constantV, double at) {
    double d[4];
    if (!face || zq_domain(face->surface, d) != 0) return nullptr;
    const int c = constantV, other = 1 - c;
    if (!(at >= d[c] - ZQ_tol_knot && at <= d[c + 2] + ZQ_tol_knot)) return nullptr;
    const auto inside = partsInside({c, at, d[other], d[other + 2], *face->surface}, face);
    if (inside.empty()) return nullptr;

    zq_spline* whole = zq_bs_srf_u_v(c, at, face->surface);
    zq_curve* line = zq_bld_crv(3);
    for (const auto& [start, end] : inside)
        if (zq_spline* piece = zq_bs_trim(start, end, whole)) zq_crv_app_bs(line, piece);
    zq_delete(&whole);
    if (!line->first) zq_delete(&line);
    return line;
}

}  // namespace

zq_curve* zq_crv_uface(double u, const zq_face* face) {
    return lineOn(face, false, u);
}
zq_curve* zq_crv_vface(double v, const zq_face* face) {
    return lineOn(face, true, v);
}
