// A smooth surface through the strip of a mesh beside a line. Where it goes on beyond its points, so would the mesh.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "meshes/meeting.h"
#include "meshes/places.h"
#include "nurbs/build.h"

/// Where the strip begins, its middle and its end, as far as somebody knows.
using StripSection = std::array<qxLinear::Point, 3>;

struct StripTask {
    std::span<const StripSection> sections;  ///< in their order along the line
    double from = 0, to = 1;                 ///< how far across the strip begins and ends
    int degree = 3;                          ///< along the line; across it is 2
    int mostSpans = 24;                      ///< along the line
};

struct Strip {
    ZqOwned<zq_surface> surface;  ///< u runs along the line from 0 to 1, v across it by lengths
    double rest = 0;              ///< how far the points are off, on the average: their noise
};

/// Spans come along as long as they bring the surface nearer to the points than noise would let them. Points that lie beside the
/// strip, or far above it, belong to something else. Null where they are too few.
Strip MS_lay_strip(const StripTask& task, std::span<const qxLinear::Point> points);

/// The corners of triangles that come that near to a line.
std::vector<qxLinear::Point> MS_mesh_points_near(const qxGeom::SortedMesh& mesh,
                                                 const qxGeom::MeshPlaces& places,
                                                 std::span<const qxLinear::Point> line, double distance);
