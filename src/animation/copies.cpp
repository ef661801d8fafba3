/*
 * Gives copied nodes the animation of their originals. Two signal handlers work as a pair: one
 * notes each node and its original in a shared list while copying goes on, the other empties that
 * list once the whole copy is made. For each item the control that says which fields count goes
 * first, then the channels that pass it, then, for the top node alone, the move, turn and scale of
 * the options.
 */
#include "animation/copies.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "animation/data.h"
#include "animation/expressions/expressions.h"
#include "animation/item_channels.h"
#include "animation/motion_path.h"
#include "base/signals.h"
#include "nurbs/records.h"
#include "scene/copies/copies.h"
#include "scene/copies/duplicate.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/vertices.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"

namespace {

/// What the actions of an original are for its copy.
class ActionsOfCopy {
 public:
    explicit ActionsOfCopy(const double (&offset)[3]) { std::ranges::copy(offset, m_offset); }

    /// Curves are the copy's own. A motion path is shared, unless the copy runs beside it.
    Aa_Action* operator()(Aa_Action* action) {
        const Aa_MotionPath* path = Aa_motion_path(action);
        if (!path) return insert(action->copy(true));
        // An offset of {0, 0, 5e-7} still shares the path. With {2, 0, 0} sharing would put the
        // copy on the original's curve.
        if (std::ranges::all_of(m_offset, [](double each) { return std::abs(each) <= 1e-6; })) return action;
        // Several channels of an item can follow one path, so its copy is made once and found
        // again. A failed copy stays as null: it isn't tried again, and the original action is
        // used.
        const auto [entry, isNew] = m_paths.try_emplace(path);
        if (isNew) entry->second = copyBeside(*path);
        return entry->second ? entry->second : action;
    }

 private:
    static Aa_Action* insert(Aa_Action* action) {
        if (action) Aa_action_insert(action);
        return action;
    }
    Aa_Action* copyBeside(const Aa_MotionPath& path) {
        Aa_Action* copy = insert(path.copy(true));
        if (!copy) return nullptr;
        Dag_node* const curve = Aa_motion_path(copy)->curve();
        DagTransform transform = DAG_transform_get(curve);
        for (int i = 0; i < 3; ++i) transform.translation[i] += m_offset[i];
        DAG_transform_set(curve, transform);
        return copy;
    }

