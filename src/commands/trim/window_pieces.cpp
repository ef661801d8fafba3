#include "commands/trim/window_pieces.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/in_order.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/inputs.h"
#include "commands/references.h"
#include "commands/surfaces/intersect.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "commands/trim/windows_in_space.h"
#include "construction/dependence_things.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/trims/window_rings.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/chains/curve_ends.h"

namespace {

/// Another body has met the surface there, and users have cut that: its command goes by where each part lies, and needs no others to tell
/// what is enclosed.
bool isOfBodies(const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    const auto* const its = drawer ? dynamic_cast<const Intersect*>(drawer->object.get()) : nullptr;
    return its && (its->uncutTarget.isInsideGone || its->uncutFirst.isInsideGone);
}

struct Piece {
    MO_Curve_on_Surface* curve;
    UvEnds ends;
    CosInside inside = CosInside::Unknown;  ///< of the ring that it closes
};
using Pieces = std::vector<Piece>;

Pieces piecesOn(const Dag_node* surface, const EndsOnSurface& ends) {
    Pieces pieces;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        const bool isThere = curve->spline && !MO_cos_is_internal(curve) && !DAG_is_curve_waiting(curve) &&
                             !DAG_stays_curve_behind(curve) && !isOfBodies(curve);
        if (!isThere) continue;
        const UvEnds its = MO_uv_ends_of(*curve->spline);
        if (!ends.isRing(its)) pieces.push_back({curve, its});
    }
    return pieces;
}

/// Takes the first ones out, with those that hang together with them.
template <class DoMeet>
Pieces takeConnected(Pieces& all, size_t count, DoMeet doMeet) {
    auto end = all.begin() + std::ptrdiff_t(count);
    for (auto piece = all.begin(); piece != end; ++piece)
        end = std::partition(end, all.end(),
                             [&, its = piece->ends](const Piece& other) { return doMeet(its, other.ends); });
    Pieces taken(all.begin(), end);
    all.erase(all.begin(), end);
    return taken;
}

/// It closes a window with others. Its own command may not be able to tell which side of it that is on.
void notePiece(MO_Curve_on_Surface* curve, CosInside inside) {
    curve->flags |= COS_WINDOW_PIECE;
    if (MO_cos_inside(curve) == CosInside::Unknown)
        MO_cos_set_sides(curve, {inside, MO_cos_sides(curve).wall});
}

/// Commands end surfaces along lines of their own, which may meet the window's beside a corner or a border.
bool isUsersCut(const MO_Curve_on_Surface* curve) {
    const TrimStage* const its = MO_trim_stage_along(curve);
    return curve->flags & COS_USERS_TRIM && its && its->owner == 0;
}

bool isOfWall(const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    return drawer && drawer->row.number == Intersect::kNumber;
}

/// The face has ended there from the first, and nobody has cut it.
bool isOwnEdge(const MO_Curve_on_Surface* curve) {
    return MO_cos_is_trim_boundary(curve) && !(curve->flags & COS_USERS_TRIM) && !MO_cos_drawer(curve);
}

/// A wall has one side for all plates of a group. While it lies on several, each of its lines is told its own.
bool isOnOtherPlates(const MO_Curve_on_Surface* curve, const MO_Command& drawer) {
    const Dag_node* const wall = static_cast<const Intersect&>(*drawer.object).first.value;
    for (const MO_CmdReference* made = drawer.targets; made; made = made->next)
        if (made->curve && made->curve->surfaceNode != curve->surfaceNode &&
            made->curve->surfaceNode != wall && !DAG_is_curve_waiting(made->curve))
            return true;
    return false;
}

/// Through the plates of a group it may be a sheet that parts them, unless it closes a window on one of them.
bool mayBeSheet(const MO_Curve_on_Surface* curve) {
    return isOfWall(curve) && !(curve->flags & COS_WINDOW_PIECE) &&
           static_cast<const Intersect&>(*MO_cos_drawer(curve)->object).target.value != curve->surfaceNode;
}

/// The window may tell another side than was known.
bool mayTurn(const MO_Curve_on_Surface* curve) {
    if (MO_cos_is_trim_boundary(curve) && !isUsersCut(curve)) return false;
    return isOfWall(curve) || curve->flags & COS_WINDOW_PIECE;
}

