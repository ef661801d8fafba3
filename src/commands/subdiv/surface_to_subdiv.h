// Surfaces that join, trimmed or not, become one subdivision body, which follows them.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "bodies/subdiv.h"
#include "commands/command.h"
#include "commands/subdiv/cage_command.h"
#include "commands/tolerances.h"
#include "commands/trim/counted_stages.h"
#include "modelling/face_cage.h"

/// By how many of its trims a surface counts.
struct StageOfSurface {
    Dag_node* surface = nullptr;
    int32_t stage = 0;

    bool operator==(const StageOfSurface&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("surface", surface);
        io("stage", stage);
    }
};

/// What a run has made, and where: so the next one tells what others have done to it since.
struct MadeCage {
    /// By their numbers, as the body was drawn. Those that others have deleted since come last.
    std::vector<qxLinear::Point> vertices;
    qxLinear::AffineMatrix body;  ///< from there to the world
    std::vector<qxLinear::AffineMatrix> surfaces;
    double tolerance = 0;
    int32_t mostCells = 0;
    /// The vertices of each edge that was made sharp, one behind the other. Older files don't tell.
    std::optional<std::vector<int32_t>> folds;

    bool operator==(const MadeCage&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("vertices", vertices);
        io("body", body);
        io("surfaces", surfaces);
        io("tolerance", tolerance);
        io("mostCells", mostCells);
        io("folds", folds, Since(2));
    }
};

struct SurfaceToSubdiv final : CommandOf<SurfaceToSubdiv>, CageUser, CountsStages {
    static constexpr int kNumber = 98;

    std::vector<Input<DagNodeInstance>> surfaces;
    std::vector<Input<qx::Reference<qxDMD::Point>>> corners;  ///< see `qxDGA::FaceCageTask`
    std::optional<Input<qx::Reference<qxDMD::Point>>> star;
    Output<Dag_node*> body;
    double tolerance = 0.01;
    int32_t mostCells = 32;
    Tolerances tolerances;
    std::vector<int32_t> cells;
    std::vector<StageOfSurface> stages;  ///< as they were picked: what is cut off later doesn't count
    double deviation = 0;                ///< of the last run, at most
    MadeCage made;

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces);
        io("corners", corners);
        io("star", star);
        io("body", body);
        io("tolerance", tolerance, AtLeast(1e-6));
        io("mostCells", mostCells, Range(4, 64));
        io("cells", cells, NotCopied);
        io("deviation", deviation, NotCopied);
        io("tolerances", tolerances, Since(2));
        io("stages", stages, NotCopied, Since(3));
        io("made", made, NotCopied, Since(4));
    }
    int validate() const override { return surfaces.empty() ? kNoSurfaces : CommandOf::validate(); }
    int run() override;
    void onInstanced(Dag_node* node, Dag_node* instance) override;
    void forget(const void* record) override;
    std::vector<int32_t*> stagesCounted(const Dag_node* surface) override;
    bool follow(const qxDMD::SubdivRemapping& remapping) override;

    enum Status {
        kTooFar = 1,  ///< the body is there, and lies further away than the tolerance
        kNoSurfaces = -2,
        kApart = -3,  ///< the surfaces don't hang together
        kNoCage = -4  ///< no outline, corners that make no sense, or only such cages as fold
    };

 private:
    int stageOf(Dag_node* surface);
    qxLinear::AffineMatrix commonMove() const;
    void takeAlong(qxDMD::Subdiv& old, qxDGA::FaceCage& found, const zq_face* faces,
                   qxDGA::FaceCageTask task);
    void note(const qxDMD::Subdiv::Cage& now, std::span<const int32_t> numbers);
    void noteNew();
};
extern template class CommandOf<SurfaceToSubdiv>;
