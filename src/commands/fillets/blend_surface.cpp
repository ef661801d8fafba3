#include "commands/fillets/blend_surface.h"

#include <algorithm>
#include <cmath>

#include "commands/commands.h"
#include "commands/fillets/chain_ways.h"
#include "commands/fillets/surface_blend.h"
#include "commands/registry.h"
#include "events/events.h"
#include "geometry/joint_neighbours.h"
#include "scene/item_kinds.h"
#include "shapes/fillets/ring_pairs.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/joints/joint_shares.h"

namespace {

const CommandRow row(BlendSurface::kNumber, kPlainCommand, makeCommand<BlendSurface>);

/// A picked chain, and where on it the surface begins, by its length. It may have to run like another one.
class Side {
 public:
    Side(const std::vector<Input<MoContact>>& contacts, const BlendSurface::Anchor& anchor, bool isReversed,
         double tolerance, const Side* other = nullptr)
        : m_chain(contacts) {
        if (isReversed) m_chain.reverse();
        if (!m_chain.isComplete()) return;
        if (other && *other) turnLike(other->m_chain, m_chain);
        m_ways.emplace(m_chain);
        if (!*m_ways || !anchor.isChosen()) return;
        const MoContact& picked = contacts[std::min<size_t>(anchor.contact, contacts.size() - 1)];
        const auto t = picked.arcLengthParameter(anchor.share, tolerance);
        const auto place = t ? picked.evaluateDerivatives(*t) : std::nullopt;
        const auto nearest = place ? m_chain.closestPoint(place->point) : std::nullopt;
        if (nearest) m_anchor = m_ways->shareAt(nearest->fraction);
    }

    explicit operator bool() const { return m_ways && *m_ways; }
    bool isRing() const { return m_chain.isClosed(); }
    bool isSmoothRing() const { return m_chain.isClosedSmooth(); }
    double anchor() const { return m_anchor; }
    /// This has to live as long.
    Joint joint() const { return m_ways->byLength(chainAsNeighbour({m_chain.begin(), m_chain.end()})); }

 private:
    MoMultiContact m_chain;
    std::optional<ChainWays> m_ways;
    double m_anchor = 0;
};

/// From 0 to 0, from one anchor to the other, from 1 to 1, and smooth in between.
double paired(double way, double from, double to) {
    const bool isInside = from > 0 && from < 1 && to > 0 && to < 1;
    return isInside ? way * to * (1 - from) / (from * (1 - to) + way * (to - from)) : way;
}

}  // namespace

template class CommandOf<BlendSurface>;

int BlendSurface::validate() const {
    return first.empty() || second.empty() ? HasNoChain : CommandOf::validate();
}

/// Its surface changes with what its chains lie on.
void BlendSurface::onListModified(int itemKind, void* item, long (*notify)(void* data, Dag_node*),
                                  void* data) {
    const auto isOnIt = [=](const MoContact& contact) { return contact.node() == item; };
    if (itemKind == ITEM_NODE && surface.value &&
        (std::ranges::any_of(first, isOnIt) || std::ranges::any_of(second, isOnIt)) &&
        notify(data, surface.value))
        MSG_send_list_modified_nodes(ITEM_NODE, surface.value, notify, data);
}

int BlendSurface::run() {
    command()->followsAnimation = true;  // also where other history stands still meanwhile
    const bool isPaired = firstAnchor.isChosen() || secondAnchor.isChosen();
    const Side a(first, firstAnchor, isFirstReversed, tolerances.lines),
        b(second, secondAnchor, isSecondReversed, tolerances.lines, isPaired ? nullptr : &a);
    if (!a || !b) return IsApart;
    Joint joints[] = {a.joint(), b.joint()};
    BlendOptions options;
    options.tolerances = tolerances.joint(), options.staysInWedge = staysInWedge;
    if (a.isRing() && b.isRing()) {
        RingPair starts = MS_pair_rings(joints[0], joints[1]);
        options.leavesStraight = starts.mayLeaveStraight;
        if (firstAnchor.isChosen() && secondAnchor.isChosen()) {
            starts = {.first = a.anchor(), .second = b.anchor(), .lean = starts.lean};
        } else {
            const double side = starts.isOpposite ? -1 : 1,
                         turn = firstAnchor.isChosen()    ? a.anchor() - starts.first
                                : secondAnchor.isChosen() ? side * (b.anchor() - starts.second)
                                                          : 0;
            starts.first += turn, starts.second += side * turn;
        }
        MS_bring_together(joints, starts);
    } else if (!a.isRing() && !b.isRing() && a.anchor() <= 0 && b.anchor() <= 0 &&
               MS_bring_bends_together(joints)) {
        options.leavesStraight = {true, true};
    } else {
        const double from = a.anchor(), to = b.anchor();
        joints[1] = jointByShares(
            joints[1], [=](double way) { return paired(way, from, to); },
            [=](double share) { return paired(share, to, from); });
    }
    SurfaceBlend blend =
        MS_blend_joints(joints[0], joints[1], options, {}, a.isSmoothRing() && b.isSmoothRing());
    if (!blend.surface || blend.isPinched) return HasNoBlend;
    const bool isSmooth = blend.isWithin(options.tolerances) &&
                          MO_make_blend_plain(*blend.surface, command()->surfaces, joints, options);
    const char* name = first[0]->node() ? DAG_get_name(first[0]->node()) : nullptr;
    if (!show(surface, blend.surface.release(),
              name && *name ? (std::string(name) + "_blend").c_str() : "blend"))
        return HasNoBlend;
    return isSmooth ? 0 : IsNotSmooth;
}
