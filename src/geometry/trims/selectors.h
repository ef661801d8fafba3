// What a picked region knows of the curves around it: on which side of each it lies, and which others its command has drawn since.
#pragma once
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "geometry/trims/trim_records.h"

class CurveDrawings;
struct CurveDrawing;

/// Of each curve that bounds picked regions, whether they are all that lies inside of it. With `countsArcs`, those also do that enclose
/// something only together with others.
std::unordered_map<const MO_Curve_on_Surface*, bool> MO_are_insides_picked(
    const std::vector<trim_selector>& picks, bool countsArcs);

/// Whether the region lies in what the curve encloses, or around that. Nothing where it does both, or the curve encloses nothing.
std::optional<bool> MO_trim_lies_inside(const trim_selector::Edge& edge);
/// The same, or whether it lies to the left of a curve that encloses nothing.
std::optional<bool> MO_trim_lies_within(const trim_selector::Edge& edge);
/// For a region that does, all along a curve that encloses something.
trim_selector::Edge MO_trim_edge_beside(MO_Curve_on_Surface* curve, bool isInside);

/// Also of a curve that has gone. Of those that had before the scene was stored, nobody knows more than how they ran.
CurveDrawing MO_drawing_of(const MO_Curve_on_Surface* curve, CurveDrawings& drawings);

/// By the same command, or in parts that go on as each other.
bool MO_are_drawn_as_one(const MO_Curve_on_Surface* a, const MO_Curve_on_Surface* b);

/// Commands may have drawn further curves since, which none of a stage's selectors knows. What a selector stands for lies inside or outside
/// of them like it does of the others that the command draws from the same input, or of all of them where these take part in the trim.
void MO_trim_follow_drawers(std::span<trim_selector> selectors,
                            const std::vector<MO_Curve_on_Surface*>& curves);
/// The same for one of them. While its region is being picked, all that a command draws is one drawing.
void MO_trim_follow_drawings(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
                             CurveDrawings& drawings, TrimCourses& courses, bool isBeingPicked);
/// Holes in both walls may have a side in common, where what was thrown through them runs along the silhouette. It is only one of these for
/// as long as that does.
void MO_trim_leave_other_walls(trim_selector& selector);

/// These curves cut nothing off, as they run along a border or beyond it. They may do so once they are moved, together with the others of
/// their drawing.
void MO_trim_pick_among(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& idle);

/// It lies beside the same stretches as when it was picked, and these lay there.
bool MO_lies_as_picked(const trim_selector& pick);
/// A region that was picked lies beside the curve: it isn't only one of those that were drawn with others.
bool MO_is_trim_picked_beside(const MO_Curve_on_Surface* curve);
/// All was picked that its command enclosed: what that draws from further inputs is meant, too.
bool MO_does_trim_mean_others(const MO_Curve_on_Surface* curve);
/// The same for one wall of what was thrown through several: holes in a row along the front of a case, say.
bool MO_does_trim_mean_others_in(CosWall wall, const MO_Curve_on_Surface* curve);
/// Users have picked a region within one of the curves, and have left what another one enclosed there whole, as in the far wall of a tube.
/// Over its silhouette both are one, and nothing else tells it.
bool MO_do_trims_spare_others(const std::vector<const MO_Curve_on_Surface*>& curves);
/// The trim along it has cut off all that lies outside: nothing but what its drawer encloses is left.
bool MO_is_outside_cut_off(const MO_Curve_on_Surface* curve);
/// The same as the first for one that bounds nothing by now.
bool MO_has_left_trim(const MO_Curve_on_Surface* curve);

/// The region that was picked within what the curve enclosed, alone or with others. Null where nobody did.
const trim_selector* MO_trim_picked_within(const MO_Curve_on_Surface* curve);
/// How far the place where somebody picked a region beside the curve lies from another on the surface, in its space. 0 where nobody did.
double MO_trim_picked_from(const MO_Curve_on_Surface* curve, const zq_spline& other);
