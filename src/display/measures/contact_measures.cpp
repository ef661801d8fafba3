/*
 * Keeps measures on contacts in step with the geometry they lie on. Beside each contact a ground
 * is stored, the domain of the surface and the middle of the line, from which followGeometry()
 * finds the line again after the parameters have changed. m_contacts and m_grounds share their
 * numbering, and the node and curve fields name the same things in the same order. Going over to
 * copies runs as commands, one for each contact, which swap the old contact with the new.
 */
#include "display/measures/contact_measures.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "application/tolerances.h"
#include "application/undo.h"
#include "construction/contacts/copied_contacts.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/copies/copied_places.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Point;

// On shells a contact keeps its trim edge, and isThere() later looks for that; on other nodes it
// leaves the edge before it is stored.
MoContact DISP_lasting_contact(MoContact contact) {
    if (contact.isValid() && !DAG_get_zq_shell(contact.node())) contact.leaveTrimEdge();
    return contact;
}

namespace {

// The kept edge may be gone, so its pointer is just compared with those of the edges that the node
// has now, and never followed.
bool isThere(const MoContact& contact) {
    const zq_tedge* sought = contact.contact().edge;
    if (contact.contact().type != MO_CmdContact::TrimEdge) return contact.hasPlace() && contact.isInDomain();
    bool isFound = false;
    zq_for_ring_edges(DAG_get_first_trim_region(contact.node()),
                      [&](const zq_tedge* edge) { isFound |= edge == sought; });
    return isFound;
}

std::array<double, 4> domainOf(const MoContact& contact) {
    std::array<double, 4> domain{};
    zq_domain(DAG_get_zq_surface(contact.node()), domain.data());
    return domain;
}
// A line at u = 0.3 that runs from 0 to 1 has its middle at (0.3, 0.5); for a line at v the two
// change places.
Point middleOf(const MoContact& contact) {
    const MO_CmdContact& line = contact.contact();
    const double along = (line.min + line.max) / 2;
    const bool isAtU = line.type == MO_CmdContact::AtU;
    return nurbs::pointAt(*DAG_get_zq_surface(contact.node()), isAtU ? line.value : along,
                          isAtU ? along : line.value);
}

/// The line in the parameters that the surface has now. They may have got another range, run the other way, or have changed
/// places: the line is where it was then. Where the surface has another shape, it keeps its share of the range.
MoContact followed(const MoContact& line, const std::array<double, 4>& before, const Point& middle) {
    std::optional<MoContact> usual;
    // Tries all eight ways the parameters may have changed, beginning with neither exchanged nor
    // turned. Several may fit, and then the first one is taken.
    for (const bool exchanged : {false, true})
        for (const bool turnedU : {false, true})
            for (const bool turnedV : {false, true}) {
                MoContact contact = line;
                std::array<double, 4> range = before;
                if (exchanged) {
                    contact.followExchange();
                    range = {before[1], before[0], before[3], before[2]};
                }
                // A range is u, v at the start, then u, v at the end. One that runs the other way
                // has these swapped: {0, 10, 1, 20} with u turned is {1, 10, 0, 20}.
                if (turnedU) std::swap(range[0], range[2]);
                if (turnedV) std::swap(range[1], range[3]);
                contact.followRange(range);
                // The middle was taken in space before the change, so it shows which candidate
                // still lies where the line was.
                if (distance(middleOf(contact), middle) < get_point_coincident_tol()) return contact;
                // Set in the first round, so it holds the line with nothing exchanged or turned,
                // and is there for the return below.
                if (!usual) usual = contact;
            }
    return *usual;
}

}  // namespace

// Other contacts get an empty ground. followGeometry() leaves them out by the same test, and never
// reads it.
DISP_ContactMeasure::Ground DISP_ContactMeasure::groundOf(const MoContact& contact) {
    if (!contact.contact().isLine() || !DAG_get_zq_surface(contact.node())) return {};
    return {domainOf(contact), middleOf(contact)};
}

DISP_ContactMeasure::DISP_ContactMeasure(std::vector<MoContact> contacts) {
    for (MoContact& contact : contacts) addContact(std::move(contact));
}
void DISP_ContactMeasure::addContact(MoContact contact) {
    m_contacts.push_back(DISP_lasting_contact(std::move(contact)));
    const MoContact& kept = m_contacts.back();
    m_grounds.push_back(groundOf(kept));
    // Reads the stored contact, as the argument has been moved from. The third contact, number 2,
    // becomes moreGrounds[0]; standOn() counts on this order.
    if (m_contacts.size() == 1)
        node = kept.node(), curve = kept.contact().curve;
    else if (m_contacts.size() == 2)
        otherNode = kept.node(), otherCurve = kept.contact().curve;
    else
        moreGrounds.push_back({kept.node(), kept.contact().curve});
}