    double m_offset[3];
    std::map<const Aa_MotionPath*, Aa_Action*> m_paths;
};

void copyChannel(const Aa_Channel& from, const AI_Item& item, ActionsOfCopy& actions, float shift) {
    Aa_Channel* copy = Aa_channel_create(item, from.field->id);
    if (!copy) return;
    // An expression has no applied actions to shift or name. When it is refused, say for closing a
    // circle, the new channel goes too, as nothing would drive it.
    if (from.expression) {
        if (AX_channel_set_expression(copy, AX_copy_for(*from.expression, *copy)) != AA_Status::Ok)
            Aa_channel_delete(copy);
        return;
    }
    for (const Aa_Applied& applied : from.applied) {
        Aa_Action* action = actions(applied.action);
        // The first action drives the channel and later ones are laid over it as warps, so the
        // original's order has to be kept.
        if (copy->applied.empty())
            Aa_channel_link(copy, action, applied.component);
        else
            Aa_channel_apply_warp(copy, action, applied.component);
    }
    if (std::abs(shift) > 1e-6) Aa_channel_shift(copy, shift);
    // Renaming is for parameter curves, which are the copy's own.
    Aa_ParamCurve* curve = Aa_param_curve(Aa_channel_first_action(copy));
    if (curve) Aa_action_set_name(curve, AI_get_name(item) + "." + copy->field->name);
}

/// The vertex at the same place of a copied curve or surface.
AI_Item sameVertex(const AI_Item& vertex, zq_ob* shape) {
    int i, j;
    if (vertex.kind == ITEM_CURVE_CV)
        return {vertex.kind, zq_cv_node(static_cast<zq_spline*>(shape),
                                        zq_cv_index(static_cast<const zq_cnode*>(vertex.record)))};
    if (!zq_cv_place(static_cast<const zq_snode*>(vertex.record), i, j)) return {};
    return {vertex.kind, zq_cv_node(static_cast<zq_surface*>(shape), i, j)};
}

/// What a node holds that has animation of its own.
void copyContents(const Dag_node* from, Dag_node* to, const MO_DupOptions& options) {
    AR_camera_info* const camera = DAG_get_camera(from);
    AR_camera_info* const copy = DAG_get_camera(to);
    // Only the eye node passes, so other nodes that answer with the same camera don't copy its
    // animation again.
    if (camera && copy && camera->eyeNode == from)
        AN_copy_item_animation({ITEM_CAMERA, camera}, {ITEM_CAMERA, copy}, options, false);
    AR_LightInfo* const light = DAG_get_light(from);
    AR_LightInfo* const ofCopy = DAG_get_light(to);
    if (light && ofCopy && light->node == from)
        AN_copy_item_animation({ITEM_LIGHT, light}, {ITEM_LIGHT, ofCopy}, options, false);
    const Spline_surface* ss = DAG_get_spline_surface(from);
    const Spline_surface* other = DAG_get_spline_surface(to);
    // Both lists are walked in step up to the end of the shorter one. Surfaces at the same place
    // are skipped when geometry is missing or differs in kind.
    for (; ss && other; ss = ss->next, other = other->next) {
        if (!ss->geometry || !other->geometry || ss->geometry->kind != other->geometry->kind) continue;
        const std::vector<AI_Item> vertices = AI_animated_vertices(ss->geometry);
        if (!vertices.empty()) MO_cache_node_owners(to);  // it isn't in the scene yet
        for (const AI_Item& vertex : vertices)
            AN_copy_item_animation(vertex, sameVertex(vertex, other->geometry), options, false);
    }
}

/// Nodes of the copy that is being made, each behind its original.
std::vector<std::pair<const Dag_node*, Dag_node*>> copied;

void onNodeCopied(const Dag_node* from, Dag_node* to, const MO_DupOptions* options) {
    if (options && options->copyAnimation) copied.emplace_back(from, to);
}

void onCopyMade(const Dag_node* top, Dag_node*, const MO_DupOptions* options) {
    constexpr int kBelow = 2;  // and 3: above as well, which copies don't have
    // The list is taken out before the work starts, so nodes copied meanwhile begin a new one.
    // When it is empty, `options` isn't read.
    for (const auto& [from, to] : std::exchange(copied, {})) {
        if (DAG_is_deleted(to)) continue;  // a message handler was quicker
        // The top node passes whatever the hierarchy is; those below need the bit that 2 and 3
        // have and 1 lacks.
        if (from != top && !(options->hierarchy & kBelow)) continue;
        AN_copy_item_animation({ITEM_NODE, const_cast<Dag_node*>(from)}, {ITEM_NODE, to}, *options,
                               from == top);
        copyContents(from, to, *options);
    }
}

}  // namespace

bool AN_copy_item_animation(const AI_Item& from, const AI_Item& to, const MO_DupOptions& options,
                            bool isTop) {
    if (!from || !to || from.kind != to.kind || from == to) return false;
    // This comes before the test for channels, so an item that isn't animated hands on its control
    // too.
    AN_copy_item_parm_ctrl(from, to);
    const AI_AnimNode* node = AI_anim_node(from);
    if (!node) return true;

    double translation[3] = {};
    double rotation[3] = {};
    double scale[3] = {1, 1, 1};
    // Below the top these stay neutral, so motion paths are shared there. For copy 3, a
    // translation of 2 gives 6, a rotation of 10 gives 30, and a scale of 2 gives 8, as scales
    // multiply.
    for (int i = 0; isTop && i < 3; ++i) {
        translation[i] = static_cast<double>(options.copyNumber) * options.translation[i];
        rotation[i] = static_cast<double>(options.copyNumber) * options.rotation[i];
        scale[i] = std::pow(options.scale[i], options.copyNumber);
    }
    ActionsOfCopy actions(translation);
    const auto level = static_cast<AI_Level>(options.parameterControl);
    // With a time offset of 5, the channels of copy 3 are shifted by 15.
    for (const auto& channel : node->channels)
        if (AI_is_field_on(from, channel->field->id, level))
            copyChannel(*channel, to, actions, static_cast<float>(options.copyNumber) * options.timeOffset);
    if (!isTop || to.kind != ITEM_NODE) return true;
    auto* copy = static_cast<Dag_node*>(to.record);
    AI_translate_channels(copy, translation);
    AI_rotate_channels(copy, rotation);
    AI_scale_channels(copy, scale);
    return true;
}

void AN_connect_copies() {
    DAG_signal_node_copied().connect(onNodeCopied);
    DAG_signal_copy_made().connect(onCopyMade);
}
