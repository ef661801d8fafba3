// Curves in which a mesh meets another mesh, or a surface. They follow both. Cutting along them doesn't move them.
#pragma once
#include "commands/command.h"
#include "commands/meshes/mesh_curves.h"
#include "commands/meshes/mesh_input.h"
#include "commands/tolerances.h"
#include "commands/trim/counted_stages.h"

/// A curve on each mesh.
struct IntersectMeshes final : CommandOf<IntersectMeshes>, MakesMeshCurves {
    static constexpr int kNumber = 53;

    MeshInput meshes[2];
    Output<Dag_node*> groups[2];
    std::vector<Output<Dag_node*>> results;
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("first", meshes[0]);
        io("second", meshes[1]);
        io("onFirst", groups[0]);
        io("onSecond", groups[1]);
        io("results", results);
        io("tolerances", tolerances, Since(2));
    }
    int validate() const override { return meshes[0].node == meshes[1].node ? -2 : CommandOf::validate(); }
    int run() override;
    std::vector<Dag_node*> groupsOfCurves() const override { return {groups[0], groups[1]}; }
};
extern template class CommandOf<IntersectMeshes>;

/// Curves on the mesh, and on the surface, which can be trimmed along them.
struct IntersectMeshSurface final : CommandOf<IntersectMeshSurface>, CountsStages, MakesMeshCurves {
    static constexpr int kNumber = 50;

    MeshInput mesh;
    Input<Dag_node*> surface;
    Output<Dag_node*> group;
    std::vector<Output<Dag_node*>> results;
    std::vector<Output<MO_Curve_on_Surface*>> onSurface;
    std::optional<int32_t> stage;  ///< of the surface's trims by then: what is cut off later doesn't count
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("surface", surface);
        io("group", group);
        io("results", results);
        io("onSurface", onSurface);
        io("stage", stage, NotCopied);
        io("tolerances", tolerances, Since(2));
    }
    int run() override;
    std::vector<Dag_node*> groupsOfCurves() const override { return {group}; }
    /// Another surface has other trims.
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    std::vector<int32_t*> stagesCounted(const Dag_node* of) override {
        return surface.value == of && stage ? std::vector{&*stage} : std::vector<int32_t*>();
    }

 private:
    std::shared_ptr<const zq_face> facesToMeet() const;
};
extern template class CommandOf<IntersectMeshSurface>;

void readFormerList(ioReadContext& io, IntersectMeshes& command);
void readFormerList(ioReadContext& io, IntersectMeshSurface& command);
