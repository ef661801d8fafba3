// What a spline handle's chain does on its curve.
#include "animation/skeletons/solving.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/vertices.h"

using qxLinear::Point;

std::optional<double> IK_spline_chain_twist(const IK_handle* handle) {
    if (!handle || handle->kind != IK_SPLINE) return std::nullopt;
    // The twist is kept on the whole chain's handle, as the first angle of its node, so a
    // companion passes the question on.
    if (IK_is_one_joint(handle)) handle = IK_spline_sibling(handle);
    if (!handle || handle->isDisabled) return std::nullopt;
    return DAG_transform_ptr(handle->node)->rotation[0];
}

std::optional<double> IK_spline_chain_roll(const IK_handle* handle) {
    if (!handle || handle->kind != IK_SPLINE) return std::nullopt;
    if (!IK_is_one_joint(handle)) handle = IK_spline_sibling(handle);
    // Without a companion the roll counts as 0; a disabled one gives no answer at all.
    if (!handle) return 0;
    if (handle->isDisabled) return std::nullopt;
    return DAG_transform_ptr(handle->node)->rotation[0];
}

std::optional<IK_CurvePlace> IK_spline_chain_position(const IK_handle* handle) {
    if (!handle || handle->kind != IK_SPLINE || !handle->root || !handle->curve) return std::nullopt;
    const IK_handle* start = IK_is_one_joint(handle) ? handle : IK_spline_sibling(handle);
    if (start && !start->isDisabled)
        return IK_CurvePlace{DAG_transform_ptr(start->node)->translation[0], start->isPlacedByLength};
    // With no active companion the place is read from the pose: the root's pivot is looked up on
    // the curve. Over a parameter range of 2 to 6, t = 3 gives 100 * 1 / 4 = 25 percent, of the
    // parameter and not of the length.
    const ZqOwned<zq_spline> curve(MO_copy_curve_transformed(handle->curve, nullptr, false));
    constexpr double kTolerance = 0.001;
    double t;
    const Point root = MO_get_world_rotate_pivot(handle->root);
    if (!curve || zq_pt_on_bs(root.data(), curve.get(), kTolerance, &t) != 1) return std::nullopt;
    return IK_CurvePlace{100 * (t - curve->start()) / (curve->end() - curve->start()), false};
}
