#include "commands/moved_results.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <optional>

#include "application/undo.h"
#include "commands/beside.h"
#include "commands/commands.h"
#include "commands/directions.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/registry.h"
#include "construction/blends/blend_curves.h"
#include "construction/blends/blend_moves.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/described/attribute_edits.h"
#include "scene/flags.h"
#include "scene/hanging/hung_values.h"
#include "scene/look/render_info.h"
#include "scene/places/drawn_space.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix, qxLinear::Vector;

namespace {

/// From the space that the result was drawn in to that of the input, as they lay when it was shown last.
AffineMatrix toInput(const Dag_node* result) {
    return MO_hung_matrix(result, HL_TO_FIRST_INPUT);
}

/// How a result lay to the first input. One hangs on it where it didn't go along with that: others may follow one by one, as into a
/// mirrored group, and then all of it has. Files don't keep it.
struct Stand {
    AffineMatrix toInput, toOwn;  ///< from the space that it was drawn in
    PlacesOver places;            ///< in its own
};

bool isMirror(const AffineMatrix& matrix) {
    return matrix.det3x3() < 0;
}

/// One was the other before the step, but for its size and what a fit makes of it. What stayed as it was, such as an upright wall on a line
/// that turns a little, has not taken it. A flat one that faces its mirror image runs as that does: then it is where it lies that tells.
bool hasTaken(const AffineMatrix& step, const PlacesOver& before, const PlacesOver& now) {
    constexpr double kSameWay = 0.9, kAlike = 1e-6;
    const AffineMatrix still;
    const double taken = before.agreement(step, now), stayed = before.agreement(still, now);
    if (taken < kSameWay || taken < stayed - kAlike) return false;
    return !isMirror(step) || taken > stayed + kAlike ||
           before.farFrom(now, step) <= before.farFrom(now, still) + ZQ_tol_dist;
}

bool turnsOrMirrors(const AffineMatrix& step) {
    constexpr double kStill = 1e-9;
    return std::ranges::any_of(std::array{Vector(1, 0, 0), Vector(0, 1, 0), Vector(0, 0, 1)},
                               [&](const Vector& axis) {
                                   const Vector now = axis * step;
                                   return dot(axis, now) < (1 - kStill) * now.length();
                               });
}

/// All of it, as where the whole car is shifted. A part may go with one of several inputs.
bool hasShifted(const AffineMatrix& step, const PlacesOver& before, const PlacesOver& now) {
    constexpr double kBesideStep = 1e-3;
    const double way = before.farFrom(now, AffineMatrix());
    return before.farFrom(now, step) <= std::max(kBesideStep * way, ZQ_tol_dist);
}

/// The first input was a mirror image of what was drawn when the result was shown last.
bool wasMadeInMirror(const Dag_node* result) {
    return DAG_find_hanger(result, HL_MADE_IN_MIRROR);
}

void notePlace(Dag_node* result, const AffineMatrix& toWorld, const AffineMatrix& input) {
    const auto toDrawnInput = input.inverse();
    if (!toDrawnInput) return;  // it is pressed flat
    if (wasMadeInMirror(result) != isMirror(input))
        MO_hang_value(result, HL_MADE_IN_MIRROR, isMirror(input) ? std::optional<int32_t>(1) : std::nullopt);
    const AffineMatrix now = MO_drawn_to_own(result) * toWorld * *toDrawnInput;
    constexpr double kStill = 1e-9;
    if (equivalent(now, toInput(result), kStill)) return;
    MO_hang_matrix(result, HL_TO_FIRST_INPUT, equivalent(now, AffineMatrix(), kStill) ? AffineMatrix() : now);
}

template <class Shape>
double sizeOf(Shape& shape) {
    const zq_mmbox& box = *zq_box(&shape);
    return zq_v_dist(box.min, box.max, 3);
}

/// What the result goes by, and where that stands itself.
struct Lead {
    DagNodeInstance first;
    AffineMatrix toWorld;
    bool mayTurnBack = true;  ///< the result runs on as it did, whichever way its maker has it run
};

template <class Shape>
bool takeAlong(const Lead& lead, Dag_node* result, const Shape* shown, Shape& made) {
    const auto& [first, toWorld, mayTurnBack] = lead;
    if (!first.isValid() || first.node() == result || !nurbs::isSound(shown) || !nurbs::isSound(&made))
        return false;
    const AffineMatrix input = MO_drawn_to_world(first);
    const auto back = toWorld.inverse(), toDrawn = MO_drawn_to_own(result).inverse();
    if (!back || !toDrawn) return false;
    const auto* const former = DAG_record_on<Stand>(result, HL_FORMER_STAND);
    const auto* const asMade = DAG_record_on<AsMade>(result, HL_AS_MADE);
    const bool isOtherHand = wasMadeInMirror(result) != isMirror(input);
    const AffineMatrix sinceShown = *toDrawn * toInput(result) * input * *back;
    if (!former && !asMade && !isOtherHand && !turnsOrMirrors(sinceShown) &&
        hasTaken(sinceShown, PlacesOver(*shown, PlacesOver::Some), PlacesOver(made, PlacesOver::Some))) {
        if (!equivalent(sinceShown, AffineMatrix(), ZQ_tol_dist) &&
            hasShifted(sinceShown, PlacesOver(*shown), PlacesOver(made)))
            MO_note_taken_over(result, sinceShown);
        notePlace(result, toWorld, input);
        return false;
    }
    const Stand last{toInput(result), asMade ? asMade->toOwn : MO_drawn_to_own(result),
                     asMade ? asMade->places : PlacesOver(*shown)};
    constexpr double kNear = 0.01;
    bool isMoved = false;
    const auto hasGoneAlong = [&](const Stand& since) {
        const auto toDrawnThen = since.toOwn.inverse();
        if (!toDrawnThen) return false;
        const AffineMatrix drawn = since.toInput * input * *back, step = *toDrawnThen * drawn;
        PlacesOver now(made);
        // Where nothing has moved, the kind means what it does.
        const bool runsOn = mayTurnBack && (isOtherHand || turnsOrMirrors(step));
        if (runsOn && MO_cmd_turn_back(result, since.places.turnsTo(now, &step), made))
            now = PlacesOver(made);
        if (!hasTaken(step, since.places, now)) return false;
        // It may run as the former one would by now, and lie elsewhere.
        if (&since == former && since.places.farFrom(now, step) > kNear * sizeOf(made)) return false;
        const AffineMatrix sinceLastRun = *toDrawn * drawn;
        if (!turnsOrMirrors(sinceLastRun)) {
            const bool isWhole = hasShifted(step, since.places, now);
            if (isWhole && !equivalent(sinceLastRun, AffineMatrix(), ZQ_tol_dist))
                MO_note_taken_over(result, sinceLastRun);
            // Who changes a part of it that has gone ahead waits for the rest.
            return isWhole || !asMade;
        }
        isMoved = true;
        MO_note_taken_over(result, sinceLastRun);
        // Users go on seeing the side that they saw.
        if (std::same_as<Shape, zq_surface> && isMirror(sinceLastRun)) DAG_show_other_side(result);
        return true;
    };
    if (former && hasGoneAlong(*former))
        MO_cmd_forget_former_stand(result);
    else if (!hasGoneAlong(last) && !former)
        MO_hang_value(result, HL_FORMER_STAND, std::optional(last));
    notePlace(result, toWorld, input);
    return isMoved;
}

}  // namespace

