// Splines of trim edges, for the wrappers that show them. Each is made once and kept until its edge is deleted.
#include "api/core/classes.h"
#include "api/core/friend.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "shapes/chains/pieces.h"

// Owns its splines through plain pointers: nothing but the functions below frees them, so an entry
// and its spline have to go together.
VoPtrTable* VoUniverse::trimCurveTable = new VoPtrTable;

VoPtrTable* VoFriend::getVoUniverseTrimCurveTable() {
    // Null when memory runs out, which is why the callers test the table before they use it.
    if (!VoUniverse::trimCurveTable) VoUniverse::trimCurveTable = new (std::nothrow) VoPtrTable;
    return VoUniverse::trimCurveTable;
}

namespace {

/// The table takes the spline over.
bool keep(zq_tedge* edge, zq_spline* spline) {
    VoPtrTable* table = VoFriend::getVoUniverseTrimCurveTable();
    zq_set_form_bs(spline);
    zq_boxdel(spline);
    // False means that the table didn't take the spline; the caller still owns it and has to free
    // it.
    return table && table->insert(edge, spline) == kSuccess;
}

}  // namespace

zq_spline* VoFriend::createSplineOnTEdge(zq_tedge* edge) {
    VoPtrTable* table = getVoUniverseTrimCurveTable();
    if (!edge || !table) return nullptr;
    void* known = nullptr;
    // A second call for the same edge gives the same spline, which stays the table's and mustn't
    // be freed by the caller.
    if (table->find(edge, known) == kSuccess) return static_cast<zq_spline*>(known);

    zq_spline* spline = MC_merge_to_single_bspline(edge->pedge);
    if (spline && !keep(edge, spline)) zq_db_bs(&spline);
    return spline;
}

VoStatusCode VoFriend::deleteSplineOnTEdge(const zq_tedge* edge) {
    VoPtrTable* table = getVoUniverseTrimCurveTable();
    void* known = nullptr;
    if (!table || !table->used() || table->find(edge, known) != kSuccess) return kNotFound;
    auto* spline = static_cast<zq_spline*>(known);
    // The spline is freed and its entry dropped together; an entry left behind would hand a freed
    // spline to the next createSplineOnTEdge().
    zq_db_bs(&spline);
    return table->remove(edge);
}

zq_spline* VoFriend::splineOf(const VoTrimCurve* curve) {
    return createSplineOnTEdge(behind<zq_tedge>(curve));
}

void VoFriend::setSplinePtr(const VoTrimCurve* curve, zq_spline* spline) {
    zq_tedge* edge = behind<zq_tedge>(curve);
    if (!edge || !spline) return;
    // The old spline is freed first, so the new one mustn't be the one already kept for this edge.
    deleteSplineOnTEdge(edge);
    if (!keep(edge, spline)) zq_db_bs(&spline);
}
