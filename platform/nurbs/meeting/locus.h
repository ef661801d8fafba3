// Curves that are given by what holds along them, such as that two surfaces meet there: single steps, and whole branches.
#pragma once
#include "nurbs/meeting/arcs.h"
#include "nurbs/meeting/sections.h"

namespace nurbs {

/// Parameters on the first surface, then on the second where there is one.
using PairPlace = std::array<double, 4>;

class Locus {
 public:
    virtual ~Locus() = default;

    /// What is known at a place.
    struct Frame {
        PairPlace x;
        Vector3 place, normals[2];
        Vector3 direction;    ///< along the curve; nothing where surfaces touch
        double sine = 1;      ///< between the normals
        double distance = 0;  ///< from the curve
    };
    virtual Frame frameAt(const PairPlace& x) const = 0;

    /// Moves a place onto the curve inside a window, and into a plane across a direction where one is given. Answers the
    /// distance left.
    virtual double join(PairPlace& x, const PairPlace& from, const PairPlace& to,
                        const Vector3* plane = nullptr, const Vector3& across = {}) const = 0;

    /// The change of all parameters along a direction in space.
    virtual PairPlace along(const PairPlace& x, const Vector3& direction) const = 0;

    /// How far a point in space lies from the surfaces' points at x.
    virtual double off(const PairPlace& x, const Vector3& place) const = 0;

    const PairPlace& from() const { return m_from; }
    const PairPlace& to() const { return m_to; }
    double size() const { return m_size; }  ///< of the smaller surface
    double tolerance() const { return m_tolerance; }

    zq_xseg::Point pointAt(const Frame& frame, const Vector3& direction) const;

 protected:
    PairPlace m_from = {}, m_to = {};
    double m_size = 0, m_tolerance = 0;
};

/// Follows a curve from a place on it both ways, to an edge or round to its start. False when it got lost; what was found
/// up to there stays.
bool trace(const Locus& locus, const PairPlace& start, const Vector3* direction, zq_xseg& branch);

/// Whether a place lies on a branch that was traced.
bool isOn(const Locus& locus, const zq_xseg& branch, const Locus::Frame& place);

/// How far a place lies from the chords of a traced branch, and the place on the branch next to it.
double distanceTo(const zq_xseg& branch, const Vector3& place);
bool nearestOn(const Locus& locus, const zq_xseg& branch, const Vector3& place, Locus::Frame& frame);

/// Adds points until the cubics between them keep within the tolerance, on all surfaces at once, and makes the curves.
bool fitCurves(const Locus& locus, zq_xseg& branch);

}  // namespace nurbs
