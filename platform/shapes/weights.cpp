/*
 * Tests and repairs the weights of splines and surfaces. Both the tests for one object and the
 * repairs walk its control points through one shared view, which is empty for a null or
 * non-rational object, so these find no weight there and change nothing. Repairs work in place and
 * leave the rational flag set.
 */
#include "shapes/weights.h"

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/rings.h"

namespace {

/// Control points of a spline or a surface, as the weight functions see them.
template <class Object>
struct Points {
    explicit Points(Object* object) {
        if (!object || object->rational <= 0) return;
        stride = object->stride();
        at = object->cvs.data();
        end = at + object->cvs.size();
    }
    decltype(std::declval<Object>().cvs.data()) at = nullptr, end = nullptr;
    int stride = 1;
};

template <class Object, class Test>
bool anyWeight(const Object* object, Test test) {
    const Points points(object);
    for (const double* cv = points.at; cv != points.end; cv += points.stride)
        if (test(cv[points.stride - 1])) return true;
    return false;
}

/// Gives the weight 1 where the test says so.
template <class Object, class Test>
bool setWeights(Object* object, Test test) {
    const Points points(object);
    bool changed = false;
    for (double* cv = points.at; cv != points.end; cv += points.stride) {
        double& weight = cv[points.stride - 1];
        if (!test(weight)) continue;
        // Coordinates are stored multiplied by their weight: 6 with weight 2 becomes 3 with weight
        // 1, the same place. With weight 0 they stay as they are.
        if (weight != 0)
            for (int c = 0; c < points.stride - 1; ++c) cv[c] /= weight;
        weight = 1;
        changed = true;
    }
    if (changed) zq_boxdel(object);
    return changed;
}

// Negated, the test also catches NaN, and a weight equal to `least`.
template <class Object>
bool fixWeights(Object* object, bool all, double least = 0) {
    return setWeights(object, [=](double w) { return all || !(w > least); });
}

}  // namespace

int MC_is_rational(const zq_spline* spline, double tolerance) {
    return anyWeight(spline, [=](double w) { return std::abs(w - 1) > tolerance; });
}
int MS_query_rational(const zq_surface* surface, double tolerance) {
    return anyWeight(surface, [=](double w) { return std::abs(w - 1) > tolerance; });
}

// Weights are compared as they stand, not by ratio: all 1 against all 2 differ.
int MC_same_weights(const zq_spline* a, const zq_spline* b, double tolerance) {
    if (!a || !b || a->spans != b->spans || a->degree != b->degree || a->dim != b->dim) return 0;
    for (int i = 0; i < a->cvCount(); ++i)
        if (std::abs(a->weight(i) - b->weight(i)) > tolerance) return 0;
    return 1;
}

bool MC_all_weights_positive(const zq_spline* spline) {
    return !anyWeight(spline, [](double w) { return !(w > 0); });
}

// Looks for a piece that fails; a null curve has none and passes.
bool MC_all_pieces_weights_positive(const zq_curve* curve) {
    return !curve || !zq_find_in_ring(static_cast<const zq_spline*>(curve->first),
                                      [](const zq_spline* piece) { return !MC_all_weights_positive(piece); });
}

int MC_fix_weights(zq_spline* spline, bool all, double least) {
    return fixWeights(spline, all, least);
}
int MS_fix_non_positive_weights(zq_surface* surface, bool all) {
    return fixWeights(surface, all);
}

// Exact ones are passed over, so they don't count as a change.
void MC_snap_unit_weights(zq_spline* spline, double tolerance) {
    setWeights(spline, [=](double w) { return w != 1 && std::abs(w - 1) < tolerance; });
}
