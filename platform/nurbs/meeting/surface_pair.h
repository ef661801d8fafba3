// Two surfaces where they meet.
#pragma once
#include "nurbs/meeting/locus.h"

namespace nurbs {

class SurfacePair : public Locus {
 public:
    SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance);

    Frame frameAt(const PairPlace& x) const override;
    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane = nullptr,
                const Vector3& across = {}) const override;
    PairPlace along(const PairPlace& x, const Vector3& direction) const override;
    double off(const PairPlace& x, const Vector3& place) const override;

    /// Where the surfaces touch: the directions in which they stay together, as many as there are. None for a single
    /// point, one along a curve, two where branches cross.
    std::vector<Vector3> touchingDirections(const Frame& frame) const;

    /// How far from a touch the surfaces keep within the tolerance, in the direction in which they part fastest.
    double reach(const Frame& frame) const;

    /// How fast the surfaces part from a touch along a direction: the second derivative of the gap between them.
    double partingAlong(const Frame& frame, const Vector3& direction) const;

    const SurfaceView& surface(int i) const { return m_surfaces[i]; }

 private:
    /// Two directions across each other, and how fast the surfaces part along them: nothing parts them faster or slower.
    struct Parting {
        Vector3 directions[2];
        double rates[2];
    };
    Parting partingAt(const Frame& frame) const;
    bool evaluateAt(int i, const PairPlace& x, int order, double* out) const;
    /// The same place, or one a little inside where the surface has no normal, as at poles.
    PairPlace besidePole(int i, const PairPlace& x) const;

    SurfaceView m_surfaces[2];
};

}  // namespace nurbs
