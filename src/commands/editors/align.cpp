/*
 * Joins a slave's ends or edges to its masters, and keeps apart what the joints do to its shape
 * and what users do. A curve is handled as a sheet, so both kinds go through the same code.
 * `setSlave` comes first, since the other set-up steps need a slave. The rows across u and v are
 * the shared stock: `orders` deals them out from `structure`, and calm rows get what is left.
 * `takeOver` compares the slave with `joined` and carries the user's edits into `free`, which
 * `rebuild` brings to the degrees and spans asked for. Checkpoints put sides, shapes and structure
 * aside together, so whatever turns or renews the slave must reach them too.
 */
#include "commands/editors/align.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "commands/commands.h"
#include "commands/editors/sheets.h"
#include "commands/moved_results.h"
#include "commands/new_parameters.h"
#include "display/entities/displayables.h"
#include "geometry/edits/reshape.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/nearly_same.h"
#include "shapes/rebuild/surface_rebuild.h"

using qxLinear::Vector;

namespace {

const CommandRow some(Align::kNumber, kPlainCommand, makeCommand<Align>);
const CommandRow all(SurfaceAlign::kNumber, kPlainCommand, makeCommand<SurfaceAlign>);

void transform(zq_surface& surface, const qxLinear::AffineMatrix& matrix) {
    double rows[4][4];
    matrix.get(rows);
    zq_transform(&surface, rows);
}

/// Of the curve that a sheet stands for.
qxLinear::Point endOf(const zq_surface& sheet, int boundary) {
    // The curve runs along u, so its start and end differ in u alone, and v stays at its start.
    return nurbs::pointAt(sheet, boundary == 1 ? sheet.u.end() : sheet.u.start(), sheet.v.start());
}

// Degrees and numbers of spans only. Where the knots lie isn't compared, so two shapes with the
// same counts pass as alike.
bool hasSameSpans(const zq_surface& a, const zq_surface& b) {
    return a.u.degree == b.u.degree && a.v.degree == b.v.degree && a.u.spans == b.u.spans &&
           a.v.spans == b.v.spans;
}

// The result is independent of the surface given, which must exist.
OwnShape<zq_surface> copyOf(const zq_surface& surface) {
    return OwnShape<zq_surface>(ZqOwned<zq_surface>(zq_srf_copy(&surface)));
}

}  // namespace

// The header declares these two as extern templates, so their code has to be made once, here.
template class CommandOf<Align>;
template class CommandOf<SurfaceAlign>;

// ---- What it has changed

void AlignShapes::follow(const NewParameters& now, bool isCurve) {
    // All shapes are turned in the same way. `takeOver` compares the slave with `joined` and works
    // on `free`, and one that stayed in the former parameters would look like an edit.
    const auto after = [&](const OwnShape<zq_surface>& shape) { return MO_sheet_after(now, shape, isCurve); };
    for (OwnShape<zq_surface>* shape : {&original, &free, &joined, &finest}) *shape = after(*shape);
    pulls.follow(after);
}

void Aligned::restore() {
    if (original) MO_show_sheet(whose, *original);
    // Only the base part is emptied. `whose` stays, and as `joined` is gone, `isChanged` answers
    // false from here on.
    static_cast<AlignShapes&>(*this) = {};
}

// ---- The slave

template <class Kind>
bool AlignOf<Kind>::isCurve() const {
    // False as well while there is no slave.
    return slave && !(*slave)->isSurface();
}

/// A curve's ends are the edges of its sheet.
template <class Kind>
SurfaceEdge AlignOf<Kind>::edgeOf(const AlignSide& side) const {
    // Both ends of a curve lie across u, so the first value is false, and boundary 1 is the end.
    if (isCurve()) return {false, side.boundary == 1};
    // The first value tells that v is constant along the edge, the second that it lies at the end.
    // Boundary 0 gives {true, false}, the start of v; 1 gives {false, true}, the end of u; 2 gives
    // {true, true}; 3 gives {false, false}.
    return {side.boundary % 2 == 0, side.boundary == 1 || side.boundary == 2};
}

