// The gap between two groups of surfaces along a chain of curves, as between a door and its frame.
#pragma once
#include "construction/contacts/contact_chain.h"
#include "display/measures/contact_measures.h"
#include "nurbs/distances/gaps.h"

class DISP_GapCheck final : public DISP_ContactMeasure {
 public:
    using Group = std::vector<Dag_node*>;
    DISP_GapCheck(const Group& first, const Group& second, const std::vector<MoContact>& chain);

    DISP_Kind kind() const override { return DISP_GAP_CHECK; }
    const char* kindName() const override { return "GapCheck"; }
    void follow() override;
    void followTo(const Dag_node* from, Dag_node* to) override;

    /// In the order of the chain, for those of its places at which there is one.
    const std::vector<nurbs::Extreme>& gaps() const;
    const nurbs::Extreme* least() const;  ///< null without any
    const nurbs::Extreme* most() const;
    const Group& group(int i) const { return m_groups[i]; }

    struct Settings {
        int32_t samples = 100;    ///< held between 2 and 2000
        double reach = 0;         ///< the farthest that a place may lie from the chain. 0: any
        double from = 0, to = 1;  ///< the part of the chain, as shares of its length
        double scale = 1;         ///< at which gaps are drawn
        bool operator==(const Settings&) const = default;
    };
    const Settings& settings() const { return m_settings; }
    void set(Settings settings);

    template <class Io>
    void fields(Io& io) {
        io("samples", m_settings.samples, Range(2, 2000));
        io("reach", m_settings.reach, AtLeast(0));
        io("from", m_settings.from, Range(0, 1));
        io("to", m_settings.to, Range(0, 1));
        io("scale", m_settings.scale);
    }

 private:
    Group m_groups[2];
    Settings m_settings;
    std::vector<nurbs::Extreme> m_gaps;
};
/// Null where there is no gap to measure.
std::unique_ptr<DISP_GapCheck> DISP_create_gap_check(const DISP_GapCheck::Group& first,
                                                     const DISP_GapCheck::Group& second,
                                                     const std::vector<MoContact>& chain,
                                                     const DISP_GapCheck::Settings& settings = {});
