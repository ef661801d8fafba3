#include "display/measures/gap_check.h"

#include <algorithm>
#include <cmath>

#include "display/measures/world_shapes.h"
#include "nurbs/curves/measure.h"
#include "scene/shapes/geometry.h"

DISP_GapCheck::DISP_GapCheck(const Group& first, const Group& second, const std::vector<MoContact>& chain)
    : DISP_ContactMeasure(chain), m_groups{first, second} {
    for (const Group& group : m_groups)
        for (Dag_node* each : group) moreGrounds.push_back({each});
}

void DISP_GapCheck::followTo(const Dag_node* from, Dag_node* to) {
    DISP_ContactMeasure::followTo(from, to);
    for (Group& group : m_groups) std::ranges::replace(group, const_cast<Dag_node*>(from), to);
}

void DISP_GapCheck::follow() {
    m_gaps.clear();
    clearCurves();
    if (!areThere()) return;
    const ZqOwned<zq_spline> chain = MoMultiContact(contacts(), {}).spaceCurve();
    if (!chain) return;
    constexpr double kLengths = 1e-3;  // they only say where the places are
    std::vector<double> places(m_settings.samples);
    for (int i = 0; i < m_settings.samples; ++i) {
        const double share = std::lerp(m_settings.from, m_settings.to, double(i) / (m_settings.samples - 1));
        places[i] = std::lerp(chain->start(), chain->end(), share);
        zq_crvp_fract_bs(chain.get(), share, kLengths, nullptr, &places[i]);
    }
    // The nearest of all pairs that there are of both groups
    const nurbs::GapRules rules{.reach = m_settings.reach > 0 ? m_settings.reach : HUGE_VAL};
    std::vector<std::optional<nurbs::Extreme>> nearest(places.size());
    std::vector<DISP_WorldShape> others;
    for (const Dag_node* each : m_groups[1]) others.emplace_back(each);
    for (const Dag_node* each : m_groups[0]) {
        const DISP_WorldShape shape(each);
        for (const DISP_WorldShape& other : others) {
            if (!shape.measured() || !other.measured()) continue;
            const auto found = nurbs::gapsAlong(*shape.measured(), *other.measured(), *chain, places, rules);
            for (size_t i = 0; i < found.size(); ++i)
                if (found[i] && (!nearest[i] || found[i]->distance < nearest[i]->distance))
                    nearest[i] = found[i];
        }
    }
    for (const auto& gap : nearest)
        if (gap) m_gaps.push_back(*gap);
}

const std::vector<nurbs::Extreme>& DISP_GapCheck::gaps() const {
    DISP_settle(this);
    return m_gaps;
}
const nurbs::Extreme* DISP_GapCheck::least() const {
    const auto found = std::ranges::min_element(gaps(), {}, &nurbs::Extreme::distance);
    return found == m_gaps.end() ? nullptr : &*found;
}
const nurbs::Extreme* DISP_GapCheck::most() const {
    const auto found = std::ranges::max_element(gaps(), {}, &nurbs::Extreme::distance);
    return found == m_gaps.end() ? nullptr : &*found;
}

void DISP_GapCheck::set(Settings settings) {
    settings.samples = std::clamp(settings.samples, 2, 2000);
    settings.from = std::clamp(settings.from, 0.0, 1.0),
    settings.to = std::clamp(settings.to, settings.from, 1.0);
    if (settings == m_settings) return;
    m_settings = settings;
    DISP_changed(this);
}

std::unique_ptr<DISP_GapCheck> DISP_create_gap_check(const DISP_GapCheck::Group& first,
                                                     const DISP_GapCheck::Group& second,
                                                     const std::vector<MoContact>& chain,
                                                     const DISP_GapCheck::Settings& settings) {
    const auto isThere = [](const MoContact& contact) { return contact.node() && contact.hasPlace(); };
    if (chain.empty() || !std::ranges::all_of(chain, isThere)) return nullptr;
    auto check = std::make_unique<DISP_GapCheck>(first, second, chain);
    check->set(settings);
    return check->gaps().empty() ? nullptr : std::move(check);
}
