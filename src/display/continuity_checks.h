// Checks that stay with two surfaces and tell how well they meet. Whoever checks a model makes them, and programs read them.
#pragma once
#include <array>
#include <vector>

#include "construction/contacts/joint_check.h"
#include "display/entities/displayables.h"

class DISP_ContinuityCheck final : public VO_Displayable {
 public:
    DISP_ContinuityCheck(const MoContact& first, const MoContact& second, const MS_CheckSettings& settings);

    DISP_Kind kind() const override { return DISP_CONTINUITY_CHECK; }
    const char* kindName() const override { return "Surface continuity check"; }
    bool position(double[3]) const override { return false; }
    bool followGeometry() override;
    void followTo(const Dag_node* from, Dag_node* to) override;

    const std::array<MoContact, 2>& contacts() const { return m_contacts; }
    /// As the surfaces were when it looked last.
    const std::vector<MS_CheckResult>& results() const { return m_results; }
    /// Looks again. An edge that has gone leaves no results.
    void evaluate();

    MS_CheckSettings settings;  ///< for the next time

 private:
    std::array<MoContact, 2> m_contacts;
    /// Of a surface, so that lines of constant u or v follow it.
    struct Ground {
        std::array<double, 4> domain{};
        qxLinear::Point middle;  ///< of the line, in the node's own space
    };
    std::array<Ground, 2> m_grounds;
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
