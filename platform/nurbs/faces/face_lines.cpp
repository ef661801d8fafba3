/*
 * Finds the stretches of lines of constant u or v that lie in a trimmed face. The boundaries are
 * walked once for all lines together: each crossing becomes a cut on the lines it lies on, and the
 * middle of each stretch between cuts then decides whether the stretch is inside. A single line
 * takes the same path, and its stretches are trimmed out of the surface's full line and gathered
 * in one curve.
 */
#include "nurbs/faces/face_lines.h"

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

/// The same place a period away counts as well: on a periodic surface boundaries may run on beyond the domain.
std::vector<double> repeated(const zq_surface::Direction& along, std::vector<double> values) {
    if (along.form != ZQ_FORM_PERIODIC) return values;
    const size_t count = values.size();
    // In a domain of [0, 4] the value 1 is joined by -3 and 5. Whole rounds are appended behind
    // the originals, so an index modulo the old count still tells which value a copy belongs to.
    for (const int turn : {-1, 1})
        for (size_t i = 0; i < count; ++i) values.push_back(values[i] + turn * (along.end() - along.start()));
    return values;
}

/// Stretches between the cuts lie inside or outside all along.
template <class IsInside>
FaceLineParts partsBetween(std::vector<double>& cuts, const IsInside& isInside) {
    std::ranges::sort(cuts);
    FaceLineParts inside;
    double from = cuts[0];
    for (const double to : cuts) {
        // The start stays put over a short step, so cuts that nearly coincide leave no slivers.
        if (to - from <= ZQ_tol_knot) continue;
        if (isInside(0.5 * (from + to))) {
            // A cut where a boundary merely touches the line doesn't divide the result. Comparing
            // exactly works because both numbers are copies of one cut.
            if (!inside.empty() && inside.back().second == from)
                inside.back().second = to;
            else
                inside.push_back({from, to});
        }
        from = to;
    }
    return inside;
}

}  // namespace

std::vector<FaceLineParts> nurbs::lineParts(const zq_face* face, bool constantV,
                                            std::span<const double> values) {
    const zq_surface& surface = *face->surface;
    const zq_surface::Direction &across = directionOf(surface, constantV),
                                &along = directionOf(surface, !constantV);
    // Index into uv of the coordinate that is constant on the lines. For constant v it is 1, and
    // the cuts are values of u.
    const int c = constantV, other = 1 - c;
    const size_t count = values.size();
    // With the ends of the domain in place, no list of cuts is empty, which partsBetween relies
    // on.
    std::vector<std::vector<double>> cuts(count, {along.start(), along.end()});
    // All lines in order, each with the number of its value.
    const std::vector<double> lines = repeated(across, {values.begin(), values.end()});
    std::vector<std::pair<double, size_t>> order;
    for (size_t i = 0; i < lines.size(); ++i) order.push_back({lines[i], i % count});
    std::ranges::sort(order);

    const FaceLoops loops(face);
    for (const auto& loop : loops.all())
        for (const zq_tedge* edge : loop) {
            const TrimCurve curve(edge->pedge, &surface);
            if (!curve) continue;
            // Breaks of the curve are tried along with the crossings; the comparison with the
            // lines below keeps those that lie on one.
            std::vector<double> crossings = curve.breaks();
            curve.addCrossings(lines, c, crossings);
            for (const double t : crossings) {
                double uv[2];
                if (!curve.at(t, uv, nullptr)) continue;
                // Pairs sort by value and then by number, so number 0 finds the first line within
                // reach. Several lines may lie within the tolerance, and each of them gets the
                // cut.
                auto line = std::ranges::lower_bound(order, std::pair(uv[c] - ZQ_tol_knot, size_t(0)));
                for (; line != order.end() && line->first <= uv[c] + ZQ_tol_knot; ++line)
                    for (const double cut : repeated(along, {uv[other]}))
                        cuts[line->second].push_back(std::clamp(cut, along.start(), along.end()));
            }
        }

    const Region region(face);
    std::vector<FaceLineParts> parts;
    for (size_t i = 0; i < count; ++i)
        parts.push_back(partsBetween(cuts[i], [&](double middle) {
            return region.contains(constantV ? middle : values[i], constantV ? values[i] : middle,
                                   ZQ_tol_knot);
        }));
    return parts;
}

namespace {

zq_curve* lineOn(const zq_face* face, bool constantV, double at) {
    double d[4];
    if (!face || zq_domain(face->surface, d) != 0) return nullptr;
    const int c = constantV;
    // Values slightly outside the domain still count, and NaN is refused.
    if (!(at >= d[c] - ZQ_tol_knot && at <= d[c + 2] + ZQ_tol_knot)) return nullptr;
    const FaceLineParts inside = lineParts(face, constantV, {&at, 1})[0];
    if (inside.empty()) return nullptr;

    // One full line serves all the stretches, so it can't be deleted before the last of them is
    // trimmed.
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
