#include "commands/construction/hidden_on_copies.h"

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
    if (!m_isAnyNoted)
        for (const Dag_node* node : nodes) m_areHidden.emplace_back(isGone(node));
    m_isAnyNoted = true;
    if (nodes.size() != m_areHidden.size()) return m_areHidden.clear();  // users have changed some of them
    for (size_t i = 0; i < nodes.size(); ++i)
        if (m_areHidden[i] != isGone(nodes[i])) m_areHidden[i].reset();
}

void HiddenOnCopies::applyTo(Dag_node* further) const {
    const std::vector<Dag_node*> nodes = nodesBelow(further);
    if (nodes.size() != m_areHidden.size()) return;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (m_areHidden[i] && *m_areHidden[i] != isGone(nodes[i]))
            DAG_set_disp_invisible(nodes[i], *m_areHidden[i]);
}
