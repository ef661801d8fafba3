#include "commands/construction/shortened_surface.h"

#include <cmath>

#include "application/tolerances.h"
#include "geometry/edits/reshape.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "shapes/offsets/calm_extension.h"

namespace {

bool haveTheSameEdge(const zq_surface& a, const zq_surface& b, int edge) {
    const ZqOwned<zq_spline> first(zq_bs_srf_e(&a, edge)), second(zq_bs_srf_e(&b, edge));
    if (!first || !second) return false;  // its knots fall
    const auto at = [](const zq_spline& curve, double share) {
        return nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share));
    };
    constexpr int kPlaces = 10;
    for (int i = 0; i <= kPlaces; ++i)
        if (distance(at(*first, double(i) / kPlaces), at(*second, double(i) / kPlaces)) >
            2 * get_crv_fit_tolerance())
            return false;
    return true;
}

/// What trims a surface stands by its parameters.
void keepRangeOf(const zq_surface& former, zq_surface& surface) {
    zq_srf_reparamU(&surface, former.u.start(), former.u.end());
    zq_srf_reparamV(&surface, former.v.start(), former.v.end());
}

}  // namespace

void MO_lengthen_surface(zq_surface& surface, bool inV, double share) {
    const zq_surface::Direction& along = inV ? surface.v : surface.u;
    if (along.form != ZQ_FORM_OPEN) return;
    const double from = along.start(), to = along.end(), more = share * (to - from);
    MS_extend_calmly(surface, inV, false, from - more);
    MS_extend_calmly(surface, inV, true, to + more);
}

void ShortenedSurface::takeOver() {
    const zq_surface* now = DAG_get_zq_surface(whose);
    if (!now || (m_whole && m_trimmed && haveTheSameEdge(*now, *m_trimmed, m_edge))) return;
    m_whole = ZqOwned<zq_surface>(zq_copy(now)), m_trimmed = {}, m_line = {};
}

ZqOwned<zq_surface> ShortenedSurface::inWorld(const DagNodeInstance& instance) const {
    if (!m_whole) return nullptr;
    ZqOwned<zq_surface> whole(zq_copy(m_whole.get()));
    double matrix[4][4];
    instance.worldMatrixArray(matrix);
    zq_transform(whole.get(), matrix);
    return whole;
}

bool ShortenedSurface::shorten(const CornerCut& cut, const JointDeviation& tolerances, double growth) {
    if (!m_whole) return false;
    if (m_trimmed && m_line && MO_is_same_shape(*m_line, *cut.line)) return true;
    const ZqOwned<zq_surface> whole(zq_copy(m_whole.get()));
    const zq_surface::Direction& along = cut.runsInV ? whole->v : whole->u;
    const double from = along.start(), to = along.end();
    if (growth > 0)
        MS_extend_calmly(*whole, cut.runsInV, cut.atEnd,
                         cut.atEnd ? to + growth * (to - from) : from - growth * (to - from));
    ZqOwned<zq_surface> part = MS_shortened_to_corner(*whole, cut, tolerances);
    if (!part) return false;
    keepRangeOf(*DAG_get_zq_surface(whose), *part);
    m_trimmed = ZqOwned<zq_surface>(zq_copy(part.get())),
    m_line = ZqOwned<zq_spline>(zq_copy(cut.line.get()));
    m_edge = cut.runsInV ? (cut.atEnd ? 2 : 0) : cut.atEnd ? 1 : 3;
    MO_reshape_surface(whose, *part);
    return true;
}

void ShortenedSurface::restore() {
    takeOver();
    if (m_whole && m_trimmed) {
        const ZqOwned<zq_surface> back(zq_copy(m_whole.get()));
        MO_reshape_surface(whose, *back);
    }
    m_trimmed = {}, m_line = {};
}

/// Its parameters may have other names by now: the next run cuts anew.
void ShortenedSurface::follow(const NewParameters& now) {
    m_whole = now.shape(m_whole), m_trimmed = now.shape(m_trimmed);
    m_line = {}, m_edge = now.edge(m_edge);
}
