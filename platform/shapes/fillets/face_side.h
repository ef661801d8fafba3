// What a fillet leans on: surfaces that belong together, trimmed or not, and the side of them on which it lies.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// One of the surfaces. They have to live as long as the side, and to stay as they are.
struct SideFace {
    const zq_surface* surface = nullptr;
    const zq_face* face = nullptr;  ///< what trims have left of the surface; null for all of it
    bool isTurned = false;          ///< the fillet lies against u x v
    double lift = 0;                ///< not the surface is meant, but what lies that far above it
};

/// A place on a side, and how the side bends there.
struct Foot {
    qxLinear::Point at, onFace;  ///< they differ where the side is lifted
    qxLinear::Vector du, dv, duu, duv, dvv;
    qxLinear::Vector normal, normalU, normalV;  ///< towards the fillet, of length 1, and how it changes
    double uu = 0, uv = 0, vv = 0;              ///< the second fundamental form

    /// How the parameters change along a tangent of the surface.
    std::array<double, 2> along(const qxLinear::Vector& tangent) const;
    /// Positive where the surface bends towards the fillet.
    double bendAlong(const qxLinear::Vector& tangent) const;
    /// A ball of this radius lies on the surface here. It may fill its bend, as that of a dome does.
    bool hasRoomFor(double radius) const;
};

class FaceSide {
 public:
    explicit FaceSide(std::span<const SideFace> faces);
    ~FaceSide();
    FaceSide(FaceSide&&) noexcept;
    FaceSide& operator=(FaceSide&&) noexcept;

    int count() const;
    const SideFace& operator[](int face) const;
    /// Around the surfaces, whatever trims have left of them.
    const zq_mmbox& box(int face) const;
    const double* domainStart(int face) const;  ///< u and v
    const double* domainEnd(int face) const;
    bool isClosed(int face, int direction) const;

    /// Beyond their ends surfaces go on. False where there is no normal.
    bool footAt(int face, const double uv[2], Foot& foot) const;
    /// How the bend along a tangent changes on the way.
    double changeOfBend(int face, const double uv[2], const Foot& foot,
                        const qxLinear::Vector& tangent) const;
    /// The knots between two places, in u or v, behind which a derivative of that order, from 2 on, may be another one. Around closed
    /// surfaces places go on.
    std::vector<double> knotsBetween(int face, const double from[2], const double to[2], int direction,
                                     int derivative) const;
    /// Those of them behind which the bend along a tangent is another one by more than `least`: as where a wall over a line with rounded
    /// corners passes to a round part.
    std::vector<double> leapsBetween(int face, const double from[2], const double to[2], int direction,
                                     const qxLinear::Vector& tangent, double least) const;

    struct Place {
        int face = -1;
        double uv[2] = {0, 0};
        double distance = 0;
    };
    /// What is nearest to a point, whatever trims have left there. Nothing that is farther than `within`.
    std::optional<Place> nearest(const qxLinear::Point& point, double within) const;
    /// The same on what is there of the faces, but for one of them.
    std::optional<Place> neighbour(int face, const qxLinear::Point& point, double within) const;
    /// The same among some of the faces.
    std::optional<Place> nearestOf(std::span<const int> faces, const qxLinear::Point& point) const;
    /// The point is that near to the surface, whatever trims have left there.
    bool isOn(int face, const qxLinear::Point& point, double within) const;
    /// How far the foot lies beyond the face's end: 0 inside, more than 0 where trims have taken the place away. Those that run along its
    /// way may be a little nearer.
    double beyond(int face, const double uv[2], const Foot& foot, const qxLinear::Vector& ahead) const;

 private:
    /// Whether the face has a nearer place.
    void look(int face, const qxLinear::Point& point, double within, std::optional<Place>& best) const;

    struct Data;
    std::vector<Data> m_faces;
};
