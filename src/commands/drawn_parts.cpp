/*
 * Turns what a command draws on a surface into parts and settles which standing output goes on as
 * which part. Lines are first split over seams and clipped to the faces, which gives parallel
 * lists of curves, sides and line numbers. The other functions then work on outputs in the same
 * order as those parts, where a null output is a part that nothing stands for yet. They change
 * places only between outputs and leave the parts as they are, so a number means the same part
 * throughout.
 */
#include "commands/drawn_parts.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "commands/history.h"
#include "commands/trim/stage_read.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/selectors.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/uv_clip.h"

bool MO_go_on_as_each_other(const zq_surface& ground, const zq_spline& a, const zq_spline& b) {
    constexpr double kNear = 2e-4;
    return MO_do_ends_meet(ground, a, b, kNear);
}

namespace {

/// Which of the curves run where something is left of the surface.
std::vector<bool> whichLieOn(const zq_face* faces, const std::vector<zq_spline*>& curves) {
    // One region is built for each face of the ring. Without faces the list stays empty, and each
    // curve then counts as lying on the surface.
    std::vector<nurbs::Region> left;
    zq_for_ring(faces, [&](const zq_face* face) { left.emplace_back(face); });
    std::vector<bool> all;
    for (const zq_spline* curve : curves) {
        double uv[4] = {};
        // Only the middle of the parameter range is tested: a curve with both ends on a face still
        // counts as off if its middle falls into a hole.
        zq_eval_bs_0(std::midpoint(curve->start(), curve->end()), curve, uv);
        all.push_back(left.empty() || std::ranges::any_of(left, [&](const nurbs::Region& region) {
                          return region.contains(uv[0], uv[1], 0);
                      }));
    }
    return all;
}

/// One end of the curve is that of one part by now, and the other end that of the other.
bool hasComeInTwo(const zq_spline& curve, const zq_spline& part, const zq_spline& other) {
    // An end belongs to a part if it is over four times nearer to that than to the other. Say the
    // curve ran from 0 to 1 and the parts run from 0 to 0.4 and from 0.6 to 1: its start is 0 from
    // the first and 0.6 from the second, and 0 + 0.001 < 0.15. Its end mirrors that, so it has
    // come in two.
    constexpr double kClearly = 0.25, kNear = 1e-3;
    const auto endOf = [](const zq_spline& its, bool isLast) {
        double uv[4] = {};
        zq_eval_bs_0(isLast ? its.end() : its.start(), &its, uv);
        return qxLinear::Point(uv[0], uv[1], 0);
    };
    const auto far = [&](bool isLast, const zq_spline& its) {
        const qxLinear::Point end = endOf(curve, isLast);
        return std::min(distance(end, endOf(its, false)), distance(end, endOf(its, true)));
    };
    const double near = kNear * distance(endOf(curve, false), endOf(curve, true));  // neighbours share an end
    const auto isOf = [&](bool isLast, const zq_spline& its, const zq_spline& notIts) {
        return far(isLast, its) + near < kClearly * far(isLast, notIts);
    };
    return (isOf(false, part, other) && isOf(true, other, part)) ||
           (isOf(true, part, other) && isOf(false, other, part));
}

}  // namespace

bool MO_bounds_trim_of(const Dag_node* surface, const MO_Curve_on_Surface* curve) {
    return curve && curve->surfaceNode == surface && MO_cos_is_trim_boundary(curve);
}

DrawnParts MO_parts_on(const Dag_node* surface, const zq_face* faces, const UvCurves& curves,
                       DrawnOfInputs* ofInputs) {
    DrawnParts parts;
    std::vector<size_t> inputs;
    size_t line = 0;
    for (size_t i = 0; i < curves.size(); ++i) {
        const auto& [spline, sides, met] = curves[i];
        // A curve without `met`, or with another one than its predecessor, begins a new line:
        // none, a, a, b get the numbers 0, 1, 1, 2.
        if (i > 0 && (!met || met != curves[i - 1].met)) ++line;
        const ZqOwned<zq_curve> whole = MO_uv_curve_over_seams(spline.get(), DAG_get_zq_surface(surface));
        const auto add = [&, sides = sides](const zq_spline* part) {
            // The pieces belong to `whole` or `shown`, which end with their scopes, so the list
            // needs copies of its own.
            parts.curves.push_back(zq_copy(part));
            parts.sides.push_back(sides);
            parts.lines.push_back(line);
            if (ofInputs) inputs.push_back(ofInputs->inputs[i]);
        };
        zq_for_ring(whole ? whole->first : nullptr, [&](const zq_spline* part) {
            if (!faces) return add(part);
            const ZqOwned<zq_curve> shown = MO_clip_uv_curve_to_faces(part, faces);
            zq_for_ring(shown ? shown->first : nullptr, add);
        });
    }
    // From here on the numbers are those of parts, and an input that was clipped away has none. If
    // no part is left, the numbers of the curves stay.
    if (ofInputs && parts.size() > 0) ofInputs->inputs = std::move(inputs);
    return parts;
}

