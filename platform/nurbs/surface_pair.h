// Two surfaces where they meet: single steps along their common curve.
#pragma once
#include "nurbs/arcs.h"
#include "nurbs/sections.h"

namespace nurbs {

/// Parameters on both surfaces: u1, v1, u2, v2.
using PairPlace = std::array<double, 4>;

class SurfacePair {
 public:
    SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance);

    /// What is known at a place.
    struct Frame {
        PairPlace x;
        Vector3 place, normals[2];
        Vector3 direction;  ///< along the common curve; nothing where the surfaces touch
        double sine = 0;    ///< between the normals
        double distance = 0;
    };
    Frame frameAt(const PairPlace& x) const;

    /// Brings both surfaces together inside a window, and in a plane across a direction where one is given. Answers the
    /// distance left.
    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane = nullptr,
                const Vector3& across = {}) const;

    /// Where the surfaces touch: the directions in which they stay together, as many as there are. None for a single
    /// point, one along a curve, two where branches cross.
    std::vector<Vector3> touchingDirections(const Frame& frame) const;

    /// How far from a touch the surfaces keep within the tolerance, in the direction in which they part fastest.
    double reach(const Frame& frame) const;

    /// The change of all parameters along a direction in space.
    PairPlace along(const PairPlace& x, const Vector3& direction) const;

    zq_xseg::Point pointAt(const Frame& frame, const Vector3& direction) const;

    const SurfaceView& surface(int i) const { return m_surfaces[i]; }
    const PairPlace& from() const { return m_from; }
    const PairPlace& to() const { return m_to; }
    double size() const { return m_size; }
    double tolerance() const { return m_tolerance; }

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
    PairPlace m_from, m_to;
    double m_size = 0, m_tolerance;
};

/// Follows the common curve from a place both ways, to an edge or round to its start. False when it got lost; what was
/// found up to there stays.
bool trace(const SurfacePair& pair, const PairPlace& start, const Vector3* direction, zq_xseg& branch);

}  // namespace nurbs
