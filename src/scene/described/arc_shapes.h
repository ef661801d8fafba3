// Giving an arc another shape by what it has to meet. All answer false, and leave the arc alone, where no arc does that.
#pragma once
#include "base/linear/points.h"
#include "scene/described/curve_attributes.h"

/// A place on a curve and the unit direction in which the curve runs there. Without a direction, the zero vector.
struct MO_Passage {
    qxLinear::Point place;
    qxLinear::Vector direction{0, 0, 0};

    bool hasDirection() const { return direction.length2() > 0.5; }
    /// The same place, passed the other way.
    MO_Passage reversed() const { return {place, -direction}; }
};

bool MO_arc_is_whole(const ArcFields& arc);
/// Where the arc is after a part of its sweep, from 0 to 1 and beyond.
MO_Passage MO_arc_at(const ArcFields& arc, double fraction);

/// Between two points of a circle, counted about the normal.
bool MO_arc_set(ArcFields& arc, const qxLinear::Point& centre, const qxLinear::Vector& normal,
                const qxLinear::Point& start, const qxLinear::Point& end);
bool MO_arc_set_through(ArcFields& arc, const qxLinear::Point& start, const qxLinear::Point& middle,
                        const qxLinear::Point& end);
/// From a passage to a point.
bool MO_arc_set_leaving(ArcFields& arc, const MO_Passage& start, const qxLinear::Point& end);
/// From a point to a passage.
bool MO_arc_set_arriving(ArcFields& arc, const qxLinear::Point& start, const MO_Passage& end);
/// Between the same ends with another radius. An arc of up to a half circle stays one.
bool MO_arc_set_radius_keep_chord(ArcFields& arc, double radius);
/// Turned the other way round.
void MO_arc_reverse(ArcFields& arc);

/// Larger or smaller by a factor, with one point staying where it is.
void MO_arc_scale(ArcFields& arc, const qxLinear::Point& fixed, double factor);
