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

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

/// The owner is a node or a geometry record, whose node is touched with it.
template <class Owner>
class HangerCommand final : public ModelCommand<HangerCommand<Owner>> {
 public:
    HangerCommand(qxUndo::Group* group, Dag_node* node, Owner* owner, Hanger* hanger, bool adds)
        : ModelCommand<HangerCommand>(group),
          m_node(this, node),
          m_owner(this, owner),
          m_hanger(this, hanger),
          m_adds(adds) {}

    ~HangerCommand() override {
        const bool isOut = m_adds ? this->lastWasUndoIt() : this->lastWasDoIt();
        if (isOut) free_hanger(m_hanger);
    }

    bool apply() override { return change(m_adds); }
    bool undo() override { return change(!m_adds); }

 private:
    bool change(bool add) {
        Hanger*& list = m_owner->hangers;
        list = add ? MO_hanger_insert_sorted(list, m_hanger) : MO_unlink_hanger(list, m_hanger);
        return true;
    }

    Touched<Dag_node> m_node;
    Touched<Owner> m_owner;
    Touched<Hanger> m_hanger;
    bool m_adds;
};

template <class Owner>
void runHangerCommand(Dag_node* node, Owner* owner, Hanger* hanger, bool adds) {
    qxHearthBase::runCommand<HangerCommand<Owner>>(node, owner, hanger, adds);
}

constinit bool isInhibited = false;

Hanger* newHanger(int32_t type, int32_t index, void* data) {
    return insert_hanger(nullptr, type, index, data);
}

}  // namespace

void DAG_add_hanger(Dag_node* node, int32_t type, int32_t index, void* data) {
    if (node) runHangerCommand(node, node, newHanger(type, index, data), true);
}

void DAG_delete_hanger(Dag_node* node, Hanger* hanger) {
    if (node && hanger) runHangerCommand(node, node, hanger, false);
}

Hanger* DAG_find_hanger(const Dag_node* node, int32_t type, int32_t index) {
    return node ? MO_find_hanger(node->hangers, type, index) : nullptr;
}

void DAG_ss_add_hanger(Spline_surface* ss, int32_t type, int32_t index, void* data) {
    if (ss) runHangerCommand(ss->node, ss, newHanger(type, index, data), true);
}

void DAG_ss_delete_hanger(Spline_surface* ss, Hanger* hanger) {
    if (ss && hanger) runHangerCommand(ss->node, ss, hanger, false);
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

namespace {

void vertexFreed(int kind, void* cv) {
    if (!VO_isModelThread()) return;
    qxHearthBase::undoForget(cv);
    MSG_send_vertex_freed(kind, cv);
}

}  // namespace

void MO_control_node_freed(zq_cnode* cv) {
    vertexFreed(ITEM_CURVE_CV, cv);
    free_hanger_list(std::exchange(cv->hangers, nullptr));
}
void MO_control_node_freed(zq_snode* cv) {
    vertexFreed(ITEM_SURFACE_CV, cv);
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
