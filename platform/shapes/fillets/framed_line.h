// The frames in which flanges, walls and tubes leave a line on a surface, by the line's length.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/curves/even_speed.h"
#include "shapes/fillets/walls.h"
#include "shapes/joints/joints.h"

struct Sections;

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
    /// A closed one runs on where it ends, and bends on there.
    bool runsOn() const;
    /// Where curvatures or laws change all at once. What follows the line needs few spans with knots there.
    std::vector<Crossing> leaps(const FlangeOptions& options) const;
    /// Where the surface has a knot, its normals bend otherwise.
    const std::vector<double>& bends() const { return m_bends; }
    /// The line goes on straight beyond its ends.
    std::optional<LineFrame> at(double share) const;
    /// It goes on as it turns there.
    std::optional<LineFrame> turningOn(double share) const;
    /// The curvature with which its surface leads off the line there, to the side of the normals.
    double bendAt(double share) const;

 private:
    double sideOf() const;
    double parameterAt(double share) const;
    bool isPole() const;
    bool bendsOn(double before, double after, double step) const;
    std::optional<qxLinear::Vector> directionAt(double t) const;

    const Joint& m_line;
    std::optional<EvenPassage> m_passage;
    std::vector<Crossing> m_leaps;  ///< of curvatures, by length
    std::vector<double> m_bends;
    mutable double m_side;  ///< 1 or -1, once somebody asked
};

/// Where lines cross that lean into a narrow bend, some of them run against the others.
bool MS_folds_in_bend(const zq_surface& alongLine);
/// The surface through sections along the line. Null where it folds in a narrow bend, or takes too many spans and may not be rough. `gap`:
/// what is off by so little surely turns nothing by more than the options' angle.
SheetAlong MS_fit_along(const FramedLine& line, Sections& sections, double gap, const FlangeOptions& options);
/// Within the gap, a sheet of this height may still turn too much: what is off by a little turns it by a part of that over its height.
double MS_gap_of_sheet(double gap, double angle, double height);
