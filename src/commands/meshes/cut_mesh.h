// A mesh that is cut along curves is cut anew when these move.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "commands/command.h"
#include "commands/tolerances.h"
#include "meshes/cut.h"

/// A piece as it was when the user chose: those of later cuts are known by the boxes around them, and by their middles, as both halves of a
/// square that is cut from corner to corner have the same box.
struct MeshPiece {
    qxGeom::Float3 min{}, max{};
    bool isPicked = false;
    std::optional<qxGeom::Float3> middle = {};  ///< of its area. Older files don't tell

    template <class Io>
    void fields(Io& io) {
        io("min", min);
        io("max", max);
        io("isPicked", isPicked);
        io("middle", middle, Since(2));
    }
    bool operator==(const MeshPiece&) const = default;
};

struct MeshCutStep {
    int32_t curveCount = 0;  ///< so many of the command's curves, behind those of earlier steps
    bool keepsPicked = false;
    std::vector<MeshPiece> pieces;
    /// For each curve, where there are several: 1 if the user chose what it encloses, and not what lies around all of them, or the
    /// other way round. None where that doesn't tell all that he chose.
    std::vector<int32_t> choices = {};

    template <class Io>
    void fields(Io& io) {
        io("curveCount", curveCount);
        io("keepsPicked", keepsPicked);
        io("pieces", pieces);
        io("choices", choices, Since(3));
    }
    bool operator==(const MeshCutStep&) const = default;
};

/// There is one for each mesh that was cut, with all its cuts. It keeps the mesh from before the first
/// that can be made anew.
struct CutMesh final : CommandOf<CutMesh> {
    static constexpr int kNumber = 59;

    Output<Dag_node*> mesh;
    std::vector<Input<Dag_node*>> curves;  ///< or groups of them
    std::vector<MeshCutStep> steps;
    OwnShape<qxGeom::CompactMesh> uncut;
    int32_t cutsForGood = 0;  ///< before those, which `uncut` has
    Tolerances tolerances;

    /// What a step but the last has left: it is good for as long as the curves up to there stay where they are.
    struct Left {
        std::vector<std::vector<qxLinear::Point>> curves;
        std::shared_ptr<const qxGeom::CompactMesh> mesh;
        bool cuts = false;
    };
    mutable std::vector<Left> left;

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("curves", curves);
        io("steps", steps, NotCopied);
        io("uncut", uncut, NotCopied);
        io("cutsForGood", cutsForGood, NotCopied);
        io("left", left, ByHand);
        io("tolerances", tolerances, Since(2));
    }
    int validate() const override { return mesh && uncut ? 0 : -1; }
    int run() override;
    /// The mesh isn't its own: it is whole again.
    int undo() override;
    /// A transform that is written into the mesh goes into all that is known of it.
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    /// Curves that were laid onto what an early cut had left are laid anew where that moves.
    void onDagModified(Dag_node* node) override;
    /// Cuts along a curve that is gone stay as they are, and those before them. The later ones go on.
    bool onDagDeleted(Dag_node* node) override;

    /// What the first steps leave. Null where that is the uncut mesh.
    std::shared_ptr<const qxGeom::CompactMesh> after(size_t stepCount, bool* areWhole = nullptr) const;
};
extern template class CommandOf<CutMesh>;

/// Cuts a mesh along curves that lie on it, or groups of them. The pieces nearest to the points, which are in the world, go, or
/// they alone stay. False, and nothing changes, where the curves cut nothing off, or nothing would be left.
bool MO_cut_mesh(Dag_node* mesh, std::span<Dag_node* const> curves, std::span<const qxLinear::Point> picks,
                 bool keepsPicked);

/// The node's mesh before all cuts but the first `cuts`; below 0 that becomes the number of those that there are. Null for nodes
/// without a mesh.
std::shared_ptr<const qxGeom::CompactMesh> MO_mesh_before_cuts(const Dag_node* node, int32_t& cuts);

/// The marks of pieces go over to others: those whose boxes are nearest to each other belong together. `asWhole`: so that all of them are
/// as near as can be. Of a line that was moved far, the larger side is nearest to what the other one was.
void MO_match_mesh_pieces(std::span<const MeshPiece> from, std::span<MeshPiece> to, bool asWhole = false);