/// It was turned round since it closed one, or is the line of a wall, which has its side behind it wherever somebody has drawn that. False
/// where it knows that.
bool turnPiece(MO_Curve_on_Surface* curve, CosInside inside) {
    const CosSides before = MO_cos_sides(curve);
    if (inside == CosInside::Unknown || before.inside != MO_other_side(inside)) return false;
    MO_cos_set_sides(curve, {inside, before.wall});
    if (!isOfWall(curve)) return true;
    auto* const drawer = const_cast<MO_Command*>(MO_cos_drawer(curve));
    if (isOnOtherPlates(curve, *drawer)) return true;
    const auto turn = [](BaseCommand& object) { return static_cast<Intersect&>(object).turnSheet(); };
    drawer == MO_cmd_current() ? turn(*drawer->object) : MO_cmd_edit(drawer, turn);
    return true;
}

/// Over the joint of two plates, neither may have seen enough of the window: what its pieces have left there belongs to it as well.
void noteOnOtherPlates(const Pieces& window) {
    CurveDrawings drawings;
    for (const Piece& piece : window) {
        const CurveDrawing its = drawings.of(piece.curve);
        for (const MO_CmdReference* made = its.drawer ? its.drawer->targets : nullptr; made;
             made = made->next) {
            MO_Curve_on_Surface* const other = made->curve;
            if (!other || other->flags & COS_WINDOW_PIECE || !(drawings.of(other) == its)) continue;
            other->flags |= COS_WINDOW_PIECE;
            if (!DAG_is_curve_waiting(other) || !MO_cos_is_trim_boundary(other)) continue;
            if (DAG_is_ground_inside(other)) continue;  // it tells what becomes of all of that plate
            DAG_let_curve_wait(other, false);
            DAG_let_curve_leave_trims(other);
        }
    }
}

void noteRing(const Pieces& ring, bool areSomeTurned) {
    for (const auto& [curve, ends, inside] : ring) {
        if (areSomeTurned) turnPiece(curve, inside);
        notePiece(curve, inside);
    }
}

/// By how much the curve turns to the left, and the way in which it goes on from the one before.
double turnAlong(const zq_spline& curve, bool isReversed, const EndsOnSurface& onSurface,
                 std::optional<nurbs::UvPoint>& way) {
    const int steps = 8 * curve.spans;
    const auto placeAt = [&](int i) {
        const double share = static_cast<double>(i) / steps;
        double at[4] = {};
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), isReversed ? 1 - share : share), &curve, at);
        return onSurface.inLengths({at[0], at[1]});
    };
    double turn = 0;
    nurbs::UvPoint from = placeAt(0), to;
    for (int i = 1; i <= steps; ++i, from = to) {
        to = placeAt(i);
        const nurbs::UvPoint next{to[0] - from[0], to[1] - from[1]};
        if (!(std::hypot(next[0], next[1]) > 0)) continue;
        if (way)
            turn += std::atan2((*way)[0] * next[1] - (*way)[1] * next[0],
                               (*way)[0] * next[0] + (*way)[1] * next[1]);
        way = next;
    }
    return turn;
}

/// While others are on their way, pieces of several windows may close something for a moment. One that has just come from beyond the border
/// was picked with none.
bool areOfOneWindow(const PieceRing& pieces) {
    std::set<const trim_selector*> picks;
    for (const RingPiece& piece : pieces) picks.insert(MO_trim_picked_within(piece.curve));
    picks.erase(nullptr);
    return picks.size() < 2;
}

/// They go on as each other, and are known to enclose something on either side of them: some were turned round since. Two windows that end
/// in one place of the border aren't one.
bool areSomeTurned(const Pieces& all, const MC_Chain& chain, const EndsOnSurface& ends) {
    bool isLeft = false, isRight = false;
    PieceRing pieces;
    for (const MC_Link& link : chain) {
        const auto& [curve, its, ofRing] = all[size_t(link.piece)];
        if (&link != &chain.back() && ends.isOnBorder(its[link.reversed ? 0 : 1])) return false;
        if (!mayTurn(curve)) return false;
        const CosInside inside = MO_cos_inside(curve);
        pieces.push_back({curve, inside});
        if (inside != CosInside::Unknown)
            ((inside == CosInside::Left) != link.reversed ? isLeft : isRight) = true;
    }
    return isLeft && isRight && areOfOneWindow(pieces);
}

