// The frames in which flanges, walls and tubes leave a line on a surface, by the line's length.
#pragma once
#include <optional>

#include "nurbs/build.h"
#include "shapes/curves/even_speed.h"
#include "shapes/joints/joints.h"

struct LineFrame {
    qxLinear::Point at;
    qxLinear::Vector normal;    ///< of the surface
    qxLinear::Vector along;     ///< the line, in the tangent plane
    qxLinear::Vector outwards;  ///< at right angles to both, off the surface where it ends
};

/// The line has to live as long.
class FramedLine {
 public:
    /// `side`: see FlangeOptions.
    explicit FramedLine(const Joint& line, int side = 0) : m_line(line), m_side(side) {}

    /// By the line's own parameter, which costs a hundredth of going by its length.
    std::optional<LineFrame> atParameter(double t) const;

    /// Sections by a surface's own parameter would take many times the control points. False where there is no length to go by.
    bool measure();
    double length() const { return m_passage->length(); }
    /// A spline of degree 5 over the shares, no smoother than the line where that isn't smooth: what follows the line needs few spans then.
    /// Only its knots count.
    ZqOwned<zq_spline> knots(double from, double to) const;
    /// The line goes on straight beyond its ends.
    std::optional<LineFrame> at(double share) const;

 private:
    double sideOf() const;

    const Joint& m_line;
    std::optional<EvenPassage> m_passage;
    std::vector<Crossing> m_joints;  ///< by length
    mutable double m_side;  ///< 1 or -1, once somebody asked
};
