// What lies in the parameters of a surface follows when they change and the surface stays where it is.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/fwd.h"

/// Linear between each two knots: the way from the knots of a surface to those that it has later.
class ParameterMap {
 public:
    /// Remembers the knots as they are.
    explicit ParameterMap(const zq_surface* surface);
    ~ParameterMap();
    /// Says how they are now. There have to be as many as before.
    void setAfter(const zq_surface* surface);

    void apply(double& u, double& v) const;
    /// The spline gets a Bezier piece for each patch that it runs through, which is what keeps its shape.
    void apply(zq_spline* spline) const;
    void apply(
        zq_face* faces) const;  ///< to the boundaries of a ring of faces, where they lie on the surface

 private:
    struct Stretch {
        double factor, offset;
    };
    Stretch stretchAt(bool v, double parameter) const;

    std::unique_ptr<zq_surface, void (*)(zq_surface*)> m_before;
    const zq_surface* m_after = nullptr;
};