/// Walls have their side behind them, wherever that is, and nobody has picked anything beside these yet.
bool areNewWalls(const Pieces& all, const MC_Chain& chain) {
    return std::ranges::all_of(chain, [&](const MC_Link& link) {
        const MO_Curve_on_Surface* const curve = all[size_t(link.piece)].curve;
        return isOfWall(curve) && mayTurn(curve) && !mayBeSheet(curve) &&
               !(curve->flags & COS_WINDOW_PIECE) && !MO_cos_is_trim_boundary(curve);
    });
}

/// What lies over a border encloses the bay that it turns round, as one curve does. New walls also do where they make a corner.
void noteBay(const Pieces& all, const EndsOnSurface& onSurface) {
    constexpr double kBay = 95 * M_PI / 180, kCorner = 30 * M_PI / 180, kNear = 0.01;
    std::vector<MC_CurveEnds> ends;
    double shortest = HUGE_VAL;
    for (const Piece& piece : all) {
        const auto [from, to] =
            std::pair(onSurface.inLengths(piece.ends[0]), onSurface.inLengths(piece.ends[1]));
        ends.push_back({qxLinear::Point(from[0], from[1], 0), qxLinear::Point(to[0], to[1], 0)});
        shortest = std::min(shortest, distance(ends.back()[0], ends.back()[1]));
    }
    for (const MC_Chain& chain : MC_find_chains(ends, kNear * shortest, true)) {
        double turn = 0;
        std::optional<nurbs::UvPoint> way;
        for (const MC_Link& link : chain)
            turn += turnAlong(*all[size_t(link.piece)].curve->spline, link.reversed, onSurface, way);
        const bool isBay = std::abs(turn) >= kBay, areNew = areNewWalls(all, chain);
        if (!isBay && !(areNew && std::abs(turn) >= kCorner)) continue;
        const bool isToTurn = areNew || areSomeTurned(all, chain, onSurface);
        for (const MC_Link& link : chain) {
            MO_Curve_on_Surface* const curve = all[size_t(link.piece)].curve;
            const CosInside inside = (turn > 0) != link.reversed ? CosInside::Left : CosInside::Right;
            if (isToTurn) turnPiece(curve, inside);
            if (isBay) notePiece(curve, inside);
        }
    }
}

/// Who draws on all plates of a group knows what lies on the next one.
bool isDrawnOnPlates(const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    for (const MO_CmdReference* its = drawer ? drawer->constructors : nullptr; its; its = its->next)
        if (its->node == curve->surfaceNode && !its->isPart) return false;
    return true;
}

/// Nobody has cut anything along it yet, and nothing on its surface tells what it encloses.
bool isToBeTold(const MO_Curve_on_Surface* curve) {
    return !isDrawnOnPlates(curve) && MO_cos_inside(curve) == CosInside::Unknown &&
           !(curve->flags & COS_WINDOW_PIECE) && !MO_cos_is_trim_boundary(curve);
}

/// It lies where its command would draw it now.
bool isDrawnSo(const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    return drawer == MO_cmd_current() || (drawer && !drawer->isStale());
}

/// The next side of its window hasn't been drawn yet.
bool hasLooseEnd(const MO_Curve_on_Surface* curve) {
    const EndsOnSurface onSurface(*DAG_get_zq_surface(curve->surfaceNode));
    std::vector<UvEnds> ends{MO_uv_ends_of(*curve->spline)};
    for (const Piece& other : piecesOn(curve->surfaceNode, onSurface))
        if (other.curve != curve) ends.push_back(other.ends);
    return onSurface.isLoose(ends, 0, 0) || onSurface.isLoose(ends, 0, 1);
}

