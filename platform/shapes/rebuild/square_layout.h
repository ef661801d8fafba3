// Faces with four sides, spread over a square.
#pragma once
#include <array>
#include <vector>

#include "meshes/flat.h"
#include "shapes/rebuild/face_ground.h"
#include "shapes/regions/face_outline.h"

/// The sides of the square on an outline: 0 and 2 run along u, 1 and 3 along v, each from its lower parameter.
class SquareSides {
 public:
    /// The corners are in the order (0, 0), (1, 0), (1, 1), (0, 1). Where they run `backwards`, so does all else.
    SquareSides(const FaceOutline& outline, const std::array<double, 4>& corners, bool backwards)
        : m_outline(outline), m_corners(corners), m_isBackwards(backwards) {}

    /// By its share of the side's length.
    qxLinear::Point at(int side, double share) const;
    qxGeom::FlatPoint inSquare(const qxLinear::Point& onOutline) const;
    /// On straight lines between the corners.
    qxLinear::Point between(double u, double v) const;
    qxLinear::Point corner(int i) const { return m_outline.pointAt(m_corners[i]); }
    double longest() const;

 private:
    double wayTo(double from, double to) const;
    double lengthOf(int side) const { return wayTo(m_corners[side], m_corners[(side + 1) % 4]); }

    const FaceOutline& m_outline;
    const std::array<double, 4> m_corners;
    const bool m_isBackwards;
};

/// Where places of an even net over the square lie on the faces. Those in holes between several faces have none.
class SquareLayout {
 public:
    SquareLayout(const zq_face* faces, const SquareSides& sides);

    explicit operator bool() const { return !m_places.empty(); }
    GroundPlace at(double u, double v) const;
    bool hasHoles() const;

 private:
    static constexpr int kSide = 24;

    GroundPlace& place(int i, int j) { return m_places[j * (kSide + 1) + i]; }
    const GroundPlace& place(int i, int j) const { return m_places[j * (kSide + 1) + i]; }
    bool fillGaps(std::vector<char> isKnown, bool isOneFace);

    std::vector<GroundPlace> m_places;
};
