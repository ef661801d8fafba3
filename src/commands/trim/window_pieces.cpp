#include "commands/trim/window_pieces.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "bodies/patchworks.h"
#include "commands/inputs.h"
#include "commands/trim/trim_surface.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/chains/curve_ends.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/rings_in_parameters.h"

using qxLinear::Point;

namespace {

struct Piece {
    MO_Curve_on_Surface* curve;
    MC_CurveEnds ends;
    double length;  ///< from end to end
};

/// In the surface's parameters, as all below.
bool doMeet(const Piece& a, const Point& end, const Piece& b) {
    constexpr double kNear = 0.01;  // of the shorter one: each is fitted by itself
    const double near = kNear * std::min(a.length, b.length);
    return distance(end, b.ends[0]) <= near || distance(end, b.ends[1]) <= near;
}

std::vector<Piece> piecesOn(const Dag_node* surface) {
    std::vector<Piece> pieces;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        if (MO_cos_is_internal(curve) || !curve->spline || DAG_is_curve_waiting(curve) ||
            DAG_stays_curve_behind(curve))
            continue;
        MC_CurveEnds ends = MC_ends_of(curve->spline);
        for (Point& end : ends) end[2] = 0;
        if (const double length = distance(ends[0], ends[1]); length > 0)
            pieces.push_back({curve, ends, length});
    }
    return pieces;
}

/// Those that hang together with the drawn ones.
std::vector<Piece> hangingTogether(std::vector<Piece> all, auto isDrawn) {
    auto end = std::partition(all.begin(), all.end(), isDrawn);
    for (auto piece = all.begin(); piece != end; ++piece)
        end = std::partition(end, all.end(), [&, its = *piece](const Piece& other) {
            return doMeet(its, its.ends[0], other) || doMeet(its, its.ends[1], other);
        });
    all.erase(end, all.end());
    return all;
}

/// Some of the ring bounds a trim, and ended where a further piece begins.
void completeTrim(Dag_node* surface, std::span<const Piece> ring, std::span<const Piece> all) {
    const auto isCut = [](const Piece& piece) { return MO_cos_is_trim_boundary(piece.curve); };
    const auto goesOn = [&](const Piece& cut) {
        return std::ranges::any_of(cut.ends, [&](const Point& end) {
            return std::ranges::none_of(all, [&](const Piece& other) {
                return other.curve != cut.curve && isCut(other) &&
                       other.curve->trimStage == cut.curve->trimStage && doMeet(cut, end, other);
            });
        });
    };
    const auto open =
        std::ranges::find_if(ring, [&](const Piece& piece) { return isCut(piece) && goesOn(piece); });
    if (open == ring.end()) return;
    const uint32_t stage = open->curve->trimStage;
    for (const Piece& piece : ring) {
        if (isCut(piece)) continue;
        DAG_let_curve_wait(piece.curve, true);  // an undo takes it out again
        DAG_let_curve_join_trim(piece.curve, stage);
    }
    MO_trim_cmd_ensure(surface);
}

}  // namespace

void MO_close_windows(Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    if (qxDMD::MultiSurfacePatch::find(surface)) return;  // the trims of the whole know better
    const auto isDrawn = [&](const Piece& piece) {
        return std::ranges::find(drawn, piece.curve, &Output<MO_Curve_on_Surface*>::value) != drawn.end();
    };
    std::vector<Piece> all = piecesOn(surface);
    if (std::ranges::none_of(all, isDrawn)) return;
    all = hangingTogether(std::move(all), isDrawn);
    if (std::ranges::all_of(all, isDrawn)) return;  // the command knows that itself
    std::vector<const zq_spline*> splines;
    for (const Piece& piece : all) splines.push_back(piece.curve->spline);
    for (const RingInPieces& found : MO_rings_in_pieces(splines, {0, 0, 1}, HUGE_VAL)) {
        std::vector<Piece> ring;
        std::vector<const zq_spline*> its;
        for (const size_t number : found.pieces) ring.push_back(all[number]), its.push_back(splines[number]);
        if (std::ranges::none_of(ring, isDrawn)) continue;
        const std::vector<CosInside> insides = MO_insides_in_parameters(its);
        for (size_t i = 0; i < ring.size(); ++i)
            if (CosSides sides = MO_cos_sides(ring[i].curve); sides.inside == CosInside::Unknown) {
                sides.inside = insides[i];
                MO_cos_set_sides(ring[i].curve, sides);
            }
        if (MO_trim_cmd_find(surface)) completeTrim(surface, ring, all);
    }
}

void MO_let_stay_behind(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    for (const auto& output : drawn)
        if (output.value && output->surfaceNode && MO_cos_is_trim_boundary(output))
            DAG_let_curve_stay_behind(output, true);
}
