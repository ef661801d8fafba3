#include "shapes/regions/parameter_map.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"

using nurbs::directionOf;

ParameterMap::ParameterMap(const zq_surface* surface)
    : m_before(zq_srf_copy(surface), [](zq_surface* copy) { zq_delete(&copy); }) {}
ParameterMap::~ParameterMap() = default;

void ParameterMap::setAfter(const zq_surface* surface) {
    m_after = surface;
}

/// Outside the domain the first and the last span go on.
ParameterMap::Stretch ParameterMap::stretchAt(bool v, double parameter) const {
    const zq_surface::Direction &from = directionOf(*m_before, v), &to = directionOf(*m_after, v);
    const auto first = from.knots.begin() + from.degree - 1, last = first + from.spans;
    auto next = std::upper_bound(first, last, parameter);
    if (next == first) next = std::upper_bound(first, last, *first);
    if (next == last) next = std::lower_bound(first, last, *last);
    const auto i = next - from.knots.begin();
    const double factor = (to.knots[i] - to.knots[i - 1]) / (from.knots[i] - from.knots[i - 1]);
    return {factor, to.knots[i] - factor * from.knots[i]};
}

void ParameterMap::apply(double& u, double& v) const {
    const Stretch inU = stretchAt(false, u), inV = stretchAt(true, v);
    u = inU.factor * u + inU.offset;
    v = inV.factor * v + inV.offset;
}

void ParameterMap::apply(zq_spline* spline) const {
    if (!spline || spline->spans < 1) return;
    zq_curve* pieces = zq_crv_bs(zq_bs_copy(spline));
    if (pieces->first->form == ZQ_FORM_PERIODIC) zq_bs_mek(pieces->first);
    zq_crv_uv_knots_at_srf_knots(pieces, m_before.get(), 2);
    zq_bs_Bez_spans(pieces->first);
    const zq_spline& bezier = *pieces->first;
    zq_spline* mapped = zq_bs_copy(&bezier);
    for (int span = 0; span < bezier.spans; ++span) {
        const double from = bezier.knots[bezier.degree - 1 + span], to = bezier.knots[bezier.degree + span];
        double middle[5];
        if (!(from < to) || zq_eval_bs_0((from + to) / 2, &bezier, middle) != 0) continue;
        for (const int c : {0, 1}) {
            const Stretch stretch = stretchAt(c, middle[c]);
            for (int i = span; i <= span + bezier.degree; ++i) {
                const double weight = bezier.weight(i);
                mapped->cv(i)[c] = stretch.factor * bezier.cv(i)[c] + stretch.offset * weight;
            }
        }
    }
    zq_bs_transfer(&mapped, spline);
    zq_delete(&pieces);
    zq_boxdel(spline);
}

void ParameterMap::apply(zq_face* faces) const {
    zq_for_ring(faces, [this](zq_face* face) {
        if (face->surface != m_after) return;
        zq_for_ring(face->outer, [this](zq_boundary* boundary) {
            zq_for_ring(boundary->first, [this](zq_tedge* edge) {
                zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                            [this](zq_spline* piece) { apply(piece); });
                zq_boxdel(edge->pedge);
            });
            zq_boxdel(boundary);
        });
    });
}
