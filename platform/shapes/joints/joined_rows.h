// Shapes that are joined again and again: what users have done to them meanwhile, and how long the legs beside an edge are.
//
// Who joins a shape keeps it as it would be without its joints, and joins a copy. So nothing adds up from run to run.
#pragma once
#include <span>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

/// The rows of control points that belong to a joint, from its edge inwards.
struct JoinedRows {
    SurfaceEdge edge;
    JointOrder order = JointOrder::Position;
    int calmRows = 0;         ///< that follow these: see `JointManner`
    bool keepsEdits = false;  ///< rows move only along a direction: the rest of each vertex is the user's
    /// The joint is found from where users put the shape's own edge, which goes so many times as far as they pull it: twice where two
    /// shapes meet half way. 0: it goes back to the joint.
    double edgeFollows = 0;
    int ledRows = 3;  ///< so many rows behind the edge go along when that moves to the joint
    /// Once users have pulled a leg, all of them are as they were seen. Else rows that nobody has pulled go on following the neighbour.
    bool takesAllLegs = true;
};

/// What users have done to a joined shape.
enum class TakenEdits {
    None,
    Vertices,
    Legs,  ///< also those beside an edge, which are as the joint had made them but for the edit
    Shape  ///< it has other knots
};

/// `free` is the shape without its joints, `joined` what these have made of it, `now` what users have made of that. Free vertices go
/// where they have been put. One in a row of a joint tells how long that joint's legs shall be, and where they lean. A shape with other
/// knots takes the place of the free one, but for the edges of joints half way.
///
/// In corners, others may have joined the same control points before: `elders`. Where these have moved a leg, that tells nothing about the
/// rest of its row.
TakenEdits takeOverEdits(zq_surface& free, const zq_surface& joined, const zq_surface& now,
                         std::span<const JoinedRows> joints, std::span<const JoinedRows> elders = {});

/// Whether users have pulled a row, counted from the edge. So they have where the shape has other knots.
bool hasRowMoved(const zq_surface& joined, const zq_surface& now, SurfaceEdge edge, int row,
                 std::span<const JoinedRows> elders = {});

/// Whether users have moved all of a shape, and not pulled some of its vertices. So they have where it has other knots.
bool hasWholeMoved(const zq_surface& joined, const zq_surface& now);

/// Another command may have gone on from the joints' vertices, which is no edit of users. Those that are still as `left` by it, and no
/// farther off than `most`, are as `joined` again.
void forgetEditsOfOther(zq_surface& now, const zq_surface& left, double most, const zq_surface& joined,
                        const zq_surface& free, std::span<const JoinedRows> joints);

/// The rows beside the edges keep to the last bit what no joint has moved.
void keepFreeRows(zq_surface& joined, const zq_surface& free, std::span<const JoinedRows> joints);

/// Whether a control point belongs to one of the joints.
bool isJoined(const zq_surface& surface, int point, std::span<const JoinedRows> joints);
/// The joints' rows are again as they were before. False, and no change, where the surface has lost knots since.
bool giveBackRows(zq_surface& surface, const zq_surface& before, std::span<const JoinedRows> joints);

/// Whether the shape folds back over itself beside the edge: the joint's rows have gone past those behind them, or a hem turns over
/// from one side of the edge's tangent plane to the other.
bool runsBack(const zq_surface& surface, const JoinedRows& joint);

/// From the row before to this one, at the start or the end of an edge.
double legLength(const zq_surface& surface, SurfaceEdge edge, int row, bool atEnd);
/// All legs of a row, and with them all rows behind it that belong to the joint. Factors change evenly.
void scaleLegs(zq_surface& surface, const JoinedRows& rows, int row, double atStart, double atEnd);

/// A curve as the edge of a sheet: what is there for surfaces serves it, too. Its ends are the edges of constant u.
ZqOwned<zq_surface> sheetOf(const zq_spline& curve);
ZqOwned<zq_spline> curveOf(const zq_surface& sheet);