/// They may lie over the border, where the surface has too little of their window to tell what it encloses, or on one that closes.
void turnAsInSpace(const std::vector<const MO_Curve_on_Surface*>& open) {
    std::set<const MO_Curve_on_Surface*> known;
    for (const MO_Curve_on_Surface* piece : open) {
        if (known.contains(piece) || !(mayTurn(piece) || isToBeTold(piece))) continue;
        const std::vector<RingPiece> sides = MO_sides_in_space(piece);
        const bool isAnyToBeTold = std::ranges::any_of(sides, isToBeTold, &RingPiece::curve);
        const bool isWhole =
            isAnyToBeTold && std::ranges::all_of(sides, [](const RingPiece& its) {
                return isDrawnSo(its.curve) && its.inside != CosInside::Unknown && !hasLooseEnd(its.curve);
            });
        for (const auto& [curve, inside] : sides) {
            known.insert(curve);
            if (isWhole && isToBeTold(curve)) notePiece(curve, inside);
            const bool isTurned =
                isDrawnSo(curve) && mayTurn(curve) && !mayBeSheet(curve) && turnPiece(curve, inside);
            if (!isTurned || !MO_cos_is_trim_boundary(curve)) continue;
            if (MO_Command* const trim = MO_trim_cmd_find(curve->surfaceNode))
                trim->touch(), trim->graph().wake(*trim);  // an earlier stage may be cut along it
        }
    }
}

/// The pieces of each window that somebody has picked.
std::vector<std::set<const MO_Curve_on_Surface*>> pickedTogether(const Pieces& all) {
    std::vector<const trim_selector*> picks;
    std::vector<std::set<const MO_Curve_on_Surface*>> groups;
    for (const Piece& piece : all) {
        const trim_selector* const pick = MO_trim_picked_within(piece.curve);
        if (!pick) continue;
        const size_t number = size_t(std::ranges::find(picks, pick) - picks.begin());
        if (number == picks.size()) picks.push_back(pick), groups.emplace_back();
        groups[number].insert(piece.curve);
    }
    return groups;
}

/// They close something together.
struct Window {
    Pieces pieces;
    bool isRing;                 ///< else it leads from border to border
    bool areSomeTurned = false;  ///< it isn't on the side of them that was known
};

/// Rings, which may have corners in common, and then the rest. Where windows lie side by side, their sides would close others, too: those
/// that have closed one do so again, and then those that haven't yet. Only what still lies open may go along a neighbour's side. Where one
/// would be closed by pieces of several, those that were picked together come first.
std::vector<Window> windowsAmong(const Pieces& all, const EndsOnSurface& ends) {
    std::vector<Window> windows;
    std::unordered_map<const MO_Curve_on_Surface*, const Piece*> pieceOf;
    std::unordered_set<const MO_Curve_on_Surface*> unclosed;
    for (const Piece& piece : all) pieceOf.emplace(piece.curve, &piece), unclosed.insert(piece.curve);
    const auto curvesWhere = [&](auto isMeant) {
        std::vector<MO_Curve_on_Surface*> curves;
        for (const Piece& piece : all)
            if (isMeant(piece.curve)) curves.push_back(piece.curve);
        return curves;
    };
    const auto isOpen = [&](const MO_Curve_on_Surface* curve) { return unclosed.contains(curve); };
    const auto takeRings = [&](const std::vector<PieceRing>& rings, bool areSomeTurned = false) {
        for (const PieceRing& ring : rings) {
            Window& window = windows.emplace_back(Window{{}, true, areSomeTurned});
            for (const auto& [curve, inside] : ring)
                window.pieces.push_back({curve, pieceOf.at(curve)->ends, inside}), unclosed.erase(curve);
        }
    };
    // A command that draws all of a window tells itself what that encloses.
    const auto hasClosedOne = [&](const auto* curve) {
        const bool isToldByDrawer = MO_cos_inside(curve) != CosInside::Unknown && !isOfWall(curve);
        return isOpen(curve) && (isToldByDrawer || curve->flags & COS_WINDOW_PIECE);
    };
    const auto isToTurn = [&](const auto* curve) { return isOpen(curve) && mayTurn(curve); };
    if (!std::ranges::all_of(MO_rings_of_pieces(curvesWhere(hasClosedOne)), areOfOneWindow))
        for (const auto& picked : pickedTogether(all)) {
            const auto ofThese = [&](const auto& isMeant) {
                return curvesWhere(
                    [&](const auto* curve) { return picked.contains(curve) && isMeant(curve); });
            };
            takeRings(MO_rings_of_pieces(ofThese(hasClosedOne)));
            takeRings(MO_rings_of_turned_pieces(ofThese(isToTurn)), true);
        }
    takeRings(MO_rings_of_pieces(curvesWhere(hasClosedOne), curvesWhere(std::not_fn(isOpen))));
    takeRings(MO_rings_of_pieces(curvesWhere(isOpen)));
    auto turned = MO_rings_of_turned_pieces(curvesWhere(isToTurn));
    std::erase_if(turned, std::not_fn(areOfOneWindow));
    takeRings(turned, true);
    takeRings(MO_rings_of_pieces(curvesWhere(isOpen), curvesWhere(std::not_fn(isOpen))));
    Pieces rest;
    std::ranges::copy_if(all, std::back_inserter(rest), isOpen, &Piece::curve);
    while (!rest.empty()) {
        const Pieces line =
            takeConnected(rest, 1, [&](const UvEnds& a, const UvEnds& b) { return ends.doMeetWithin(a, b); });
        std::vector<UvEnds> its;
        for (const Piece& piece : line) its.push_back(piece.ends);
        bool isLoose = false;
        for (size_t i = 0; i < its.size(); ++i) isLoose |= ends.isLoose(its, i, 0) || ends.isLoose(its, i, 1);
        if (!isLoose) windows.push_back({line, false});
    }
    return windows;
}

