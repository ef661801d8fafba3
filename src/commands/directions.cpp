#include "commands/directions.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "commands/history.h"
#include "commands/moved_results.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/described/attribute_edits.h"
#include "scene/hanging/hung_values.h"
#include "scene/shapes/geometry.h"

namespace {

template <class Turn>
void forEachTurn(const Dag_node* node, Turn turn) {
    const Hanger* hanger = DAG_find_hanger(node, HL_REVERSED_SURFACE);
    if (!hanger) return;
    const Turns& turns = *static_cast<const Turns*>(hanger->data);
    if (turns.swap) turn(UvChange::Swap);
    if (turns.reverseU) turn(UvChange::ReverseU);
    if (turns.reverseV) turn(UvChange::ReverseV);
}

void addTurn(Dag_node* node, UvChange change) {
    const auto* standing = DAG_record_on<Turns>(node, HL_REVERSED_SURFACE);
    Turns turns = standing ? *standing : Turns();
    turns.add(change);
    MO_hang_value(node, HL_REVERSED_SURFACE, turns != Turns() ? std::optional(turns) : std::nullopt);
}

bool liesOn(const zq_surface& surface, const zq_surface& other) {
    constexpr double kNear = 1e-3;
    const zq_mmbox& box = *zq_box(&surface);
    const double near = kNear * zq_v_dist(box.min, box.max, 3);
    const nurbs::SurfaceSearch search(&other);
    return std::ranges::all_of(std::array{0.1, 0.4, 0.8}, [&](double share) {
        const qxLinear::Point place =
            nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), share),
                           std::lerp(surface.v.start(), surface.v.end(), share));
        nurbs::SurfacePoint next;
        return search.closest(place.data(), next) && next.distance <= near;
    });
}

}  // namespace

void MO_cmd_turn_ground(Dag_node* node, const Turns& turns) {
    if (turns.swap) mo_srf_node_reverse_dir(node, UvChange::Swap);
    if (turns.reverseU) mo_srf_node_reverse_dir(node, UvChange::ReverseU);
    if (turns.reverseV) mo_srf_node_reverse_dir(node, UvChange::ReverseV);
}

void MO_cmd_turn_like(Dag_node* node, const zq_surface& made) {
    const zq_surface* shown = DAG_get_zq_surface(node);
    if (!nurbs::isSound(shown) || !nurbs::isSound(&made)) return;
    Turns turns = PlacesOver(*shown).turnsTo(PlacesOver(made), nullptr);
    // From an edge that stays it may go the other way now. There it looks the same, and is another one.
    if (turns != Turns() && MO_corners_left(*shown, made, {}) > MO_corners_left(*shown, made, turns)) return;
    // A ring may begin elsewhere now.
    if (turns == Turns() && nurbs::UvDomain(made).closesAnywhere() && liesOn(*shown, made))
        turns = MO_turns_in_place(*shown, made).value_or(Turns());
    MO_cmd_turn_ground(node, turns);
}

void MO_cmd_turn_like(Dag_node* node, const zq_spline& made) {
    if (PlacesOver(*DAG_get_zq_spline(node)).turnsTo(PlacesOver(made), nullptr).reverseU)
        MO_reverse_curve(DAG_get_spline_surface(node));
}

void MO_cmd_turn_ground_like(Dag_node* node, const zq_surface& drawn) {
    const Spline_surface* record = DAG_get_spline_surface(node);
    const zq_surface* shown = DAG_get_zq_surface(node);
    if (!shown || !(record->curvesOnSurface || record->trimInfo)) return;
    if (nurbs::isSound(shown) && nurbs::isSound(&drawn))
        MO_cmd_turn_ground(node, MO_turns_in_place(*shown, drawn).value_or(Turns()));
}

bool MO_cmd_turn_back(Dag_node* result, const Turns& turns, zq_surface& made) {
    if (turns == Turns()) return false;
    const auto turn = [&](UvChange change) { MO_turn_surface(&made, change), addTurn(result, change); };
    if (turns.reverseV) turn(UvChange::ReverseV);
    if (turns.reverseU) turn(UvChange::ReverseU);
    if (turns.swap) turn(UvChange::Swap);
    return true;
}

bool MO_cmd_turn_back(Dag_node* result, const Turns& turns, zq_spline& made) {
    if (turns == Turns()) return false;
    zq_bs_dir_rev(&made);
    addTurn(result, UvChange::ReverseU);
    return true;
}

void MO_cmd_record_node_direction(Dag_node* node, UvChange change) {
    MO_cmd_forget_former_stand(node);
    bool isMade = false;
    for (const Dag_node* result = node; result;
         result = DAG_get_parent(result))  // it may lie in a copied group
        for (const MO_Command* maker : MO_cmd_users(result, NodeUse::Made)) {
            if (maker->isActing()) return;  // its next result comes out so by itself
            isMade = true;
        }
    if (!isMade) return;
    addTurn(node, change);
    MO_cmd_turn_as_made(node, change);
}

void MO_cmd_restore_direction(const Dag_node* node, zq_spline* made) {
    forEachTurn(node, [=](UvChange) { zq_bs_dir_rev(made); });
}

void MO_cmd_restore_direction(const Dag_node* node, zq_surface* made) {
    forEachTurn(node, [=](UvChange change) { MO_turn_surface(made, change); });
}

void MO_cmd_restore_direction(const Dag_node* node, Spline_surface* made) {
    forEachTurn(node, [=](UvChange change) { MO_turn_surface(made, change); });
}

bool MO_cmd_is_turned(const Dag_node* node) {
    return DAG_find_hanger(node, HL_REVERSED_SURFACE);
}

void MO_cmd_take_direction(const Dag_node* from, Dag_node* to) {
    const auto* const turns = DAG_record_on<Turns>(from, HL_REVERSED_SURFACE);
    if (!turns) return;
    if (DAG_get_zq_surface(to))
        MO_cmd_turn_ground(to, *turns);
    else if (DAG_get_zq_spline(to))
        MO_reverse_curve(DAG_get_spline_surface(to));
    MO_hang_value(to, HL_REVERSED_SURFACE, std::optional(*turns));
}

qxLinear::AffineMatrix MO_cmd_given_direction(const Dag_node* node) {
    qxLinear::AffineMatrix map;
    double d[4];
    if (zq_domain(DAG_get_zq_surface(node), d) != 0) return map;
    forEachTurn(node,
                [&](UvChange change) { map = map * MO_uv_change_matrix(change, d[0] + d[2], d[1] + d[3]); });
    return map;
}

void MO_cmd_restore_direction(const Dag_node* node, zq_face* faces) {
    if (MO_cmd_is_turned(node)) MO_trim_faces_remap_uv(faces, MO_cmd_given_direction(node));
}
