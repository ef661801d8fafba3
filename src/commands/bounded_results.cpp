#include "commands/bounded_results.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/linear/matrix.h"
#include "commands/beside.h"
#include "commands/commands.h"
#include "commands/moved_results.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/transforms.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/planar_face.h"

using qxLinear::AffineMatrix;

namespace {

/// From the world to the parameters of a flat result, as it lay to its inputs when it was shown. Their third coordinate is the height.
std::optional<AffineMatrix> wayOnto(const MO_Command& maker, Dag_node* result) {
    const zq_surface* const flat = DAG_get_zq_surface(result);
    qxLinear::Point origin;
    qxLinear::Vector u, v;
    double at[4];
    if (!flat || zq_eval2_1(flat->u.start(), flat->v.start(), flat, at, u.data(), v.data()) != 0) return {};
    qxLinear::Vector normal = cross(u, v);
    if (!normal.normalize()) return {};
    AffineMatrix plane;
    plane.setFrame(qxLinear::Point(at) - u * flat->u.start() - v * flat->v.start(), u, v, normal);
    const auto toOwn = MO_cmd_place_of_result(maker, result).worldMatrix().inverse(),
               toParameters = plane.inverse();
    const auto since = MO_cmd_step_since_shown(maker, result);
    const auto back = since ? since->inverse() : std::nullopt;
    if (!toOwn || !toParameters || !back) return {};
    return *toOwn * *back * *toParameters;
}

/// Each piece takes 1 of its parameter, so a corner keeps its place in it when others move. Null where it stays open.
ZqOwned<zq_spline> joined(const ResultBound& bound, const AffineMatrix& way) {
    std::vector<const zq_spline*> lines;
    for (const ResultBound::Piece& piece : bound.pieces) {
        zq_bs_chv_ln(piece.line.get(), double(lines.size()), double(lines.size() + 1));
        lines.push_back(piece.line.get());
    }
    auto rings = MO_closed_loops(lines, bound.gap);
    if (rings.size() != 1) return nullptr;
    ZqOwned<zq_spline> ring(rings[0].release());
    MO_transform_zq_spline(way, ring.get());
    for (int i = 0; i < ring->cvCount(); ++i) ring->cv(i)[2] = 0;
    zq_boxdel(ring.get());
    return ring;
}

/// Counter-clockwise, from the start of the eldest piece on. That has to be a corner: no edge may run on there.
ZqOwned<zq_spline> ringOf(ResultBound& bound, const AffineMatrix& way) {
    auto& pieces = bound.pieces;
    ZqOwned<zq_spline> ring = joined(bound, way);
    double up[3];
    if (!ring || !MO_outline_normal(*ring, up)) return nullptr;
    if (up[2] < 0) {
        for (const ResultBound::Piece& piece : pieces) zq_bs_rev_dir(piece.line.get());
        std::ranges::reverse(pieces);
        ring = joined(bound, way);
    }
    if (!ring || pieces.size() == 1) return ring;
    size_t first = 0;
    for (const double t : nurbs::kinks(ring.get(), ZQ_tol_parall)) {
        const auto piece = size_t(std::lround(t));
        const bool isJoint = std::abs(t - double(piece)) < ZQ_tol_knot && piece < pieces.size();
        if (isJoint && pieces[piece].number < pieces[first].number) first = piece;
    }
    if (first == 0) return ring;
    std::ranges::rotate(pieces, pieces.begin() + ptrdiff_t(first));
    return joined(bound, way);
}

}  // namespace

BoundCurves::BoundCurves(const MO_Command& maker, Dag_node* result) {
    const auto* const kind = dynamic_cast<const DrawsBounds*>(maker.object.get());
    std::vector<ResultBound> bounds = kind ? kind->boundsOf(result) : std::vector<ResultBound>();
    const auto way = bounds.empty() ? std::nullopt : wayOnto(maker, result);
    if (!way) return;
    for (ResultBound& bound : bounds) {
        const ZqOwned<zq_spline> ring = ringOf(bound, *way);
        if (!ring) continue;
        DAG_prepare_zq_spline(ring.get());
        MO_Curve_on_Surface* const curve = MO_cos_alloc(nullptr);
        MO_cos_set_spline(curve, ring.get());
        curve->flags = COS_INTERNAL | COS_TRIM_EDGE | COS_INSIDE_LEFT;
        curve->surfaceNode = result;  // who asks for its course gets that of the one that lies there
        MO_cos_set_number(curve,
                          std::ranges::min_element(bound.pieces, {}, &ResultBound::Piece::number)->number);
        m_curves.push_back(curve);
    }
}

BoundCurves::~BoundCurves() {
    for (MO_Curve_on_Surface* curve : m_curves) {
        curve->surfaceNode = nullptr;
        MO_cos_free(&curve);
    }
}
