// Trimmed faces that are stitched together along their edges. VoObject.h tells how wrappers live.
//
// Operations answer kInvalidWrapper, null or false when the shell is gone. Wrappers that they answer are new ones, for the
// caller to delete.
#pragma once
#include "vorel/VoObject.h"

struct VoRenderInfo;

class VOREL_API VoShell : public VoObject {
 public:
    /// Stands for nothing yet.
    VoShell();
    ~VoShell() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Only the wrapper lets go. The shell goes with its node: `shellNode()->deleteObject()`.
    VoStatusCode deleteObject() override;

    // Regions count as they are in their own space here: the nodes that show them may stand elsewhere, and the shell's node gets no
    // transform from them. VoStitchExt stitches surfaces as they stand in the world.

    /// A new shell, on a new node at the top level, of a copy of one region; with `subTrim`, its surface is cut down to what
    /// the region uses. kInvalidArgument for an invalid region, kFailure without a scene.
    VoStatusCode create(const VoTrimRegion* region, bool subTrim = false);
    /// Stitches a copy of another region on, along edges that run together within the largest gap that the user allows.
    /// kFailure, and no change, when there are none. This can't be undone.
    VoStatusCode addToShell(const VoTrimRegion* region, bool subTrim = false);
    /// The region is one of the shell's own.
    bool isInShell(const VoTrimRegion* region) const;

    VoTrimRegion* firstTrimRegion() const;
    VoShellNode* shellNode() const;

    /// A new group of the faces as surfaces, where the shell is in the world. The shell stays. Null for an empty one.
    VoGroupNode* unstitchShell() const;

    /// kInvalidArgument unless the tolerance is above 0. Areas are right within 0.001 whatever it is, lengths as near as edges are drawn.
    VoStatusCode area(double& area, bool worldSpace, double tolerance) const;
    /// The length of all edges that no other face shares, but for those of holes within one face.
    VoStatusCode circumference(double& length, bool worldSpace, double tolerance) const;

    // ---- Its looks. None of this can be undone. Layers are walked from the top down; null when there is none.

    /// The only one from now on. kFailure without a node.
    VoStatusCode assignShader(const VoShader* shader);
    /// On top of those that are there.
    VoStatusCode layerShader(const VoShader* shader);
    VoShader* firstShader() const;
    /// The first one for null.
    VoShader* nextShader(const VoShader* shader) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextShaderD(VoShader* shader) const;
    /// Through which its shaders came.
    VoLayeredShader* getLayeredShader() const;
    VoSwitchShader* getSwitchShader() const;
    /// kFailure without a node. Setting answers kInvalidArgument, and changes nothing, for numbers out of their ranges.
    VoStatusCode renderInfo(VoRenderInfo& info) const;
    VoStatusCode setRenderInfo(const VoRenderInfo& info);
};
