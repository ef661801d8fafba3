// Hangers of nodes and geometry records come and go as commands; those of control nodes follow their owner.
#include <utility>

#include "application/application.h"
#include "events/deletions.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "scene/contents.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/undo.h"

namespace {

class dagUndoAddHangerCommand final : public qxDMD::UndoCommand<dagUndoAddHangerCommand> {
 public:
    /// `list` is the owner's head. The node the hanger belongs to is declared with it.
    dagUndoAddHangerCommand(qxUndo::Group* group, const char* label, Dag_node* node, Hanger** list,
                            Hanger* hanger, bool adds)
        : UndoCommand(group, label), m_node(node), m_list(list), m_hanger(hanger), m_adds(adds) {}

    ~dagUndoAddHangerCommand() override {
        const bool isOut = m_adds ? lastWasUndoIt() : lastWasDoIt();
        if (isOut) free_hanger(m_hanger);
    }

    bool apply() override { return change(m_adds); }
    bool undo() override { return change(!m_adds); }

 private:
    bool change(bool add) {
        declare(m_node);
        declare(m_hanger);
        *m_list = add ? MO_hanger_insert_sorted(*m_list, m_hanger) : MO_unlink_hanger(*m_list, m_hanger);
        return true;
    }

    Dag_node* m_node;
    Hanger** m_list;
    Hanger* m_hanger;
    bool m_adds;
};

void runHangerCommand(const char* label, Dag_node* node, Hanger** list, Hanger* hanger, bool adds) {
    dag_register_undo_call(label, true);
    qxHearthBase::runCommand<dagUndoAddHangerCommand>(label, node, list, hanger, adds);
}

constinit bool isInhibited = false;

Hanger* newHanger(int32_t type, int32_t index, void* data) {
    return insert_hanger(nullptr, type, index, data);
}

}  // namespace

void DAG_add_hanger(Dag_node* node, int32_t type, int32_t index, void* data) {
    if (node) runHangerCommand("DAG_add_hanger", node, &node->hangers, newHanger(type, index, data), true);
}

void DAG_delete_hanger(Dag_node* node, Hanger* hanger) {
    if (node && hanger) runHangerCommand("DAG_delete_hanger", node, &node->hangers, hanger, false);
}

Hanger* DAG_find_hanger(const Dag_node* node, int32_t type, int32_t index) {
    return node ? MO_find_hanger(node->hangers, type, index) : nullptr;
}

void DAG_ss_add_hanger(Spline_surface* ss, int32_t type, int32_t index, void* data) {
    if (ss) runHangerCommand("DAG_ss_add_hanger", ss->node, &ss->hangers, newHanger(type, index, data), true);
}

void DAG_ss_delete_hanger(Spline_surface* ss, Hanger* hanger, const char* label) {
    if (ss && hanger) runHangerCommand(label, ss->node, &ss->hangers, hanger, false);
}

// ---- Control nodes

void MO_inhibit_db_cnode_snode_callback(bool on) {
    isInhibited = on;
}
bool MO_inhibit_db_cnode_snode_callback_value() {
    return isInhibited;
}

void MO_control_node_deleted(zq_cnode* cv) {
    if (!isInhibited) DAG_vertex_left(cv);
}
void MO_control_node_deleted(zq_snode* cv) {
    if (!isInhibited) DAG_vertex_left(cv);
}

void MO_control_node_freed(zq_cnode* cv) {
    if (VO_isModelThread()) MSG_send_vertex_freed(ITEM_CURVE_CV, cv);
    free_hanger_list(std::exchange(cv->hangers, nullptr));
}
void MO_control_node_freed(zq_snode* cv) {
    if (VO_isModelThread()) MSG_send_vertex_freed(ITEM_SURFACE_CV, cv);
    free_hanger_list(std::exchange(cv->hangers, nullptr));
}

void DAG_cv_add_hanger(zq_cnode* cv, int32_t type, int32_t index, void* data) {
    if (cv) cv->hangers = insert_hanger(cv->hangers, type, index, data);
}
void DAG_scv_add_hanger(zq_snode* cv, int32_t type, int32_t index, void* data) {
    if (cv) cv->hangers = insert_hanger(cv->hangers, type, index, data);
}
Hanger* DAG_cv_find_hanger(const zq_cnode* cv, int32_t type, int32_t index) {
    return cv ? MO_find_hanger(cv->hangers, type, index) : nullptr;
}
Hanger* DAG_scv_find_hanger(const zq_snode* cv, int32_t type, int32_t index) {
    return cv ? MO_find_hanger(cv->hangers, type, index) : nullptr;
}
void DAG_cv_remove_hanger(zq_cnode* cv, Hanger* hanger) {
    if (cv && hanger) cv->hangers = MO_remove_hanger(cv->hangers, hanger);
}
void DAG_scv_remove_hanger(zq_snode* cv, Hanger* hanger) {
    if (cv && hanger) cv->hangers = MO_remove_hanger(cv->hangers, hanger);
}

Hanger* DAG_get_key_points_hanger(const Dag_node* node) {
    if (zq_spline* spline = DAG_get_zq_spline(node)) return DAG_attributes_hanger(spline);
    return DAG_attributes_hanger(DAG_get_zq_surface(node));
}
