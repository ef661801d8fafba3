// Tools that make nodes from others: hand them the nodes, let them work, and read what came of it.
//
//     VoToolStitch stitch(false, false, false, 0.001);
//     stitch.addNode(&left);
//     stitch.addNode(&right);
//     if (stitch.execute() == kSuccess) shells = stitch.getShells();
//
// The nodes that are handed over stay the caller's, and have to live as long as the tool has them. The results are the
// tool's, until it is reset, works again or ends. Copies of a tool share both.
//
// A node below instances, or on a symmetric layer, is one node that shows at several places. What is made of it shows there, too.
#pragma once
#include <list>
#include <memory>

#include "vorel/VoStatusCode.h"
#include "vorel/VoTessParams.h"

class VoDagNode;
class VoMeshNode;
class VoShellNode;

class VOREL_API VoModelTool {
 public:
    VoModelTool();
    VoModelTool(const VoModelTool& other);
    VoModelTool& operator=(const VoModelTool& other);
    virtual ~VoModelTool();

    /// kInvalidArgument for a node that is gone.
    VoStatusCode addNode(VoDagNode* node);
    /// In place of those that it has; null doesn't count.
    VoStatusCode setNodes(const std::list<VoDagNode*>& nodes);
    const std::list<VoDagNode*>& getNodes() const;

    /// kFailure when nothing came of it, as without nodes.
    virtual VoStatusCode execute() = 0;
    const std::list<VoDagNode*>& getResult() const;
    /// Forgets the nodes and the results.
    VoStatusCode reset();

 protected:
    struct State;
    std::shared_ptr<State> m_state;
};

/// A mesh for each surface and shell, at the top level.
class VOREL_API VoToolMeshFromNurbs : public VoModelTool {
 public:
    /// The meshes can do without texture coordinates and with normals of their own. The second argument has no effect;
    /// `shells` takes in shells even when the parameters leave them out. Without `keepInputs` what became a mesh
    /// is deleted.
    VoToolMeshFromNurbs(const VoTessParams& params, bool reserved, bool shells, bool bare,
                        bool keepInputs = true);
    ~VoToolMeshFromNurbs() override;

    VoStatusCode execute() override;
    std::list<VoMeshNode*> getMeshes() const;

 private:
    VoTessParams m_params;
    bool m_bare, m_keepInputs;
};

/// All meshes in the first one, which is the result.
class VOREL_API VoToolMeshMerge : public VoModelTool {
 public:
    /// Without `keepInputs` the others are deleted.
    explicit VoToolMeshMerge(bool keepInputs = true);
    ~VoToolMeshMerge() override;

    /// kFailure also when the first node is no mesh.
    VoStatusCode execute() override;
    /// Null without one.
    VoMeshNode* getMesh() const;

 private:
    bool m_keepInputs;
};

/// VoStitchExt as a tool. Other nodes are among the results.
class VOREL_API VoToolStitch : public VoModelTool {
 public:
    VoToolStitch(bool keepInputs, bool detachSingleCurveBoundaries, bool detachPeriodic, double tolerance);
    ~VoToolStitch() override;

    VoStatusCode execute() override;
    std::list<VoShellNode*> getShells() const;

 private:
    bool m_keepInputs, m_detachSingleCurveBoundaries, m_detachPeriodic;
    double m_tolerance;
};
