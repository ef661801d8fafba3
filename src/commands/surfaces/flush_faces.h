// Two bodies may have faces that lie in each other, as where a pocket's wall comes up to the block's side. One body counts as a hair larger
// than the other one then: so a united body has one of the two faces, and one that is cut out takes both along.
#pragma once
#include <cstddef>
#include <utility>
#include <vector>

#include "commands/surfaces/flush_choice.h"
#include "commands/surfaces/met_surfaces.h"

/// One of the bodies that meet, with what its command has drawn on it so far.
struct MetBody {
    std::vector<MetSurface>& faces;
    const DrawnCurves& drawn;
    const UncutFaces& uncut;
    const std::optional<CutPart>& meant;  ///< to go of one that nothing was cut off
};

/// Leaves out lines along which the bodies only touch, and those that part nothing by that rule. What is cut out of a body is the larger
/// one. Else users choose whose faces stay: until they have, all lines in such faces are there to be picked. Bodies that come to be flush
/// later have those of the first one, or of the target where only what they have in common is left.
void MO_leave_out_idle_lines(const MetBody& target, const MetBody& first, const FlushPairs& pairs,
                             double tolerance, FlushChoice& choice);

/// A round wall may touch the sheet just where a flat one goes on from it. That is one line, and the flat one's.
void MO_leave_out_touches_along_others(MetSurface& sheet, double tolerance);

/// A sheet that halves the body may come to lie in one of its faces: that lies a hair beyond the sheet then, which closes what is left.
void MO_leave_faces_to_sheet(const MetBody& body, bool isTarget, const FlushPairs& pairs, double tolerance);

/// Those sheets of which nothing lies in the body, but for what lies in its faces: it closes without them.
std::vector<Dag_node*> MO_sheets_beside_all(const std::vector<MetSurface>& sheets,
                                            const std::vector<MetSurface>& body, const DrawnCurves& drawn,
                                            double tolerance);

/// While faces are flush, users see lines on both, and need those on one of them. The other one is as good as never met once they part.
/// `counts` are as in `DrawnOnEach`. Its lines go to the end, and so many come before them.
size_t MO_take_flush_lines(const std::vector<MetSurface>& faces, const UncutFaces& uncut, DrawnCurves& drawn,
                           std::vector<int32_t>& counts);
