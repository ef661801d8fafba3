#include "animation/constraints/goals.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/local_axes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/splines.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// At a place of a curve or surface, in its own space. The axes are of any length.
std::optional<AffineMatrix> frameOn(const Dag_node* shape, const MO_constraint_s& constraint) {
    Point place;
    Vector x, y, z;
    double domain[4];
    const double u = constraint.uv[0], v = constraint.uv[1];
    if (const zq_spline* curve = DAG_get_zq_spline(shape); curve && constraint.parameters == 1) {
        const double t = std::clamp(u, curve->start(), curve->end());
        if (MC_eval_frame(t, curve, place.data(), x.data(), y.data(), z.data()) != 0) return std::nullopt;
    } else if (const zq_surface* surface = DAG_get_zq_surface(shape); surface && constraint.parameters == 2) {
        if (zq_domain(surface, domain) != 0 ||
            zq_eval_srf_1_n(std::clamp(u, domain[0], domain[1]), std::clamp(v, domain[2], domain[3]), surface,
                            place.data(), x.data(), y.data(), z.data()) != 0)
            return std::nullopt;
    } else {
        return std::nullopt;
    }
    AffineMatrix frame;
    frame.setFrame(place, x, y, z);
    return frame;
}

/// Weights that add up to this little say nothing.
constexpr double kNothing = 1e-9;

}  // namespace

void CN_constraint_apply(MO_constraint_s& constraint) {
    const Dag_node* destination = constraint.destination;
    if (!destination || DAG_get_state_0040(destination)) return;
    std::optional<AffineMatrix> frame;
    if (constraint.parameters == 0) {
        frame = mo_lcl_axes_compute(destination);
        frame->setTranslation(MO_get_world_rotate_pivot(destination));
    } else if ((frame = frameOn(destination, constraint))) {
        frame->postMult(MO_global_affine(destination, true));
    }
    if (!frame) return;
    std::copy_n(frame->translation().data(), 3, constraint.place);
    double(*const axes[])[3] = {&constraint.x, &constraint.y, &constraint.z};
    for (int i = 0; i < 3; ++i) {
        Vector axis = frame->axis(i);
        if (axis.normalize()) std::copy_n(axis.data(), 3, *axes[i]);
    }
}

std::optional<Point> CN_point_goal(const CN_Constraints& constraints) {
    Vector sum;
    double total = 0;
    for (const MO_constraint_s* each : constraints) {
        if (!each->isOn || each->kind != CN_Kind::Point) continue;
        sum += Vector(each->place) * each->weight;
        total += each->weight;
    }
    return total > kNothing ? std::optional(Point(sum / total)) : std::nullopt;
}

std::optional<AffineMatrix> CN_aim_frame(const MO_constraint_s& constraint) {
    const int aim = constraint.aimAxis, up = constraint.upAxis, side = 3 - aim - up;
    if (aim == up) return std::nullopt;
    Vector axes[3];
    axes[aim] = Point(constraint.place) - MO_get_world_rotate_pivot(constraint.source);
    if (!axes[aim].normalize()) return std::nullopt;
    axes[up] = Vector::zAxis;
    for (const int i : {side, up}) {
        axes[i] = cross(axes[(i + 1) % 3], axes[(i + 2) % 3]);
        // Straight up or down there is no upright.
        if (!(axes[i].length() > kNothing)) axes[i] = axes[aim].orthogonalVector();
        axes[i].normalize();
    }
    AffineMatrix frame;
    frame.setFrame(Point(), axes[0], axes[1], axes[2]);
    return frame;
}

std::optional<AffineMatrix> CN_orientation_goal(const CN_Constraints& constraints) {
    Vector axes[3];
    double total = 0;
    for (const MO_constraint_s* each : constraints) {
        if (!each->isOn || each->kind == CN_Kind::Point) continue;
        const bool isAim = each->kind == CN_Kind::Aim;
        const auto frame = isAim ? CN_aim_frame(*each) : std::nullopt;
        if (isAim && !frame) continue;
        const double* const own[] = {each->x, each->y, each->z};
        for (int i = 0; i < 3; ++i) axes[i] += (frame ? frame->axis(i) : Vector(own[i])) * each->weight;
        total += each->weight;
    }
    if (!(total > kNothing)) return std::nullopt;
    // Opposite wishes can leave one axis without a direction: the other two tell it.
    bool isKnown[3];
    for (int i = 0; i < 3; ++i) isKnown[i] = axes[i].length() > kNothing * total;
    if (isKnown[0] + isKnown[1] + isKnown[2] < 2) return std::nullopt;
    for (int i = 0; i < 3; ++i)
        if (!isKnown[i]) axes[i] = cross(axes[(i + 1) % 3], axes[(i + 2) % 3]);
    AffineMatrix frame;
    frame.setFrame(Point(), axes[0], axes[1], cross(axes[0], axes[1]));
    return frame;
}
