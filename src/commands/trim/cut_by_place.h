// What goes of a face where the lines of a body part it, by where each of its regions lies.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "shapes/regions/uv_regions.h"

struct Dag_node;
struct MO_Curve_on_Surface;

/// Whether a part of the face lies in the other body, and with it this place. Nothing where that can't be told.
using IsInside = std::function<std::optional<bool>(const UvRegion& part, double u, double v)>;
/// All of the face lies inside, or outside, where nothing is drawn on it any more. The stage that these lines have bounded goes by that,
/// whichever regions between them it was made of.
void MO_cut_by_ground(Dag_node* face, int stage, const std::vector<MO_Curve_on_Surface*>& waiting,
                      bool isInsideGone, bool isInside);
/// The stage, which may be a further one, takes all regions between these lines that lie inside, or all others. Lines of others that it was
/// cut along leave it. False where it can't be cut so.
bool MO_cut_by_place(Dag_node* face, int stage, const std::vector<MO_Curve_on_Surface*>& own,
                     bool isInsideGone, const IsInside& isPartInside);
