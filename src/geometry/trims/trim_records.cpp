#include "geometry/trims/trim_records.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"

Trim_info::Trim_info() = default;

Trim_info::~Trim_info() {
    zq_db_face_l(&face);
    for (zq_face*& ring : stageFaces) zq_db_face_l(&ring);
}

TrimDivideMap::Curves& MO_trim_map_merge_pending(TrimDivideMap& map) {
    for (const auto& [curve, counterpart] : map.pending) map.curves[curve] = counterpart;
    map.pending.clear();
    return map.curves;
}

// ---- The face ring

void MO_face_ring_insert(Trim_info* trims, zq_face* face) {
    if (trims && face) zq_join_ring(trims->face, face);
}

void MO_face_ring_set_owner(Trim_info* trims, zq_surface* surface) {
    if (trims) TR_setFaceSurface(trims->face, surface);
}

void MO_face_ring_free(Trim_info* trims) {
    if (trims) zq_db_face_l(&trims->face);
}

void MO_trim_record_set_surface(Trim_info* trims, zq_surface* surface) {
    if (!trims) return;
    TR_setFaceSurface(trims->face, surface);
    for (zq_face* ring : trims->stageFaces) TR_setFaceSurface(ring, surface);
}

void MO_trim_record_reshape(Trim_info* trims, zq_surface* surface) {
    if (!trims) return;
    MO_trim_record_set_surface(trims, surface);
    TR_forget_space_curves(trims->face);
    for (const zq_face* ring : trims->stageFaces) TR_forget_space_curves(ring);
}

// ---- Records

namespace {

/// What a selector says; what it remembers of its own surface's curves stays behind.
std::unique_ptr<trim_selector> copySelector(const trim_selector& from) {
    auto copy = std::make_unique<trim_selector>();
    copy->u = from.u;
    copy->v = from.v;
    copy->side = from.side;
    copy->stage = from.stage;
    return copy;
}

}  // namespace

std::unique_ptr<Trim_info> MO_trim_record_clone_header(const Trim_info* trims) {
    if (!trims) return nullptr;
    auto copy = std::make_unique<Trim_info>();
    copy->stageCount = trims->stageCount;
    copy->currentStage = trims->currentStage;
    copy->flags = trims->flags;
    for (const auto& selector : trims->selectors) copy->selectors.push_back(copySelector(*selector));
    return copy;
}

std::unique_ptr<Trim_info> MO_trim_record_copy(const Trim_info* trims) {
    auto copy = MO_trim_record_clone_header(trims);
    if (copy) copy->face = TR_face_list_copy(trims->face);
    return copy;
}

void MO_trim_record_clear(Trim_info* trims) {
    if (!trims) return;
    MO_face_ring_free(trims);
    trims->selectors.clear();
    trims->savedSelectors.clear();
    for (zq_face*& ring : trims->stageFaces) zq_db_face_l(&ring);
    trims->stageFaces.clear();
}

// ---- Selectors

void MO_trim_record_insert_selector(Trim_info* trims, std::unique_ptr<trim_selector> selector) {
    if (!trims || !selector) return;
    const int32_t stage = selector->stage;
    const auto later =
        std::ranges::find_if(trims->selectors, [&](auto& other) { return other->stage > stage; });
    trims->selectors.insert(later, std::move(selector));
}

void MO_trim_record_append_selector(Trim_info* trims, std::unique_ptr<trim_selector> selector) {
    if (trims && selector) trims->selectors.push_back(std::move(selector));
}

void MO_trim_record_add_selector(Trim_info* trims, double u, double v, uint32_t side, int32_t stage,
                                 void* history) {
    auto selector = std::make_unique<trim_selector>();
    selector->u = u;
    selector->v = v;
    selector->side = side;
    selector->stage = stage;
    selector->history = history;
    MO_trim_record_insert_selector(trims, std::move(selector));
}

void TR_deleteTrimSelectors(Trim_info* trims, int32_t firstStage) {
    MO_trim_record_remove_selectors_if(trims, [&](const trim_selector& s) { return s.stage >= firstStage; });
}
void MO_trim_record_remove_stage(Trim_info* trims, int32_t stage) {
    MO_trim_record_remove_selectors_if(trims, [&](const trim_selector& s) { return s.stage == stage; });
}
void MO_trim_record_remove_history(Trim_info* trims, const void* history) {
    MO_trim_record_remove_selectors_if(trims, [&](const trim_selector& s) { return s.history == history; });
}

trim_selector* MO_trim_record_find_selector(const Trim_info* trims, std::optional<const void*> history,
                                            std::optional<int32_t> stage) {
    if (!history && !stage) return nullptr;
    for (const auto& selector : MO_trim_record_selectors(trims))
        if (selector->history == history.value_or(selector->history) &&
            selector->stage == stage.value_or(selector->stage))
            return selector.get();
    return nullptr;
}

int32_t MO_trim_record_max_stage(const Trim_info* trims) {
    int32_t stage = -1;
    for (const auto& selector : MO_trim_record_selectors(trims)) stage = std::max(stage, selector->stage);
    return stage;
}

std::vector<std::pair<double, double>> MO_trim_record_stage_points(const Trim_info* trims, int32_t stage) {
    std::vector<std::pair<double, double>> points;
    for (const auto& selector : MO_trim_record_selectors(trims))
        if (selector->stage == stage) points.emplace_back(selector->u, selector->v);
    return points;
}

bool MO_trim_record_stage_has_history(const Trim_info* trims, int32_t stage) {
    return std::ranges::any_of(MO_trim_record_selectors(trims),
                               [&](const auto& s) { return s->stage == stage && s->history; });
}

