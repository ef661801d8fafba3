// The patches of a subdivision body as a patchwork. Which of them meet follows from the cage whenever somebody asks.
#pragma once
#include "bodies/subdiv.h"

namespace qxDMD {

class SubdivPatchwork final : public MultiSurface {
 public:
    const MultiSurfaceTopology& getTopology() const override;
    SubdivPatchwork* clone(DagNode&) const override;

 private:
    mutable MultiSurfaceTopology m_topology;
    mutable uint64_t m_builtFor = 0;
};

/// Its nodes know the face from now on.
void attachFace(const SubdivFaceRef& face);

}  // namespace qxDMD