// The orders are those that the rows allow, not those asked for. A side that has a boundary but no
// master yet gives nothing here, though `orders` already counts its row.
template <class Kind>
std::vector<JoinedRows> AlignOf<Kind>::joinedRows() const {
    std::vector<JoinedRows> rows;
    const auto asked = orders();
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].isComplete())
            rows.push_back({edgeOf(sides[i]), asked[i], sides[i].calmRows,
                            sides[i].way == AlignSide::Way::Along,
                            sides[i].way == AlignSide::Way::Projected ? 1. : 0.});
    return rows;
}

/// What users have done since the last run.
template <class Kind>
Aligned& AlignOf<Kind>::takeOver() {
    Aligned& shapes = changed.of(*slave);
    const ZqOwned<zq_surface> now = MO_sheet_of(*slave);
    // The first run has nothing to compare with: all three begin as the slave is now, and no edit
    // is looked for.
    if (!shapes.original || !shapes.free || !shapes.joined) {
        shapes.original = shapes.free = shapes.joined = copyOf(*now);
        return shapes;
    }
    MO_forget_later_commands(command(), *slave, *now, *shapes.joined, *shapes.free, joinedRows());
    // This must be known before `joined` is replaced below, when both would be alike.
    const bool isRebuilt = !hasSameSpans(*now, *shapes.joined);
    if (!isCurve())
        MO_follow_pulled_legs(*this, command(), *slave, *now, *shapes.joined, *shapes.free, shapes.pulls);
    // The edits are worked into a copy, and `free` is exchanged only when some were found.
    ZqOwned<zq_surface> free(zq_srf_copy(shapes.free.get()));
    // Legs that are stretched show by each of them how long all are.
    const bool areStretched = std::ranges::any_of(sides, &AlignSide::takesMasterLegs);
    const std::vector<JoinedRows> elders =
        areStretched ? std::vector<JoinedRows>() : MO_rows_of_elders((*slave)->node(), command());
    if (takeOverEdits(*free, *shapes.joined, *now, joinedRows(), elders) == TakenEdits::None) return shapes;
    shapes.free = OwnShape<zq_surface>(std::move(free));
    shapes.joined = copyOf(*now);
    // The finer shape knows nothing of these edits. If it stayed, the next `rebuild` would start
    // from it and lose them.
    shapes.finest = {};
    // The user has given the slave other degrees or spans, so these are now the ones to keep. With
    // the former ones, a fixed structure would make `rebuild` take the change back.
    if (isRebuilt) structure = {structure.isFixed, now->u.degree, now->v.degree, now->u.spans, now->v.spans};
    return shapes;
}

/// To the degrees and spans that were asked for. What a coarser shape has lost comes back with its vertices.
template <class Kind>
void AlignOf<Kind>::rebuild(AlignShapes& shapes) const {
    const AlignStructure& s = structure;
    const auto isSameU = [&](const zq_surface& shape) {
        return shape.u.degree == s.degreeU && shape.u.spans == s.spansU;
    };
    // Only u counts for a curve, so v always passes.
    const auto isSameV = [&](const zq_surface& shape) {
        return isCurve() || (shape.v.degree == s.degreeV && shape.v.spans == s.spansV);
    };
    if (!s.isFixed || (isSameU(*shapes.free) && isSameV(*shapes.free))) return;
    // Starting from the finest shape keeps losses from adding up. Say `free` had 8 spans and 4
    // were asked for: the shape of 8 is kept as `finest`. If 6 are asked for next, they are made
    // from those 8, not from the 4; if 8 are, that shape itself comes back, and `finest` is
    // emptied.
    const OwnShape<zq_surface> from = shapes.finest ? shapes.finest : shapes.free;
    const auto asked = [](bool isSame, int degree, int spans) {
        return isSame ? nurbs::EvenSpans() : nurbs::EvenSpans{degree, spans};
    };
    if (isSameU(*from) && isSameV(*from))
        shapes.free = from;
    else if (auto made = MS_rebuild_srf_uniform(from.get(), asked(isSameU(*from), s.degreeU, s.spansU),
                                                asked(isSameV(*from), s.degreeV, s.spansV), tolerances.lines))
        shapes.free = OwnShape<zq_surface>(std::move(made));
    // Where the rebuild fails, `free` is still what it was. If it was coarser than `finest` then,
    // it still is, and the finer shape stays kept.
    const bool isCoarser =
        shapes.free->u.cvCount() < from->u.cvCount() || shapes.free->v.cvCount() < from->v.cvCount();
    shapes.finest = isCoarser ? from : OwnShape<zq_surface>();
}

