/*
 * Finds control vertices one at a time with a stack of walks, the innermost on top. next() first
 * steps within the current spline, surface or polyset; when that is used up, findVertex() resumes
 * the top walk, and enter() or findInCluster() places the cursor through stand(). A node held by a
 * cluster pushes a walk of its own, and a finished walk is popped so that the one below goes on.
 * Once the stack is empty, the walk is at its end.
 */
#include "scene/walks/cv_walker.h"

#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/shapes/geometry.h"

void DagCVWalker::start(Dag_node* root, bool walkRootSiblings, bool skipClusters) {
    m_frames.clear();
    m_skipClusters = skipClusters;
    open(root, walkRootSiblings);
    findVertex();
}

void DagCVWalker::open(Dag_node* node, bool walkRootSiblings) {
    m_frames.emplace_back().walk.start(node, walkRootSiblings);
}

void DagCVWalker::next() {
    if (!notAtEnd()) return;
    // While the top frame has members, the current vertex came from one of them, and its
    // neighbours needn't belong to the cluster. The step then goes to the next item instead.
    const bool isInCluster = !m_frames.back().members.empty();
    if (!isInCluster) {
        if (zq_cnode* cv = currentZqSplineCV()) {
            m_vertex = cv->next;
            if (m_vertex || enterSpline(m_ss->next)) return;
        } else if (zq_snode* cv = currentZqSurfaceCV()) {
            m_vertex = cv->nextv;
            // m_vertex is null by now, so the next row is reached from m_row. With 2 rows of 3,
            // the third step lands on the second row and the sixth leaves both null.
            if (!m_vertex) m_vertex = m_row = m_row->nextu;
            if (m_vertex) return;
        } else if (++m_index < currentPolyset()->numVertices()) {
            return;
        }
    }
    findVertex();
}

void DagCVWalker::stand(int32_t kind, Dag_node* node, void* vertex) {
    m_kind = kind;
    m_node = node;
    m_ss = DAG_get_spline_surface(node);
    m_vertex = vertex;
    m_index = 0;
}

/// From the next node or cluster member on; with none left, the walk is at its end.
void DagCVWalker::findVertex() {
    while (!m_frames.empty()) {
        Frame& frame = m_frames.back();
        if (!frame.members.empty()) {
            if (findInCluster(frame)) return;
            continue;
        }
        // A fresh walk stands on a node that hasn't been looked at, so stepping on the first round
        // would miss it.
        if (frame.isDone) frame.walk.next();
        frame.isDone = true;
        if (!frame.walk.skipNonFirstInstances()) {
            m_frames.pop_back();
        } else if (enter(frame.walk.current())) {
            return;
        }
    }
    stand(ITEM_NONE, nullptr, nullptr);
}

/// The next item of a cluster is a vertex, or a node with vertices below it.
bool DagCVWalker::findInCluster(Frame& frame) {
    const DAG_ClusterMember& member = frame.members.front();
    const bool isNode = member.kind == ITEM_NODE;
    const bool isVertex =
        member.kind == ITEM_CURVE_CV || member.kind == ITEM_SURFACE_CV || member.kind == ITEM_MESH_VERTEX;
    if (frame.item == member.items.size() || !(isNode || isVertex)) {
        frame.members = frame.members.subspan(1);
        frame.item = 0;
        return false;
    }
    // Counted before open(), which adds to m_frames and may move them, leaving `frame` dangling.
    void* item = member.items[frame.item++];
    if (isVertex)
        stand(member.kind, member.node, item);
    else
        open(static_cast<Dag_node*>(item), false);
    return isVertex;
}

/// Stands on the node's first vertex, if it has one. A cluster's members are found next.
bool DagCVWalker::enter(Dag_node* node) {
    switch (DAG_get_type(node)) {
        case DAG_CURVE:
        case DAG_FACE:
        case DAG_CURVE_2:
            stand(ITEM_CURVE_CV, node, nullptr);
            return enterSpline(m_ss);
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            m_row = zq_corner_node(DAG_get_zq_surface(node));
            stand(ITEM_SURFACE_CV, node, m_row);
            return m_row;
        case DAG_POLYSET:
            stand(ITEM_MESH_VERTEX, node, nullptr);
            return currentPolyset() && currentPolyset()->numVertices() > 0;
        case DAG_CLUSTER:
            // False even with members: findVertex() takes them up on its next round, before it
            // steps this walk.
            if (!m_skipClusters) m_frames.back().members = sceneAsks.membersOfCluster(node);
            return false;
        default:
            return false;
    }
}

bool DagCVWalker::enterSpline(Spline_surface* ss) {
    for (m_ss = ss; m_ss; m_ss = m_ss->next)
        if (zq_spline* spline = DAG_ss_get_zq_spline(m_ss))
            if ((m_vertex = zq_first_cv_node(spline))) return true;
    return false;
}

zq_spline* DagCVWalker::currentZqSpline() const {
    return m_kind == ITEM_CURVE_CV ? currentZqSplineCV()->spline : nullptr;
}

zq_surface* DagCVWalker::currentZqSurface() const {
    return DAG_get_zq_surface(m_node);
}

PS_Vertex* DagCVWalker::currentPolysetVertex() const {
    if (m_kind != ITEM_MESH_VERTEX) return nullptr;
    // Vertices from clusters bring their record; those met through enter() have a null m_vertex
    // and go by m_index.
    return m_vertex ? static_cast<PS_Vertex*>(m_vertex) : currentPolyset()->vertexRecord(m_index);
}
