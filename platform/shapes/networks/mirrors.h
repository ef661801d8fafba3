// Planes that a patchwork stands on as the halves of a body do, which are modelled once and shown reflected as well.
#pragma once
#include "shapes/networks/patchwork_ways.h"

struct MirrorPlane {
    qxLinear::Point at;
    qxLinear::Vector normal;  ///< of length 1

    qxLinear::Vector reflected(const qxLinear::Vector& way) const {
        return way - 2 * dot(way, normal) * normal;
    }
    double distanceOf(const qxLinear::Point& point) const { return dot(point - at, normal); }
};

/// Every surface that ends on one does so at a right angle, along a curve. A straight edge tells nothing: what is flat stands upright on
/// many planes.
std::vector<MirrorPlane> mirrorsOf(std::span<zq_surface* const> surfaces, const PatchworkEdges& edges);
