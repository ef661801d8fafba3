/*
 * Switches how nodes are displayed and answers whether they can be seen or picked. Visibility
 * changes go through an undoable flag change that tells listeners; the other modes call setters on
 * one node or on all from it down. What is drawn of geometry is listed in tables of setters, which
 * the start values of new geometry and the switches for whole branches walk through. The queries
 * combine a node's own flag with its layer: picking looks up one line of parents, hiding looks
 * through all instances.
 */
#include "scene/look/display_modes.h"

#include <algorithm>
#include <span>
#include <unordered_set>
#include <vector>

#include "base/report.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/draw_info.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "scene/places/bounding_boxes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/undo.h"

namespace {

// Returns the bits that it flipped, 0 when the node is already as wanted. The flip relies on that
// check: without it, hiding a hidden node would show it. Messages follow the flip, so listeners
// find the new state.
uint32_t setInvisible(Dag_node* node, uint32_t mask, bool invisible) {
    if (DAG_get_disp_invisible(node) == invisible) return 0;
    node->displayFlags ^= mask;
    MSG_send_dag_disp_modified(node, static_cast<int>(mask), invisible, 1);
    MSG_send_dag_visible(node, !invisible, 1);
    return mask;
}

bool show(Dag_node* node, bool visible) {
    // The flag says invisible and the argument visible, so unequal values mean there is nothing to
    // do: a shown node has false, and showing it asks for true.
    if (!node || DAG_get_disp_invisible(node) != visible) return false;
    dagUndoSetFlag(setInvisible, node, DU_INVISIBLE, !visible);
    return true;
}

bool setBoundingBox(Dag_node* node, bool on) {
    if (!on) {
        // Off clears the whole branch, whereas on marks just the node itself, and only if its box
        // could be updated.
        DAG_for_each_below(node, [](Dag_node* each) { DAG_set_disp_bounding_box(each, false); });
        return true;
    }
    if (!MO_bbox_update(node)) return false;
    DAG_set_disp_bounding_box(node, true);
    return true;
}

void setTemplate(Dag_node* node, bool on) {
    DAG_for_each_below(node, [on](Dag_node* each) {
        // Starts from the first instance, so that all instances of a node agree, including those
        // that stand outside this branch.
        for (Dag_node* instance = DAG_get_first_instance(each); instance; instance = instance->nextInstance)
            DAG_set_templated(instance, on);
    });
}

bool isSet(const Dag_node* node, int mode) {
    // The template state has a getter of its own; the other modes are read as bits of the display
    // flags.
    return mode == DU_TEMPLATE ? DAG_get_templated(node)
                               : DAG_test_disp_flags(node, static_cast<uint32_t>(mode));
}

bool isHiddenItself(const Dag_node* node) {
    return DAG_get_disp_invisible(node) || LY_node_hidden_by_layer(node);
}

}  // namespace

bool DU_is_unselectable(const Dag_node* node) {
    return isHiddenItself(node) || DAG_is_trimmed_away(node);
}
bool DU_is_selectable(const Dag_node* node) {
    for (const Dag_node* each = node; each; each = DAG_get_parent(each))
        if (DU_is_unselectable(each)) return false;
    // For null the loop doesn't run, and the null pointer itself turns into false.
    return node;
}
bool DU_is_hidden(const Dag_node* node) {
    // The cheap case first: if nothing on the node's own way up is hidden, it is seen here, and
    // its instances don't matter.
    const Dag_node* group = node;
    while (group && !isHiddenItself(group)) group = DAG_get_parent(group);
    if (!group) return false;
    // Elsewhere it may be seen: upwards through all instances, each once.
    std::vector<const Dag_node*> open = {node};
    // Groups can be reached by several ways; each parent is taken up once, which keeps shared
    // branches from being searched again and again.
    std::unordered_set<const Dag_node*> met = {node};
    while (!open.empty()) {
        const Dag_node* each = open.back();
        open.pop_back();
        while (each->prevInstance) each = each->prevInstance;
        // A hidden instance ends its way up, a visible one passes the search to its parent, and a
        // visible one without a parent proves that the node is seen. Say a node stands in hidden
        // group A and its instance in visible top-level group B: both groups are opened, B has no
        // parent, and the answer is false.
        for (; each; each = each->nextInstance) {
            if (isHiddenItself(each)) continue;
            if (!each->parent) return false;
            if (met.insert(each->parent).second) open.push_back(each->parent);
        }
    }
    return true;
}