bool DISP_ContactMeasure::followGeometry() {
    for (size_t i = 0; i < m_contacts.size(); ++i) {
        MoContact& contact = m_contacts[i];
        if (!contact.contact().isLine() || !DAG_get_zq_surface(contact.node())) continue;
        contact = followed(contact, m_grounds[i].domain, m_grounds[i].middle);
        // Taken anew from the line as it is now; with the old ground, the next call would apply
        // the same change again.
        m_grounds[i] = groundOf(contact);
    }
    return true;
}

void DISP_ContactMeasure::followTo(const Dag_node* from, Dag_node* to) {
    VO_Displayable::followTo(from, to);
    // The contacts name their nodes themselves, apart from the fields that the base class changes.
    for (MoContact& contact : m_contacts) contact.replaceNode(from, to);
}

/// Of one contact. What it lies on changes with it.
class DISP_ContactMeasure::GoOverCommand final : public qxHearthBase::ModelCommand<GoOverCommand> {
 public:
    GoOverCommand(qxUndo::Group* group, DISP_ContactMeasure* measure, size_t number, const MoContact& copy)
        : ModelCommand(group),
          m_measure(this, measure),
          m_grounds(this, {groundOf(measure->m_contacts[number]), groundOf(copy)}),
          m_number(number),
          m_other(copy) {}
    bool apply() override {
        // The contact and the fields that name its ground have to agree, so both change within
        // this one callback. The former contact is copied before it is overwritten and ends up in
        // m_other, so a second run restores it; that is why undo() can call apply().
        DISP_change_ground(m_measure, [this] {
            const MoContact before = m_measure->m_contacts[m_number];
            m_measure->setContact(m_number, m_other);
            standOn({m_other.node(), m_other.contact().curve});
            m_other = before;
        });
        return true;
    }
    bool undo() override { return apply(); }

 private:
    static PointGround groundOf(const MoContact& contact) {
        return {contact.instance(), contact.contact().curve};
    }
    void standOn(const DISP_Ground& ground) {
        if (m_number == 0)
            m_measure->node = ground.node, m_measure->curve = ground.curve;
        else if (m_number == 1)
            m_measure->otherNode = ground.node, m_measure->otherCurve = ground.curve;
        else
            m_measure->moreGrounds[m_number - 2] = ground;
    }

    qxHearthBase::Touched<DISP_ContactMeasure> m_measure;
    // The ground that is left and the one that is gone to, taken before the first swap.
    qxHearthBase::TouchedAll<std::vector<PointGround>> m_grounds;
    size_t m_number;
    MoContact m_other;
};

void DISP_ContactMeasure::goOverToCopies(const CopiedPlaces& copied) {
    for (size_t i = 0; i < m_contacts.size(); ++i)
        if (copied.have(m_contacts[i].instance()))
            qxHearthBase::runCommand<GoOverCommand>(this, i, MO_contact_on_copy(m_contacts[i], copied));
}

void DISP_measures_go_over_to_copies(const CopiedPlaces& copied) {
    // A measure may rest on several originals and come up for each. Contacts that went over
    // earlier are then asked about by the instance of their copy.
    for (const auto& [original, copy] : copied.copies)
        for (VO_Displayable* each : DISP_resting_on(original))
            if (auto* measure = dynamic_cast<DISP_ContactMeasure*>(each)) measure->goOverToCopies(copied);
}

void DISP_ContactMeasure::setContact(size_t i, const MoContact& contact) {
    m_contacts[i] = contact;
    // Without this, followGeometry() would look for the new line by the domain and middle of the
    // former one.
    m_grounds[i] = groundOf(contact);
}
// Contacts that are not valid are passed over and don't make the answer false; nor does a measure
// without contacts.
bool DISP_ContactMeasure::areThere() const {
    return std::ranges::all_of(
        m_contacts, [](const MoContact& contact) { return !contact.isValid() || isThere(contact); });
}
void DISP_ContactMeasure::clearCurves() {
    for (MoContact& contact : m_contacts) contact.clearCurves();
}
