// Faces that are to close a body: where some of them end and no other one goes on, or run through each other.
#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

struct OpenEdge {
    size_t face;
    qxLinear::Point place;
};
/// Places within the box that lie on one edge, and farther than `near` from all others. An edge that is hardly longer than that is none.
std::vector<OpenEdge> MS_open_edges(std::span<const zq_face* const> faces, const zq_mmbox& within,
                                    double near);

/// They do so farther than `near` from the edges of both.
bool MS_run_through(const zq_face& a, const zq_face& b, double near);

/// Of two closed bodies: else they lie apart, or one is a hollow of the other.
bool MS_do_cross(std::span<const zq_face* const> a, std::span<const zq_face* const> b, double near);
