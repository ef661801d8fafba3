// Subdivision bodies. A body is a group node that carries a cage; below it lies the cage's limit surface, one node for each face:
// a surface where the face has four corners, else a group of as many surfaces as it has. They follow the cage in the next update
// cycle, like everything that is made from something else.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "base/signals.h"
#include "bodies/patchworks.h"
#include "modelling/cage.h"
#include "scene/hanging/draw_info.h"

struct VO_Merge;

namespace qxDMD {

class SubdivLimitSurface;
class Subdiv;

/// What a face of the cage looks like in the scene.
struct SubdivFace {
    Subdiv* body = nullptr;  ///< null once the face has left it
    int32_t id = -1;
    Dag_node* node = nullptr;
    std::vector<Dag_node*> patches;  ///< in the order of the face's corners; the node itself for a single one

    /// Of a face's node or one of its patches. Null for others.
    static SubdivFace* get(const Dag_node* node);
};
using SubdivFaceRef = std::shared_ptr<SubdivFace>;
template <class Visit>
void eachRecord(const SubdivFaceRef& face, const Visit& visit) {
    if (face) visit(face->node);
}

/// With symmetry on, border edges on the plane of a layer run on smoothly into their reflection.
struct SubdivSymmetry {
    bool isOn = false;
    double distance = 1;  ///< how far from the plane a vertex may lie and still count as on it, in the world
    int32_t layer = -1;   ///< -1: the one that the body lies on
    bool operator==(const SubdivSymmetry&) const = default;
};

class Subdiv final : public DagNodeAttribute {
 public:
    using Cage = qxDGD::SubdivControlCage;

    /// Null for nodes that are none.
    static Subdiv* get(const Dag_node* node);
    static bool isSubdiv(const Dag_node* node) { return get(node); }
    /// The body that the node stands for, or is a face or a patch of.
    static Subdiv* findOwner(const Dag_node* node);

    /// Instances have one, as they have the same surfaces.
    const Cage& getControlCage() const { return keeper().m_cage; }
    /// Undoable. A cage that shares most of the former one costs no more than what it changes.
    void setControlCage(Cage cage);
    qxRTB::SignalVoid cageChanged;  ///< also by undo and redo; the surfaces will follow

    /// Null for a face that has no surface: the cage's edit hasn't been followed yet, or the user has deleted it.
    SubdivFace* getFace(int32_t id) const;
    SubdivFaceRef faceRef(int32_t id) const { return getFace(id) ? m_faces[id] : nullptr; }
    template <class Visit>
    void eachFace(Visit visit) const {
        for (size_t i = 0; i < m_faces.size(); ++i)
            if (m_faces[i]) visit(*m_faces[i]);
    }

    const SubdivSymmetry& symmetry() const { return keeper().m_symmetry; }
    /// Undoable.
    void setSymmetry(const SubdivSymmetry& symmetry);
    /// The layer whose plane counts.
    int symmetryLayer() const;

    /// Of the body and its instances the one that has the surfaces.
    Subdiv& keeper() const;
    /// With the body itself.
    std::vector<Subdiv*> instances() const;

    /// Brings the surfaces up to date now. False when the cage has none.
    bool update();
    SubdivLimitSurface& getLimitSurface() const { return *m_limit; }

    Subdiv* clone(DagNode& to) const override;
    void aboutToDetach() override;
    ~Subdiv() override;

    /// An empty body on a node, with all that goes with it there. Nothing of it is recorded.
    static Subdiv* putOn(Dag_node* node);

    /// A body whose surfaces are there already, below the node, as one that was stored. Faces that don't fit the cage stay out of it.
    struct Standing {
        int32_t face;
        Dag_node* node;
        std::vector<Dag_node*> patches;
    };
    static Subdiv* restore(Dag_node* node, Cage cage, const SubdivSymmetry& symmetry,
                           std::vector<Standing> faces);

    /// Those of one scene join another.
    static void moveAll(const VO_Merge& merge);
    /// To what happens to bodies and their patches; called once.
    static void listen();

 private:
    friend class CageCommand;
    friend class ContentsCommand;
    friend class SymmetryCommand;
    friend class ShownCommand;
    friend class SubdivLimitSurface;
    Subdiv();

    Cage m_cage;
    std::vector<SubdivFaceRef> m_faces;  ///< by the numbers of the cage
    SubdivSymmetry m_symmetry;
    std::unique_ptr<SubdivLimitSurface> m_limit;
};

/// On the node of a face, and on those of its patches.
class SubdivFaceNode final : public DagNodeAttribute {
 public:
    explicit SubdivFaceNode(SubdivFaceRef f) : face(std::move(f)) { setDependent(true); }
    SubdivFaceNode* clone(DagNode&) const override { return nullptr; }  // the body's copy sees to it
    const SubdivFaceRef face;
};
class SubdivPatch final : public MultiSurfacePatch {
 public:
    explicit SubdivPatch(SubdivFaceRef f) : face(std::move(f)) { setDependent(true); }
    static SubdivPatch* get(const Dag_node* node);
    SubdivPatch* clone(DagNode&) const override { return nullptr; }
    MultiSurface* owner() const override;

    const SubdivFaceRef face;
    bool mayBeEdited = false;  ///< by somebody else than the limit surface
};

/// What is shown of the cage.
class SubdivDrawInfo final : public DrawInfoAttribute {
 public:
    static SubdivDrawInfo* get(const Dag_node* node);
    SubdivDrawInfo* clone(DagNode& to) const override;
};

/// A new body with all its surfaces, linked nowhere yet. Undoable. Null, with nothing left behind, for a cage without a limit surface.
Subdiv* createSubdiv(const Subdiv::Cage& cage, const SubdivSymmetry& symmetry = {});

}  // namespace qxDMD