// ---- Set-up

template <class Kind>
int AlignOf<Kind>::setSlave(const DagNodeInstance& node, int boundary) {
    // A surface has the boundaries 0 to 3, a curve 0 and 1.
    if (!node.isValid() || boundary < 0 || boundary > (node.isSurface() ? 3 : 1)) return -1;
    if (slave && !(slave->value == node)) return -1;
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].boundary == boundary) return static_cast<int>(i);
    // A free side is looked for before the slave is set, so a call that is refused for want of one
    // changes nothing.
    const auto free = std::ranges::find_if(sides, [](const AlignSide& side) { return !side.isUsed(); });
    if (free == sides.end()) return -1;
    // The structure starts out as the slave's own, so nothing is rebuilt until other degrees or
    // spans are asked for. A node that has no sheet is let go again, and the next call may bring
    // another.
    if (!slave) {
        slave.emplace(node);
        const ZqOwned<zq_surface> now = MO_sheet_of(*slave);
        if (!now) return slave.reset(), -1;
        structure = {structure.isFixed, now->u.degree, now->v.degree, now->u.spans, now->v.spans};
    }
    free->boundary = boundary;
    return static_cast<int>(free - sides.begin());
}

// The whole chain is looked at before anything is stored, so a refused one leaves the side as it
// was. A used side has a slave behind it, as `setSlave` sets both.
template <class Kind>
bool AlignOf<Kind>::setMasters(int side, const std::vector<MoContact>& chain) {
    if (side < 0 || side >= std::ssize(sides) || !sides[side].isUsed() || chain.empty()) return false;
    for (const MoContact& contact : chain) {
        if (!contact.hasPlace() || contact.node() == (*slave)->node()) return false;
        // One line, and each of its pieces once
        if (contact.isFreeCurve() != chain[0].isFreeCurve() || std::ranges::count(chain, contact) > 1)
            return false;
    }
    sides[side].masters.assign(chain.begin(), chain.end());
    findPlace(sides[side], false);
    return true;
}

/// Next to where the slave is: a curve's end, or the ends of an edge that keeps to a part of the masters.
template <class Kind>
void AlignOf<Kind>::findPlace(AlignSide& side, bool keepsEnd) const {
    // Without a shape or a joint it returns silently, and the side keeps the shares that it had.
    const ZqOwned<zq_surface> shape = MO_sheet_of(*slave);
    const Joint joint = shape ? chainAsNeighbour(mastersOf(side)) : Joint();
    if (!joint) return;
    // The sheet is in the node's own coordinates, and has to be in the world before it is measured
    // against the masters.
    transform(*shape, (*slave)->worldMatrix());
    if (isCurve()) {
        // Read before `place` is overwritten. A curve that was joined to the very end of its
        // master goes to the nearer end of the new one: 0.3 becomes 0, and 0.7 becomes 1.
        const bool wasAtEnd = side.place == 0 || side.place == 1;
        side.place = shareNearest(joint, endOf(*shape, side.boundary));
        if (keepsEnd && wasAtEnd) side.place = std::round(side.place);
    } else if (side.from != 0 || side.to != 1) {
        // Shares of 0 and 1 mean the whole master and don't come here. The two aren't put in
        // order, so `from` may be above `to` where the edge runs against the masters.
        const ZqOwned<zq_spline> edge(zq_bs_srf_e(shape.get(), side.boundary));
        side.from = shareNearest(joint, nurbs::pointAt(*edge, edge->start()));
        side.to = shareNearest(joint, nurbs::pointAt(*edge, edge->end()));
    }
}

