#include "shapes/joints/joint_shares.h"

#include <algorithm>
#include <cmath>
#include <utility>

Joint jointByShares(Joint joint, std::function<double(double)> shareAt,
                    const std::function<double(double)>& back) {
    for (Crossing& crossing : joint.breaks) crossing.share = back(crossing.share);
    std::ranges::sort(joint.breaks, {}, &Crossing::share);
    joint.at = [at = std::move(joint.at), shareAt = std::move(shareAt)](double share, JointOrder order) {
        return at(shareAt(share), order);
    };
    return joint;
}

bool hasCornerAtSeam(const Joint& joint) {
    constexpr double kStep = 1e-5, kSmooth = 0.01;  // radians
    std::optional<JointGround> places[4];
    for (int i = 0; const double share : {1 - kStep, 1., 0., kStep})
        if (!(places[i++] = joint.at(share, JointOrder::Position))) return false;
    qxLinear::Vector before = places[1]->place - places[0]->place,
                     behind = places[3]->place - places[2]->place;
    return before.normalize() && behind.normalize() && (behind - before).length() > kSmooth;
}
