// What programs do to objects of the scene that they know by a context.
#include "api/core/messages/updates.h"
#include "bridge/entity_shapes.h"
#include "bridge/graph_command.h"
#include "construction/contacts/pick_item.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"

namespace qxVantor {

// These four defaults refuse: a context that stands for nothing in the scene answers false and
// changes nothing. SceneContext overrides them below.
bool EntityContext::setGeometry(std::shared_ptr<GeometryContainer>) {
    return false;
}
bool EntityContext::removeFromGraph() {
    return false;
}
bool EntityContext::setInvisible(bool) {
    return false;
}
bool EntityContext::pick() {
    return false;
}

namespace {

/// What one shape it can have in place of its own.
GeometryType kindOf(GeometryContextType context) {
    switch (context) {
        case GeometryContextType::Curve:
            return GeometryType::Curve;
        case GeometryContextType::Surface:
            return GeometryType::Surface;
        case GeometryContextType::Subdiv:
            return GeometryType::TSpline;
        case GeometryContextType::Mesh:
            return GeometryType::Mesh;
        case GeometryContextType::ConstructionPoint:
            return GeometryType::Point;
        case GeometryContextType::ConstructionVector:
            return GeometryType::Vector;
        case GeometryContextType::ConstructionPlane:
            return GeometryType::Plane;
        // Groups and vertices end up here. What a group is made of only its members tell, so
        // graphShape() finds that out.
        default:
            return GeometryType::Null;
    }
}

bool isGroup(GeometryContextType kind) {
    return kind == GeometryContextType::Group || kind == GeometryContextType::CurveGroup ||
           kind == GeometryContextType::SurfaceGroup;
}

/// A node, and not a vertex of it.
bool isWhole(const GraphObject& object) {
    // Vertices carry the node they belong to, so having a node proves nothing. Without the test of
    // the kind, removing one vertex would delete the whole object.
    return object.node && object.kind != GeometryContextType::NurbsCV &&
           object.kind != GeometryContextType::SubdivVertex;
}

/// Surfaces of the scene come as groups, also of one.
std::shared_ptr<GeometryContainer> withoutGroup(std::shared_ptr<GeometryContainer> shape) {
    // A group of two or more stays as it is and then fails the comparison of types in
    // setGeometry().
    const auto group = SurfaceGroupContainer::cast(shape);
    return group && !group->isNull() && group->getSurfacesCount() == 1 ? group->getSurfaces()[0] : shape;
}

/// Shells have several surfaces, and faces an outline.
bool canHave(const GraphShape& own, const GeometryContainer& shape) {
    const Dag_node* const node = own.nodes.empty() ? nullptr : own.nodes[0].value;
    if (DAG_get_zq_shell(node)) return false;
    // The cast checks nothing itself. It counts on setGeometry() having compared the types first,
    // which the order of its || ensures.
    return DAG_get_type(node) != DAG_FACE || static_cast<const CurveContainer&>(shape).isClosed();
}

// Entity, curve and node are tried in this order, and the node is read without a test. The object
// therefore has to be there, which pick() makes sure of.
qxDMD::PickItem pickItemOf(const GraphObject& object) {
    if (object.entity) return qxDMD::PickItem(object.entity->value);
    if (object.curve) return qxDMD::PickItem(object.curve->value);
    const DagNodeInstance node(object.node->value);
    const int first = object.numbers[0], second = object.numbers[1];
    // The vertex's number travels in the pointer, one higher: number 0 becomes 1, or pick() would
    // take it for null and refuse.
    if (object.kind == GeometryContextType::SubdivVertex)
        return {ITEM_SUBDIV_VERTEX, reinterpret_cast<void*>(intptr_t(first) + 1), node};
    if (object.kind != GeometryContextType::NurbsCV) return {ITEM_NODE, node.node(), node.parent()};
    // A negative second number marks a vertex of a curve: {5, -1} asks the spline for 5, {5, 2}
    // asks the surface for 5 and 2.
    if (second < 0) return qxDMD::PickItem(node, zq_cv_node(DAG_get_zq_spline(node.node()), first));
    return qxDMD::PickItem(node, zq_cv_node(DAG_get_zq_surface(node.node()), first, second));
}

}  // namespace

GraphShape graphShape(const GraphObject& object) {
    GraphShape shape;
    if (!object.isThere()) return shape;
    shape.kind = kindOf(object.kind);
    if (object.entity) shape.entity = object.entity->value;
    if (!isGroup(object.kind)) {
        // A vertex leaves the list of nodes empty, so nobody can reshape its whole object through
        // it.
        if (isWhole(object)) shape.nodes.emplace_back(object.node->value);
        return shape;
    }
    shape.group = object.node->value;
    // Both hold until a member disproves them. An empty group keeps both and counts as a group of
    // curves, since those are asked about first.
    bool areCurves = true, areSurfaces = true;
    for (Dag_node* member = DAG_get_first_child(shape.group); member; member = DAG_get_next(member)) {
        areCurves &= DAG_get_zq_spline(member) != nullptr;
        areSurfaces &= DAG_get_zq_surface(member) != nullptr;
        shape.nodes.emplace_back(member);
    }
    shape.kind = areCurves     ? GeometryType::CurveGroup
                 : areSurfaces ? GeometryType::SurfaceGroup
                               : GeometryType::Null;
    return shape;
}

// The way back from graphShape(). Of several nodes without a group only the first is found, so
// getResults() goes through such nodes one by one.
GraphObject graphObject(const GraphShape& shape) {
    if (shape.entity) return graphObject(qxDMD::PickItem(shape.entity.value));
    Dag_node* const node = shape.group           ? shape.group.value
                           : shape.nodes.empty() ? nullptr
                                                 : shape.nodes[0].value;
    GraphObject object = node ? graphObject(qxDMD::PickItem(DagNodeInstance(node))) : GraphObject();
    // The node alone was looked up, so the kind that graphShape() got from the members replaces
    // what the lookup said.
    if (object && shape.group)
        object.kind = shape.kind == GeometryType::CurveGroup     ? GeometryContextType::CurveGroup
                      : shape.kind == GeometryType::SurfaceGroup ? GeometryContextType::SurfaceGroup
                                                                 : GeometryContextType::Group;
    return object;
}

std::shared_ptr<EntityContext> EntityContext::create(std::shared_ptr<GeometryContainer> shape) {
    // Stands before the first change and ends after the last one, so it spans them all. The other
    // edits here do the same.
    const ModelEdit whole;
    GraphShape shown;
    // An empty shape goes in and names the new object afterwards. setGeometry() passes one that
    // already names its object.
    if (!shape || !GraphCommand::showAlone(shown, *shape)) return nullptr;
    GraphObject object = graphObject(shown);
    return object ? std::make_shared<SceneContext>(std::move(object)) : nullptr;
}

bool SceneContext::setGeometry(std::shared_ptr<GeometryContainer> shape) {
    if (!isValid() || !shape) return false;
    const ModelEdit whole;
    GraphShape own = graphShape(object);
    // Has to come before the types are compared, or a group of one would be refused for a single
    // surface.
    if (own.kind == GeometryType::Surface) shape = withoutGroup(std::move(shape));
    // A mesh offered to a curve is turned away here, before anything in the scene has changed.
    if (shape->getType() != own.kind || !canHave(own, *shape)) return false;
    return own.entity ? reshapeEntity(*own.entity, *shape) : GraphCommand::showAlone(own, *shape);
}

bool SceneContext::removeFromGraph() {
    if (!isValid()) return false;
    const ModelEdit whole;
    // Entities come first because isWhole() knows only nodes. A vertex passes this line and is
    // refused by the next.
    if (object.entity) return DISP_delete(object.entity->value), true;
    if (!isWhole(object)) return false;
    DAG_delete_node(object.node->value);
    return true;
}

bool SceneContext::setInvisible(bool on) {
    if (!isValid()) return false;
    const ModelEdit whole;
    if (object.entity) {
        on ? DISP_hide(object.entity->value) : DISP_show(object.entity->value);
        return true;
    }
    // Hiding works on whole nodes, so a single vertex is refused rather than taking its object
    // along.
    if (!isWhole(object)) return false;
    on ? DU_hide_node(object.node->value) : DU_show_node(object.node->value);
    return true;
}

bool SceneContext::pick() {
    if (!isValid()) return false;
    const qxDMD::PickItem item = pickItemOf(object);
    if (!item.object() || !PK_pick_item(item.kind(), item.object(), item.owner())) return false;
    // Reached only after a pick that worked; a failed one has nothing to announce.
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    return true;
}

}  // namespace qxVantor