// The picked thing goes with every call, also when no other is given. Otherwise `keepDirection`
// would put its direction over the new one.
template <class Kind>
bool AlignOf<Kind>::setDirection(int side, AlignSide::Way way, const MO_VectorPlacement& direction,
                                 VO_Displayable* pickedThing) {
    if (side < 0 || side >= std::ssize(sides)) return false;
    sides[side].way = way, sides[side].direction = direction, sides[side].picked.reset();
    if (pickedThing) sides[side].picked.emplace(pickedThing);
    return true;
}

// Counted from the structure asked for, not from the slave as it is: degree 3 with 2 spans makes 5
// rows.
template <class Kind>
int AlignOf<Kind>::rowsAcross(bool v) const {
    return v ? structure.degreeV + structure.spansV : structure.degreeU + structure.spansU;
}

/// An edge that is joined here isn't any more what it was to them.
template <class Kind>
int AlignOf<Kind>::rowsOfOthers(bool acrossV) const {
    // The slave is read without a test here, so callers have to make sure that there is one.
    std::vector<SurfaceEdge> own;
    for (const AlignSide& side : sides)
        if (side.isUsed()) own.push_back(edgeOf(side));
    return MO_rows_kept_before((*slave)->node(), command(), acrossV, own);
}

template <class Kind>
std::vector<JoinedRows> AlignOf<Kind>::rowsKept(const Dag_node* node) const {
    return slave && (*slave)->node() == node ? joinedRows() : std::vector<JoinedRows>();
}

/// Curves have no tangent planes.
template <class Kind>
JointOrder AlignOf<Kind>::orderAsked(const AlignSide& side) const {
    // The order asked for stays in the side, and counts again once the master is no free curve.
    // The first master speaks for all, since `setMasters` takes no chain that mixes free curves
    // with others.
    return !isCurve() && side.isComplete() && side.masters[0]->isFreeCurve() ? JointOrder::Position
                                                                             : side.order;
}

/// The slave's rows are shared out. All sides have their tangents, and then their calm rows, before the first one has its curvature:
/// better that than a corner at the last.
template <class Kind>
std::vector<JointOrder> AlignOf<Kind>::orders() const {
    std::vector<JointOrder> all(sides.size(), JointOrder::Position);
    if (!slave) return all;
    // Indexed by `constantV`: first the rows across u, then those across v. Of 5 rows across u,
    // two opposite sides that want curvature take 2 for their edges and 2 for their tangents. The
    // last one goes to the first side, and the second stays at its tangent.
    int left[] = {rowsAcross(false) - rowsOfOthers(false), rowsAcross(true) - rowsOfOthers(true)};
    // The edge's own row is taken as soon as a side has a boundary, with or without a master.
    for (const AlignSide& side : sides)
        if (side.isUsed()) --left[edgeOf(side).constantV];
    const auto share = [&](JointOrder next) {
        for (size_t i = 0; i < sides.size(); ++i) {
            if (!sides[i].isUsed() || orderAsked(sides[i]) < next) continue;
            const bool v = edgeOf(sides[i]).constantV;
            const int degree = v ? structure.degreeV : structure.degreeU;
            // What is left only falls, and higher orders need higher degrees. So a side that was
            // refused one order gets no later one, and no order is skipped.
            const bool hasRow = left[v] > 0 && static_cast<int>(next) <= degree;
            // Where a surface may get rows, the order is granted anyway, and `left` may fall below
            // zero.
            if (!hasRow && (structure.isFixed || isCurve())) continue;  // surfaces may get rows
            all[i] = next, --left[v];
        }
    };
    share(JointOrder::Tangent);
    for (const AlignSide& side : sides)
        if (side.isUsed()) left[edgeOf(side).constantV] -= side.calmRows;
    share(JointOrder::Curvature);
    share(JointOrder::Change);
    return all;
}

