/*
 * Turns splines into IGES entities, the simplest kind that fits and that the options allow.
 * addCurve() and addTrimPiece() sort out straight curves by their number of points and send the
 * rest to addSpline(), which tries powers first if asked and otherwise writes a B-spline. Curves
 * with more than two dimensions count as lying in the scene, the others as lying in the parameters
 * of a surface, and tolerances and point layouts follow from that. The curve that is passed in may
 * be changed on the way.
 */
#include "files/iges/curves.h"

#include <algorithm>
#include <array>

#include "files/iges/points.h"
#include "files/translation/power_basis.h"
#include "files/translation/rebuild.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/knots/spline_knots.h"

namespace iges {

namespace {

// Multiplied by options.factor where it is used: with a factor of 10, ends up to 1e-5 apart still
// meet. The tolerance for parameters is not scaled, as they are no lengths.
constexpr double kMeetsInSpace = 1e-6;  // in the scene
constexpr double kMeetsInParameters = 1e-5;

bool isInSpace(const zq_spline& curve) {
    return curve.dim > 2;
}

// The tuple has to agree with the numbers per point, since the entity's stride is derived from it.
// Five points give 15 numbers in space, but 10 in parameters, where all share one height.
Ref addPolyline(EntityList& list, const zq_spline& curve, Role role) {
    if (isInSpace(curve))
        return list.add(CopiousData{.count = curve.cvCount(), .points = pointsOf(curve)}, role);
    return list.add(
        CopiousData{
            .form = kFlatPolyline, .tuple = 1, .count = curve.cvCount(), .points = pointsOf(curve, 2)},
        role);
}

Ref addBspline(EntityList& list, zq_spline& curve, const Options& options, Role role) {
    // This comes first because it can change the knots and points, and everything read below must
    // describe the same curve.
    MC_remove_excess_knots_rel(&curve);
    const Weights weights(curve);
    double normal[3] = {0, 0, 1}, start[5], end[5];
    // A curve in parameters is flat by nature and keeps the normal 0, 0, 1 without a test. One in
    // space that isn't planar gets a zero normal below.
    const bool isPlanar = !isInSpace(curve) || zq_q_bs_planar(&curve, normal) != 0;
    if (!isPlanar) std::ranges::fill(normal, 0);
    const bool isPeriodic = curve.form == ZQ_FORM_PERIODIC;
    // A periodic curve is closed without measuring. For others both ends must evaluate without an
    // error before their distance counts.
    const bool isClosed =
        isPeriodic || (zq_set_pt_soe_bs(&curve, 0, start) == 0 && zq_set_pt_soe_bs(&curve, 1, end) == 0 &&
                       zq_v_dist(start, end, curve.dim) <=
                           (isInSpace(curve) ? kMeetsInSpace * options.factor : kMeetsInParameters));
    // The entity wants the number of the last point, not their count, and derives its array
    // lengths from it: a cubic with 4 points has last 3, 8 knots and 4 weights.
    return list.add(SplineCurve{.last = curve.cvCount() - 1,
                                .degree = curve.degree,
                                .planar = isPlanar,
                                .closed = isClosed,
                                .polynomial = weights.areOne(),
                                .periodic = isPeriodic,
                                .knots = knotsOf(curve.knots),
                                .weights = weights.all(),
                                .points = pointsOf(curve),
                                .range = std::array{curve.start(), curve.end()},
                                .normal = normal},
                    role);
}

/// None for a curve that powers can't hold.
Ref addPowers(EntityList& list, zq_spline& curve, const Options& options, Role role) {
    // The tolerance is a length of the scene: in parameters it could be the whole surface.
    const double tolerance =
        isInSpace(curve) ? options.rebuildTolerance * options.factor : kMeetsInParameters;
    // The rebuild works on the caller's curve itself, and after None addSpline() goes on with that
    // same object.
    if (!DT_rebuildCurve(&curve, DT_PLAIN_CUBIC, tolerance)) return Ref::None;
    const DT_PowerCurve powers = DT_bsplineToPowerCurve(&curve, options.uniformPowers);
    std::vector<double> coefficients;
    // The loop runs one past the last piece, because the format also wants what comes behind it: 2
    // pieces give 3 times 12, or 36 numbers. Powers above the degree are filled up with 0, so that
    // each coordinate always has four.
    for (int piece = 0; piece <= powers.pieces(); ++piece)
        for (int c = 0; c < 3; ++c)
            for (int k = 0; k < 4; ++k)
                coefficients.push_back(k <= powers.degree ? powers.at(piece, k)[c] : 0);
    constexpr int kCubic = 6;
    // A degree below 3 is its own type, while a cubic gets 6. The entity only views these local
    // arrays, so its numbers must not be read through it after this function returns.
    return list.add(PowerCurve{.type = powers.degree < 3 ? powers.degree : kCubic,
                               .pieces = powers.pieces(),
                               .breaks = powers.breaks,
                               .coefficients = coefficients},
                    role);
}

Ref addSpline(EntityList& list, zq_spline& curve, const Options& options, Role role) {
    if (options.parametricSplines)
        if (const Ref added = addPowers(list, curve, options, role); added != Ref::None) return added;
    return addBspline(list, curve, options, role);
}

// A curve without spans counts as straight whatever its degree, so callers must still look at the
// number of points.
bool isStraight(const zq_spline& curve) {
    return curve.degree == 1 || curve.spans < 1;
}

}  // namespace

Ref addCurve(EntityList& list, zq_spline& curve, const Options& options, Role role) {
    if (isInSpace(curve)) list.noteExtent(pointsOf(curve));
    if (!isStraight(curve)) return addSpline(list, curve, options, role);
    // This vector has to stay alive until the entity is added, as the point and the line below
    // only view its numbers.
    const std::vector<double> points = pointsOf(curve);
    const Numbers all(points);
    switch (curve.cvCount()) {
        case 0:
            return Ref::None;
        case 1:
            return list.add(Point{all}, role);
        case 2:
            return list.add(Line{all.first(3), all.last(3)}, role);
        default:
            // Without spans there is nothing to write as a spline, so such points stay a polyline
            // even if the option asks for splines.
            return options.polylinesAsSplines && curve.spans > 0 ? addSpline(list, curve, options, role)
                                                                 : addPolyline(list, curve, role);
    }
}

Ref addTrimPiece(EntityList& list, zq_spline& piece, const Options& options, Role role) {
    if (isInSpace(piece)) list.noteExtent(pointsOf(piece));
    // Exactly two points make a line, which has an option of its own here. Longer polylines become
    // copious data only if the options allow that in trims; whatever is left goes out as a spline.
    const bool isLine = isStraight(piece) && piece.cvCount() == 2;
    if (isLine && !options.linesAsSplines) return addCurve(list, piece, options, role);
    if (isStraight(piece) && !options.polylinesAsSplines && options.writesCopiousTrims())
        return addPolyline(list, piece, role);
    return addSpline(list, piece, options, role);
}

Ref addComposite(EntityList& list, const std::vector<Ref>& pieces, Role role) {
    // A lone piece is returned as it is and keeps the role it was added with; the role given here
    // goes to a composite only.
    if (pieces.size() < 2) return pieces.empty() ? Ref::None : pieces[0];
    return list.add(CompositeCurve{pieces}, role);
}

}  // namespace iges
