#include "construction/contacts/contact_chain.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_map>
#include <utility>

#include "application/tolerances.h"
#include "base/report.h"
#include "construction/contacts/pick_item.h"
#include "construction/cross_sections.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/chains/curve_ends.h"

using qxLinear::Point;

namespace {

void joinTo(MoContact::End end, const MoContact::Joint& joint, MoContact& added) {
    added.scaleParameter(joint.ratio);
    if (joint.of == end) added.reverse();
    added.setJoined(true);
}

}  // namespace

// ---- Putting it together

void MoMultiContact::append(MoContact contact) {
    contact.resetScale();
    m_contacts.push_back(std::move(contact));
    m_ends.clear();
}

bool MoMultiContact::add(MoContact contact, Continuity wanted) {
    contact.resetScale();
    if (!contact.xyzCurve(true)) {
        rptError("contact has no curve\n");
        return false;
    }
    if (empty()) {
        append(std::move(contact));
        return true;
    }
    for (const MoContact::End end : {MoContact::Start, MoContact::Last}) {
        const auto at = end == MoContact::Start ? m_contacts.begin() : m_contacts.end() - 1;
        const auto joint = at->connects(end, contact, wanted);
        if (!joint) continue;
        joinTo(end, *joint, contact);
        at->setJoined(true);
        m_contacts.insert(at + end, std::move(contact));
        m_ends.clear();
        return true;
    }
    return false;
}

/// Those on one surface share its copy, or a hundred edges of a large one would each have their own.
void MoMultiContact::draw(const std::vector<MoContact>& contacts) {
    std::unordered_map<const Dag_node*, const MoContact*> lenders;
    for (const MoContact& contact : contacts)
        contact.drawWith(*lenders.emplace(contact.node(), &contact).first->second);
}

static bool meetOverSeam(const MoContact& a, MoContact::End endOfA, const MoContact& b,
                         MoContact::End endOfB) {
    if (!a.isOnSurface() || !b.isOnSurface() || a.node() != b.node()) return false;
    double uv[2][3] = {}, domain[4];
    const auto find = [](const MoContact& contact, MoContact::End end, double* place) {
        const zq_spline* curve = contact.uvCurve();
        return curve &&
               zq_eval_bs_0(end == MoContact::Start ? curve->start() : curve->end(), curve, place) == 0;
    };
    if (!find(a, endOfA, uv[0]) || !find(b, endOfB, uv[1]) || zq_domain(a.surface(true), domain) != 0)
        return false;
    const auto leaps = [&](int i) { return std::abs(uv[0][i] - uv[1][i]) > (domain[i + 2] - domain[i]) / 2; };
    return leaps(0) || leaps(1);
}

/// Of a ring whose pieces are offered one after the other, round after round, until all have a place: where the last one lies.
static size_t lastOfRing(const MC_Chain& ring) {
    using Turn = std::pair<int, int>;  // the round, and the piece
    size_t front = ring.size(), back = 0;
    Turn atFront, atBack;
    const auto next = [](const Turn& turn, int piece) {
        return Turn(turn.first + (piece < turn.second), piece);
    };
    while (back + 2 < front) {
        const Turn before = next(atFront, ring[front - 1].piece), behind = next(atBack, ring[back + 1].piece);
        if (before < behind)
            --front, atFront = before;
        else
            ++back, atBack = behind;
    }
    return front - 1;
}

