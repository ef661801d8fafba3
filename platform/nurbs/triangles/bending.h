// How strongly a surface bends away from flat triangles, sampled over a rectangle of its parameters.
#pragma once
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

struct MeshLimits {
    double chord = 0.01;               ///< how far the surface may lie from a triangle
    double turn = 1.0;                 ///< how far the normal may turn along one edge, in radians
    double maxEdge = 0;                ///< longest edge, 0 for any
    int maxHalvings = 24;              ///< how often a first cell may be halved in each direction
    int minCellsU = 1, minCellsV = 1;  ///< first cells in each direction, at least
    int stepsU = 0, stepsV = 0;        ///< in place of that so many first cells for each span, if not 0
    int minSamples = 8;                ///< lines of constant u and of constant v that are looked at, at least
    /// Surfaces that would take more cells than fit into memory fail; else triangles lie further off than they may there.
    bool isStrict = false;
    bool withSides = false;  ///< corners on an edge inside a surface come once for each side, with its normal
};

struct Rectangle {
    double u0, v0, u1, v1;
};

/// Knot lines inside the rectangle along which a surface has an edge, and lines towards which weights squeeze it.
struct Creases {
    Creases() = default;
    Creases(const SurfaceView& surface, const Rectangle& rectangle);
    /// The same with those on the rectangle's sides, where a part of a surface may end.
    static Creases withSides(const SurfaceView& surface, const Rectangle& rectangle);
    std::vector<double> u, v;
};

/// Whether a surface was squeezed flat, or to a line, and lies folded there: its normals jump from side to side, or mean nothing,
/// and no triangle is small enough to follow them. Only how far triangles lie off counts, in any direction.
bool liesFolded(const SurfaceView& surface, double tolerance);

class Bending {
 public:
    /// The second derivatives' part along the normal, in units of what the limits allow: a step (du, dv) has the error
    /// a du² + 2 b du dv + c dv² at its middle, 1 being the most.
    struct Sample {
        float a = 0, b = 0, c = 0;
        float speedU = 0, speedV = 0;
        float lean = 0;  ///< of both speeds' directions towards each other: their scalar product
        float bowU = 0,
              bowV =
                  0;  ///< how fast lines of constant v, and of constant u, turn sideways within the surface
        /// How far the normal turns along the longest step that the chord allows, in units of what the limits allow.
        float turn = 0;
        bool isTight = false;  ///< it turns so soon that nothing of this holds for the places beside
    };
    /// The samples that a range of parameters touches, those around it included.
    struct Span {
        int from, to;
    };

    Bending(const SurfaceView& surface, const Rectangle& rectangle, const MeshLimits& limits);

    /// Narrows a span that held a larger range.
    static Span narrow(const std::vector<double>& at, Span span, double from, double to) {
        while (span.from + 1 < span.to && at[span.from + 1] <= from) ++span.from;
        while (span.to - 1 > span.from && at[span.to - 1] >= to) --span.to;
        return span;
    }
    static Span around(const std::vector<double>& at, double from, double to);
    Span wholeU() const { return {0, static_cast<int>(u.size()) - 1}; }
    Span wholeV() const { return {0, static_cast<int>(v.size()) - 1}; }
    const Sample& at(int i, int j) const { return samples[static_cast<size_t>(j) * u.size() + i]; }

    /// The square of a step's length, 1 being that of the longest edge; 0 where any will do.
    double lengthOf(const Sample& s, double du, double dv) const {
        const double alongU = s.speedU * du, alongV = s.speedV * dv;
        return perLongest2 * (alongU * alongU + 2 * s.lean * du * dv + alongV * alongV);
    }
    /// The error of an edge or its length, the largest by the samples in a range.
    double ofStep(const double* step, Span columns, Span rows) const;
    /// The errors of a triangle, by the samples around it: in the middle of each side and in its own.
    struct Errors {
        double atSide[3] = {}, inMiddle = 0;
    };
    Errors ofTriangle(const double (*uv)[2]) const;
    /// The surface counts as bent by this share of what it was: triangles may lie further off.
    void bendLess(double share);

    SurfaceView surface;
    double turn;               ///< see MeshLimits
    std::vector<double> u, v;  ///< where the samples lie; a knot that breaks the curvature is there twice
    std::vector<Sample> samples;
    Creases creases;
    double densityU = 1, densityV = 1;  ///< cells that a unit of each parameter needs, roughly
    double chord =
        0;  ///< what the errors are measured by: the limits', or more where that would take too many cells
    double perLongest2 = 0;  ///< one over the square of the longest edge; 0 for any
    bool takesTooManyCells = false;
    bool usable = false;
    bool isFolded = false;  ///< see liesFolded

 private:
    void findTight();
    void coverLeaps();
    void coverPeaks();
};

}  // namespace nurbs
