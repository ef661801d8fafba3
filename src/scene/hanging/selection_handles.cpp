#include "scene/hanging/selection_handles.h"

#include "application/value_commands.h"
#include "base/linear/matrix.h"
#include "events/events.h"
#include "scene/hanging/node_records.h"
#include "scene/places/world_matrices.h"
#include "scene/undo.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point* handleOf(const Dag_node* node) {
    return DAG_record_on<Point>(node, HL_SELECTION_HANDLE);
}

void exchangePlace(Point& other, Dag_node* node, Point* handle) {
    std::swap(*handle, other);
    MSG_send_sel_handle_modified(node);
}
using MoveHandleCommand = qxHearthBase::ExchangeCommand<exchangePlace>;

}  // namespace

void DAG_release_selection_handle(Hanger* hanger) {
    qxHearthBase::undoForget(hanger->data);
    delete static_cast<Point*>(hanger->data);
}
void* DAG_copy_selection_handle(const Hanger* hanger) {
    return new Point(*static_cast<Point*>(hanger->data));
}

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
    qxHearthBase::runCommand<MoveHandleCommand>(node, handle, point);
}

void MO_sel_handle_move_to(Dag_node* node, const Point& inWorld) {
    if (node) MO_sel_handle_set(node, inWorld * MO_inverse_global_affine(node, true));
}

void MO_sel_handle_move_by(Dag_node* node, const Vector& inWorld) {
    if (const auto place = MO_sel_handle_get_world(node)) MO_sel_handle_move_to(node, *place + inWorld);
}
