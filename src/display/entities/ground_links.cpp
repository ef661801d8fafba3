#include "display/entities/ground_links.h"

#include <utility>

#include "display/entities/displayables.h"

DISP_GroundLinks::DISP_GroundLinks(Dependent& reader, const VO_Displayable* displayable)
    : m_reader(reader), m_displayable(displayable) {
    renew();
}

void DISP_GroundLinks::renew() {
    if (std::exchange(m_version, DISP_grounds_version()) == m_version) return;
    m_links.clear();
    for (const Dag_node* node : DISP_ground_nodes(m_displayable))
        m_links.emplace_front(m_reader, DependenceLink::ComesBehind, node);
    for (const MO_Curve_on_Surface* curve : DISP_ground_curves(m_displayable))
        m_links.emplace_front(m_reader, DependenceLink::ComesBehind, curve);
}
