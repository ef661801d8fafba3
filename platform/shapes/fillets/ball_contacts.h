// One ball that touches two sides at once, or three.
#pragma once
#include <functional>
#include <vector>

#include "shapes/fillets/face_side.h"

/// A ball on its sides.
struct BallContact {
    int faces[3] = {};
    double uv[3][2] = {};
    Foot feet[3];            ///< the last one only where there is a third side
    qxLinear::Point middle;  ///< between both feet; the ball's own where there are three
    qxLinear::Vector ahead;  ///< where that moves when the ball rolls on, of length 1
    double radius = 0;

    double width() const { return distance(feet[0].at, feet[1].at); }
};

struct CrossPlane {
    qxLinear::Point at;
    qxLinear::Vector normal;
};
/// Across the cubic from one to the other, which leaves both along their normals, and runs on beyond them.
CrossPlane planeBetween(const CrossPlane& from, const CrossPlane& to, double way, double share);
enum class BallStep { On, Over, End };  ///< on the same faces, on others, or there is no such ball

struct BallTask {
    const FaceSide& first;
    const FaceSide& second;
    double radius = 1;
    /// Not the radius is given, but how far the feet lie apart: `radius` then starts the search.
    double width = 0;
    /// What radius or width are multiplied by, by the share of the way; null for 1.
    std::function<double(double share)> law = {};
    double leastRadius = 0;  ///< however near the feet may have to lie
    double reach = 0.05;     ///< gaps between faces that the ball passes over
    double runsOn = 0;       ///< so far it goes on beyond the sides' ends
    /// The ball touches that, too, with whatever radius that takes: `radius` then starts the search, and law and width don't count.
    const FaceSide* third = nullptr;

    int sides() const { return third ? 3 : 2; }
    const FaceSide& side(int i) const { return i == 0 ? first : i == 1 ? second : *third; }
    /// What the law says there.
    double sizeAt(double share) const;
    /// The same task for balls of one size.
    BallTask ofSize(double radius, double width) const;

    /// The ball whose middle lies in the plane, from one near it. False where there is none.
    bool settle(const CrossPlane& plane, double share, BallContact& contact) const;
    /// The same for one that has room there. Where a foot leaves its face it goes on with the nearest other one.
    BallStep place(const CrossPlane& plane, double share, BallContact& contact) const;
    /// How far a foot lies beyond its face.
    double beyond(const BallContact& contact, int side) const;
    /// What lies off a foot by a step along its side is there.
    bool isThere(const BallContact& contact, int side, const qxLinear::Vector& step) const;
    bool isInside(const BallContact& contact) const;
    /// The same, whatever trims have left of the surfaces.
    bool isOnSurfaces(const BallContact& contact) const;
    /// Its feet lie on all faces on which those of the other one do.
    bool staysInside(const BallContact& contact, const BallContact& before) const;
    bool hasRoom(const BallContact& contact) const;
    /// The knots of one face that a foot passes from one ball to the other, in u or v, and behind which it bends otherwise all at once.
    std::vector<double> leapsBetween(const BallContact& from, const BallContact& to, int side,
                                     int direction) const;
};