/// The first sides take theirs first.
template <class Kind>
void AlignOf<Kind>::shareOutCalmRows() {
    std::vector<int32_t> wanted;
    // All are set to 0 before `freeRows` is asked, so that orders are dealt out as if there were
    // no calm rows, which then get only the rest. With 8 rows, tangents at both ends leave 4:
    // where each side wants 3, the first gets 3 and the second 1.
    for (AlignSide& side : sides) wanted.push_back(std::exchange(side.calmRows, 0));
    int left[] = {freeRows(false), freeRows(true)};
    for (size_t i = 0; i < sides.size(); ++i) {
        if (!sides[i].isUsed()) continue;
        int& rows = left[edgeOf(sides[i]).constantV];
        // `freeRows` may be negative where orders count on rows still to come, and `std::clamp`
        // needs an upper bound that isn't below the lower one.
        sides[i].calmRows = std::clamp(wanted[i], 0, std::max(rows, 0));
        rows -= sides[i].calmRows;
    }
}

// The order is stored as asked, even where `orders` grants less. Calm rows are cut for good: they
// don't come back when the order is lowered again.
template <class Kind>
void AlignOf<Kind>::setOrder(int side, JointOrder order) {
    if (side < 0 || side >= std::ssize(sides)) return;
    sides[side].order = order;
    shareOutCalmRows();
}
// Any number may be given: a negative one becomes 0, and one that is too large becomes what is
// free.
template <class Kind>
void AlignOf<Kind>::setCalmRows(int side, int rows) {
    if (side < 0 || side >= std::ssize(sides)) return;
    sides[side].calmRows = rows;
    shareOutCalmRows();
}

// An order takes one row more than its number, as the edge's own row counts too: of 5 rows, one
// side with curvature leaves 2. The result may be negative.
template <class Kind>
int AlignOf<Kind>::freeRows(bool acrossV) const {
    int rows = rowsAcross(acrossV) - (slave ? rowsOfOthers(acrossV) : 0);
    const auto asked = orders();
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].isUsed() && edgeOf(sides[i]).constantV == acrossV)
            rows -= static_cast<int>(asked[i]) + 1 + sides[i].calmRows;
    return rows;
}

// Measured on the slave as it is now, joints included, while `setLeg` measures on `free`. It is 0
// where there is nothing to measure.
template <class Kind>
double AlignOf<Kind>::leg(int side, int row, bool atEnd) const {
    const ZqOwned<zq_surface> now = slave ? MO_sheet_of(*slave) : nullptr;
    if (!now || side < 0 || side >= std::ssize(sides) || !sides[side].isUsed()) return 0;
    return legLength(*now, edgeOf(sides[side]), row, atEnd);
}

