// Windows that are drawn in pieces: which curves on a surface close rings end to end.
#pragma once
#include <vector>

#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_Curve_on_Surface;

/// With the side of it that the ring encloses.
struct RingPiece {
    MO_Curve_on_Surface* curve;
    CosInside inside;
};
using PieceRing = std::vector<RingPiece>;

/// Each ring goes round one window, also where several have corners and sides in common, and over seams. Those that have `closed` one
/// already may close another with these, on their other side. None of closed ones alone.
std::vector<PieceRing> MO_rings_of_pieces(const std::vector<MO_Curve_on_Surface*>& open,
                                          const std::vector<MO_Curve_on_Surface*>& closed = {});
/// The same, whatever side they enclosed so far: some were turned round or mirrored since.
std::vector<PieceRing> MO_rings_of_turned_pieces(const std::vector<MO_Curve_on_Surface*>& open);
/// Of each window that some of the curves are pieces of, the others: commands of their own may have drawn them.
void MO_add_rest_of_windows(const Dag_node* surface, std::vector<MO_Curve_on_Surface*>& curves);
/// Of two parts of a ring that know what they enclose: each lies on that side of the other one. So do both ends of a hole that is wider than
/// its tube, and not the parts of two holes.
bool MO_do_bound_one_place(const std::vector<const MO_Curve_on_Surface*>& part,
                           const std::vector<const MO_Curve_on_Surface*>& other);
