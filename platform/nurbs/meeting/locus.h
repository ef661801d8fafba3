// Curves that are given by what holds along them, such as that two surfaces meet there: single steps, and whole branches.
//
// Each step predicts along the tangent and corrects in the plane across it (Bajaj, Hoffmann, Lynch and Hopcroft 1988), and is
// halved until it turns by less than a quarter of a radian. Parameters don't leap: at a seam or a pole a branch ends, and
// the next one starts with the parameters beyond it (`borders.h`), until the curve comes back to its start or to a real edge.
#pragma once
#include "nurbs/meeting/borders.h"
#include "nurbs/meeting/sections.h"

namespace nurbs {

/// Parameters on the first surface, then on the second where there is one.
using PairPlace = std::array<double, 4>;
inline PairPlace placeOf(const zq_xseg::Point& p) {
    return {p.uv1[0], p.uv1[1], p.uv2[0], p.uv2[1]};
}

/// Within so many tolerances places are one: each of two may lie one off the surfaces, on either side.
constexpr double kSamePlace = 4;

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
        /// Followed along the curve, the direction never turns back, so that a jump onto the way back shows.
        bool keepsSide = true;

        /// Where surfaces touch, their normals' cross product is no direction any more.
        bool crosses() const { return sine > 1e-5; }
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

    /// Whether the curve may end inside the surfaces, where it leaves the tolerance.
    virtual bool endsWhereItParts() const { return false; }

    const PairPlace& from() const { return m_from; }
    const PairPlace& to() const { return m_to; }
    /// The same place, moved to poles that are so near. Beside them the other parameter leads anywhere.
    PairPlace toPoles(const PairPlace& x, double near) const;
    /// The same place with the parameters from which a direction leads on, over a seam or a pole.
    PairPlace entered(const PairPlace& x, const Vector3& direction) const;
    /// The same place with the parameters to which a direction led from others: on a pole any would do.
    PairPlace arrived(const PairPlace& x, const PairPlace& from, const Vector3& direction) const;
    /// The place beyond the border of one parameter. False where the surface ends there.
    bool passBorder(int i, PairPlace& x, const Vector3& direction) const {
        return isThere(i) && m_borders[i / 2].pass(i % 2, x.data() + i / 2 * 2, direction);
    }
    std::optional<Vector3> poleAt(int i, bool isLast) const {
        return isThere(i) ? m_borders[i / 2].poleAt(i % 2, isLast) : std::nullopt;
    }
    bool isSeam(int i) const { return isThere(i) && m_borders[i / 2].isClosed(i % 2); }
    /// How far a place moves in space with one parameter. 0 where there is no second surface.
    double speedAt(const PairPlace& x, int i) const {
        return isThere(i) ? m_borders[i / 2].speed(i % 2, x.data() + i / 2 * 2) : 0;
    }
    /// The next knot between two values of one parameter at which its surface's bend may leap.
    std::optional<double> softKnotBetween(int i, double from, double to) const {
        return isThere(i) ? m_borders[i / 2].softKnotBetween(i % 2, from, to) : std::nullopt;
    }
    /// As many as this, and so many more for each span that a branch may have to pass.
    int mostSteps(int few) const {
        constexpr int kInSpan = 64;
        for (const Borders& its : m_borders) few += kInSpan * its.spans();
        return few;
    }
    double size() const { return m_size; }  ///< of the smaller surface
    double tolerance() const { return m_tolerance; }

    zq_xseg::Point pointAt(const Frame& frame, const Vector3& direction) const;

 protected:
    Locus() = default;
    Locus(const Locus&) = default;
    /// Horizons have one surface, and two parameters.
    bool isThere(int i) const { return i / 2 < static_cast<int>(m_borders.size()); }

    PairPlace m_from = {}, m_to = {};
    std::vector<Borders> m_borders;  ///< of each surface
    double m_size = 0, m_tolerance = 0;
};

/// How a branch ends: at an edge, at its own start, where it leaves the tolerance, or where it got lost.
enum class BranchEnd { Edge, Closed, Parted, Lost };
struct BranchEnds {
    BranchEnd ahead, back;
    bool isWhole() const { return ahead != BranchEnd::Lost && back != BranchEnd::Lost; }
};

/// Follows a curve from a place on it both ways and over seams and poles; each part between them is a branch of its own.
/// What was found until it got lost stays.
BranchEnds trace(const Locus& locus, const PairPlace& start, std::vector<zq_xseg>& branches);

void turnRound(std::vector<zq_xseg::Point>& points);

/// Whether a place lies on a branch that was traced.
bool isOn(const Locus& locus, const zq_xseg& branch, const Locus::Frame& place);

/// The place on a branch next to another one.
bool nearestOn(const Locus& locus, const zq_xseg& branch, const Vector3& place, Locus::Frame& frame);

/// Adds points until the cubics between them keep within the tolerance, on all surfaces at once, and makes the curves.
bool fitCurves(const Locus& locus, zq_xseg& branch);

}  // namespace nurbs
