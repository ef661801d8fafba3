#include "api/curves/splines.h"

#include <algorithm>

#include "api/curves/numbers.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/forms.h"
#include "scene/geometry.h"
#include "shapes/matrices.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"

namespace api {

curveFormType formOf(zq_spline* spline) {
    if (zq_get_form_bs(spline) == ZQ_FORM_PERIODIC) return kPeriodic;
    if (!spline || spline->cvCount() < 2) return kOpen;
    return equivalentPoint4(spline->cv(0), spline->cv(spline->cvCount() - 1)) ? kClosed : kOpen;
}

int vertexCount(const Spline_surface* curve) {
    const zq_spline* spline = DAG_ss_get_zq_spline(curve);
    if (!spline) return 0;
    if (spline->form == ZQ_FORM_PERIODIC) return spline->spans;
    const bool endsInFirst = DAG_get_type(curve->node) == DAG_FACE;
    return spline->cvCount() - endsInFirst;
}

const double* unaffectedPosition(zq_spline* spline, int i) {
    // Only vertices that somebody has asked for can be in a cluster.
    const double* kept = spline->nodes ? MO_unmoved_position(kCurveCVItem, zq_cv_node(spline, i)) : nullptr;
    return kept ? kept : spline->cv(i);
}

int vertexIndex(const Spline_surface* curve, const zq_cnode* vertex) {
    const int i = vertex && vertex->spline == DAG_ss_get_zq_spline(curve) ? zq_cv_index(vertex) : -1;
    return i < vertexCount(curve) ? i : -1;
}

namespace {

template <class Write>
void forSameVertices(const Spline_surface* curve, const zq_spline* spline, int i, Write write) {
    const int count = vertexCount(curve);
    for (int same = i % count; same < spline->cvCount(); same += count) write(same);
}

}  // namespace

void setVertex(const Spline_surface* curve, zq_spline* spline, int i, const double position[4]) {
    forSameVertices(curve, spline, i, [&](int same) { std::copy_n(position, 4, spline->cv(same)); });
}

void setUnaffectedVertex(const Spline_surface* curve, zq_spline* spline, int i, const double position[4]) {
    forSameVertices(curve, spline, i, [&](int same) {
        std::copy_n(position, 4, const_cast<double*>(unaffectedPosition(spline, same)));
    });
}

void transformed(const double* position, const double (*matrix)[4], double* out) {
    std::copy_n(position, 4, out);
    GM_trans_Pw(matrix, out);
}

VoCurve* curveCopyFromZQSpline(const zq_spline* spline) {
    if (!spline) return nullptr;
    zq_spline* copy = zq_bs_copy(spline);
    DAG_prepare_zq_spline(copy);
    Spline_surface* record = DAG_ss_alloc();
    record->geometry = copy;
    VoCurve* curve = VoFriend::constructCurve(record);
    VoCurveNode node;
    if (node.create(curve) == kSuccess) return curve;
    DAG_free_spline_surface(nullptr, record);
    delete curve;
    return nullptr;
}

}  // namespace api
