#include "scene/hanging/selection_handles.h"

#include "base/linear/matrix.h"
#include "events/events.h"
#include "scene/hanging/hangers.h"
#include "scene/places/world_matrices.h"
#include "scene/undo.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point* handleOf(const Dag_node* node) {
    const Hanger* hanger = DAG_find_hanger(node, HL_SELECTION_HANDLE);
    return hanger ? static_cast<Point*>(hanger->data) : nullptr;
}

[[maybe_unused]] const bool isOwned = [] {
    MO_set_hanger_release(HL_SELECTION_HANDLE, [](Hanger* hanger) {
        qxHearthBase::undoForget(hanger->data);
        delete static_cast<Point*>(hanger->data);
    });
    MO_set_hanger_copy(HL_SELECTION_HANDLE, [](const Hanger* hanger) -> void* {
        return new Point(*static_cast<Point*>(hanger->data));
    });
    return true;
}();

class MoveHandle final : public qxDMD::UndoCommand<MoveHandle> {
 public:
    MoveHandle(qxUndo::Group* group, const char* label, Dag_node* node, Point* handle, const Point& place)
        : UndoCommand(group, label), m_node(node), m_handle(handle), m_other(place) {
        declare(node);
        qxHearthBase::UndoCommand::declare(handle);
    }
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }

 private:
    bool exchange() {
        std::swap(*m_handle, m_other);
        MSG_send_sel_handle_modified(m_node);
        return true;
    }

    Dag_node* m_node;
    Point* m_handle;
    Point m_other;
};

}  // namespace

std::optional<Point> MO_sel_handle_get(const Dag_node* node) {
    const Point* handle = handleOf(node);
    return handle ? std::optional(*handle) : std::nullopt;
}

std::optional<Point> MO_sel_handle_get_world(const Dag_node* node) {
    const Point* handle = handleOf(node);
    return handle ? std::optional(*handle * MO_global_affine(node, true)) : std::nullopt;
}

void MO_sel_handle_create(Dag_node* node) {
    if (!node || handleOf(node)) return;
    const Point pivot = MO_get_world_rotate_pivot(node) * MO_inverse_global_affine(node, true);
    DAG_add_hanger(node, HL_SELECTION_HANDLE, -1, new Point(pivot));
    MSG_send_sel_handle_created(node);
}

void MO_sel_handle_delete(Dag_node* node) {
    Hanger* hanger = DAG_find_hanger(node, HL_SELECTION_HANDLE);
    if (!hanger) return;
    DAG_delete_hanger(node, hanger);
    MSG_send_sel_handle_deleted(node);
}

void MO_sel_handle_set(Dag_node* node, const Point& point) {
    Point* handle = handleOf(node);
    if (!handle) return;
    VO_undo_call_supported("MO_sel_handle_set");
    qxHearthBase::runCommand<MoveHandle>("MO_sel_handle_set", node, handle, point);
}

void MO_sel_handle_move_to(Dag_node* node, const Point& inWorld) {
    if (node) MO_sel_handle_set(node, inWorld * MO_inverse_global_affine(node, true));
}

void MO_sel_handle_move_by(Dag_node* node, const Vector& inWorld) {
    if (const auto place = MO_sel_handle_get_world(node)) MO_sel_handle_move_to(node, *place + inWorld);
}
