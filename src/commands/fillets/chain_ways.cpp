#include "commands/fillets/chain_ways.h"

#include <utility>

#include "shapes/joints/joint_shares.h"

void turnLike(const MoMultiContact& first, MoMultiContact& second) {
    const auto away = [&](double share, double there) {
        return distance(first.pointAtFraction(share).value_or(qxLinear::Point()),
                        second.pointAtFraction(there).value_or(qxLinear::Point()));
    };
    constexpr double kNearer = 1 - 1e-9;  // where neither way is, rounding doesn't decide
    if (away(0, 1) + away(1, 0) < kNearer * (away(0, 0) + away(1, 1))) second.reverse();
}

ChainWays::ChainWays(const MoMultiContact& chain) : m_curve(chain.spaceCurve()) {
    if (m_curve) m_ways = std::make_shared<RailWays>(*m_curve);
}

Joint ChainWays::byLength(Joint joint) const {
    return jointByShares(
        std::move(joint), [ways = *this](double share) { return ways.fractionAt(share); },
        [ways = *this](double fraction) { return ways.shareAt(fraction); });
}
