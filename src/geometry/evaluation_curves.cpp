/*
 * Draws reading lines on a node's surface and keeps them there as curves on it. Each MO_eval
 * function hands keep a small function that makes its kind of lines; keep runs it on a world copy
 * of the surface, stores the pieces under the owner and has the node redrawn. The banded and angle
 * lines also turn their direction to suit the normals that the node shows.
 */
#include "geometry/evaluation_curves.h"

#include <array>
#include <cmath>

#include "base/linear/points.h"
#include "geometry/cos_shapes.h"
#include "geometry/world_copies.h"
#include "scene/asks.h"
#include "scene/places/instance.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/uv_clip.h"

namespace {

template <class Draw>
bool keep(Dag_node* node, void* owner, Draw draw) {
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(node);
    const ZqOwned<zq_curve> lines = inWorld ? draw(inWorld.get()) : nullptr;
    if (!lines) return false;
    // The world copy and the lines live only for this call. Even when no piece comes of the lines,
    // the node is redrawn and its trim information updated before the answer is false.
    const bool areThere = !MO_cos_create_from_uv_pieces(node, lines.get(), false, owner).empty();
    sceneAsks.drawCurvesOnSurface(node);
    DAG_update_trim_info(node);
    return areThere;
}

std::array<double, 3> asShown(const Dag_node* node, const double* direction) {
    // Turning the direction round has the same effect on the cosine as flipping the normal, so the
    // surface copy itself needn't be reversed.
    const double sign = DagNodeInstance(const_cast<Dag_node*>(node)).isFlipped() ? -1 : 1;
    return {sign * direction[0], sign * direction[1], sign * direction[2]};
}

}  // namespace

bool MO_eval_contour_curves(Dag_node* node, void* owner, const double* direction, double value) {
    return keep(node, owner, [=](const zq_surface* s) { return MS_contour_curves(s, direction, value); });
}

bool MO_eval_horizon_curves(Dag_node* node, void* owner, const double* direction, double value) {
    return keep(node, owner, [=](const zq_surface* s) { return MS_horizon_curves(s, direction, value); });
}

bool MO_eval_curvature_curves(Dag_node* node, void* owner, CurvatureKind kind, double value, int depth,
                              qxUtil::Progress* progress) {
    constexpr double kTolerance = 0.1;
    return keep(node, owner, [=](const zq_surface* s) {
        return MS_curvature_contour(s, kind, value, kTolerance, 1, depth, progress);
    });
}

bool MO_eval_section_curves(Dag_node* node, void* owner, const LightLines& lamps, double width, int depth,
                            qxUtil::Progress* progress) {
    return keep(node, owner, [&](const zq_surface* s) {
        // The width counts only for a single lamp.
        return lamps.count == 1
                   ? MS_highlight_band_curves(s, lamps.point, lamps.direction, width, depth, progress)
                   : MS_highlight_curves(s, lamps, depth, progress);
    });
}

std::vector<double> EvaluationBands::cosines() const {
    // A border half the angle away from the right angle has the sine of that half as its cosine:
    // 10 degrees give sin 5, about 0.087.
    if (!areMany) return {std::sin(qxLinear::toRadians(angle / 2))};
    const double bands = count * halves / 2.0;
    const bool isOdd = halves % 2;
    std::vector<double> all;
    if (!(bands > 0)) return all;
    const int lines = static_cast<int>(isOdd ? bands : bands + 1);
    for (int i = 0; i < lines; ++i) all.push_back((isOdd ? i + 0.5 : i) / bands);
    return all;
}

bool MO_eval_banded_curves(Dag_node* node, void* owner, const double* direction, const EvaluationBands& bands,
                           int depth, qxUtil::Progress* progress) {
    return keep(node, owner, [&](const zq_surface* s) {
        // The array from asShown is a temporary that lasts until the call returns, so its data
        // must not be kept beyond it.
        return MS_isocline_curves(s, asShown(node, direction).data(), bands.cosines(), depth, progress);
    });
}

bool MO_eval_angle_curves(Dag_node* node, void* owner, const double* direction, double angle, int depth,
                          qxUtil::Progress* progress) {
    return keep(node, owner, [&](const zq_surface* s) {
        return MS_isocline_angle_curves(s, asShown(node, direction).data(), angle, depth, progress);
    });
}