void MO_trim_record_forget_cos(Trim_info* trims, const MO_Curve_on_Surface* curve) {
    for (const auto& selector : MO_trim_record_selectors(trims)) {
        std::erase_if(selector->edges, [&](const trim_selector::Edge& edge) { return edge.curve == curve; });
        if (!selector->divides) continue;
        for (TrimDivideMap& piece : selector->divides->pieces)
            std::erase_if(MO_trim_map_merge_pending(piece),
                          [&](const auto& pair) { return pair.first == curve; });
    }
}

void MO_trim_record_replace_history(Trim_info* trims, const void* history, void* replacement) {
    for (const auto& selector : MO_trim_record_selectors(trims))
        if (selector->history == history) selector->history = replacement;
}

void MO_trim_record_set_history(Trim_info* trims, void* history, int32_t stage) {
    for (const auto& selector : MO_trim_record_selectors(trims))
        if (stage == kEveryTrimStage || selector->stage == stage) selector->history = history;
}

void MO_trim_record_clear_side_two_stages(Trim_info* trims) {
    for (const auto& selector : MO_trim_record_selectors(trims))
        if (selector->side == 2) selector->stage = 0;
}

void MO_trim_record_transform_uv(Trim_info* trims, const double matrix[4][4]) {
    const auto move = [matrix](double& u, double& v) {
        const double before = u;
        u = before * matrix[0][0] + v * matrix[1][0] + matrix[3][0];
        v = before * matrix[0][1] + v * matrix[1][1] + matrix[3][1];
    };
    const bool isMirrored = matrix[0][0] * matrix[1][1] < matrix[0][1] * matrix[1][0];
    for (const auto& list : {MO_trim_record_selectors(trims), MO_trim_record_saved(trims)})
        for (const auto& selector : list) {
            move(selector->u, selector->v);
            for (trim_selector::Edge& edge : selector->edges) {
                for (auto* end : {&edge.course.start, &edge.course.end}) move((*end)[0], (*end)[1]);
                if (!isMirrored) continue;
                edge.course.bulge *= -1;  // what lay to the left of the curve lies to its right
                edge.course.inside = MO_other_side(edge.course.inside);
                for (TrimEdgeRange& range : edge.ranges) range.increasing = !range.increasing;
            }
        }
}

bool TrimCourse::isClosed() const {
    return std::hypot(end[0] - start[0], end[1] - start[1]) <= 1e-3 * std::abs(bulge);
}

TrimCourse MO_trim_course(const MO_Curve_on_Surface& cos) {
    const zq_spline& curve = *cos.spline;
    const int steps = 8 * curve.spans;
    double first[4] = {}, before[4] = {}, at[4] = {};
    zq_eval_bs_0(curve.start(), &curve, first);
    std::ranges::copy(first, before);
    double area = 0, length = 0;
    for (int i = 1; i <= steps; ++i) {
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), static_cast<double>(i) / steps), &curve, at);
        area +=
            ((before[0] - first[0]) * (at[1] - first[1]) - (at[0] - first[0]) * (before[1] - first[1])) / 2;
        length += std::hypot(at[0] - before[0], at[1] - before[1]);
        std::ranges::copy(at, before);
    }
    return {{first[0], first[1]}, {at[0], at[1]}, length > 0 ? area / length : 0, MO_cos_inside(&cos)};
}

namespace {

/// Whoever draws a curve may know its inside. Else one that was closed bulges to the other side now, and one that leads across the
/// surface leads the other way, however far it was moved.
bool isTurnedRound(const TrimCourse& before, const TrimCourse& now) {
    if (before.inside != CosInside::Unknown && now.inside != CosInside::Unknown)
        return before.inside != now.inside;
    if (before.isClosed() || now.isClosed()) {
        const auto [less, more] = std::minmax({std::abs(before.bulge), std::abs(now.bulge)});
        return before.bulge * now.bulge < 0 && less > 0.25 * more;
    }
    const auto along = [&](int axis) {
        return (before.end[axis] - before.start[axis]) * (now.end[axis] - now.start[axis]);
    };
    return along(0) + along(1) < 0;
}

}  // namespace

void MO_trim_edge_follow(trim_selector::Edge& edge) {
    TrimCourse now = MO_trim_course(*edge.curve);
    const bool isTurned = isTurnedRound(edge.course, now);
    if (now.inside == CosInside::Unknown)
        now.inside = isTurned ? MO_other_side(edge.course.inside) : edge.course.inside;
    edge.course = now;
    if (!isTurned) return;
    for (TrimEdgeRange& range : edge.ranges) range = {1 - range.high, 1 - range.low, !range.increasing};
}

// ---- What a stage leaves behind

void MO_trim_record_clear_saved(Trim_info* trims) {
    if (trims) trims->savedSelectors.clear();
}

void MO_trim_record_save_stage(Trim_info* trims, int32_t stage) {
    if (!trims) return;
    trims->savedSelectors.clear();
    if (stage < 0) return;
    for (const auto& selector : trims->selectors)
        if (selector->stage == stage) trims->savedSelectors.push_back(copySelector(*selector));
}

void MO_trim_record_set_stage_faces(Trim_info* trims, int32_t stage) {
    if (!trims || stage < 1) return;
    if (trims->stageFaces.size() < static_cast<size_t>(stage)) trims->stageFaces.resize(stage);
    zq_face*& ring = trims->stageFaces[stage - 1];
    zq_db_face_l(&ring);
    ring = TR_face_list_copy(trims->face);
}

zq_face* MO_trim_record_stage_faces(const Trim_info* trims, int32_t stage) {
    const bool known = trims && stage >= 1 && static_cast<size_t>(stage) <= trims->stageFaces.size();
    return known ? trims->stageFaces[stage - 1] : nullptr;
}
