// Surfaces that are one thing to those who trim, pick or offset them, such as the patches of a subdivision body. Each is a node of
// its own; the node of the whole carries the patchwork, and knows which edges meet.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/linear/points.h"
#include "meshes/half_edge_mesh.h"
#include "scene/node_object.h"

namespace qxDMD {

/// The stretch of a patch's boundary that a half-edge runs along. Boundaries are numbered as for `zq_bs_srf_e`, and parameters are
/// those of the surface.
struct PatchSide {
    float start = 0, end = 1;
    int32_t boundary = 0;
    bool operator==(const PatchSide&) const = default;
};
struct PatchCorner {
    bool operator==(const PatchCorner&) const = default;
};
using PatchMesh = qxGeom::HalfEdgeMesh<PatchCorner, PatchSide, Dag_node*>;

/// What lies along a stretch of a patch's boundary.
struct MsfSideNeighbour {
    float start, end;
    Dag_node* patch;
    float itsStart, itsEnd;  ///< at the same places; they may descend
    int32_t itsBoundary;
};

/// Which patches there are, and where they meet. A value.
class MultiSurfaceTopology {
 public:
    MultiSurfaceTopology() = default;
    /// Around each face boundaries ascend.
    explicit MultiSurfaceTopology(PatchMesh mesh);

    const PatchMesh& mesh() const { return m_mesh; }
    const std::vector<Dag_node*>& getPatchNodes() const { return m_patches; }
    bool hasPatchNode(const Dag_node* patch) const { return m_faces.contains(patch); }

    /// From the boundary's start to its end, or back.
    std::vector<MsfSideNeighbour> sideNeighbours(const Dag_node* patch, int boundary) const;

    /// Its neighbours end there from now on.
    void removePatch(const Dag_node* patch);
    /// Its edges may run elsewhere by now: whom they meet is found by place.
    void markPatchModified(const Dag_node* patch);
    bool isPatchModified(const Dag_node* patch) const { return m_modified.contains(patch); }

 private:
    PatchMesh m_mesh;
    std::vector<Dag_node*> m_patches;  ///< in the mesh's order
    std::unordered_map<const Dag_node*, int32_t> m_faces;
    std::unordered_set<const Dag_node*> m_modified;
};

/// One trim of the whole: what it was picked with, and where. What it has left the patches know (geometry/trims/stages.h).
struct MsfTrimStage {
    int32_t side = -1;
    std::vector<qxLinear::Point> pickPoints;          ///< in the space of the whole
    std::unordered_map<Dag_node*, int32_t> stageMap;  ///< which one of a patch's own trims it is, from 0
};
/// They stay when one goes back to an earlier one. A value.
struct MsfTrimInfo {
    std::vector<MsfTrimStage> stages;
    int32_t currentStage = 0;  ///< the last one that is applied, from 1

    void removePatch(Dag_node* patch);
};

/// For other patches than those that a value names. Nothing where one has no counterpart.
using MsfNodeMap = std::unordered_map<const Dag_node*, Dag_node*>;
std::optional<MsfTrimInfo> MSF_remap_trim_info(const MsfTrimInfo& trims, const MsfNodeMap& counterparts);
std::optional<MultiSurfaceTopology> MSF_remap_topology(const MultiSurfaceTopology& topology,
                                                       const MsfNodeMap& counterparts);

class MultiSurface : public DagNodeAttribute {
 public:
    MultiSurface();
    ~MultiSurface() override;

    /// Null for nodes that are none.
    static MultiSurface* find(const Dag_node* node);
    static bool isMultiSurface(const Dag_node* node) { return find(node); }
    /// Calls it for each patch; for a node that is no patchwork once, with the node itself.
    static void forEachPatchNode(Dag_node* node, const std::function<void(Dag_node*)>& visit);

    virtual const MultiSurfaceTopology& getTopology() const { return m_topology; }
    const std::vector<Dag_node*>& getPatchNodes() const { return getTopology().getPatchNodes(); }
    /// Undoable. All its patches know from then on that they belong here.
    void setTopology(MultiSurfaceTopology topology);

    const MsfTrimInfo& getTrimInfo() const { return m_trims; }
    /// Undoable. The patches themselves are trimmed by whoever calls it.
    void setTrimInfo(MsfTrimInfo trims);

    MultiSurface* clone(DagNode& to) const override;

    /// To deletions and changes of patches; called once.
    static void listen();

 protected:
    /// The copy's stages know the copies of the patches, once there are all.
    void copyTrimsTo(MultiSurface& copy) const;

 private:
    template <class Part>
    friend class PatchworkCommand;
    friend class LoosePatch;
    void exchange(MultiSurfaceTopology& other);
    void exchange(MsfTrimInfo& other) { std::swap(m_trims, other); }

    MultiSurfaceTopology m_topology;
    MsfTrimInfo m_trims;
    std::shared_ptr<MultiSurface*> m_handle;  ///< null from the end of this one on
};

/// On each patch.
class MultiSurfacePatch : public DagNodeAttribute {
 public:
    /// Null for nodes that are none.
    static MultiSurfacePatch* find(const Dag_node* node);
    static bool isMultiSurfacePatch(const Dag_node* node) { return find(node); }

    /// Trims have left nothing of it.
    static bool isTrimmedAway(const Dag_node* node);
    /// The same after one of the node's own trims, counted from 1.
    static bool isTrimmedAwayAtStage(const Dag_node* node, int stage);

    /// The patchwork that it belongs to, or null.
    virtual MultiSurface* owner() const = 0;
};

}  // namespace qxDMD
