#include "commands/fillets/blend_surface.h"

#include <algorithm>
#include <cmath>

#include "commands/commands.h"
#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "events/events.h"
#include "geometry/joint_neighbours.h"
#include "scene/item_kinds.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/fillets/surface_blends.h"

namespace {

const CommandRow row(BlendSurface::kNumber, kMakesSurfaces, makeCommand<BlendSurface>);

/// A picked chain by its length.
class Side {
 public:
    Side(const std::vector<Input<MoContact>>& contacts, const BlendSurface::Anchor& anchor, bool isReversed,
         double tolerance)
        : m_chain(contacts) {
        if (!m_chain.isComplete() || !(m_curve = m_chain.spaceCurve())) return;
        m_ways.emplace(*m_curve);
        const MoContact& picked = contacts[std::min<size_t>(anchor.contact, contacts.size() - 1)];
        const auto t = picked.arcLengthParameter(anchor.share, tolerance);
        const auto place = t ? picked.evaluateDerivatives(*t) : std::nullopt;
        const auto nearest = place ? m_chain.closestPoint(place->point) : std::nullopt;
        if (nearest) m_anchor = m_ways->shareAt(nearest->fraction);
        if (isReversed) {
            m_chain.reverse();
            m_curve = m_chain.spaceCurve();
            m_ways.emplace(*m_curve);
            m_anchor = 1 - m_anchor;
        }
    }

    explicit operator bool() const { return m_curve && m_ways->length() > 0; }
    bool isClosed() const { return m_chain.isClosedSmooth(); }
    double anchor() const { return m_anchor; }
    double at(double way) const { return m_ways->parameterAt(way * m_ways->length()); }
    double wayTo(double share) const { return m_ways->shareAt(share); }
    Joint joint() const { return chainAsNeighbour({m_chain.begin(), m_chain.end()}); }

 private:
    MoMultiContact m_chain;
    ZqOwned<zq_spline> m_curve;
    std::optional<RailWays> m_ways;
    double m_anchor = 0;
};

/// From 0 to 0, from one anchor to the other, from 1 to 1, and smooth in between.
double paired(double way, double from, double to) {
    const bool isInside = from > 0 && from < 1 && to > 0 && to < 1;
    return isInside ? way * to * (1 - from) / (from * (1 - to) + way * (to - from)) : way;
}
double inTurn(double way) {
    return way - std::floor(way);
}

/// The same joint, by other shares of it.
Joint passed(Joint joint, std::function<double(double)> shareAt, const std::function<double(double)>& back) {
    for (Crossing& crossing : joint.breaks) crossing.share = back(crossing.share);
    std::ranges::sort(joint.breaks, {}, &Crossing::share);
    joint.at = [at = std::move(joint.at), shareAt = std::move(shareAt)](double share, JointOrder order) {
        return at(shareAt(share), order);
    };
    return joint;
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
    const Side a(first, firstAnchor, isFirstReversed, tolerances.lines),
        b(second, secondAnchor, isSecondReversed, tolerances.lines);
    if (!a || !b) return IsApart;
    const bool isClosed = a.isClosed() && b.isClosed();
    const auto along = [&](const Side& side, double from, double to) {
        if (isClosed)
            return passed(
                side.joint(), [&side](double way) { return side.at(inTurn(way + side.anchor())); },
                [&side](double share) { return inTurn(side.wayTo(share) - side.anchor()); });
        return passed(
            side.joint(), [=, &side](double way) { return side.at(paired(way, from, to)); },
            [=, &side](double share) { return paired(side.wayTo(share), to, from); });
    };
    BlendOptions options;
    options.tolerances = tolerances.joint();
    SurfaceBlend blend = MS_blend_joints(along(a, a.anchor(), a.anchor()), along(b, a.anchor(), b.anchor()),
                                         options, {}, isClosed);
    if (!blend.surface) return HasNoBlend;
    MO_make_plain(blend.surface.get(), command()->surfaces, true);
    const char* name = first[0]->node() ? DAG_get_name(first[0]->node()) : nullptr;
    return show(surface, blend.surface.release(),
                name && *name ? (std::string(name) + "_blend").c_str() : "blend")
               ? 0
               : HasNoBlend;
}
