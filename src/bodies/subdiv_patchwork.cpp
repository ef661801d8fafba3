#include "bodies/subdiv_patchwork.h"

#include <unordered_map>

#include "bodies/limit_surface.h"

namespace qxDMD {

namespace {

/// One face for each patch. Corners are those of the cage, the middles of its edges and of its faces.
class LayoutMaker {
 public:
    explicit LayoutMaker(const Subdiv& body) : m_body(body), m_cage(body.getLimitSurface().shown()) {
        m_vertices.assign(m_cage.vertexEnd(), qxGeom::kNone);
        body.eachFace([&](const SubdivFace& face) {
            if (!m_cage.hasFace(face.id)) return;
            face.patches.size() == 1 ? addSquare(face) : addCorners(face);
        });
    }
    PatchMesh mesh;

 private:
    int32_t vertex(int32_t v) {
        if (m_vertices[v] == qxGeom::kNone) m_vertices[v] = mesh.addVertex();
        return m_vertices[v];
    }
    int32_t middle(int32_t e) {
        const int32_t twin = m_cage.twin(e), edge = twin == qxGeom::kNone ? e : std::min(e, twin);
        const auto [at, isNew] = m_middles.try_emplace(edge, 0);
        if (isNew) at->second = mesh.addVertex();
        return at->second;
    }
    void add(Dag_node* patch, const std::vector<int32_t>& corners, const std::vector<PatchSide>& sides) {
        const int32_t f = mesh.addFace(corners, patch);
        if (f == qxGeom::kNone) return;
        size_t i = 0;
        mesh.eachSide(f, [&](int32_t e) { mesh.editEdge(e) = sides[i++]; });
    }
    static PatchSide side(int32_t boundary, float from, float to) {
        return boundary < 2 ? PatchSide{from, to, boundary} : PatchSide{1 - from, 1 - to, boundary};
    }

    void addSquare(const SubdivFace& face) {
        std::vector<int32_t> corners;
        std::vector<PatchSide> sides;
        int32_t boundary = 0;
        m_cage.eachSide(face.id, [&](int32_t e) {
            corners.push_back(vertex(m_cage.from(e)));
            const int32_t twin = m_cage.twin(e);
            const bool isHalved = twin != qxGeom::kNone && m_cage.sideCount(m_cage.faceOf(twin)) != 4;
            sides.push_back(side(boundary, 0, isHalved ? 0.5F : 1));
            if (isHalved) {
                corners.push_back(middle(e));
                sides.push_back(side(boundary, 0.5F, 1));
            }
            ++boundary;
        });
        add(face.patches.front(), corners, sides);
    }
    void addCorners(const SubdivFace& face) {
        const int32_t centre = mesh.addVertex();
        size_t corner = 0;
        m_cage.eachSide(face.id, [&](int32_t e) {
            if (corner >= face.patches.size()) return;
            add(face.patches[corner++],
                {vertex(m_cage.from(e)), middle(e), centre, middle(m_cage.previous(e))},
                {side(0, 0, 1), side(1, 0, 1), side(2, 0, 1), side(3, 0, 1)});
        });
    }

    const Subdiv& m_body;
    const Subdiv::Cage& m_cage;
    std::vector<int32_t> m_vertices;
    std::unordered_map<int32_t, int32_t> m_middles;
};

}  // namespace

SubdivPatchwork* SubdivPatchwork::clone(DagNode&) const {
    auto* copy = new SubdivPatchwork;
    copyTrimsTo(*copy);
    return copy;
}

const MultiSurfaceTopology& SubdivPatchwork::getTopology() const {
    const Subdiv* body = Subdiv::get(dagNode());
    if (!body) return MultiSurface::getTopology();
    const SubdivLimitSurface& limit = body->getLimitSurface();
    if (m_builtFor == limit.shownNumber()) return m_topology;
    m_builtFor = limit.shownNumber();
    m_topology = MultiSurfaceTopology(LayoutMaker(*body).mesh);
    for (const Dag_node* patch : m_topology.getPatchNodes())
        if (SubdivPatch::get(patch)->mayBeEdited && limit.isPatchModified(patch))
            m_topology.markPatchModified(patch);
    return m_topology;
}

void attachFace(const SubdivFaceRef& face) {
    if (face->patches.size() != 1 || face->patches.front() != face->node)
        DAG_get_DagNode(face->node)->addAttribute(Owned<DagNodeAttribute>(new SubdivFaceNode(face)));
    for (Dag_node* patch : face->patches)
        DAG_get_DagNode(patch)->addAttribute(Owned<DagNodeAttribute>(new SubdivPatch(face)));
}

}  // namespace qxDMD
