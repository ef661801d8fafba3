#include "commands/trim/window_pieces.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

#include "bodies/patchworks.h"
#include "commands/inputs.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/loose_ends.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/rings_in_parameters.h"

namespace {

struct Piece {
    MO_Curve_on_Surface* curve;
    UvEnds ends;
};
using Pieces = std::vector<Piece>;

Pieces piecesOn(const Dag_node* surface, const EndsOnSurface& ends) {
    Pieces pieces;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        const bool isThere = curve->spline && !MO_cos_is_internal(curve) && !DAG_is_curve_waiting(curve) &&
                             !DAG_stays_curve_behind(curve);
        if (!isThere) continue;
        const UvEnds its = MO_uv_ends_of(*curve->spline);
        if (ends.lengthOf(its) > 0) pieces.push_back({curve, its});
    }
    return pieces;
}

/// Those that hang together with the first ones.
void keepConnected(Pieces& all, size_t count, const EndsOnSurface& ends) {
    auto end = all.begin() + std::ptrdiff_t(count);
    for (auto piece = all.begin(); piece != end; ++piece)
        end = std::partition(end, all.end(), [&, its = piece->ends](const Piece& other) {
            return ends.doMeet(its, other.ends);
        });
    all.erase(end, all.end());
}

/// Which of them don't know what they enclose, though they close a ring.
void tellInsides(const Pieces& all) {
    std::vector<const zq_spline*> splines;
    for (const Piece& piece : all) splines.push_back(piece.curve->spline);
    for (const RingInPieces& ring : MO_rings_in_pieces(splines, {0, 0, 1}, HUGE_VAL)) {
        std::vector<const zq_spline*> its;
        for (const size_t number : ring.pieces) its.push_back(splines[number]);
        const std::vector<CosInside> insides = MO_insides_in_parameters(its);
        for (size_t i = 0; i < its.size(); ++i) {
            MO_Curve_on_Surface* const curve = all[ring.pieces[i]].curve;
            if (MO_cos_inside(curve) == CosInside::Unknown)
                MO_cos_set_sides(curve, {insides[i], MO_cos_sides(curve).wall});
        }
    }
}

/// They close something together. A trim that ended where further ones begin is cut along these as well.
void completeTrim(Dag_node* surface, const Pieces& all, const EndsOnSurface& ends) {
    const auto isCut = [](const Piece& piece) { return MO_cos_is_trim_boundary(piece.curve); };
    const auto isOpen = [&](const Piece& cut) {
        std::vector<UvEnds> its{cut.ends};
        for (const Piece& other : all)
            if (other.curve != cut.curve && isCut(other) && other.curve->trimStage == cut.curve->trimStage)
                its.push_back(other.ends);
        return isCut(cut) && (ends.isLoose(its, 0, 0) || ends.isLoose(its, 0, 1));
    };
    const auto open = std::ranges::find_if(all, isOpen);
    if (open == all.end()) return;
    const uint32_t stage = open->curve->trimStage;
    for (const Piece& piece : all) {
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
    const EndsOnSurface ends(*DAG_get_zq_surface(surface));
    Pieces all = piecesOn(surface, ends);
    const auto others = std::ranges::partition(all, isDrawn);
    if (others.begin() == all.begin()) return;
    keepConnected(all, size_t(others.begin() - all.begin()), ends);
    if (std::ranges::all_of(all, isDrawn)) return;  // the command knows that itself
    tellInsides(all);
    std::vector<UvEnds> its;
    for (const Piece& piece : all) its.push_back(piece.ends);
    for (size_t i = 0; i < all.size(); ++i)
        if (ends.isLoose(its, i, 0) || ends.isLoose(its, i, 1)) return;
    if (MO_trim_cmd_find(surface)) completeTrim(surface, all, ends);
}

void MO_let_stay_behind(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    for (const auto& output : drawn)
        if (output.value && output->surfaceNode && MO_cos_is_trim_boundary(output))
            DAG_let_curve_stay_behind(output, true);
}