bool DU_hide_node(Dag_node* node) {
    return show(node, false);
}
bool DU_show_node(Dag_node* node) {
    return show(node, true);
}

bool DU_set_dagnode_display_type(Dag_node* node, int mode, int action) {
    if (!node) return false;
    const bool on = action == 1 || (action != 0 && !isSet(node, mode));
    switch (mode) {
        case DU_BOUNDING_BOX:
            return setBoundingBox(node, on);
        case DU_INVISIBLE:
            // The result of show is dropped on purpose of the return value: a node that is already
            // as wanted still counts as success here, unlike in DU_hide_node and DU_show_node.
            show(node, !on);
            return true;
        case DU_MOTION_PIPS:
            DAG_set_disp_motion_pips(node, on);
            return true;
        case DU_SKELETON:
            DAG_for_each_below(node, [on](Dag_node* each) { DAG_set_disp_skeleton(each, on); });
            return true;
        case DU_TEMPLATE:
            setTemplate(node, on);
            return true;
        default:
            rptError("Illegal flag in DU_set_dagnode_display_type (%d)\n", mode);
            return false;
    }
}

// ---- What is drawn of geometry

namespace {

using Switch = void (*)(Dag_node* node, bool on);
constexpr Switch kOfSurfaces[] = {DAG_set_disp_draw_hull, DAG_set_disp_draw_cvs, DAG_set_disp_draw_iso_u,
                                  DAG_set_disp_draw_iso_v};
constexpr Switch kOfCurves[] = {DAG_set_disp_draw_hull, DAG_set_disp_draw_cvs, DAG_set_disp_draw_edit_points,
                                DAG_set_disp_draw_blend_points, DAG_set_disp_draw_key_points};
constexpr Switch kOfShells[] = {DAG_set_disp_draw_hull,        DAG_set_disp_draw_cvs,
                                DAG_set_disp_draw_edit_points, DAG_set_disp_draw_blend_points,
                                DAG_set_disp_draw_iso_u,       DAG_set_disp_draw_iso_v};

void switchOn(Dag_node* node, std::span<const Switch> switches) {
    for (const Switch each : switches) each(node, true);
}

}  // namespace

void DU_hide_control_points(Dag_node* node) {
    DAG_set_disp_draw_edit_points(node, false);
    DAG_set_disp_draw_cvs(node, false);
    DAG_set_disp_draw_hull(node, false);
}

void pk_reset_display_toggles(Dag_node* top) {
    if (!top) return;
    DAG_for_each_below(top, [](Dag_node* node) {
        using qxDMD::DrawInfoAttribute;
        // A node with this attribute keeps its flags there, so it gets these two and skips the
        // tables below. The return leaves only the lambda; the walk goes on to the next node.
        if (DrawInfoAttribute* info = DrawInfoAttribute::find(node))
            return info->setFlag(DrawInfoAttribute::kHull | DrawInfoAttribute::kControlVertices);
        if (DAG_get_zq_surface(node)) {
            switchOn(node, kOfSurfaces);
            // Set only where it differs, so that nodes with 2 already aren't changed for nothing.
            if (DAG_get_patch_precision(node) != 2) DAG_set_patch_precision(node, 2);
        } else if (DAG_get_zq_spline(node)) {
            switchOn(node, kOfCurves);
        } else if (DAG_get_type(node) == DAG_SHELL) {
            switchOn(node, kOfShells);
        }
    });
}

// ---- For whole branches

