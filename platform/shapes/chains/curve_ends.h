// Many curves that meet at their ends: which way each runs, and chains made of them. The time grows with the number of
// curves, not with its square.
#pragma once
#include <array>
#include <functional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

using MC_CurveEnds = std::array<qxLinear::Point, 2>;  ///< start and end
MC_CurveEnds MC_ends_of(const zq_spline* curve);
MC_CurveEnds MC_ends_of(const zq_spline* uvCurve, const zq_surface* surface);

/// Which ends of two curves lie nearest to each other: 1 both starts, 2 the end of a and the start of b, 3 the start of a
/// and the end of b, 4 both ends. 0 when they aren't nearer than the tolerance.
int MC_nearest_end_pair(const MC_CurveEnds& a, const MC_CurveEnds& b, double tolerance);

/// How curves have to turn to run on in the direction of the first one.
enum MC_Orientation : int { RUNS_ALONG = 0, RUNS_AGAINST = 1, NOT_CONNECTED = 2 };
std::vector<MC_Orientation> MC_orient_by_end_pairs(std::span<const MC_CurveEnds> curves, double tolerance);

// Chains: every piece follows the one whose end it meets. They are found from the first piece on.

/// Pieces in one order, with the sign of their direction.
struct MC_Link {
    int piece;
    bool reversed;
};
using MC_Chain = std::vector<MC_Link>;
/// `mayMeet` may part ends that lie next to each other; null lets all meet.
using MC_MayMeet = std::function<bool(int piece, int end, int otherPiece, int otherEnd)>;
std::vector<MC_Chain> MC_find_chains(std::span<const MC_CurveEnds> pieces, double tolerance, bool mayTurn,
                                     const MC_MayMeet& mayMeet = {});

/// Orders a curve's pieces so that they follow each other, and joins those of one degree and rationality. The curve starts
/// at the parameter.
void MC_chain_curve_pieces(zq_curve* curve, double tolerance, double start = 0);
/// The same on a surface, whose parameters the pieces run in: every chain becomes one piece. Pieces may turn, and don't meet
/// across the seam of a closed surface.
void MO_uv_chain_pieces(zq_curve* uvCurve, const zq_surface* surface, double tolerance);
