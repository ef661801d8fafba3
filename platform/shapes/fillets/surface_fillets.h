// Fillets between two sides, each a patchwork of faces. u runs from the first side to the second, v along the fillet.
#pragma once
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/fillets/face_side.h"
#include "shapes/joints/joints.h"
#include "shapes/patchworks/contact_lines.h"

struct FilletOptions {
    double radius = 10;
    double width = 0;        ///< above 0: so far apart the contact lines lie, whatever radius that takes
    double leastRadius = 0;  ///< the width gives way to it
    std::function<double(double share)> law = {};  ///< multiplies either along the way; null for 1
    SectionOrder order = SectionOrder::Tangent;
    /// How sharply the middle of a section bends where it meets curvatures: its radius by the ball's. Up to 0.78, or 0.7 for
    /// changes of curvature.
    double form = 0.7;
    double bias = 0;  ///< such a section runs on less far from the first side for -1, from the second for 1
    SectionCrown crown;  ///< of sections without tangents
    double gap = kCloseJoint.gap;
    double angle = kCloseJoint.angle;
    double curvature = kCloseJoint.curvature;
    double reach = 0.05;  ///< between the faces of one side
    /// At its start and its end: where one side ends before the other, the fillet ends along the line between both ends. Else it ends with
    /// the first one.
    bool slants[2] = {false, false};
    /// At its start and its end: it goes on beyond both sides, by up to four times its size, for others to meet it there.
    bool goesOn[2] = {false, false};
    bool linesGoOn[2] = {false,
                         false};  ///< with it, on the first side and the second; else they end with that
    /// So far it goes on where one side ends before the other, or both do. Contact lines still end with their sides.
    double runsOn = 0;
    int mostSpans = 400;
    int evenSpans = 0;  ///< exactly so many, however near it comes with them; 0 for as few as it takes
    bool isShownRough = false;            ///< where it takes more spans, it comes as near as these allow
    std::optional<qxLinear::Point> near;  ///< only the one that starts here, at the edge where the sides meet

    /// For the surface through the sections: edges without tangents are free.
    JointDeviation tolerances() const {
        return {gap, order == SectionOrder::Position ? 0 : angle, curvature, 0};
    }
};

/// Where a fillet leaves one face, in the face's parameters, over the fillet's v.
struct FilletContact {
    int face = 0;  ///< of the side
    const zq_surface* surface = nullptr;
    ZqOwned<zq_spline> line;
};
/// Without lines where all of a stretch is one place. `isRough` becomes true where one is off by more than the
/// tolerance, or missing.
std::vector<FilletContact> MS_fillet_contacts(const ContactWay& way, bool& isRough);

struct SurfaceFillet {
    ZqOwned<zq_surface> surface;
    std::vector<FilletContact> contacts[2];  ///< in the order of v
    /// Without lines: faces that it only touches in one point, as a dome does where its top was. Nothing is left of them inside it.
    std::vector<FilletContact> points[2];
    double deviation = 0;  ///< from the exact sections, at most
    double curvature = 0;  ///< where it meets that of its sides: how far it is off, as joints count it
    bool stopsEarly[2] = {false, false};  ///< somebody has cut it off there: its sides go on
    bool isAtCorner[2] = {false, false};  ///< another one meets it there
    bool isOpen = false;                  ///< at an edge inside a side, where nothing closes the corner
    bool isClosed = false;
    bool isRing = false;     ///< it comes back to where it began, if perhaps with another radius
    bool isWhole = true;     ///< false where the radius fits in a part of the way alone
    bool isRough = false;    ///< it takes more spans than allowed, or its contact lines do
    bool lacksRoom = false;  ///< it ends before its sides do, as where one bends more narrowly than the ball
};
/// One for each stretch where a ball of that size lies on both sides, along the product of their normals. None where none does.
std::vector<SurfaceFillet> MS_fillet_sides(const FaceSide& first, const FaceSide& second,
                                           const FilletOptions& options);

/// A fillet that was made longer than its sides: where one of them goes on below it, the contact line does so, too. `before`: the fillet's
/// former ends.
void MS_lengthen_contacts(SurfaceFillet& fillet, int which, const FaceSide& side, const double (&before)[2],
                          double gap);

/// Where a fillet leads from its edge on that side, which has this normal there. A section without tangents may set out over what stays of
/// the side, or stand still first: then the other edge tells it.
std::optional<qxLinear::Vector> MS_way_into_fillet(const zq_surface& fillet, int side, double v,
                                                   const qxLinear::Vector& normal);

/// A place of what stays of a face, a little way behind the line where a fillet leaves it on that side. `near`: a share of that way;
/// `along`: of the line, where it begins.
std::optional<std::pair<double, double>> MS_behind_fillet(const FilletContact& contact,
                                                          const zq_surface& fillet, int side, double near = 1,
                                                          double along = 0.5);

/// The same for balls whose feet on one side are given by a line there, and whatever radius that takes. `isTurned`: the
/// fillet lies behind that side. One for each stretch where they touch the other side, too.
std::vector<SurfaceFillet> MS_fillet_from_line(const Joint& line, bool isTurned, const FaceSide& second,
                                               const FilletOptions& options);

/// The section at a share of the way of the first fillet there is, for previews: a Bezier curve.
ZqOwned<zq_spline> MS_fillet_section(const FaceSide& first, const FaceSide& second,
                                     const FilletOptions& options, double share);