namespace {

// Ties a part to its getter and setter, so that DU_set_drawn can skip nodes that are already right
// and check afterwards what the setter did.
struct DrawnSwitch {
    DU_Drawn part;
    bool (*isOn)(const Dag_node* node);
    Switch set;
};
constexpr DrawnSwitch kSwitches[] = {
    {DU_HULL, DAG_get_disp_draw_hull, DAG_set_disp_draw_hull},
    {DU_CVS, DAG_get_disp_draw_cvs, DAG_set_disp_draw_cvs},
    {DU_EDIT_POINTS, DAG_get_disp_draw_edit_points, DAG_set_disp_draw_edit_points},
    {DU_KEY_POINTS, DAG_get_disp_draw_key_points, DAG_set_disp_draw_key_points},
    {DU_ISO_U, DAG_get_disp_draw_iso_u, DAG_set_disp_draw_iso_u},
    {DU_ISO_V, DAG_get_disp_draw_iso_v, DAG_set_disp_draw_iso_v},
    {DU_BLEND_POINTS, DAG_get_disp_draw_blend_points, DAG_set_disp_draw_blend_points},
};

bool setBodyFlag(Dag_node* node, DU_Drawn part, bool on) {
    using qxDMD::DrawInfoAttribute;
    DrawInfoAttribute* info = DrawInfoAttribute::find(node);
    // The attribute is used for hull and control vertices only; for other parts the node counts as
    // unchanged.
    if (!info || (part != DU_HULL && part != DU_CVS)) return false;
    const auto flag = part == DU_HULL ? DrawInfoAttribute::kHull : DrawInfoAttribute::kControlVertices;
    if (info->testFlag(flag) == on) return false;
    on ? info->setFlag(flag) : info->clearFlag(flag);
    return true;
}

/// Hidden branches keep what they have.
template <class Precision>
bool changePrecision(Dag_node* node, Precision wanted) {
    // Tested before the children, so a hidden group shuts off all that lies below it, even what is
    // visible itself.
    if (!node || DAG_get_disp_invisible(node)) return false;
    bool changed = false;
    for (Dag_node* child = DAG_get_first_child(node); child; child = child->next)
        changed |= changePrecision(child, wanted);
    if (!DAG_get_zq_surface(node) && DAG_get_type(node) != DAG_SHELL) return changed;
    const int before = DAG_get_patch_precision(node);
    DAG_set_patch_precision(node, wanted(before));
    // The value is read back and not taken from what was wanted: if the setter leaves it as it
    // was, that is no change.
    return changed || DAG_get_patch_precision(node) != before;
}

}  // namespace

bool DU_set_drawn(Dag_node* top, DU_Drawn part, bool on) {
    // The part must match one entry exactly. Hull and control vertices combined, 2 | 4 = 6, are
    // found nowhere and give false.
    const auto* const found = std::ranges::find(kSwitches, part, &DrawnSwitch::part);
    if (!top || found == std::end(kSwitches)) return false;
    bool changed = false;
    DAG_for_each_below(top, [&](Dag_node* node) {
        changed |= setBodyFlag(node, part, on);
        // Testing the state first keeps nodes that are already right from being set again and from
        // counting as changed.
        if (!DAG_get_spline_surface(node) || found->isOn(node) == on) return;
        found->set(node, on);
        changed |= found->isOn(node) == on;
    });
    return changed;
}

void DU_copy_display_tree(const Dag_node* from, Dag_node* to) {
    if (!from || !to || from == to) return;
    DAG_copy_display(from, to);
    const Dag_node* model = DAG_get_first_child(from);
    // Both lists advance together and end with the shorter one: with three children here and two
    // in the model, the third keeps its display.
    for (Dag_node* child = DAG_get_first_child(to); child && model; child = child->next, model = model->next)
        DU_copy_display_tree(model, child);
}

bool DU_set_patch_precision(Dag_node* node, int lines) {
    return changePrecision(node, [lines](int) { return lines; });
}
bool DU_change_patch_precision(Dag_node* node, int more) {
    // Counts from each surface's own value: with 1 more, surfaces at 2 and 4 are asked for 3 and
    // 5, not for one common number.
    return changePrecision(node, [more](int present) { return present + more; });
}