/// Pieces of user's trims that are sides of other windows as well. These are whole without the rest of this one.
std::set<const MO_Curve_on_Surface*> sharedSides(const Dag_node* surface, const Pieces& window,
                                                 const EndsOnSurface& ends) {
    std::set<uint32_t> stages;
    std::set<const MO_Curve_on_Surface*> own, shared;
    for (const Piece& piece : window) {
        own.insert(piece.curve);
        if (MO_cos_is_trim_boundary(piece.curve)) stages.insert(piece.curve->trimStage);
    }
    const Pieces all = piecesOn(surface, ends);
    const auto isOwn = [&](const Piece& piece) { return own.contains(piece.curve); };
    for (const uint32_t stage : stages) {
        Pieces its;
        std::ranges::copy_if(all, std::back_inserter(its), [=](const Piece& piece) {
            return MO_cos_is_trim_boundary(piece.curve) && piece.curve->trimStage == stage;
        });
        for (const Window& other : windowsAmong(its, ends))
            if (!std::ranges::all_of(other.pieces, isOwn))
                for (const Piece& piece : other.pieces) shared.insert(piece.curve);
    }
    return shared;
}

void joinUsersCut(MO_Curve_on_Surface* curve, uint32_t stage) {
    DAG_let_curve_join_trim(curve, stage);
    curve->flags |= COS_USERS_TRIM;
}

/// They close something together. A user's trim that ended where further ones begin is cut along these as well. Its parts may have been cut
/// apart, as on both sides of a plate.
void completeTrim(Dag_node* surface, const Pieces& all, const EndsOnSurface& ends) {
    const auto isCut = [](const Piece& piece) { return MO_cos_is_trim_boundary(piece.curve); };
    const std::set<const MO_Curve_on_Surface*> shared = sharedSides(surface, all, ends);
    std::set<uint32_t> open;  // stages
    for (const Piece& cut : all) {
        if (!isCut(cut) || !isUsersCut(cut.curve) || shared.contains(cut.curve)) continue;
        std::vector<UvEnds> its{cut.ends};
        for (const Piece& other : all)
            if (other.curve != cut.curve && isCut(other) && other.curve->trimStage == cut.curve->trimStage)
                its.push_back(other.ends);
        if (ends.isLoose(its, 0, 0) || ends.isLoose(its, 0, 1)) open.insert(cut.curve->trimStage);
    }
    if (open.empty()) return;
    const uint32_t stage = *open.begin();
    for (const Piece& piece : all) {
        if (isCut(piece) && (piece.curve->trimStage == stage || !open.contains(piece.curve->trimStage)))
            continue;
        DAG_let_curve_leave_trims(piece.curve);  // an undo brings it back there
        joinUsersCut(piece.curve, stage);
    }
    MO_trim_cmd_ensure(surface);
}

