// Curves on meshes, as events tell of them: those that a command makes of one input, or on one mesh, below a group that stays.
#pragma once
#include <vector>

#include "base/counting.h"

struct Dag_node;

namespace qxDMD {

class MeshCurve final : public qx::ReferenceCount {
 public:
    explicit MeshCurve(Dag_node* group) : m_group(group) {}
    /// It holds a node for each curve, and none while there are no curves.
    Dag_node* group() const { return m_group; }

 private:
    Dag_node* const m_group;
};

}  // namespace qxDMD

/// Of the kinds that make such curves.
struct MakesMeshCurves {
    virtual ~MakesMeshCurves() = default;
    /// Null where there was no curve yet.
    virtual std::vector<Dag_node*> groupsOfCurves() const = 0;
};

/// A run has shown curves below the group: the first ones, or others in place of those below `before`.
void MO_tell_of_mesh_curves(const Dag_node* before, Dag_node* group);
