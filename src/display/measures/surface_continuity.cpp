/*
 * Makes, refreshes and finds checks of how two contacts on surfaces meet. A check keeps the
 * results of its last evaluation, and its faults are worked out from them and the limits on each
 * call, so new limits count at once while new settings wait for the next evaluation. Lookups go
 * through what rests on a node or through the scene's list, and hand out plain pointers that the
 * caller does not own.
 */
#include "display/measures/surface_continuity.h"

#include "universe/universe.h"

DISP_ContinuityCheck::DISP_ContinuityCheck(const MoContact& first, const MoContact& second,
                                           const MS_CheckSettings& settings)
    : DISP_ContactMeasure({first, second}), settings(settings) {}

void DISP_ContinuityCheck::evaluate() {
    // Emptied before the test, so that a joint that has gone leaves no stale results behind.
    m_results.clear();
    if (!areThere()) return;
    clearCurves();
    m_results = MS_check_joint(contacts()[0], contacts()[1], settings);
}

uint32_t DISP_ContinuityCheck::faultsAt(const MS_CheckResult& result) const {
    return limits.faultsOf(result.gap, result.angle, result.curvature);
}
uint32_t DISP_ContinuityCheck::faults() const {
    uint32_t all = 0;
    for (const MS_CheckResult& result : m_results) all |= faultsAt(result);
    return all;
}

std::unique_ptr<DISP_ContinuityCheck> DISP_create_continuity_check(const MoContact& first,
                                                                   const MoContact& second,
                                                                   const MS_CheckSettings& settings) {
    // Tested before anything is built, as evaluation takes both contacts to lie on surfaces.
    for (const MoContact* contact : {&first, &second})
        if (!contact->node() || !contact->isOnSurface()) return nullptr;
    auto check = std::make_unique<DISP_ContinuityCheck>(first, second, settings);
    check->evaluate();
    return check;
}

DISP_ContinuityCheck* DISP_find_continuity_check(const MoContact& first, const MoContact& second) {
    // Records are compared in their lasting form, and in both orders: a check made from B to A is
    // also found for A and B.
    const MoContact a = DISP_lasting_contact(first), b = DISP_lasting_contact(second);
    for (DISP_ContinuityCheck* check : DISP_continuity_checks(first.node())) {
        const MoContact &own = check->contacts()[0], &other = check->contacts()[1];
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
    // Stays empty without a list; checks hidden by an undoable deletion are passed over.
    std::vector<DISP_ContinuityCheck*> found;
    if (const DisplayableList* list = VO_getDisplayableList())
        for (const auto& each : list->all)
            if (each->kind() == DISP_CONTINUITY_CHECK && !(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO))
                found.push_back(static_cast<DISP_ContinuityCheck*>(each.get()));
    return found;
}