/// On a plate that the window has come to, its pieces may lie apart, and the first one to be drawn there cuts something off alone: the
/// others bound the same hole.
void joinWindow(Dag_node* surface, const MO_Curve_on_Surface* drawn) {
    const std::vector<const MO_Curve_on_Surface*> pieces = MO_pieces_of_window(drawn);
    std::vector<MO_Curve_on_Surface*> open;
    std::set<uint32_t> stages;
    bool isUsers = false;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(surface); its; its = its->next) {
        if (std::ranges::find(pieces, its) == pieces.end() || DAG_is_curve_waiting(its)) continue;
        if (MO_cos_is_trim_boundary(its))
            stages.insert(its->trimStage), isUsers |= isUsersCut(its);
        else if (!DAG_stays_curve_behind(its))
            open.push_back(its);
    }
    if (stages.size() != 1 || !isUsers || open.empty()) return;
    for (MO_Curve_on_Surface* piece : open) joinUsersCut(piece, *stages.begin());
    MO_trim_cmd_ensure(surface);
}

bool hasClosedWindow(const MO_Command& drawer) {
    for (const MO_CmdReference* made = drawer.targets; made; made = made->next)
        if (made->curve && made->curve->flags & COS_WINDOW_PIECE) return true;
    return false;
}

/// A window over the corner of a plate doesn't turn far enough there to tell what it encloses, and is one all the same. Rings need no
/// further pieces.
bool isCutAlongPieces(const MO_Command& drawer) {
    for (const MO_CmdReference* made = drawer.targets; made; made = made->next) {
        const MO_Curve_on_Surface* const curve = made->curve;
        if (!curve || !curve->spline || !curve->surfaceNode || !MO_cos_is_trim_boundary(curve)) continue;
        if (!EndsOnSurface(*DAG_get_zq_surface(curve->surfaceNode)).isRing(MO_uv_ends_of(*curve->spline)))
            return true;
    }
    return false;
}

/// On the next plate the reader has just gone on along the rest of a piece that has come from beyond the border.
bool goesAlongOthersOf(const MO_Command& reader, const MO_Command& drawer, const MO_Curve_on_Surface* curve) {
    bool isAny = false;
    for (const MO_CmdReference* made = drawer.targets; made; made = made->next) {
        if (!made->curve || made->curve == curve || DAG_is_curve_waiting(made->curve)) continue;
        if (!MO_goes_along_all_of(reader, made->curve)) return false;
        isAny = true;
    }
    return isAny;
}

/// Nobody could pick a piece that lay beyond the border. Who came after its command, and goes along all the others, goes along it, too, now
/// that it closes the window with them.
void goOnRound(const Pieces& window) {
    SetInOrder<MO_Command*> readers;
    for (const Piece& piece : window)
        for (MO_Command* reader : MO_cmd_users(piece.curve, NodeUse::Read))
            if (MO_cmd_is_history_type(reader)) readers.insert(reader);
    // Who draws one of them would go along its own result.
    for (const Piece& piece : window) readers.erase(const_cast<MO_Command*>(MO_cos_drawer(piece.curve)));
    for (MO_Command* reader : readers) {
        const auto couldPick = [=](const Piece& piece) {
            const MO_Command* const drawer = MO_cos_drawer(piece.curve);
            return !drawer || piece.curve->flags & COS_WINDOW_PIECE ||
                   (hasClosedWindow(*drawer) && !goesAlongOthersOf(*reader, *drawer, piece.curve)) ||
                   !isElder(drawer, reader);
        };
        Pieces all = window;
        const auto along = std::ranges::partition(
            all, [=](const Piece& piece) { return !MO_goes_along_all_of(*reader, piece.curve); });
        if (along.empty() || std::any_of(all.begin(), along.begin(), couldPick)) continue;
        for (auto piece = all.begin(); piece != along.begin(); ++piece)
            MO_go_on_along(*reader, along.begin()->curve, along.begin()->curve, piece->curve);
    }
}

}  // namespace

