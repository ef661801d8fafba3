/*
 * Finds the animated items in and around an item, and edits their channels together. Questions and
 * deletions that reach beyond one item go through a single walk, which passes each animated item
 * to a callback once however many ways lead to it. Edits of a key range or of a node's transform
 * go straight to the curves of its fields and announce the change after the keys are altered. The
 * last function works on the pick list instead, and takes out what can't be animated.
 */
#include "animation/item_channels.h"

#include <cmath>
#include <unordered_set>

#include "animation/data.h"
#include "events/deletions.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/node.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

/// The animated ones among the items around one, each once.
class Around {
 public:
    explicit Around(const std::function<void(const AI_Item&)>& visit) : m_visit(visit) {}

    void item(const AI_Item& item) {
        // An item is marked as seen before it is visited, and only if it has channels at this
        // moment. The record's address alone tells items apart.
        if (AI_anim_node(item) && m_seen.insert(item.record).second) m_visit(item);
    }
    void instances(const AI_Item& item) {
        if (item.kind != ITEM_NODE) return this->item(item);
        auto* node = static_cast<Dag_node*>(item.record);
        // Starts from the first instance and not from the node, so that those listed before it are
        // reached too.
        for (Dag_node* each = DAG_get_first_instance(node); each; each = DAG_get_next_instance(each))
            this->item({ITEM_NODE, each});
    }
    void above(AI_Item item) {
        while ((item = AI_walk(item, AI_Way::Up))) instances(item);
    }
    void below(Dag_node* top) {
        DAG_for_each_below(top, [&](Dag_node* node) {
            // The top node is left out, as it isn't below itself, but its own camera and control
            // vertices count as below it.
            if (node != top) item({ITEM_NODE, node});
            if (AR_camera_info* camera = DAG_get_camera(node)) item({ITEM_CAMERA, camera});
            for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next)
                for (const AI_Item& vertex : AI_animated_vertices(ss->geometry)) item(vertex);
        });
    }

 private:
    // A reference and not a copy: the function has to outlive this object.
    const std::function<void(const AI_Item&)>& m_visit;
    std::unordered_set<const void*> m_seen;
};

/// Fields from `first` to `first + 2`.
template <class Edit>
void editCurves(Dag_node* node, int32_t first, const double (&amounts)[3], double nothing, Edit edit) {
    for (int i = 0; i < 3; ++i) {
        Aa_Channel* channel = AI_find_channel_for_field({ITEM_NODE, node}, first + i);
        Aa_ParamCurve* curve = Aa_param_curve(Aa_channel_first_action(channel));
        // An amount within 1e-6 of the neutral one leaves the curve alone and announces nothing.
        // The comparison is negated so that a NaN is skipped as well.
        if (!curve || !(std::abs(amounts[i] - nothing) > 1e-6)) continue;
        edit(curve, amounts[i]);
        AN_notify_channel_change(channel, AN_Change::Modified);
    }
}

void offset(Aa_ParamCurve* curve, double amount) {
    Aa_offset_keys(curve, 0, amount);
}

}  // namespace

void AI_for_each_animated(const AI_Item& item, uint32_t reach,
                          const std::function<void(const AI_Item&)>& visit) {
    const AnimationData* data = VO_getAnimationData();
    // Without animated items there is nothing to find, which spares the walk through the scene.
    if (!item || !data || data->items.empty()) return;
    Around around(visit);
    if (reach & AI_REACH_ITSELF) around.item(item);
    if (reach & AI_REACH_INSTANCES) around.instances(item);
    if (reach & AI_REACH_ABOVE) around.above(item);
    if ((reach & AI_REACH_BELOW) && item.kind == ITEM_NODE) around.below(static_cast<Dag_node*>(item.record));
}

/// Where nobody has asked for a vertex yet, none is animated.
std::vector<AI_Item> AI_animated_vertices(zq_ob* shape) {
    std::vector<AI_Item> found;
    const AnimationData* data = VO_getAnimationData();
    if (!shape || !data) return found;
    // A lookup by address for each vertex, so the cost grows with the number of vertices and not
    // with that of the animated items.
    const auto look = [&](const AI_Item& vertex) {
        if (data->byItem.contains(vertex.record)) found.push_back(vertex);
    };
    if (auto* curve = shape->kind == ZqKind::Spline ? static_cast<zq_spline*>(shape) : nullptr;
        curve && curve->nodes)
        for (int i = 0; i < curve->cvCount(); ++i) look({ITEM_CURVE_CV, zq_cv_node(curve, i)});
    if (auto* surface = shape->kind == ZqKind::Surface ? static_cast<zq_surface*>(shape) : nullptr;
        surface && surface->nodes)
        for (int j = 0; j < surface->v.cvCount(); ++j)
            for (int i = 0; i < surface->u.cvCount(); ++i) look({ITEM_SURFACE_CV, zq_cv_node(surface, i, j)});
    return found;
}