bool MoMultiContact::build(std::vector<MoContact> contacts, Continuity wanted) {
    clear();
    std::vector<size_t> drawn;  // which have a curve that others can join
    std::vector<MC_CurveEnds> ends;
    draw(contacts);
    for (MoContact& contact : contacts) {
        contact.resetScale();
        const auto start = contact.evaluateEnd(MoContact::Start), last = contact.evaluateEnd(MoContact::Last);
        if (start && last) {
            drawn.push_back(&contact - contacts.data());
            ends.push_back({start->point, last->point});
        } else {
            rptError("contact has no curve\n");
        }
    }
    const auto mayMeet = [&](int piece, int end, int other, int otherEnd) {
        return contacts[drawn[piece]]
            .joinsAt(MoContact::End(end), contacts[drawn[other]], MoContact::End(otherEnd), wanted)
            .has_value();
    };
    auto chains = MC_find_chains(ends, get_max_continuity_gap(), true, mayMeet);

    // What could join either end goes to the front, as it does when they are added; but not over a seam, where parameters leap.
    if (!chains.empty() && chains.front().size() > 1 && chains.front().front().piece == 0) {
        MC_Chain& chain = chains.front();
        const MC_Link &from = chain.front(), &to = chain.back();
        const auto start = MoContact::End(from.reversed), last = MoContact::End(!to.reversed);
        const MoContact &first = contacts[drawn[from.piece]], &closing = contacts[drawn[to.piece]];
        if (distance(ends[from.piece][start], ends[to.piece][last]) <= get_max_continuity_gap() &&
            closing.joinsAt(last, first, start, wanted) && !meetOverSeam(first, start, closing, last))
            std::ranges::rotate(chain, chain.begin() + lastOfRing(chain));
    }

    std::vector<char> isTaken(contacts.size(), 0);
    size_t first = 0;
    if (!chains.empty())
        for (const MC_Link& link : chains.front()) {
            if (link.piece == 0) first = count();
            MoContact& contact = contacts[drawn[link.piece]];
            if (link.reversed) contact.reverse();
            isTaken[drawn[link.piece]] = 1;
            m_contacts.push_back(std::move(contact));
        }
    // Each takes on the speed of its neighbour towards the first.
    const auto follow = [this](size_t neighbour, MoContact::End end, size_t added) {
        const auto joint = m_contacts[neighbour].joinsAt(end, m_contacts[added], MoContact::End(1 - end), {});
        if (joint) m_contacts[added].scaleParameter(joint->ratio);
        m_contacts[neighbour].setJoined(true), m_contacts[added].setJoined(true);
    };
    for (size_t i = first + 1; i < count(); ++i) follow(i - 1, MoContact::Last, i);
    for (size_t i = first; i-- > 0;) follow(i + 1, MoContact::Start, i);

    const bool areAllJoined = count() == contacts.size();
    for (size_t i = 0; i < contacts.size(); ++i)
        if (!isTaken[i]) m_contacts.push_back(std::move(contacts[i]));
    return areAllJoined;
}

bool MoMultiContact::addItems(std::span<const qxDMD::PickItem> items, bool lasting, Continuity wanted) {
    std::vector<MoContact> contacts;
    for (const qxDMD::PickItem& item : items) {
        XSection* const section = item.asCrossSection();
        if (!section) contacts.emplace_back(item, lasting);
        const size_t curves = section ? section->computeSections().size() : 0;
        for (size_t i = 0; i < curves; ++i) contacts.emplace_back(section, static_cast<int>(i));
    }
    const bool areAllJoined = !items.empty() && build(std::move(contacts), wanted);
    if (!areAllJoined) clear();
    return areAllJoined;
}

void MoMultiContact::reverse() {
    std::ranges::reverse(m_contacts);
    for (MoContact& contact : m_contacts) contact.reverse();
    m_ends.clear();
}

void MoMultiContact::rebuildCurves() {
    clearCurves();
    draw(m_contacts);
}

void MoMultiContact::clearCurves() {
    for (MoContact& contact : m_contacts) contact.clearCurves();
    m_ends.clear();
}

// ---- Questions

