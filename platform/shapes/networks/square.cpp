#include "shapes/networks/square.h"

#include <algorithm>

#include "nurbs/curves/curves.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/boolean_sum.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/sweeps/profile_weights.h"

namespace {

using Spline = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

/// Opposite sides get the same knots, where both can have them within the tolerance.
void makeAlike(const zq_spline* sides[4], std::vector<Spline>& made, const PatchTask& task,
               const SquareShape& shape) {
    for (const int i : {0, 1}) {
        const zq_spline* other = sides[i + 2];
        if (!sides[i] || !other || (!shape.mayChange[i] && !shape.mayChange[i + 2])) continue;
        const Spline turned(zq_bs_copy(other));  // they go round
        zq_bs_dir_rev(turned.get());
        CommonKnots how;
        how.tolerance = task.tolerances.gap / 2, how.mostSpans = task.mostSpans;
        CurvesOnKnots alike =
            MC_make_alike(*sides[i], !shape.mayChange[i], *turned, !shape.mayChange[i + 2], how);
        if (alike.curves.size() != 2) continue;
        for (const int k : {0, 1}) sides[i + 2 * k] = made.emplace_back(std::move(alike.curves[k])).get();
    }
}

Spline blendFor(double halfway) {
    Spline blend(zq_bld_bs(1, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN));
    const double slope = MO_ratio_slope(halfway);
    blend->knots = {0, 0, 0, 1, 1, 1};
    blend->cvs = {0, slope / 3, 1 - 1 / (3 * slope), 1};
    return blend;
}

/// What the sides tell of the inside. Rows beside them stay as smooth as they are.
Surface fromSides(const zq_surface& patch, const PatchTask& task, const SquareShape& shape) {
    const bool hasBends = std::ranges::any_of(
        task.neighbours, [](const PatchNeighbour& its) { return its.order > JointOrder::Tangent; });
    const double weights[] = {shape.weights[0], shape.weights[1], 1 - shape.weights[0] - shape.weights[1]};
    const auto sum = [&](const double* reaches, const double* w) {
        return Surface(hasBends ? MS_boolean_sum_quintic(&patch, w)
                                : MS_boolean_sum_cubic(&patch, reaches, w));
    };
    Surface plain = sum(nullptr, nullptr), made = sum(shape.reaches.data(), weights);
    if (!plain || !made || MS_make_compatible_U(plain.get(), made.get()) != 0 ||
        MS_make_compatible_V(plain.get(), made.get()) != 0)
        return plain;
    const int columns = made->u.cvCount(), rows = made->v.cvCount();
    const auto kept = [&](int side) { return static_cast<int>(task.neighbours[side].order) + 1; };
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < columns; ++i)
            if (j < kept(0) || i >= columns - kept(1) || j >= rows - kept(2) || i < kept(3))
                std::copy_n(plain->cv(i, j), plain->stride(), made->cv(i, j));
    return made;
}

}  // namespace

CornerPatch MS_square(const zq_spline* const sides[4], const PatchTask& task, const SquareShape& shape) {
    const zq_spline* curves[4];
    std::copy_n(sides, 4, curves);
    std::vector<Spline> made;
    makeAlike(curves, made, task, shape);
    Surface start(zq_srf_4bs(curves[0], curves[1], curves[2], curves[3]));
    if (start && shape.halfway != SquareShape().halfway) {
        Spline edges[4];
        for (int i = 0; i < 4; ++i) edges[i].reset(zq_bs_srf_e(start.get(), i));
        Surface uneven(MS_boolean_sum_from_curves(edges[3].get(), edges[1].get(), edges[0].get(),
                                                  edges[2].get(), blendFor(shape.halfway[0]).get(),
                                                  blendFor(shape.halfway[1]).get()));
        if (uneven) start = std::move(uneven);
    }
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    if (!patch.surface || !shape.isFromSides) return patch;
    const Surface inside = fromSides(*patch.surface, task, shape);
    // Nothing of that moves the joints much, but corners may need it.
    return inside ? MS_fit_corner_patch(inside.get(), task) : std::move(patch);
}