const MO_Command* MO_cmd_maker(const Dag_node* result) {
    const auto readers = MO_cmd_users(result, NodeUse::Read);
    for (const MO_Command* maker : MO_cmd_users(result, NodeUse::Made))
        if (!(maker->row.traits & (kIsNoHistory | kEndsWhenResultIsTrimmed)) &&
            (std::ranges::find(readers, maker) == readers.end() ||
             dynamic_cast<const WatchesResults*>(maker->object.get())))
            return maker;
    return nullptr;
}

DagNodeInstance MO_cmd_first_input(const MO_Command& command) {
    for (const auto* input = VO_ll_last(command.constructors); input; input = input->prev)
        if (Dag_node* node = input->curve ? MO_cos_get_surface_node(input->curve) : input->node)
            return DagNodeInstance(node, input->path());
    return {};
}

DagNodeInstance MO_cmd_leader(const DagNodeInstance& node, int* commands) {
    DagNodeInstance leader = node;
    constexpr int kLongest = 50;  // there are circles
    int count = 0;
    for (; leader.isValid() && count < kLongest; ++count) {
        const MO_Command* const maker = MO_cmd_maker(leader.node());
        const DagNodeInstance first =
            maker ? MO_cmd_first_input(*maker) : MO_blend_leader(MO_blend_curve_of_node(leader.node()));
        if (!first.isValid()) break;
        leader = first;
    }
    if (commands) *commands = count;
    return leader;
}

void MO_cmd_forget_former_stand(Dag_node* result) {
    if (DAG_find_hanger(result, HL_FORMER_STAND)) MO_hang_value<Stand>(result, HL_FORMER_STAND, {});
}

void MO_cmd_note_place(const MO_Command& command, Dag_node* result) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    if (first.isValid() && first.node() != result)
        notePlace(result, MO_cmd_place_of_result(command, result).worldMatrix(), MO_drawn_to_world(first));
}

std::optional<AffineMatrix> MO_cmd_step_since_shown(const MO_Command& command, Dag_node* result) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    const auto back = MO_cmd_place_of_result(command, result).worldMatrix().inverse(),
               toDrawn = MO_drawn_to_own(result).inverse();
    if (!first.isValid() || !back || !toDrawn) return {};
    return *toDrawn * toInput(result) * MO_drawn_to_world(first) * *back;
}

bool MO_cmd_comes_in_other_hand(const MO_Command& command, const Dag_node* result) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    return first.isValid() && first.node() != result && wasMadeInMirror(result) != first.isMirrored();
}

