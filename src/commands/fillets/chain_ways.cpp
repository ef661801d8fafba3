#include "commands/fillets/chain_ways.h"

#include <utility>

#include "shapes/joints/joint_shares.h"

ChainWays::ChainWays(const MoMultiContact& chain) : m_curve(chain.spaceCurve()) {
    if (m_curve) m_ways.emplace(*m_curve);
}

Joint ChainWays::byLength(Joint joint) const {
    return jointByShares(
        std::move(joint), [this](double share) { return fractionAt(share); },
        [this](double fraction) { return shareAt(fraction); });
}
