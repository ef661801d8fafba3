// What selection sets, clusters and animation have of a surface goes on with the pieces that it is cut into.
#pragma once
#include <functional>
#include <span>

struct Dag_node;
struct MO_Curve_on_Surface;

struct NodePiece {
    Dag_node* node;
    double from[2], to[2];  ///< the part of the whole surface's parameters that it is
};

/// The curve of the surface that one on a piece is a part of.
using CurveOrigin = std::function<MO_Curve_on_Surface*(MO_Curve_on_Surface* curve)>;
/// Passes it on to the pieces. The first of them is the surface's own node.
using SurfaceLegacy = std::function<void(std::span<const NodePiece> pieces, const CurveOrigin& originOf)>;

/// To be asked while the surface is still whole. Sets let go of its parts.
SurfaceLegacy MO_legacy_of_surface(Dag_node* surface);
