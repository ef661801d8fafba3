/*
 * Reads and sets draw flags that a node carries in an attribute of its object. The public setters
 * go through setSubdivFlag, which compares with the getter and records an undoable flag change;
 * the recorded routine then writes the attribute and announces a real change. Without the
 * attribute the getters answer false and nothing is written.
 */
#include "scene/hanging/draw_info.h"

#include "events/events.h"
#include "scene/node.h"
#include "scene/undo.h"

using qxDMD::DrawInfoAttribute;

namespace qxDMD {

// Takes over the flags alone; the node passed in plays no part.
DrawInfoAttribute* DrawInfoAttribute::clone(DagNode&) const {
    auto* copy = new DrawInfoAttribute;
    copy->m_flags = m_flags;
    return copy;
}

DrawInfoAttribute* DrawInfoAttribute::find(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<DrawInfoAttribute>() : nullptr;
}

}  // namespace qxDMD

bool DAG_has_draw_info(const Dag_node* node) {
    return DrawInfoAttribute::exists(node);
}

bool DAG_test_subdiv_draw_flags(const Dag_node* node, uint32_t mask) {
    // Nodes that are no groups answer false even if they have the attribute.
    const DrawInfoAttribute* info = DAG_is_group_type(node) ? DrawInfoAttribute::find(node) : nullptr;
    return info && info->testFlag(static_cast<uint16_t>(mask));
}

namespace {

uint32_t setSubdivBits(Dag_node* node, uint32_t mask, bool value) {
    DrawInfoAttribute* info = DrawInfoAttribute::find(node);
    if (!info) return 0;
    // The flags before and after tell what changed: 0x1 before and 0x3 after give 0x2.
    const uint16_t before = info->flags();
    value ? info->setFlag(static_cast<uint16_t>(mask)) : info->clearFlag(static_cast<uint16_t>(mask));
    const uint32_t changed = before ^ info->flags();
    if (changed) MSG_send_dag_ss_disp_modified(node, static_cast<int>(mask), value);
    return changed;
}

void setSubdivFlag(Dag_node* node, uint32_t mask, bool value) {
    if (DAG_test_subdiv_draw_flags(node, mask) != value) dagUndoSetFlag(setSubdivBits, node, mask, value);
}

}  // namespace

bool DAG_get_disp_draw_subdiv_hull(const Dag_node* node) {
    return DAG_test_subdiv_draw_flags(node, DrawInfoAttribute::kHull);
}
bool DAG_get_disp_draw_subdiv_cvs(const Dag_node* node) {
    return DAG_test_subdiv_draw_flags(node, DrawInfoAttribute::kControlVertices);
}
void DAG_set_disp_draw_subdiv_hull(Dag_node* node, bool value) {
    setSubdivFlag(node, DrawInfoAttribute::kHull, value);
}
void DAG_set_disp_draw_subdiv_cvs(Dag_node* node, bool value) {
    setSubdivFlag(node, DrawInfoAttribute::kControlVertices, value);
}
