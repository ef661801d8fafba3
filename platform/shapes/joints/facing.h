// Where faces lie next to a line: strips that close the gap between both start there.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

/// Where strips take over from one face, in its parameters over the line's shares.
struct FacingLine {
    int face = 0;
    ZqOwned<zq_spline> line;
    double behind[2] = {};  ///< a place of what goes on as before
};

/// Reads the faces and the line, which have to stay as they are for as long.
class FacingFaces {
 public:
    /// `setback`: so far before the nearest places, seen from the faces.
    FacingFaces(std::span<const zq_face* const> faces, const Joint& line, double setback);

    /// How far they are from the line, at most; infinite where there are none.
    double gap() const { return m_gap; }
    /// It has to be gone before this is.
    Joint joint() const;
    /// Empty where they can't be told.
    std::vector<FacingLine> lines(double tolerance) const;

 private:
    struct Place {
        int face = -1;
        double uv[2] = {};
        qxLinear::Point at;
        qxLinear::Vector towards;  ///< the line, along the face
    };
    std::optional<Place> at(double share) const;
    std::optional<Place> nearest(const qxLinear::Point& point) const;

    const std::span<const zq_face* const> m_faces;
    const Joint& m_line;
    const double m_setback;
    double m_gap;
};