static Lead leadOf(const MO_Command& command, Dag_node* result) {
    return {MO_cmd_first_input(command), MO_cmd_place_of_result(command, result).worldMatrix()};
}
bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_surface& made) {
    return takeAlong(leadOf(command, result), result, DAG_get_zq_surface(result), made);
}
bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_spline& made) {
    return takeAlong<zq_spline>(leadOf(command, result), result, DAG_get_zq_spline(result), made);
}

template <class Shape, class Turn>
static std::optional<AffineMatrix> takeAlongAsDrawn(Dag_node* result, Shape* (*shownOn)(const Dag_node*),
                                                    Shape& drawn, Turn turn) {
    const MO_Command* const maker = MO_cmd_current();
    const Shape* const shown = shownOn(result);
    if (!maker || MO_cmd_maker(result) != maker || !nurbs::isSound(shown) || !nurbs::isSound(&drawn))
        return {};
    const auto step = MO_cmd_step_since_shown(*maker, result);
    if (!step || equivalent(*step, AffineMatrix(), ZQ_tol_dist)) return {};
    const AffineMatrix drawnBefore = MO_drawn_to_own(result);
    turn(PlacesOver(*shown).turnsTo(PlacesOver(drawn), &*step));
    Lead lead = leadOf(*maker, result);
    lead.mayTurnBack = false;
    takeAlong<Shape>(lead, result, shownOn(result), drawn);
    return drawnBefore;
}
std::optional<AffineMatrix> MO_cmd_take_along_as_drawn(Dag_node* result, zq_surface& drawn) {
    return takeAlongAsDrawn<zq_surface>(result, DAG_get_zq_surface, drawn,
                                        [=](const Turns& turns) { MO_cmd_turn_ground(result, turns); });
}
std::optional<AffineMatrix> MO_cmd_take_along_as_drawn(Dag_node* result, zq_spline& drawn) {
    return takeAlongAsDrawn<zq_spline>(result, DAG_get_zq_spline, drawn, [=](const Turns& turns) {
        if (turns.reverseU) MO_reverse_curve(DAG_get_spline_surface(result));
    });
}

void MO_cmd_note_place(const DagNodeInstance& ground, Dag_node* blend) {
    if (ground.isValid()) notePlace(blend, DagNodeInstance(blend).worldMatrix(), MO_drawn_to_world(ground));
}
/// It runs from its first point to the last one, wherever these are.
bool MO_cmd_take_along(const DagNodeInstance& ground, Dag_node* blend, zq_spline& made) {
    const Lead lead{ground, DagNodeInstance(blend).worldMatrix(), false};
    return takeAlong<zq_spline>(lead, blend, DAG_get_zq_spline(blend), made);
}

// ---- Who changes results in place

void MO_cmd_keep_as_made(Dag_node* node) {
    const Dependence* const graph = VO_getDependence();
    if (!graph || VO_undo_is_active() || DAG_find_hanger(node, HL_AS_MADE)) return;
    // Mostly nobody has: thousands may read the node, and it may be edited vertex by vertex.
    if (graph->linkedWith(node, DependenceLink::Makes).empty()) return;
    const MO_Command* const maker = MO_cmd_maker(node);
    if (!maker || maker == MO_cmd_current()) return;
    const zq_surface* const surface = DAG_get_zq_surface(node);
    const zq_spline* const curve = DAG_get_zq_spline(node);
    if (!nurbs::isSound(surface) && !nurbs::isSound(curve)) return;
    MO_hang_value(
        node, HL_AS_MADE,
        std::optional<AsMade>({MO_drawn_to_own(node), surface ? PlacesOver(*surface) : PlacesOver(*curve)}));
}

void MO_cmd_turn_as_made(Dag_node* result, UvChange change) {
    const auto* const standing = DAG_record_on<AsMade>(result, HL_AS_MADE);
    if (!standing) return;
    AsMade turned = *standing;
    turned.places.turn(change);
    MO_hang_value(result, HL_AS_MADE, std::optional(turned));
}

void MO_cmd_let_change_again(Dag_node* result, const AffineMatrix& drawnBefore) {
    if (DAG_is_deleted(result)) return;  // by who has heard of its shape
    if (DAG_find_hanger(result, HL_AS_MADE)) MO_hang_value<AsMade>(result, HL_AS_MADE, {});
    const AffineMatrix drawn = MO_drawn_to_own(result);
    const bool isMoved = drawn != drawnBefore;
    const NewParameters moved{.step = drawnBefore.inverse().value_or(AffineMatrix()) * drawn};
    const CommandsInUse inUse;
    for (MO_Command* const changer : MO_cmd_users(result, NodeUse::Made)) {
        auto* const its = dynamic_cast<ChangesResults*>(changer->object.get());
        if (changer->isActing() || changer->isFreed || (!its && !isMoved)) continue;
        MO_cmd_edit(changer, [&](BaseCommand& object) {
            bool hasChanged = isMoved && object.followParameters(result, moved);
            hasChanged |= isMoved && object.onNewParameters(result, moved);
            return (its && its->beginAgain(result)) || hasChanged;
        });
    }
}
