/*
 * Moves cursors along linked control nodes, key points and curves on surface. A constructor lands
 * on the first item, or on null when there is none, and next() follows the links. It reads the
 * current item unchecked, so notAtEnd() has to be true before each step.
 */
#include "scene/walks/iterators.h"

#include "nurbs/records.h"
#include "scene/described/curve_attributes.h"

namespace {

zq_cnode* firstOf(zq_spline* spline, bool withOuterKnots) {
    if (!spline) return nullptr;
    return withOuterKnots ? startt_node(spline) : zq_first_cv_node(spline);
}

zq_snode* firstOf(zq_surface* surface, bool withOuterKnots) {
    zq_snode* corner = surface ? zq_corner_node(surface) : nullptr;
    return withOuterKnots ? startv_node(startu_node(corner)) : corner;
}

}  // namespace

TcIteratorZQSplineCV::TcIteratorZQSplineCV(zq_spline* spline, bool withOuterKnots)
    : m_cv(firstOf(spline, withOuterKnots)) {}

void TcIteratorZQSplineCV::next() {
    m_cv = m_cv->next;
}

// m_cv is set from m_row, which works because the class declares m_row first.
TcIteratorZQSurfaceCV::TcIteratorZQSurfaceCV(zq_surface* surface, bool withOuterKnots)
    : m_row(firstOf(surface, withOuterKnots)), m_cv(m_row) {}

void TcIteratorZQSurfaceCV::next() {
    m_cv = m_cv->nextv;
    if (!m_cv) m_cv = m_row = m_row->nextu;
}

TcIteratorNodeZQSplineCV::TcIteratorNodeZQSplineCV(Dag_node* node, bool withOuterKnots)
    : m_withOuterKnots(withOuterKnots) {
    const uint32_t type = DAG_get_type(node);
    if (type == DAG_CURVE || type == DAG_CURVE_2 || type == DAG_FACE) moveTo(DAG_get_spline_surface(node));
}

// Records without a spline, or with one that has no control points yet, are passed by.
void TcIteratorNodeZQSplineCV::moveTo(Spline_surface* ss) {
    // A null `ss` leaves m_cv untouched, so callers come here with m_cv already null; otherwise
    // the end would go unnoticed.
    m_ss = ss;
    while (m_ss && !(m_cv = firstOf(DAG_ss_get_zq_spline(m_ss), m_withOuterKnots))) m_ss = m_ss->next;
}

void TcIteratorNodeZQSplineCV::next() {
    m_cv = m_cv->next;
    if (!m_cv) moveTo(m_ss->next);
}

TcIteratorNodeCrvOnSrf::TcIteratorNodeCrvOnSrf(Dag_node* surfaceNode) {
    if (const Spline_surface* ss = DAG_get_spline_surface(surfaceNode)) m_curve = ss->curvesOnSurface;
}

TcIteratorNodeKeyPoint::TcIteratorNodeKeyPoint(Dag_node* node) {
    moveTo(MO_get_curve_attributes(node));
}

// Records without key points are passed by.
void TcIteratorNodeKeyPoint::moveTo(Attributes* record) {
    // With records of 0, 2 and 1 key points, the first call settles on the second record, and
    // next() calls again after its two. Past the last record both pointers are null.
    m_record = record;
    while (m_record && !m_record->keyPoints) m_record = m_record->next;
    m_keyPoint = m_record ? m_record->keyPoints : nullptr;
}

void TcIteratorNodeKeyPoint::next() {
    m_keyPoint = m_keyPoint->next;
    if (!m_keyPoint) moveTo(m_record->next);
}