Grown MO_move_onto_rest(Dag_node* surface, const DrawnParts& parts, const DrawnOfInputs* ofInputs,
                        CurveOutputs& outputs) {
    Grown grown{{}, std::vector<bool>(outputs.size(), false), std::vector<bool>(outputs.size(), false)};
    const auto stood = std::ranges::count_if(outputs, [](const auto& output) { return output.value; });
    if (!ofInputs || stood == 0) return grown;
    const auto isFollowed = [&](const auto& output) {
        return !MO_cmd_users(output.value, NodeUse::Read).empty();
    };
    // Input numbers never fall, so two curves of one input are neighbours.
    const bool areSeveral = std::ranges::adjacent_find(ofInputs->inputs) != ofInputs->inputs.end();
    // Where each output stands, places change only if an input makes several curves and somebody
    // reads one. `isFollowed` is asked only then, so it meets no null output.
    if (stood == std::ssize(outputs) && !(areSeveral && std::ranges::any_of(outputs, isFollowed)))
        return grown;
    std::vector<bool>& isOn = grown.isOn;
    isOn = whichLieOn(MO_faces_read(surface).get(), parts.curves);
    const auto& inputs = ofInputs->inputs;
    // An output whose part lies off the faces moves to an empty part of the same input and wall
    // that lies on them. With outputs {A, null} and `isOn` {false, true} they become {null, A}.
    // The swap empties place i, which ends the inner loop.
    for (size_t i = 0; i < parts.size(); ++i)
        for (size_t j = 0; j < parts.size() && outputs[i].value && !isOn[i]; ++j)
            if (!outputs[j].value && isOn[j] && inputs[i] == inputs[j] &&
                parts.sides[i].areOnWallOf(parts.sides[j]))
                std::swap(outputs[i], outputs[j]);
    for (size_t i = 0; i < parts.size(); ++i)
        outputs[i].value ? grown.standing.push_back(i) : void(grown.isNew[i] = true);
    return grown;
}

Grown MO_new_ones_among(const DrawnParts& parts, const Dag_node* surface, const CurveOutputs& outputs) {
    Grown grown{{}, {}, whichLieOn(MO_faces_read(surface).get(), parts.curves)};
    for (const auto& output : outputs) grown.isNew.push_back(!output.value);
    return grown;
}

void MO_keep_to_picked(const Dag_node* surface, const DrawnParts& parts, const DrawnOfInputs* ofInputs,
                       CurveOutputs& outputs) {
    const auto areOfOneInput = [=](size_t i, size_t j) {
        return !ofInputs || ofInputs->inputs[i] == ofInputs->inputs[j];
    };
    // The output's spline must still be the former shape here, as it is held against the two new
    // parts. A swap leaves place i null, so the search for it ends; at equal distance the trim
    // stays where it is.
    for (size_t i = 0; i < parts.size(); ++i)
        for (size_t j = 0; j < parts.size() && MO_bounds_trim_of(surface, outputs[i]); ++j) {
            if (outputs[j].value || !areOfOneInput(i, j) ||
                !hasComeInTwo(*outputs[i]->spline, *parts.curves[i], *parts.curves[j]))
                continue;
            const auto far = [its = outputs[i].value](const zq_spline* part) {
                return MO_trim_picked_from(its, *part);
            };
            if (far(parts.curves[j]) < far(parts.curves[i])) std::swap(outputs[i], outputs[j]);
        }
}
