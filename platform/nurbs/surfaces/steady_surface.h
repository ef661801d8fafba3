// Surfaces that never stand still. Where as many rows of control points lie together as the degree, a surface comes to rest: derivatives are
// zero there and tell nothing, neither of a fold that was drawn so nor of the way on. Beside such rows it is straight, and the same shape
// can be had with parameters that run evenly. What was a fold of rows is then one at a knot that is as often there as the degree.
#pragma once
#include <utility>
#include <vector>

#include "nurbs/build.h"

namespace nurbs {

struct Polygon;

class SteadySurface {
 public:
    /// The shape stays within the slack, so that rows may also nearly lie together. The given surface is read as long as this one lives.
    SteadySurface(const zq_surface& surface, double slack);

    bool isGiven() const { return !m_made; }  ///< it never stood still
    const zq_surface& surface() const { return m_made ? *m_made : m_given; }
    const zq_surface& given() const { return m_given; }
    /// For who needs no parameters of the given one. Null where that never stood still.
    ZqOwned<zq_surface> take() && { return std::move(m_made); }

    struct Place {
        double t;  ///< the given surface's parameter
        double
            speed;  ///< and how fast it changes; beside a rest, no faster than what lies within the slack asks
    };
    Place givenAt(bool v, double t) const;
    double steadyAt(bool v, double given) const;

 private:
    /// A part of one direction in which both parameters run evenly, or a straight span that doesn't.
    struct Stretch {
        double from, to, givenFrom, givenTo;
        std::vector<double> shares;  ///< of the way across a straight span, for each row of control points
        double least = 0;            ///< shares so near the ends lie within the slack

        /// The share of the way at a share of the given span, and its slope.
        std::pair<double, double> wayAt(double x) const;
    };
    friend class Steadying;

    const zq_surface& m_given;
    ZqOwned<zq_surface> m_made;
    std::vector<Stretch> m_stretches[2];  ///< none where nothing has changed
};

}  // namespace nurbs
