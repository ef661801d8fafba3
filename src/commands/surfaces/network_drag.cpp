/*
 * Moves the free curves of a net along with the one that users drag. The constructor gathers the
 * curves and sets up the solver once; each `follow()` then reads the dragged curve anew, solves in
 * world space and writes the other free curves back to their nodes.
 */
#include "commands/surfaces/network_drag.h"

#include <algorithm>

#include "geometry/transforms.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"

NetworkDrag::NetworkDrag(const CurveNet& net, const Dag_node* dragged) {
    std::vector<const zq_spline*> curves;
    std::vector<char> isHeld;
    for (const auto* list : {&net.curves, &net.tangents, &net.creases})
        for (const MoContact& contact : *list) m_curves.push_back(contact);
    // Has to come before any numbering: `curves`, `isHeld`, `m_dragged` and the solver's results
    // all share the indices of `m_curves`.
    std::erase_if(m_curves, [](const MoContact& curve) { return !curve.xyzCurve(true); });
    for (const MoContact& curve : m_curves) {
        curves.push_back(curve.xyzCurve(true));
        isHeld.push_back(curve.contact().type != MO_CmdContact::FreeCurve);
    }
    m_dragged = std::ranges::find(m_curves, dragged, &MoContact::node) - m_curves.begin();
    // Without a solver `follow()` returns false.
    if (m_dragged == m_curves.size() || isHeld[m_dragged]) return;
    m_drag = std::make_unique<DraggedCurve>(curves, isHeld, m_dragged, net.tolerances.gap);
}

bool NetworkDrag::follow() {
    if (!m_drag || !*m_drag) return false;
    MoContact& dragged = m_curves[m_dragged];
    const size_t count = dragged.xyzCurve(true)->cvs.size();
    dragged.clearCurves();
    const zq_spline* now = dragged.xyzCurve(true);
    // The solver was set up for the old number of CVs.
    if (!now || now->cvs.size() != count) return false;
    std::vector<double> points;
    // Three coordinates each, so 4 CVs give 12 numbers.
    for (int i = 0; i < now->cvCount(); ++i) points.insert(points.end(), now->cv(i), now->cv(i) + 3);
    const auto& all = m_drag->drag(points);
    for (size_t i = 0; i < m_curves.size(); ++i) {
        const MO_CmdContact& contact = m_curves[i].contact();
        if (i == m_dragged || contact.type != MO_CmdContact::FreeCurve) continue;
        Dag_node* const node = m_curves[i].node();
        double toNode[4][4];
        MO_get_true_inverse_global_matrix(node, toNode, true);
        // The transform changes its curve in place, and the solver still owns this one.
        zq_spline* curve = zq_copy(all[i].get());
        MO_transform_zq_spline(toNode, curve);
        DAG_replace_zq_spline_n(node, contact.curveNumber, curve);
    }
    return true;
}