// Changes the free shape only; the slave isn't shown anew here. The test is written as `!(length >
// 0)` so that it also refuses what isn't a number.
template <class Kind>
bool AlignOf<Kind>::setLeg(int side, int row, bool atEnd, double length) {
    if (side < 0 || side >= std::ssize(sides) || !sides[side].isComplete() || !(length > 0)) return false;
    if (row < 1 || row > static_cast<int>(orders()[side])) return false;
    // The user's edits are taken over first, so that the leg is scaled on top of them.
    AlignShapes& shapes = takeOver();
    rebuild(shapes);  // legs are those of the rows that it is to have
    const SurfaceEdge edge = edgeOf(sides[side]);
    const double now = legLength(*shapes.free, edge, row, atEnd);
    // A leg without length has no direction to grow in, and would be divided by below.
    if (!(now > 0)) return false;
    ZqOwned<zq_surface> free(zq_srf_copy(shapes.free.get()));
    const double factor = length / now;
    // A leg of 2 that shall be 3 gets the factor 1.5. On a surface only the end asked for gets it,
    // and the other keeps 1. A curve has just one leg there, so both ends of its sheet's edge get
    // the same.
    scaleLegs(*free, {edge, orders()[side]}, row, isCurve() || !atEnd ? factor : 1,
              isCurve() || atEnd ? factor : 1);
    shapes.free = OwnShape<zq_surface>(std::move(free));
    // The finer shape still has the former legs, and must not come back in `rebuild`.
    shapes.finest = {};
    return true;
}

template <class Kind>
int AlignOf<Kind>::validate() const {
    return slave && (*slave)->isValid() && std::ranges::any_of(sides, &AlignSide::isComplete)
               ? CommandOf<Kind>::validate()
               : -1;
}

template <class Kind>
int AlignOf<Kind>::undo() {
    // The status is kept in a local, since the command is deleted next and its object mustn't be
    // used after that.
    const int status = CommandOf<Kind>::undo();
    MO_cmd_delete(command());
    return status;
}

/// As what was picked tells it now
template <class Kind>
void AlignOf<Kind>::keepDirection(AlignSide& side) const {
    if (!side.picked) return;
    side.direction.vector = directionOf(side);
    side.direction.preset = MO_VectorPlacement::Vector;
}

template <class Kind>
void AlignOf<Kind>::leadDirection(AlignSide& side) const {
    // The shape of a slave that another command makes tells nothing: the last run has bent it.
    std::vector<DagNodeInstance> all = {MO_cmd_leader(*slave)};
    for (const MoContact& master : side.masters) all.push_back(master.instance());
    side.moves.leadThrow(side.direction, all);
    // This comes last, so where something is picked, its direction outweighs the one that was led
    // along.
    keepDirection(side);
}

/// What it joins, and to what, is its own.
template <class Kind>
bool AlignOf<Kind>::copySettings(const BaseCommand& from) {
    const auto& other = static_cast<const AlignOf&>(from);
    structure = other.structure;
    for (size_t i = 0; i < sides.size() && i < other.sides.size(); ++i) {
        AlignSide side = other.sides[i];
        // The direction is read from the other command's picked thing and fixed as a vector while
        // the copy still has it; two lines on it is dropped.
        other.keepDirection(side);
        side.boundary = sides[i].boundary, side.masters = sides[i].masters, side.place = sides[i].place;
        side.picked.reset(), side.drawn = sides[i].drawn, side.moves = sides[i].moves;
        sides[i] = std::move(side);
    }
    // Legs wait until all sides are set, as the orders that `setLeg` checks depend on every side.
    // Where the other command has no such leg it answers 0, which `setLeg` refuses.
    for (int i = 0; i < std::ssize(sides) && i < std::ssize(other.sides); ++i)
        for (int row = 1; row <= static_cast<int>(sides[i].order); ++row)
            for (const bool atEnd : {false, true}) setLeg(i, row, atEnd, other.leg(i, row, atEnd));
    return true;
}

template <class Kind>
bool AlignOf<Kind>::replace(const CommandThing& input, const CommandThing& replacement) {
    // The slave goes on as itself, and never as its own master.
    if (slave && (input == CommandThing(slave->value) || replacement.node == (*slave)->node())) return false;
    // Gathered before the exchange, after which no master equals `input` any more.
    std::vector<AlignSide*> changed;
    for (AlignSide& side : sides)
        if (std::ranges::any_of(side.masters, [&](const auto& its) { return CommandThing(*its) == input; }))
            changed.push_back(&side);
    if (!CommandOf<Kind>::replace(input, replacement)) return false;
    if (replacement.node == input.node) return true;  // the same place, by other parameters
    // Another master has other shares, so the place is sought anew, and what was noted of moves
    // with the former one is dropped.
    for (AlignSide* side : changed) findPlace(*side, true), side->moves = {};
    return true;
}

