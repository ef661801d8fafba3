// What lies beyond the borders of a surface's parameters: nothing, the other side of a seam, or the far side of a pole.
#pragma once
#include <optional>

#include "nurbs/meeting/arcs.h"

namespace nurbs {

class Borders {
 public:
    Borders() = default;
    /// The view's arrays have to stay.
    Borders(const SurfaceView& surface, double tolerance);

    double from(int i) const { return m_from[i]; }
    double to(int i) const { return m_to[i]; }
    bool isClosed(int i) const { return m_isClosed[i]; }
    /// In both directions.
    int spans() const { return m_surface.spansU + m_surface.spansV; }
    /// Whether a place lies where a parameter has its first or last value and the other one doesn't move it.
    bool isPole(int i, const double* uv) const;
    /// Where all of a parameter's first or last border lies, if that is a pole.
    std::optional<Vector3> poleAt(int i, bool isLast) const {
        return m_isPole[i][isLast] ? std::optional(m_poles[i][isLast]) : std::nullopt;
    }
    /// Moves a place to a pole that is so near.
    void toPole(double* uv, double near) const;
    /// Whether the surface ends at a place.
    bool isEnd(const double* uv) const;

    /// How far a place moves with one parameter.
    double speed(int i, const double* uv) const;
    /// The next knot between two values of one parameter at which the bend may leap, or the speed.
    std::optional<double> softKnotBetween(int i, double from, double to) const;

    /// A place on a seam or a pole has several parameters. Takes those beyond the border of one parameter, in a direction.
    /// False where the surface ends there.
    bool pass(int i, double* uv, const Vector3& direction) const;
    /// The same for every border out of which the direction leads.
    void enter(double* uv, const Vector3& direction) const;

 private:
    bool crossPole(int i, double* uv, const Vector3& direction) const;

    SurfaceView m_surface;
    double m_from[2] = {}, m_to[2] = {};
    bool m_isClosed[2] = {};
    std::vector<double> m_softKnots[2];
    bool m_isPole[2][2] =
        {};  ///< the border where a parameter has its first or last value shrinks to a point
    Vector3 m_poles[2][2] = {};
};

}  // namespace nurbs
