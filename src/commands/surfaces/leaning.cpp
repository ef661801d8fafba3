/*
 * Wraps a joint so that the ground it answers is turned about the edge, by an angle that runs
 * evenly from one end to the other.
 */
#include "commands/surfaces/leaning.h"

#include <cmath>

using qxLinear::Vector;

Joint MO_leaning_joint(Joint joint, std::function<std::optional<Vector>(double share)> along, GroundSide side,
                       EdgeAngles angles) {
    joint.at = [at = std::move(joint.at), along = std::move(along), side, angles](double share,
                                                                                  JointOrder order) {
        std::optional<JointGround> ground = at(share, order);
        const std::optional<Vector> way = ground ? along(share) : std::nullopt;
        if (!way) return ground;
        const double angle =
            (side.isMirrored ? -1 : 1) * qxLinear::toRadians(std::lerp(angles[0], angles[1], share));
        const auto turned = [&](const Vector& v) {
            // Enough for vectors at right angles to the edge; a part along it would be lost.
            return v * std::cos(angle) + cross(*way, v) * std::sin(angle);
        };
        // This needs the normal before it is turned. With the edge along x and the normal along z,
        // outwards is -y, and 90 degrees make that -z.
        if (ground->beyond.length() > 0)
            ground->beyond = turned(side.outwards(*way, side.normal(ground->normal)));
        ground->normal = turned(ground->normal);
        return ground;
    };
    return joint;
}
