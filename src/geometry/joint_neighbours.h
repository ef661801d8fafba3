// What boundaries are brought to: places on contacts, between curves and along lines, all in the world. They stay as they are,
// whatever becomes of the nodes.
#pragma once
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "shapes/joints/joints.h"

class MoContact;

inline double MC_param_at_share(const zq_spline& curve, double share) {
    return std::lerp(curve.start(), curve.end(), share);
}

/// Where the contact's line on its surface has knots.
std::vector<Crossing> MO_knots_of_line(const MoContact& contact);
/// Places at the same share of the contact's parameters. It needs a curve.
Joint contactAsNeighbour(const MoContact& contact);
/// Contacts that follow each other, by their parameters. None where one has no curve.
Joint chainAsNeighbour(const std::vector<MoContact>& chain);
/// The same as `contactAsNeighbour`, but the places are those next to the moving contact where the two are nowhere farther apart than
/// `touching`. Where they don't, and the moving one has a direction to keep to, they are those that lines through its curve pass.
Joint touchedAt(const MoContact& moving, const MoContact& contact, double touching,
                const double* direction = nullptr);

/// The places at a share of the way from one curve to another.
Joint between(ZqOwned<zq_spline> a, ZqOwned<zq_spline> b, std::function<double(double share)> way);

/// Where lines through the moving contact's curve come nearest to a target.
Joint alongLines(const MoContact& moving, const double* direction, ZqOwned<zq_spline> target);
