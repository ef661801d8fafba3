// How finely surfaces become triangles. Lengths are in the units of the geometry.
#pragma once
#include <cmath>

struct VODTessParams {
    /// Who asks may name a tessellator. There is one, which is accurate and fast.
    enum Type : int { Kernel = 1, Accurate = 3, Fast = 4 };

    int type = Accurate;
    double tolerance = 0.01;   ///< how far a triangle may lie from the surface
    double maxEdgeLength = 0;  ///< 0: any
    double stitchTolerance = 0.001;
    double normalTolerance = 1;  ///< how far the normal may turn along an edge, in radians
    bool tessellateShells = true;
    bool isStrict =
        false;  ///< where that would take too many triangles there is no mesh, in place of a coarser one
    bool failOnAny = s_defaultFailOnAny;  ///< one face that fails leaves the whole object without a mesh

    static inline bool s_defaultFailOnAny = false;

    /// For geometry that is seen through a matrix: its own lengths are so many times those of the world.
    VODTessParams scaledBy(double factor) const {
        VODTessParams scaled = *this;
        scaled.tolerance *= factor;
        scaled.maxEdgeLength *= factor;
        scaled.stitchTolerance *= factor;
        return scaled;
    }
    bool operator==(const VODTessParams&) const = default;
};

/// The ends of the scale on which fineness is chosen, and its length. It is logarithmic.
struct VODFinenessScale {
    static inline const double coarsest = std::log(10.0);
    static inline const double finest = std::log(0.3);
    static inline const double length = coarsest - finest;
};
