/*
 * Keeps checks of how two contacts on surfaces join, and keeps them valid while the geometry
 * changes. A check stores both contacts together with their grounds: the parameter range of the
 * surface and the middle of the line in space. After a change followGeometry uses these to find
 * the line again, and evaluate then measures the joint anew. The functions at the end create
 * checks and look them up, by their contacts, by a node or in the whole list.
 */
#include "display/continuity_checks.h"

#include <optional>
#include <utility>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using qxLinear::Point;

namespace {

/// Edges of trimmed surfaces go with every trim: what they run along stays. Those of shells are all that there is.
MoContact lasting(MoContact contact) {
    if (!DAG_get_zq_shell(contact.node())) contact.leaveTrimEdge();
    return contact;
}

bool isThere(const MoContact& contact) {
    // The edge may be gone by now, so its address is compared with those of the present edges and
    // never followed.
    const zq_tedge* sought = contact.contact().edge;
    if (contact.contact().type != MO_CmdContact::TrimEdge) return contact.hasPlace() && contact.isInDomain();
    bool isFound = false;
    zq_for_ring_edges(DAG_get_first_trim_region(contact.node()),
                      [&](const zq_tedge* edge) { isFound |= edge == sought; });
    return isFound;
}

std::array<double, 4> domainOf(const MoContact& contact) {
    // The order is start of U, start of V, end of U, end of V; followed relies on it when it swaps
    // entries.
    std::array<double, 4> domain{};
    zq_domain(DAG_get_zq_surface(contact.node()), domain.data());
    return domain;
}
Point middleOf(const MoContact& contact) {
    const MO_CmdContact& line = contact.contact();
    const double along = (line.min + line.max) / 2;
    // A line at a fixed U runs along V, so its value goes first; otherwise it goes second.
    const bool isAtU = line.type == MO_CmdContact::AtU;
    return nurbs::pointAt(*DAG_get_zq_surface(contact.node()), isAtU ? line.value : along,
                          isAtU ? along : line.value);
}

/// The line in the parameters that the surface has now. They may have got another range, run the other way, or have changed
/// places: the line is where it was then. Where the surface has another shape, it keeps its share of the range.
MoContact followed(const MoContact& line, const std::array<double, 4>& before, const Point& middle) {
    // Eight combinations are tried, and the first that puts the middle back where it was wins. The
    // first of all changes neither places nor directions, and is what remains if none fits.
    std::optional<MoContact> usual;
    for (const bool exchanged : {false, true})
        for (const bool turnedU : {false, true})
            for (const bool turnedV : {false, true}) {
                MoContact contact = line;
                std::array<double, 4> range = before;
                if (exchanged) {
                    contact.followExchange();
                    range = {before[1], before[0], before[3], before[2]};
                }
                // Swapping start and end tells the contact that the range ran the other way. A
                // line at 0.25 of 0 to 1 goes to 0.5 in a range of 0 to 2, or to 1.5 if it was
                // turned.
                if (turnedU) std::swap(range[0], range[2]);
                if (turnedV) std::swap(range[1], range[3]);
                contact.followRange(range);
                if (distance(middleOf(contact), middle) < get_point_coincident_tol()) return contact;
                if (!usual) usual = contact;
            }
    return *usual;
}

}  // namespace

DISP_ContinuityCheck::DISP_ContinuityCheck(const MoContact& first, const MoContact& second,
                                           const MS_CheckSettings& settings)
    : settings(settings), m_contacts{lasting(first), lasting(second)} {
    // The curves are read from the stored contacts, since leaving a trim edge may change what the
    // contact refers to.
    node = first.node(), otherNode = second.node();
    curve = m_contacts[0].contact().curve, otherCurve = m_contacts[1].contact().curve;
    // Has to be recorded now: once the surface has changed, its former range and the former place
    // of the line can't be found out any more.
    for (const int i : {0, 1}) m_grounds[i] = {domainOf(m_contacts[i]), middleOf(m_contacts[i])};
}

bool DISP_ContinuityCheck::followGeometry() {
    for (const int i : {0, 1}) {
        MoContact& contact = m_contacts[i];
        if (!contact.contact().isLine() || !DAG_get_zq_surface(contact.node())) continue;
        contact = followed(contact, m_grounds[i].domain, m_grounds[i].middle);
        // Renewed after the old values have been used, so that the next change is compared with
        // the present state.
        m_grounds[i] = {domainOf(contact), middleOf(contact)};
    }
    return true;
}

void DISP_ContinuityCheck::followTo(const Dag_node* from, Dag_node* to) {
    VO_Displayable::followTo(from, to);
    // Both contacts are asked, for the two may lie on the same node.
    for (MoContact& contact : m_contacts) contact.replaceNode(from, to);
}

void DISP_ContinuityCheck::evaluate() {
    // Cleared first, so that a check whose contact has gone shows no old results. It isn't
    // removed, and gets results again if the contact is back at a later call.
    m_results.clear();
    if (!isThere(m_contacts[0]) || !isThere(m_contacts[1])) return;
    // Curves that were derived before the change must not be measured again.
    for (MoContact& contact : m_contacts) contact.clearCurves();
    m_results = MS_check_joint(m_contacts[0], m_contacts[1], settings);
}

std::unique_ptr<DISP_ContinuityCheck> DISP_create_continuity_check(const MoContact& first,
                                                                   const MoContact& second,
                                                                   const MS_CheckSettings& settings) {
    for (const MoContact* contact : {&first, &second})
        if (!contact->node() || !contact->isOnSurface()) return nullptr;
    auto check = std::make_unique<DISP_ContinuityCheck>(first, second, settings);
    // The check comes back with its results, but in no list yet: the caller owns it.
    check->evaluate();
    return check;
}

DISP_ContinuityCheck* DISP_find_continuity_check(const MoContact& first, const MoContact& second) {
    // Checks store their contacts in this form, so a trim edge has to be converted before it can
    // match.
    const MoContact a = lasting(first), b = lasting(second);
    for (DISP_ContinuityCheck* check : DISP_continuity_checks(first.node())) {
        const auto& [own, other] = check->contacts();
        // The order of the two doesn't matter: a check of A with B is also found for B with A.
        if ((own.sameRecord(&a) && other.sameRecord(&b)) || (own.sameRecord(&b) && other.sameRecord(&a)))
            return check;
    }
    return nullptr;
}

std::vector<DISP_ContinuityCheck*> DISP_continuity_checks(const Dag_node* node) {
    std::vector<DISP_ContinuityCheck*> found;
    for (VO_Displayable* each : DISP_resting_on(node))
        if (each->kind() == DISP_CONTINUITY_CHECK) found.push_back(static_cast<DISP_ContinuityCheck*>(each));
    return found;
}
std::vector<DISP_ContinuityCheck*> DISP_all_continuity_checks() {
    std::vector<DISP_ContinuityCheck*> found;
    if (const DisplayableList* list = VO_getDisplayableList())
        for (const auto& each : list->all)
            if (each->kind() == DISP_CONTINUITY_CHECK && !(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO))
                found.push_back(static_cast<DISP_ContinuityCheck*>(each.get()));
    return found;
}
