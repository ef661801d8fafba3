// Contacts end to end, which a command treats as one input curve: a rail, a profile or a boundary that was picked piece by
// piece. The parameters of its pieces follow each other; a fraction says how far along all of them a place lies.
#pragma once
#include <optional>
#include <ranges>
#include <span>
#include <vector>

#include "construction/contacts/contact.h"
#include "nurbs/build.h"

/// A value, which owns its contacts. What it knows of their curves holds until `rebuildCurves` or `clearCurves`.
class MoMultiContact {
 public:
    using Continuity = MoContact::Continuity;

    MoMultiContact() = default;
    /// Contacts in any order, as the inputs of a command: `MoMultiContact chain(rails);`
    template <std::ranges::forward_range Contacts>
    explicit MoMultiContact(const Contacts& contacts, Continuity wanted = {.normals = true}) {
        std::vector<MoContact> copies;
        for (const MoContact& contact : contacts) copies.push_back(contact);
        build(std::move(copies), wanted);
    }

    size_t count() const { return m_contacts.size(); }
    bool empty() const { return m_contacts.empty(); }
    const MoContact& operator[](size_t index) const { return m_contacts[index]; }
    const MoContact& back() const { return m_contacts.back(); }
    auto begin() const { return m_contacts.begin(); }
    auto end() const { return m_contacts.end(); }
    bool operator==(const MoMultiContact& other) const { return m_contacts == other.m_contacts; }

    // ---- Putting it together. Where two contacts join, the parameter runs on at the same speed.

    /// At the end, as it is.
    void append(MoContact contact);
    /// Where it joins the chain, turned round as needed: at the start if it can, else at the end. False, and no change, when
    /// it joins neither.
    bool add(MoContact contact, Continuity wanted = {});
    /// Chains them from the first one on, which keeps its direction; a closed chain begins with it. What doesn't join
    /// follows as it is. True when all join.
    bool build(std::vector<MoContact> contacts, Continuity wanted = {.normals = true});
    /// Empty afterwards unless all join. For `lasting` see MoContact.
    bool addItems(std::span<const qxDMD::PickItem> items, bool lasting = false, Continuity wanted = {});

    void reverse();
    void rebuildCurves();  ///< from the scene as it is now
    void clearCurves();
    void clear() { *this = {}; }

    // ---- Questions

    bool isValid() const;     ///< it has contacts, and all are valid
    bool isComplete() const;  ///< and what they touch is there
    bool isContinuous(Continuity wanted = {}) const;
    bool isSmooth() const;  ///< no two contacts meet at a corner
    bool isClosed() const;
    bool isClosedSmooth() const;
    bool anyBoundary() const;
    bool anyFreeCurve() const;
    bool anyOnSurface() const;
    bool containsNode(const Dag_node* node) const;
    /// The same place, whichever way it runs there.
    std::optional<size_t> indexOf(const MoContact& contact) const;
    std::vector<qxDMD::PickItem> toPickItems() const;
    void dump() const;

    // ---- Along the chain, in the world. Nothing beyond its ends.

    double totalParameterLength() const;
    void normalizeParameter();  ///< to a total of 1

    struct Place {
        size_t index;  ///< of the contact; of the earlier one at a joint
        double t;      ///< its own parameter
    };
    std::optional<Place> placeAt(double fraction) const;
    std::optional<qxLinear::Point> pointAtFraction(double fraction) const;
    std::optional<qxLinear::Point> uvPointAtFraction(double fraction) const;
    struct Frame {
        qxLinear::Point point;
        qxLinear::Vector tangent;  ///< as long as the parameter is fast
        qxLinear::Vector normal;   ///< the surface's, 0 where there is none
        size_t index;
    };
    std::optional<Frame> evaluateFrame(double fraction) const;
    /// Which share of the chain's length lies before the place.
    std::optional<double> lengthFractionAt(double fraction, double tolerance) const;
    struct Nearest {
        qxLinear::Point point;
        double fraction;
        double distance;
    };
    /// Of places equally near, one on the earliest contact.
    std::optional<Nearest> closestPoint(const qxLinear::Point& point) const;

    // ---- As one curve, over 0 to 1. Null where two contacts don't meet.

    ZqOwned<zq_spline> spaceCurve() const;
    /// In the parameters of the surface that all of them lie on.
    ZqOwned<zq_spline> uvCurve() const;
    /// Null unless all lie on it.
    const zq_surface* commonSurface() const;

 private:
    static void draw(const std::vector<MoContact>& contacts);
    const std::vector<double>& ends() const;

    std::vector<MoContact> m_contacts;
    mutable std::vector<double>
        m_ends;  ///< where in the chain's parameter each contact ends, once somebody asked
};

/// Curves that join are one chain, wherever they stand in the list. One that has closed takes no more.
std::vector<MoMultiContact> MO_contact_chains(std::vector<MoContact> contacts);
template <std::ranges::forward_range Contacts>
std::vector<MoMultiContact> MO_contact_chains(const Contacts& contacts) {
    return MO_contact_chains(
        std::vector<MoContact>(std::ranges::begin(contacts), std::ranges::end(contacts)));
}
