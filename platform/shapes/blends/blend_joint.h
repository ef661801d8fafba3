// What a blend curve has to do in one of its points.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "shapes/blends/blend_curve.h"
#include "shapes/joints/surface_height.h"

/// A point, and the first three derivatives there.
using Motion = std::array<qxLinear::Vector, 4>;

class BlendJoint {
 public:
    BlendJoint(MO_Blend_Geom_Point& point, int degree, const qxLinear::Vector& origin);

    bool isPull() const { return point.constraint == MO_Blend_Geom_Point::Pull; }
    bool hasTangent() const { return order > 0; }

    /// Settles which way the curve goes, given how it would go without being told.
    void choose(const qxLinear::Vector& natural, bool isFirst, bool isLast);
    /// How the ground goes on where the curve moves like this: what it has to do across the normals.
    Motion follow(const Motion& own) const;
    /// What a derivative of the ground's has to be across each normal.
    std::array<double, 2> across(const qxLinear::Vector& ground) const;
    /// A derivative that does that, and is otherwise as it was.
    qxLinear::Vector onGround(const qxLinear::Vector& own, const qxLinear::Vector& ground) const;
    /// How fast what it asks for changes the direction, by length.
    double unrest() const;

    MO_Blend_Geom_Point& point;
    qxLinear::Vector place;
    int order = 0;  ///< of the highest derivative that is asked for
    qxLinear::Vector tangent;
    std::vector<qxLinear::Vector> normals;  ///< across which it follows the ground
    double speed = 0;

 private:
    void standOn();
    bool turnAtPole();
    Motion followHeight(const Motion& own) const;
    Motion followFromPole(const Motion& own) const;
    qxLinear::Vector outwards() const;

    std::array<double, 2> m_uv = {};
    qxLinear::Vector m_surfaceNormal;
    // Where the surface's parameters don't tell its directions apart
    bool m_isDegenerate = false;
    int m_collapsed = -1;   ///< a whole line of all u (0) or v (1) is this one place
    bool m_isPole = false;  ///< it is, and the surface leads away from there
    std::optional<SurfaceHeight> m_height;
};
