// A scanned mesh becomes a surface, or pulls surfaces onto itself, and they follow it.
#pragma once
#include "base/linear/matrix.h"
#include "commands/command.h"
#include "commands/group_moves.h"
#include "commands/meshes/mesh_input.h"
#include "construction/vector_placement.h"

/// One surface for a region of a mesh.
struct SurfaceFromMesh final : CommandOf<SurfaceFromMesh> {
    static constexpr int kNumber = 76;
    /// The surface is there when it is farther from the mesh than the tolerance says, but nobody should trust it.
    enum Status : int { NoSurface = 1, OtherMesh = 2, OffMesh = 3 };

    MeshInput mesh;
    std::vector<int32_t> triangles;  ///< the region; none: all of the mesh
    std::vector<qxLinear::Point>
        corners;  ///< four on its outline, in the world. Without them the first run chooses, and keeps its choice
    qxLinear::AffineMatrix plane;  ///< corners are looked for along its x and y
    bool usesPlane = false;
    int32_t degree = 3, spans = 3;
    double tolerance = 0.01;
    Output<Dag_node*> surface;
    std::optional<qxLinear::AffineMatrix> place;  ///< of the mesh in the last run: the corners go along

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("triangles", triangles, NotCopied);
        io("corners", corners, NotCopied);
        io("plane", plane);
        io("usesPlane", usesPlane);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(1, 100));
        io("tolerance", tolerance, FitTolerance);
        io("surface", surface);
        io("place", place, NotCopied, Since(2));
    }
    int run() override;
    /// Another mesh has other regions and corners.
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
};
extern template class CommandOf<SurfaceFromMesh>;

/// Surfaces may go to a scan along a direction only: seen from there, they stay as they are. It goes along where all is moved as one.
struct ScanWay {
    bool isGiven = false;
    MO_VectorPlacement direction;

    template <class Io>
    void fields(Io& io) {
        io("isGiven", isGiven);
        io("direction", direction);
    }
    bool operator==(const ScanWay&) const = default;
    std::optional<qxLinear::Vector> value(const std::optional<Input<VO_Displayable*>>& picked) const;
};

/// Surfaces lie down on a mesh, with their trims. Edges that met go on meeting.
struct RefitSurfaces final : LedByGroups<CommandOf<RefitSurfaces>> {
    static constexpr int kNumber = 81;
    enum Status : int {
        NothingNear = 1,
        StaysOff = 3  ///< a surface, by more than the tolerance; all are shown all the same
    };

    struct Refitted {
        Input<Dag_node*> surface;
        Output<Dag_node*> copy;  ///< shown in its place

        Refitted() = default;
        Refitted(Dag_node* node) : surface(node) {}
        template <class Io>
        void fields(Io& io) {
            io("surface", surface);
            io("copy", copy);
        }
        bool operator==(const Refitted&) const = default;
    };

    MeshInput mesh;
    std::vector<Refitted> surfaces;
    bool isInPlace = false;  ///< they lie down themselves, and not their copies
    double tolerance = 0.01;
    ScanWay way;
    std::optional<Input<VO_Displayable*>> wayPicked;
    Changed<Reshaped<zq_surface>> changed;
    std::vector<Dag_node*> hidden;  ///< behind their copies

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("surfaces", surfaces, MayGo);
        io("isInPlace", isInPlace);
        io("tolerance", tolerance, FitTolerance);
        io("way", way);
        io("wayPicked", wayPicked);
        io("changed", changed);
        io("hidden", hidden, NotCopied);
        io("groupMoves", groupMoves, NotCopied, Since(2));
    }
    int validate() const override { return surfaces.empty() ? -2 : CommandOf::validate(); }
    int run() override;
    int undo() override;
    /// Copies stay in place of their surfaces.
    void onLeaving() override;
    bool onDagDeleted(Dag_node* node) override;
    void forget(const void* record) override;
    Dag_node* result(size_t i) const {
        return isInPlace ? surfaces[i].surface.value : surfaces[i].copy.value;
    }

 private:
    void hide(std::vector<Dag_node*> now);
    bool showCopy(Refitted& its, ZqOwned<zq_surface> fitted, ZqOwnedFaces trims);
};
extern template class CommandOf<RefitSurfaces>;

/// Surfaces near points of any kind: the vertices of meshes, the control points of curves. They begin as other surfaces, or as one
/// between four corners.
struct FitScan final : LedByGroups<CommandOf<FitScan>> {
    static constexpr int kNumber = 74;
    enum Status : int {
        NothingNear = 1,
        NotFourCorners = 2,
        StaysOff = 3  ///< a surface, by more than the tolerance; all are shown all the same
    };

    std::vector<Input<DagNodeInstance>> scans;  ///< or groups of them
    struct Start {
        Input<DagNodeInstance> surface;
        Output<Dag_node*> result;

        Start() = default;
        Start(DagNodeInstance instance) : surface(std::move(instance)) {}
        template <class Io>
        void fields(Io& io) {
            io("surface", surface);
            io("result", result);
        }
        bool operator==(const Start&) const = default;
    };
    std::vector<Start> starts;
    std::vector<Input<qx::Reference<qxDMD::Point>>> corners;  ///< four, or none
    int32_t degree = 3, spans = 3;                            ///< of the surface between them
    double tolerance = 0.01;
    Output<Dag_node*> betweenCorners;
    ScanWay way;
    std::optional<Input<VO_Displayable*>> wayPicked;

    template <class Io>
    void fields(Io& io) {
        io("scans", scans);
        io("starts", starts, MayGo);
        io("corners", corners);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(1, 100));
        io("tolerance", tolerance, FitTolerance);
        io("betweenCorners", betweenCorners);
        io("way", way);
        io("wayPicked", wayPicked);
        io("groupMoves", groupMoves, NotCopied, Since(2));
    }
    int validate() const override;
    int run() override;

 private:
    ZqOwned<zq_surface> sheetBetweenCorners() const;
};
extern template class CommandOf<FitScan>;

void readFormerList(ioReadContext& io, SurfaceFromMesh& command);
void readFormerList(ioReadContext& io, RefitSurfaces& command);
void readFormerList(ioReadContext& io, FitScan& fit);
void readSecondList(ioReadContext& io, RefitSurfaces& command);
void readSecondList(ioReadContext& io, FitScan& fit);
