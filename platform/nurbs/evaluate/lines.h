// Many places of a surface in rows: along lines of constant u, or of constant v. What belongs to the places is worked out once
// for all lines.
#pragma once
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

class SurfaceLines {
 public:
    /// Lines along v (`alongV`), each at one u, or the other way round. The surface's arrays have to stay as they are.
    SurfaceLines(const zq_surface& surface, bool alongV, std::vector<double> places);

    const std::vector<double>& places() const { return m_places; }

    /// The points of the line at this u (or v), three doubles each; with `derivatives` each followed by its Pu and Pv.
    void at(double constant, bool derivatives, double* out);

 private:
    const SurfaceView m_view;
    const bool m_alongV;
    const std::vector<double> m_places;
    std::vector<int> m_spans;
    std::vector<double> m_basis;
    std::vector<double> m_line, m_slopes;  ///< control points of the line, and of its derivative across
};

}  // namespace nurbs