void MO_close_windows(Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    const auto isOpen = [](const auto& output) {
        const UvEnds its = output.value ? MO_uv_ends_of(*output->spline) : UvEnds();
        return its[0] != its[1];
    };
    if (std::ranges::none_of(drawn, isOpen)) return;
    if (qxDMD::MultiSurfacePatch::find(surface)) return;  // the trims of the whole know better
    if (MO_trim_cmd_find(surface))
        for (const auto& output : drawn)
            if (output.value && output->surfaceNode == surface && output->flags & COS_WINDOW_PIECE)
                joinWindow(surface, output);
    const auto isDrawn = [&](const Piece& piece) {
        return std::ranges::find(drawn, piece.curve, &Output<MO_Curve_on_Surface*>::value) != drawn.end();
    };
    const EndsOnSurface ends(*DAG_get_zq_surface(surface));
    Pieces all = piecesOn(surface, ends);
    const auto others = std::ranges::partition(all, isDrawn);
    all = takeConnected(all, size_t(others.begin() - all.begin()),
                        [&](const UvEnds& a, const UvEnds& b) { return ends.doMeet(a, b); });
    std::vector<Window> windows = windowsAmong(all, ends);
    std::vector<const MO_Curve_on_Surface*> open;
    for (const Piece& piece : all) {
        const auto isRound = [&](const Window& window) {
            return window.isRing &&
                   std::ranges::find(window.pieces, piece.curve, &Piece::curve) != window.pieces.end();
        };
        const bool isLineAlone = all.size() == 1 && !(piece.curve->flags & COS_WINDOW_PIECE) &&
                                 !MO_cos_is_trim_boundary(piece.curve);
        if (isDrawn(piece) && !isLineAlone && std::ranges::none_of(windows, isRound))
            open.push_back(piece.curve);
    }
    turnAsInSpace(open);
    const auto isKnown = [&](const Piece& piece) { return isDrawn(piece) || isOwnEdge(piece.curve); };
    if (std::ranges::all_of(all, isKnown)) return;  // the command knows that itself
    std::erase_if(windows,
                  [&](const Window& window) { return std::ranges::none_of(window.pieces, isDrawn); });
    for (const Window& window : windows) goOnRound(window.pieces);
    for (const auto& [pieces, isRing, areSomeTurned] : windows)
        if (isRing)
            noteRing(pieces, areSomeTurned);
        else if (pieces.size() > 1)
            noteBay(pieces, ends);
    for (const Window& window : windows)
        if (std::ranges::all_of(window.pieces,
                                [](const Piece& its) { return its.curve->flags & COS_WINDOW_PIECE; }))
            noteOnOtherPlates(window.pieces);
    for (const Window& window : windows)
        if (MO_trim_cmd_find(surface)) completeTrim(surface, window.pieces, ends);
}

bool MO_may_complete_window(const MO_Command& drawer, const Dag_node* surface) {
    const bool isCut = isCutAlongPieces(drawer);
    if (drawer.status == 0 && !isCut && !hasClosedWindow(drawer)) return false;
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && (isCut || curve->flags & COS_WINDOW_PIECE)) return true;
    return false;
}

void MO_let_stay_behind(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    std::vector<const MO_Curve_on_Surface*> behind;
    for (const auto& output : drawn)
        if (output.value && output->surfaceNode &&
            (MO_cos_is_trim_boundary(output) || output->flags & COS_WINDOW_PIECE)) {
            DAG_let_curve_stay_behind(output, true);
            behind.push_back(output);
        }
    turnAsInSpace(behind);
}

void MO_close_windows_beside(const MO_Command& drawer) {
    for (const MO_CmdReference* its = drawer.constructors; its; its = its->next) {
        const zq_surface* const ground = its->node && !its->isPart ? DAG_get_zq_surface(its->node) : nullptr;
        if (!ground) continue;
        const EndsOnSurface ends(*ground);
        const Pieces all = piecesOn(its->node, ends);
        const auto isOpen = [&](const Piece& piece) {
            const MO_Command* const other = MO_cos_drawer(piece.curve);
            return other && other->row.number == drawer.row.number && isToBeTold(piece.curve) &&
                   std::ranges::any_of(piece.ends, [&](const auto& end) { return ends.isOnBorder(end); });
        };
        if (const auto open = std::ranges::find_if(all, isOpen); open != all.end())
            turnAsInSpace({open->curve});
    }
}
