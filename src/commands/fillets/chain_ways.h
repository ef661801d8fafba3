// A chain by the length of its way: a parameter that runs unevenly, as round arcs, costs a surface along it more spans.
#pragma once
#include <memory>

#include "construction/contacts/contact_chain.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/joints/joints.h"

/// Open chains: the second one runs like the first one from then on.
void turnLike(const MoMultiContact& first, MoMultiContact& second);

class ChainWays {
 public:
    /// A chain that is complete, and whose contacts meet.
    explicit ChainWays(const MoMultiContact& chain);

    explicit operator bool() const { return m_ways && m_ways->length() > 0; }
    double shareAt(double fraction) const { return m_ways->shareAt(fraction); }
    double fractionAt(double share) const { return m_ways->parameterAt(share * m_ways->length()); }
    /// A joint along the chain, by shares of its length.
    Joint byLength(Joint joint) const;

 private:
    std::shared_ptr<const zq_spline> m_curve;
    std::shared_ptr<const RailWays> m_ways;  ///< joints by length go by it, too
};
