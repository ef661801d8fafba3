// Cross-sections of fillets, blends and their kin: single Bezier curves that leave two sides as they run on there.
#pragma once
#include <cmath>

#include "base/linear/points.h"

enum class SectionOrder : int {
    Position = 0,        ///< degree 5, like the next
    Tangent = 1,         ///< degree 5
    Curvature = 2,       ///< the same
    CurvatureChange = 3  ///< degree 7
};
constexpr int MS_section_degree(SectionOrder order) {
    return order == SectionOrder::CurvatureChange ? 7 : 5;
}

/// What a section leaves.
struct SectionEnd {
    qxLinear::Point at;
    qxLinear::Vector into;        ///< where the section leads, in the tangent plane, of length 1
    qxLinear::Vector normal;      ///< of the surface, on the section's side
    double bend = 0, change = 0;  ///< of the surface along `into`; not needed for tangents alone
    double reach =
        HUGE_VAL;  ///< no further does `MS_blend_section` run along `into`, before it goes over to the other end
};

/// The control points, one more than the degree. All of these answer false where no such section can be had.

/// An arc of a circle that touches both ends, within 1e-8 of its radius.
bool MS_round_section(const SectionEnd (&ends)[2], double radius, SectionOrder order,
                      qxLinear::Point* points);
/// Its curvature runs on into both surfaces. In the middle it bends as a circle of the radius, which may not be much above 0.7 of
/// the round section's: else the bend has two humps. `bias`: it runs on less far from the first end for -1, from the second for 1, and
/// bends most beside the other one.
bool MS_curved_section(const SectionEnd (&ends)[2], double middleRadius, SectionOrder order,
                       qxLinear::Point* points, double bias = 0);
/// The same by how far it runs along both tangents: the lengths of the derivatives at the ends.
bool MS_free_section(const SectionEnd (&ends)[2], const double (&lengths)[2], SectionOrder order,
                     qxLinear::Point* points);

/// How a section without tangents rises between its ends.
struct SectionCrown {
    double share = 0, height = 0;  ///< of the middle: of its width, and besides
    double shape = 1;              ///< 0: it comes to a point; above 1 flatter in the middle
    double bias = 0;               ///< to the first end for -1, to the second for 1
    bool operator==(const SectionCrown&) const = default;
};
/// A line, or a bulge over it towards `up`.
bool MS_crowned_section(const qxLinear::Point& from, const qxLinear::Point& to, const qxLinear::Vector& up,
                        const SectionCrown& crown, qxLinear::Point* points);
/// The same between two sides: it rises halfway between their normals.
bool MS_crowned_section(const SectionEnd (&ends)[2], const SectionCrown& crown, qxLinear::Point* points);

/// How far a section may run along its tangents before one of them comes to the other end's tangent plane, by the distance of its ends. 0
/// where a tangent leads away from that: then no section stays between the planes.
double MS_room_in_wedge(const SectionEnd (&ends)[2]);

/// Between ends of any two orders, with no more points than these ask for, raised to the degree. `shapes`: how far it runs along each
/// tangent, 1 as a round section would. `form`: above 0, it runs so far along both that its middle bends with so many times the round
/// section's radius, as near as it can. `wedge`: how much, up to 1, it keeps between the tangent planes of its ends.
bool MS_blend_section(const SectionEnd (&ends)[2], const SectionOrder (&orders)[2], const double (&shapes)[2],
                      double form, double wedge, int degree, qxLinear::Point* points);
