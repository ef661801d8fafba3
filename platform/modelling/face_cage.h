// Faces, trimmed or not, become the cage of a subdivision surface that lies on them.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "modelling/cage.h"
#include "nurbs/fwd.h"

namespace qxDGA {

struct FaceCageTask {
    /// Near the outline, at least three. None: where it turns most; where it doesn't, four of them are spread over it.
    std::span<const qxLinear::Point> corners = {};
    /// With other than four corners one vertex has as many faces as there are corners. Somewhere in the middle, if nothing is said.
    std::optional<qxLinear::Point> star = {};
    double tolerance = 0.01;  ///< from the faces, and from their outline
    int mostCells = 32;       ///< along the longest side
    /// `FaceCage::cells` of a cage that was made before the faces changed: the same ones again, or none.
    std::span<const int32_t> former = {};
};

enum class FaceCageStatus {
    Done,
    TooFar,     ///< a finer one comes no nearer, or it may not be finer. This one is there nevertheless.
    NoOutline,  ///< no way round the faces closes, or two do, as on a pipe; panels may do without
    Folds,      ///< however fine it is
    NoCorners,  ///< fewer than three were given, or two of them are the same
};

struct FaceCage {
    qxDGD::SubdivControlCage cage;
    /// Of a grid along its two directions, otherwise from the star to each side; of folded panels along all of their sides, which of these
    /// are creases, the corners where panels meet, and how often the rows along creases are halved, if they are. The same ones give the same
    /// cage, with vertices moved.
    std::vector<int32_t> cells;
    double deviation = 0;  ///< from the faces and their outline, at most
    std::vector<qxLinear::Point> corners;
    std::optional<qxLinear::Point> star;
    FaceCageStatus status = FaceCageStatus::Done;
};

/// Of a ring of faces whose common edges are twins. The cage shows the side that the first face shows, and a closed one its outside. Holes
/// are closed, as calmly as what lies around them allows, but the far end of a tube of panels isn't.
FaceCage cageOnFaces(const zq_face* faces, const FaceCageTask& task);

}  // namespace qxDGA
