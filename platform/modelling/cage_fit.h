// Lays a cage's surface onto faces. Which squares the cage has, and how fine they are, is asked for.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "modelling/cage_squares.h"
#include "modelling/face_cage.h"
#include "modelling/face_folds.h"
#include "modelling/face_layout.h"

namespace qxDGA {

/// The outline first, then the open ends of tubes. None for a closed body.
using CageBorders = std::vector<OutlinePolygon>;

/// What a cage is laid onto.
struct CageGround : FaceGround {
    explicit CageGround(const zq_face* faces) : FaceGround(faces), folds(faces) {}
    FaceFolds folds;
};

/// Rows along creases and borders are halved so many times, where that can be.
using SquaresWith = std::function<CageSquares(int cells, int halved, std::span<const int32_t> former)>;

/// Finer and finer, until it is near enough or that doesn't help. Gives up after so many sizes that fold.
FaceCage fitCage(const CageGround& ground, const CageBorders& borders, const FlatFaces& flat,
                 const FaceCageTask& task, int mostFolds, const SquaresWith& squaresWith);

}  // namespace qxDGA
