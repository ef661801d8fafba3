// Checks that stay with two surfaces and tell how well they meet. Whoever checks a model makes them, and programs read them.
#pragma once
#include <vector>

#include "construction/contacts/joint_check.h"
#include "display/measures/contact_measures.h"
#include "display/measures/joint_limits.h"

class DISP_ContinuityCheck final : public DISP_ContactMeasure {
 public:
    DISP_ContinuityCheck(const MoContact& first, const MoContact& second, const MS_CheckSettings& settings);

    DISP_Kind kind() const override { return DISP_CONTINUITY_CHECK; }
    const char* kindName() const override { return "Surface continuity check"; }

    /// As the surfaces were when it looked last.
    const std::vector<MS_CheckResult>& results() const { return m_results; }
    /// In what that place fails, and in what any does: bits of DISP_JointFault.
    uint32_t faultsAt(const MS_CheckResult& result) const;
    uint32_t faults() const;
    /// Looks again. An edge that has gone leaves no results.
    void evaluate();

    MS_CheckSettings settings;  ///< for the next time
    DISP_JointLimits limits;

 private:
    std::vector<MS_CheckResult> m_results;
};

/// With its results, not in the list yet. Null unless both contacts lie on surfaces.
std::unique_ptr<DISP_ContinuityCheck> DISP_create_continuity_check(const MoContact& first,
                                                                   const MoContact& second,
                                                                   const MS_CheckSettings& settings = {});
/// Between the same places, whichever is the first. Null when there is none.
DISP_ContinuityCheck* DISP_find_continuity_check(const MoContact& first, const MoContact& second);

/// Those of a node, and of the current scene, in the order of the list.
std::vector<DISP_ContinuityCheck*> DISP_continuity_checks(const Dag_node* node);
std::vector<DISP_ContinuityCheck*> DISP_all_continuity_checks();
