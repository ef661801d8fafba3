// The parameters that files give to a surface, where the spline that stands for it has others: along arcs and round turned surfaces
// files count angles, and splines run at another speed.
#pragma once
#include <vector>

#include "files/iges/reading/shapes.h"

namespace iges {

class FileParameters {
 public:
    /// Of an entity, and of the surface that was made of it.
    FileParameters(const Shapes& shapes, const Entity& entity, const zq_surface& surface);

    /// False where nobody knows how the two belong together.
    bool areKnown() const { return m_areKnown; }
    bool areSame() const { return m_areSame; }

    /// Turns a loop into the surface's parameters. False where that can't be done within the tolerance, in space.
    bool convert(Splines& loop, double tolerance) const;

 private:
    /// One direction.
    struct Axis {
        double from = 0, to = 1;   ///< as files have it
        double low = 0, high = 1;  ///< the same on the curve that it runs along
        bool countsAngles = false;
        std::vector<double> knots;                  ///< of the curve
        double surfaceStart = 0, surfaceScale = 1;  ///< from the curve to the surface

        double operator()(double t, double& slope) const;
        /// The same place within the surface's own parameters.
        double onSurface(double t) const;
        /// Out of a range that is a whole turn.
        double turnsBeyond(double t, double start, double end) const;
    };
    static bool describe(const Shapes& shapes, Ref profile, Axis& axis);
    void turnIntoRange(Splines& loop) const;
    Spline convert(const zq_spline& curve, double tolerance) const;

    const zq_surface& m_surface;
    bool m_areKnown = false, m_areSame = false;
    Axis m_axes[2];
};

}  // namespace iges