/// A slave that is turned round is joined where it was.
template <class Kind>
bool AlignOf<Kind>::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (!slave || node != (*slave)->node()) return false;
    const auto follow = [&](std::vector<AlignSide>& its, AlignStructure& asked) {
        // A reversed curve changes 0 into 1 and 1 into 0. Sides that aren't used keep their -1.
        for (AlignSide& side : its)
            if (side.isUsed())
                side.boundary = isCurve() ? side.boundary ^ int(parameters.isReversed(false))
                                          : parameters.edge(side.boundary);
        if (!parameters.areSwapped) return;
        std::swap(asked.degreeU, asked.degreeV), std::swap(asked.spansU, asked.spansV);
    };
    follow(sides, structure);
    // Checkpoints are turned as well, since restoring one must fit the slave as it runs by then.
    // Only their shapes are followed here; those in `changed` have `Aligned::follow`.
    for (AlignCheckpoint& checkpoint : checkpoints) {
        follow(checkpoint.sides, checkpoint.structure);
        checkpoint.shapes.follow(parameters, isCurve());
    }
    return true;
}

/// Where it was only moved, all stays that users have done to it, also before checkpoints. It keeps the degrees and spans that it was told
/// to have, unless it is made with others.
template <class Kind>
bool AlignOf<Kind>::beginAgain(const Dag_node* result) {
    if (!slave || (*slave)->node() != result) return false;
    const ZqOwned<zq_surface> now = MO_sheet_of(*slave);
    AlignShapes& shapes = changed.of(*slave);
    if (!now || !shapes.original) return false;
    // Each checkpoint begins with a new original that already has joints in it. The shape from
    // before all joints is therefore in the first checkpoint, if there is one.
    const zq_surface& made = *(checkpoints.empty() ? shapes : checkpoints.front().shapes).original;
    if (MS_is_nearly_same(*now, made)) {
        // The slave has lost its joints by being made again. Without this, `takeOver` would take
        // the difference for an edit and carry it into `free`.
        shapes.joined = copyOf(*now);
        return true;
    }
    // Whether the spans differ is settled once, here: `beginWith` drops the shape that `made`
    // refers to before the checkpoints are gone through.
    const auto takeSpans = [&, hasOthers = !hasSameSpans(*now, made)](AlignStructure& its) {
        if (hasOthers) its = {its.isFixed, now->u.degree, now->v.degree, now->u.spans, now->v.spans};
    };
    takeSpans(structure);
    const auto beginWith = [&](AlignShapes& its) {
        its = {};
        its.original = its.free = its.joined = copyOf(*now);
    };
    beginWith(shapes);
    for (AlignCheckpoint& checkpoint : checkpoints)
        takeSpans(checkpoint.structure), beginWith(checkpoint.shapes);
    return true;
}

// ---- What it can do without

/// It joins the slave to that by now, not only in a checkpoint.
template <class Kind>
bool AlignOf<Kind>::needs(const void* record) const {
    if (VO_undo_is_active()) return false;  // what it has lost comes and goes with the step
    const auto names = [=](const auto& thing) { return command_fields::names(thing.value, record); };
    // Losing the picked vector or plane ends only the kind that goes with its direction; the other
    // one goes on without it.
    return (slave && names(*slave)) || std::ranges::any_of(sides, [&](const AlignSide& side) {
               return std::ranges::any_of(side.masters, names) ||
                      (Kind::kGoesWithDirection && side.picked && names(*side.picked));
           });
}
template <class Kind>
bool AlignOf<Kind>::onDagDeleted(Dag_node* node) {
    return !needs(node) && CommandOf<Kind>::onDagDeleted(node);
}
template <class Kind>
bool AlignOf<Kind>::onCosDeleted(MO_Curve_on_Surface* curve) {
    return !needs(curve) && CommandOf<Kind>::onCosDeleted(curve);
}
template <class Kind>
bool AlignOf<Kind>::onDisplayableDeleted(VO_Displayable* displayable) {
    return !needs(displayable) && CommandOf<Kind>::onDisplayableDeleted(displayable);
}

