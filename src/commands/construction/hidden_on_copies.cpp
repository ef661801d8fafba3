#include "commands/construction/hidden_on_copies.h"

#include <utility>

#include "commands/surfaces/parted_copies.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"

static std::vector<Dag_node*> nodesBelow(Dag_node* copy) {
    std::vector<Dag_node*> nodes;
    for (DagWalker below(copy); below.notAtEnd(); below.next())
        if (below.current() != copy) nodes.push_back(below.current());
    return nodes;
}

/// Soles that have come out of a plate and are back in it are no longer hidden: nothing is left of them there.
static bool isGone(const Dag_node* node) {
    return DAG_get_disp_invisible(node) || DAG_is_trimmed_away(node);
}

void HiddenOnCopies::note(Dag_node* copy) {
    const std::vector<Dag_node*> nodes = nodesBelow(copy);
    if (!std::exchange(m_isAnyNoted, true)) m_areSeen.resize(nodes.size());
    if (nodes.size() != m_areSeen.size()) return m_areSeen.clear();  // users have changed some of them
    for (size_t i = 0; i < nodes.size(); ++i)
        if (!isGone(nodes[i]))
            m_areSeen[i].isShown = true;
        else if (!MO_is_beyond_sheet(nodes[i]))
            m_areSeen[i].isHidden = true;
}

void HiddenOnCopies::applyTo(Dag_node* further) const {
    const std::vector<Dag_node*> nodes = nodesBelow(further);
    if (nodes.size() != m_areSeen.size()) return;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (const bool isHidden = m_areSeen[i].isHidden && !m_areSeen[i].isShown;
            isHidden != isGone(nodes[i]))
            DAG_set_disp_invisible(nodes[i], isHidden);
}