bool MoMultiContact::isValid() const {
    return !empty() && std::ranges::all_of(m_contacts, &MoContact::isValid);
}
bool MoMultiContact::isComplete() const {
    return !empty() && std::ranges::all_of(m_contacts, &MoContact::hasPlace);
}
bool MoMultiContact::anyBoundary() const {
    return std::ranges::any_of(m_contacts, &MoContact::isBoundary);
}
bool MoMultiContact::anyFreeCurve() const {
    return std::ranges::any_of(m_contacts, &MoContact::isFreeCurve);
}
bool MoMultiContact::anyOnSurface() const {
    return std::ranges::any_of(m_contacts, &MoContact::isOnSurface);
}
bool MoMultiContact::containsNode(const Dag_node* node) const {
    return node && std::ranges::find(m_contacts, node, &MoContact::node) != end();
}

bool MoMultiContact::isContinuous(Continuity wanted) const {
    for (size_t i = 1; i < count(); ++i)
        if (!m_contacts[i - 1].joinsAt(MoContact::Last, m_contacts[i], MoContact::Start, wanted))
            return false;
    return true;
}

bool MoMultiContact::isSmooth() const {
    for (size_t i = 1; i < count(); ++i) {
        const MoContact &before = m_contacts[i - 1], &after = m_contacts[i];
        if (before.joinsAt(MoContact::Last, after, MoContact::Start, {}) &&
            !before.joinsAt(MoContact::Last, after, MoContact::Start, {.tangents = true}))
            return false;
    }
    return !empty();
}

std::optional<size_t> MoMultiContact::indexOf(const MoContact& contact) const {
    const auto found =
        std::ranges::find_if(m_contacts, [&](const MoContact& own) { return own.sameRecord(&contact); });
    return found == end() ? std::nullopt : std::optional<size_t>(found - begin());
}

std::vector<qxDMD::PickItem> MoMultiContact::toPickItems() const {
    std::vector<qxDMD::PickItem> items;
    for (const MoContact& contact : m_contacts) items.emplace_back(contact);
    return items;
}

void MoMultiContact::dump() const {
    rptError("MoMultiContact\n");
    for (const MoContact& contact : m_contacts) contact.dump();
    rptError("--------------\n");
}

namespace {

/// With the places of its ends: most of many don't lie near each other, and need no closer look. None without a curve.
struct LooseContact {
    MoContact contact;
    std::vector<Point> ends;

    explicit LooseContact(MoContact its) : contact(std::move(its)) {
        const auto range = contact.domain();
        if (range)
            for (const double t : {range->from, range->to})
                ends.push_back(contact.evaluateDerivatives(t)->point);
    }
    bool isNear(const std::vector<Point>& places) const {
        const double gap = get_max_continuity_gap();
        return std::ranges::any_of(places, [&](const Point& place) {
            return std::ranges::any_of(ends, [&](const Point& end) { return distance(place, end) < gap; });
        });
    }
};

}  // namespace

std::vector<MoMultiContact> MO_contact_chains(std::vector<MoContact> contacts) {
    std::vector<LooseContact> loose(std::make_move_iterator(contacts.begin()),
                                    std::make_move_iterator(contacts.end()));
    std::vector<MoMultiContact> chains;
    while (!loose.empty()) {
        MoMultiContact& chain = chains.emplace_back();
        std::vector<Point> ends = std::move(loose.front().ends);
        chain.append(std::move(loose.front().contact));
        loose.erase(loose.begin());
        const auto joins = [&](const LooseContact& its) {
            if (!its.isNear(ends) || chain.isClosed() || !chain.add(its.contact)) return false;
            ends.insert(ends.end(), its.ends.begin(), its.ends.end());
            return true;
        };
        while (std::erase_if(loose, joins) > 0) {
        }
    }
    // Neighbours join without what a trim has left between them: it is no longer than they may be apart.
    const auto isCrumb = [&](const MoMultiContact& chain) {
        const zq_spline* const curve = chain.count() == 1 ? chain[0].xyzCurve(true) : nullptr;
        return curve && zq_len_bs(curve, get_max_continuity_gap()) < get_max_continuity_gap();
    };
    if (!std::ranges::all_of(chains, isCrumb)) std::erase_if(chains, isCrumb);
    return chains;
}