// ---- Checkpoints

template <class Kind>
void AlignOf<Kind>::makeCheckpoint() {
    MO_cmd_edit(command(), [](BaseCommand& object) {
        auto& align = static_cast<AlignOf&>(object);
        // Asked for before anything is changed, so that a slave without a sheet leaves the command
        // as it was.
        const ZqOwned<zq_surface> now = MO_sheet_of(*align.slave);
        if (!now) return false;
        AlignShapes& shapes = align.changed.of(*align.slave);
        AlignCheckpoint& last = align.checkpoints.emplace_back(align.sides, shapes, align.structure);
        shapes = {};
        // The joined shape is the new original, and so the one that `restore` shows while this
        // checkpoint stands.
        shapes.original = shapes.free = shapes.joined = copyOf(*now);
        for (size_t i = 0; i < align.sides.size(); ++i) {
            // The curves that the edge was thrown to are curves like others from now on.
            AlignSide& side = align.sides[i];
            // Each side gets an entry, even an empty one, as `restoreCheckpoint` matches them to
            // the sides by index.
            auto& curves = last.drawn.emplace_back().curves;
            for (const auto& curve : std::exchange(side.drawn, {}))
                if (curve.value) curves.emplace_back(curve.value);
            // The sides were copied with their outputs, which the checkpoint now holds as inputs
            // in `curves`.
            last.sides[i].drawn.clear();
            side.takesMasterLegs = false, side.legFactors = {1, 1, 1};
            if (side.way != AlignSide::Way::Projected || curves.empty()) continue;
            std::vector<Input<MoContact>> edges;
            for (MO_Curve_on_Surface* curve : curves) {
                // Each curve is joined on the master that it lies on; one that lies on none of
                // them is left out.
                const auto ground = std::ranges::find_if(
                    side.masters, [=](const auto& its) { return its->node() == curve->surfaceNode; });
                if (ground != side.masters.end()) edges.emplace_back(MoContact((*ground)->instance(), curve));
            }
            // The edge has already been thrown, so it meets the whole of these curves plainly,
            // from 0 to 1.
            side.masters = std::move(edges), side.way = AlignSide::Way::Plain, side.from = 0, side.to = 1;
        }
        return true;
    });
}

template <class Kind>
bool AlignOf<Kind>::restoreCheckpoint() {
    const bool isRestored = MO_cmd_edit(command(), [](BaseCommand& object) {
        auto& align = static_cast<AlignOf&>(object);
        if (align.checkpoints.empty()) return false;
        AlignCheckpoint last = std::move(align.checkpoints.back());
        align.checkpoints.pop_back();
        // The curves become the side's own outputs again. This has to be done before the sides are
        // moved into the command.
        for (size_t i = 0; i < last.drawn.size() && i < last.sides.size(); ++i)
            for (const auto& curve : last.drawn[i].curves) last.sides[i].drawn.emplace_back(curve.value);
        align.sides = std::move(last.sides), align.structure = last.structure;
        static_cast<AlignShapes&>(align.changed.of(*align.slave)) = std::move(last.shapes);
        return true;
    });
    const Aligned* its = isRestored ? changed.find(*slave) : nullptr;
    // The slave is shown just as `joined` has it, so the next `takeOver` finds no edit between
    // them.
    if (its && its->joined) MO_show_sheet(*slave, *its->joined);
    return isRestored;
}

// These must stand behind the definitions above, as only members that are defined by this point
// are instantiated.
template struct AlignOf<Align>;
template struct AlignOf<SurfaceAlign>;
