#include "shapes/joints/joint_shares.h"

#include <algorithm>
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
