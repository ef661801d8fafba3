// Polygons that are ready to be drawn. Whoever works them out of a polyset's own can keep them there: copies of the polyset and files
// have them, too. They are as the polyset was then, and whoever changes it sees to them.
#pragma once
#include <cstdint>
#include <vector>

struct PS_Polyset;

struct EvaluatedPolygons {
    std::vector<float> points;  ///< three numbers each
    // One for each point, or none
    std::vector<float> normals, sts, scalars;  ///< three, two and one number
    std::vector<uint8_t> colours, marks;       ///< red, green and blue; a byte that only the program knows
    // Corners by the numbers of their points
    std::vector<int32_t> triangles, quads;
    std::vector<int32_t> sizes, corners;  ///< of polygons with any number of corners, one after the other

    template <class Io>
    void fields(Io& io) {
        io("points", points);
        io("normals", normals);
        io("sts", sts);
        io("scalars", scalars);
        io("colours", colours);
        io("marks", marks);
        io("triangles", triangles);
        io("quads", quads);
        io("sizes", sizes);
        io("corners", corners);
    }
    /// All corners are there, and lists have the lengths that they should.
    bool isSound() const;
    bool operator==(const EvaluatedPolygons&) const = default;
};
inline constexpr int32_t EVALUATED_POLYGONS_HANGER = 2700;

/// Null while the polyset keeps none.
const EvaluatedPolygons* MO_evaluated_polygons(const PS_Polyset* polyset);
/// In place of those before. False, and no change, for what isn't sound.
bool MO_keep_evaluated_polygons(PS_Polyset* polyset, EvaluatedPolygons polygons);
void MO_drop_evaluated_polygons(PS_Polyset* polyset);