bool AI_item_is_animated(const AI_Item& item, uint32_t reach, AI_Level level) {
    bool isFound = false;
    AI_for_each_animated(item, reach, [&](const AI_Item& each) {
        // The walk can't be stopped early. Once something is found, the short circuit merely
        // spares the remaining level checks.
        for (const auto& channel : AI_anim_node(each)->channels)
            isFound = isFound || AI_is_field_on(each, channel->field->id, level);
    });
    return isFound;
}

void AI_delete_item_animation(const AI_Item& item, uint32_t reach, AI_Level level) {
    AI_for_each_animated(item, reach, [&](const AI_Item& each) {
        // The fields are gathered first, because deleting a channel changes the list that this
        // loop runs over. Each channel is then looked up afresh by its field.
        std::vector<int32_t> fields;
        for (const auto& channel : AI_anim_node(each)->channels)
            if (AI_is_field_on(each, channel->field->id, level)) fields.push_back(channel->field->id);
        for (const int32_t field : fields) Aa_channel_delete(AI_find_channel_for_field(each, field));
    });
}

Aa_Channel* AI_channel_for_field(const AI_Item& item, int32_t field) {
    Aa_Channel* channel = AI_find_channel_for_field(item, field);
    // For an item without a record nothing is made, so callers have to expect null.
    return channel || !item ? channel : Aa_channel_create(item, field);
}

void AI_clear_field_key_range(const AI_Item& item, int32_t field, float from, float to) {
    Aa_Channel* channel = AI_find_channel_for_field(item, field);
    Aa_ParamCurve* curve = Aa_param_curve(Aa_channel_first_action(channel));
    if (!curve) return;
    // Both bounds move inward by one float, so that keys exactly at them stay: for 10 and 20 the
    // range runs from just above 10 to just below 20.
    const float first = std::nextafter(from, to);
    const float last = std::nextafter(to, from);
    // Bounds that are neighbouring floats in rising order have nothing between them and end here,
    // and so does a NaN, which fails the comparison.
    if (!(first <= last)) return;
    // Keys are announced while they still exist, since the removal below makes their indices
    // invalid. The early break relies on the keys being in order of time.
    for (size_t i = curve->keys.firstFrom(first); i < curve->keys.count(); ++i) {
        if (Aa_keyframe_time(curve->keys[i]) > last) break;
        api_notify_keyframe_deleted(curve, static_cast<int>(curve->keys[i]));
    }
    if (curve->keys.removeKeyRange(first, last) == 0) return;
    // A curve that lost its last key is deleted whole. The steps below must not run then, as they
    // would use the deleted curve.
    if (curve->keys.isEmpty()) return Aa_action_delete(curve);
    // The keys at the two bounds stay but may have new neighbours, so their tangents are worked
    // out again.
    Aa_recompute_tangents(curve, from, to);
    AN_notify_channel_change(channel, AN_Change::Modified);
}

void AI_translate_channels(Dag_node* node, const double (&amounts)[3]) {
    // The three calls below share out the fields: 0 to 2 for moving, 3 to 5 for turning and 6 to 8
    // for scaling.
    editCurves(node, 0, amounts, 0, offset);
}
void AI_rotate_channels(Dag_node* node, const double (&degrees)[3]) {
    editCurves(node, 3, degrees, 0, offset);
}
void AI_scale_channels(Dag_node* node, const double (&factors)[3]) {
    // The neutral amount is 1 here, not 0: a factor of 0 is a real edit that flattens the curve.
    editCurves(node, 6, factors, 1,
               [](Aa_ParamCurve* curve, double factor) { Aa_scale_keys(curve, 1, factor, 0, 0); });
}

bool AI_unpick_unanimatable() {
    // Items are gathered before any is unpicked, because unpicking changes the list being walked.
    // Both vectors grow together, so one index gives an item and its owner.
    std::vector<AI_Item> wrong;
    std::vector<Dag_node*> parents;
    for (const Pick_item* pick = PK_active_list(); pick; pick = pick->next) {
        const AI_Item item{pick->kind(), pick->object()};
        if (AI_item_can_be_animated(item)) continue;
        wrong.push_back(item);
        parents.push_back(pick->owner());
    }
    for (size_t i = 0; i < wrong.size(); ++i) PK_unpick_item(wrong[i].kind, wrong[i].record, parents[i]);
    if (wrong.empty()) return false;
    // Listeners are told once for the whole batch, and not at all when nothing was unpicked.
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    PK_free_unpick_list();
    return true;
}
