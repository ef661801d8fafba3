// Curves laid onto a mesh. They follow the mesh and what they were made from. Those of each input lie in a group of their own,
// along which the mesh can be cut.
#pragma once
#include "base/linear/points.h"
#include "commands/command.h"
#include "commands/group_moves.h"
#include "commands/meshes/mesh_curves.h"
#include "commands/meshes/mesh_input.h"
#include "commands/tolerances.h"

struct CurveOntoMesh {
    Input<MoContact> curve;
    Output<Dag_node*> group;  ///< null where there never was a curve
    std::vector<Output<Dag_node*>> results;

    CurveOntoMesh() = default;
    CurveOntoMesh(MoContact contact) : curve(std::move(contact)) {}
    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("group", group);
        io("results", results);
    }
    bool operator==(const CurveOntoMesh&) const = default;
};

template <class Kind>
struct MeshProjectionOf : CommandOf<Kind>, MakesMeshCurves {
    MeshInput mesh;
    std::vector<CurveOntoMesh> curves;
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("curves", curves, MayGo);
    }
    int validate() const override { return curves.empty() ? -2 : CommandOf<Kind>::validate(); }
    int run() override;
    std::vector<Dag_node*> groupsOfCurves() const override {
        std::vector<Dag_node*> groups;
        for (const CurveOntoMesh& its : curves) groups.push_back(its.group);
        return groups;
    }
};

/// Along a direction, to the nearest layer. The direction stays as it is in the world, unless a construction vector leads it, or curves and
/// mesh are moved as one.
struct ProjectOnMesh final : LedByGroups<MeshProjectionOf<ProjectOnMesh>> {
    static constexpr int kNumber = 45;
    static constexpr const char* kGroupName = "meshProjGrp";

    std::optional<Input<VO_Displayable*>> vector;
    qxLinear::Vector direction{0, 0, -1};  ///< that of the vector, where there is one

    template <class Io>
    void fields(Io& io) {
        MeshProjectionOf::fields(io);
        io("vector", vector);
        io("direction", direction);
        io("tolerances", tolerances, Since(2));
        io("moves", groupMoves, NotCopied, Since(3));
    }
    int validate() const override;
    int run() override;
};
extern template class CommandOf<ProjectOnMesh>;

/// Along the mesh's normals.
struct ProjectOnMeshNormal final : MeshProjectionOf<ProjectOnMeshNormal> {
    static constexpr int kNumber = 47;
    static constexpr const char* kGroupName = "meshProjNormGrp";

    template <class Io>
    void fields(Io& io) {
        MeshProjectionOf::fields(io);
        io("tolerances", tolerances, Since(2));
    }
};
extern template class CommandOf<ProjectOnMeshNormal>;

void readFormerList(ioReadContext& io, ProjectOnMesh& command);
void readFormerList(ioReadContext& io, ProjectOnMeshNormal& command);
void readSecondList(ioReadContext& io, ProjectOnMesh& command);
void readSecondList(ioReadContext& io, ProjectOnMeshNormal& command);
