// What polygons are like, and polysets without those that show nothing.
#pragma once

struct PS_Polyset;

/// 0 without one.
double PS_polygonArea(const PS_Polyset& polyset, int polygon);

enum class PolygonFault {
    None,
    TooFewCorners,
    TooManyCorners,  ///< where four are allowed at most
    Hollow,          ///< a corner points inwards
    Winding,         ///< it turns more than once
};
PolygonFault PS_checkPolygon(const PS_Polyset& polyset, int polygon, bool onlyQuads);

/// Polygons go that have no area, or the same corners as another one; where they run round the other way, only `alsoReversed`. Of
/// two the one stays that names each corner once, else the first. Then vertices go that no polygon uses. Answers how many polygons
/// went.
int PS_cleanUp(PS_Polyset& polyset, bool alsoReversed = false);
