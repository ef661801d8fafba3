#include "commands/editors/align.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "application/tolerances.h"
#include "commands/commands.h"
#include "commands/new_parameters.h"
#include "display/entities/displayables.h"
#include "geometry/edits/reshape.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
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
    return nurbs::pointAt(sheet, boundary == 1 ? sheet.u.end() : sheet.u.start(), sheet.v.start());
}

OwnShape<zq_surface> copyOf(const zq_surface& surface) {
    return OwnShape<zq_surface>(ZqOwned<zq_surface>(zq_srf_copy(&surface)));
}

}  // namespace

template class CommandOf<Align>;
template class CommandOf<SurfaceAlign>;

// ---- The slave

template <class Kind>
bool AlignOf<Kind>::isCurve() const {
    return slave && !(*slave)->isSurface();
}

/// A curve's ends are the edges of its sheet.
template <class Kind>
SurfaceEdge AlignOf<Kind>::edgeOf(const AlignSide& side) const {
    if (isCurve()) return {false, side.boundary == 1};
    return {side.boundary % 2 == 0, side.boundary == 1 || side.boundary == 2};
}

/// In the node's own space.
template <class Kind>
ZqOwned<zq_surface> AlignOf<Kind>::shapeNow() const {
    const Dag_node* node = (*slave)->node();
    if ((*slave)->isSurface()) return ZqOwned<zq_surface>(zq_srf_copy(DAG_get_zq_surface(node)));
    const zq_spline* curve = DAG_get_zq_spline(node);
    return curve && curve->spans > 0 ? sheetOf(*curve) : nullptr;
}

template <class Kind>
void AlignOf<Kind>::setShape(const zq_surface& shape) {
    Dag_node* node = (*slave)->node();
    if (isCurve()) {
        const ZqOwned<zq_spline> curve = curveOf(shape);
        if (curve) MO_reshape_curve(node, 1, *curve);
    } else {
        const ZqOwned<zq_surface> copy(zq_srf_copy(&shape));
        MO_reshape_surface(node, *copy);
    }
}

template <class Kind>
std::vector<JoinedRows> AlignOf<Kind>::joinedRows() const {
    std::vector<JoinedRows> rows;
    const auto asked = orders();
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].isComplete())
            rows.push_back({edgeOf(sides[i]), asked[i], sides[i].calmRows,
                            sides[i].way == AlignSide::Way::Along,
                            sides[i].way == AlignSide::Way::Projected});
    return rows;
}

/// What users have done since the last run.
template <class Kind>
void AlignOf<Kind>::takeOver() {
    const ZqOwned<zq_surface> now = shapeNow();
    if (!shapes.original || !shapes.free || !shapes.joined) {
        shapes.original = shapes.free = shapes.joined = copyOf(*now);
        return;
    }
    const bool isRebuilt = now->u.degree != shapes.joined->u.degree ||
                           now->v.degree != shapes.joined->v.degree ||
                           now->u.spans != shapes.joined->u.spans || now->v.spans != shapes.joined->v.spans;
    ZqOwned<zq_surface> free(zq_srf_copy(shapes.free.get()));
    if (!takeOverEdits(*free, *shapes.joined, *now, joinedRows())) return;
    shapes.free = OwnShape<zq_surface>(std::move(free));
    shapes.joined = copyOf(*now);
    if (isRebuilt) structure = {structure.isFixed, now->u.degree, now->v.degree, now->u.spans, now->v.spans};
}

/// To the degrees and spans that were asked for.
template <class Kind>
void AlignOf<Kind>::rebuild() {
    const zq_surface& free = *shapes.free;
    const AlignStructure& s = structure;
    const bool isSameU = free.u.degree == s.degreeU && free.u.spans == s.spansU,
               isSameV = isCurve() || (free.v.degree == s.degreeV && free.v.spans == s.spansV);
    if (!s.isFixed || (isSameU && isSameV)) return;
    const auto asked = [](bool isSame, int degree, int spans) {
        return isSame ? nurbs::EvenSpans() : nurbs::EvenSpans{degree, spans};
    };
    if (auto made = MS_rebuild_srf_uniform(&free, asked(isSameU, s.degreeU, s.spansU),
                                           asked(isSameV, s.degreeV, s.spansV)))
        shapes.free = OwnShape<zq_surface>(std::move(made));
}

// ---- Set-up

template <class Kind>
int AlignOf<Kind>::setSlave(const DagNodeInstance& node, int boundary) {
    if (!node.isValid() || boundary < 0 || boundary > (node.isSurface() ? 3 : 1)) return -1;
    if (slave && !(slave->value == node)) return -1;
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].boundary == boundary) return static_cast<int>(i);
    const auto free = std::ranges::find_if(sides, [](const AlignSide& side) { return !side.isUsed(); });
    if (free == sides.end()) return -1;
    if (!slave) {
        slave.emplace(node);
        const ZqOwned<zq_surface> now = shapeNow();
        if (!now) return slave.reset(), -1;
        structure = {structure.isFixed, now->u.degree, now->v.degree, now->u.spans, now->v.spans};
    }
    free->boundary = boundary;
    return static_cast<int>(free - sides.begin());
}

template <class Kind>
bool AlignOf<Kind>::setMasters(int side, const std::vector<MoContact>& chain) {
    if (side < 0 || side >= std::ssize(sides) || !sides[side].isUsed() || chain.empty()) return false;
    for (const MoContact& contact : chain)
        if (!contact.hasPlace() || contact.node() == (*slave)->node()) return false;
    std::vector<int32_t> numbers;
    for (const MoContact& contact : chain) {
        numbers.push_back(static_cast<int32_t>(masters.size()));
        masters.emplace_back(contact);
    }
    const std::vector<int32_t> before = std::exchange(sides[side].masters, numbers);
    for (auto number = before.rbegin(); number != before.rend(); ++number) dropMaster(*number);
    findPlace(sides[side], false);
    return true;
}

/// Next to where the slave is: a curve's end, or the ends of an edge that keeps to a part of the masters.
template <class Kind>
void AlignOf<Kind>::findPlace(AlignSide& side, bool keepsEnd) const {
    const ZqOwned<zq_surface> shape = shapeNow();
    const Joint joint = shape ? chainAsNeighbour(mastersOf(side)) : Joint();
    if (!joint) return;
    transform(*shape, (*slave)->worldMatrix());
    if (isCurve()) {
        const bool wasAtEnd = side.place == 0 || side.place == 1;
        side.place = shareNearest(joint, endOf(*shape, side.boundary));
        if (keepsEnd && wasAtEnd) side.place = std::round(side.place);
    } else if (side.from != 0 || side.to != 1) {
        const ZqOwned<zq_spline> edge(zq_bs_srf_e(shape.get(), side.boundary));
        side.from = shareNearest(joint, nurbs::pointAt(*edge, edge->start()));
        side.to = shareNearest(joint, nurbs::pointAt(*edge, edge->end()));
    }
}

/// Unless a checkpoint needs it
template <class Kind>
void AlignOf<Kind>::dropMaster(size_t number) {
    const auto uses = [&](const std::vector<AlignSide>& all) {
        return std::ranges::any_of(all, [&](const AlignSide& side) {
            return std::ranges::find(side.masters, static_cast<int32_t>(number)) != side.masters.end();
        });
    };
    if (uses(sides) || std::ranges::any_of(checkpoints, [&](const auto& each) { return uses(each.sides); }))
        return;
    masters.erase(masters.begin() + static_cast<ptrdiff_t>(number));
    const auto renumber = [&](std::vector<AlignSide>& all) {
        for (AlignSide& side : all)
            for (int32_t& master : side.masters) master -= master > static_cast<int32_t>(number);
    };
    renumber(sides);
    for (AlignCheckpoint& checkpoint : checkpoints) renumber(checkpoint.sides);
}

template <class Kind>
bool AlignOf<Kind>::setDirection(int side, AlignSide::Way way, const MO_VectorPlacement& direction,
                                 VO_Displayable* pickedThing) {
    if (side < 0 || side >= std::ssize(sides)) return false;
    sides[side].way = way, sides[side].direction = direction, sides[side].picked = -1;
    if (pickedThing) {
        sides[side].picked = static_cast<int32_t>(picked.size());
        picked.emplace_back(pickedThing);
    }
    return true;
}

template <class Kind>
int AlignOf<Kind>::rowsAcross(bool v) const {
    return v ? structure.degreeV + structure.spansV : structure.degreeU + structure.spansU;
}

/// The slave's rows are shared out: each side takes what it asks for, and leaves one to those that follow.
template <class Kind>
std::vector<JointOrder> AlignOf<Kind>::orders() const {
    std::vector<JointOrder> all(sides.size(), JointOrder::Position);
    if (!slave) return all;
    int left[] = {rowsAcross(false), rowsAcross(true)}, waiting[2] = {};
    for (const AlignSide& side : sides)
        if (side.isUsed()) ++waiting[edgeOf(side).constantV];
    for (size_t i = 0; i < sides.size(); ++i) {
        const AlignSide& side = sides[i];
        if (!side.isUsed()) continue;
        const bool v = edgeOf(side).constantV,
                   onCurve = side.isComplete() && masters[side.masters[0]]->isFreeCurve();
        int order = !isCurve() && onCurve ? 0 : static_cast<int>(side.order);
        --waiting[v];
        if (structure.isFixed)
            order = std::max(
                0, std::min({order, v ? structure.degreeV : structure.degreeU, left[v] - 1 - waiting[v]}));
        all[i] = static_cast<JointOrder>(order);
        left[v] -= order + 1 + side.calmRows;
    }
    return all;
}

/// The first sides take theirs first.
template <class Kind>
void AlignOf<Kind>::shareOutCalmRows() {
    std::vector<int32_t> wanted;
    for (AlignSide& side : sides) wanted.push_back(std::exchange(side.calmRows, 0));
    int left[] = {freeRows(false), freeRows(true)};
    for (size_t i = 0; i < sides.size(); ++i) {
        if (!sides[i].isUsed()) continue;
        int& rows = left[edgeOf(sides[i]).constantV];
        sides[i].calmRows = std::clamp(wanted[i], 0, std::max(rows, 0));
        rows -= sides[i].calmRows;
    }
}

template <class Kind>
void AlignOf<Kind>::setOrder(int side, JointOrder order) {
    if (side < 0 || side >= std::ssize(sides)) return;
    sides[side].order = order;
    shareOutCalmRows();
}
template <class Kind>
void AlignOf<Kind>::setCalmRows(int side, int rows) {
    if (side < 0 || side >= std::ssize(sides)) return;
    sides[side].calmRows = rows;
    shareOutCalmRows();
}

template <class Kind>
int AlignOf<Kind>::freeRows(bool acrossV) const {
    int rows = rowsAcross(acrossV);
    const auto asked = orders();
    for (size_t i = 0; i < sides.size(); ++i)
        if (sides[i].isUsed() && edgeOf(sides[i]).constantV == acrossV)
            rows -= static_cast<int>(asked[i]) + 1 + sides[i].calmRows;
    return rows;
}

template <class Kind>
double AlignOf<Kind>::leg(int side, int row, bool atEnd) const {
    const ZqOwned<zq_surface> now = slave ? shapeNow() : nullptr;
    if (!now || side < 0 || side >= std::ssize(sides) || !sides[side].isUsed()) return 0;
    return legLength(*now, edgeOf(sides[side]), row, atEnd);
}

template <class Kind>
bool AlignOf<Kind>::setLeg(int side, int row, bool atEnd, double length) {
    if (side < 0 || side >= std::ssize(sides) || !sides[side].isComplete() || !(length > 0)) return false;
    if (row < 1 || row > static_cast<int>(orders()[side])) return false;
    takeOver();
    const SurfaceEdge edge = edgeOf(sides[side]);
    const double now = legLength(*shapes.free, edge, row, atEnd);
    if (!(now > 0)) return false;
    ZqOwned<zq_surface> free(zq_srf_copy(shapes.free.get()));
    const double factor = length / now;
    scaleLegs(*free, {edge, orders()[side]}, row, isCurve() || !atEnd ? factor : 1,
              isCurve() || atEnd ? factor : 1);
    shapes.free = OwnShape<zq_surface>(std::move(free));
    return true;
}

template <class Kind>
int AlignOf<Kind>::validate() const {
    return slave && (*slave)->isValid() && std::ranges::any_of(sides, &AlignSide::isComplete)
               ? CommandOf<Kind>::validate()
               : -1;
}

/// It changes what it reads.
template <class Kind>
void AlignOf<Kind>::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(this->self(), [&](auto& thing) { things(thing); });
    if (slave) things.targets.push_back((*slave)->node());
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

template <class Kind>
int AlignOf<Kind>::undo() {
    if (slave && shapes.original) setShape(*shapes.original);
    return CommandOf<Kind>::undo();
}

/// As what was picked tells it now
template <class Kind>
void AlignOf<Kind>::keepDirection(AlignSide& side) const {
    if (side.picked < 0) return;
    side.direction.vector = directionOf(side);
    side.direction.preset = MO_VectorPlacement::Vector;
    side.picked = -1;
}

/// What it joins, and to what, is its own.
template <class Kind>
bool AlignOf<Kind>::copySettings(const BaseCommand& from) {
    const auto& other = static_cast<const AlignOf&>(from);
    structure = other.structure;
    for (size_t i = 0; i < sides.size() && i < other.sides.size(); ++i) {
        AlignSide side = other.sides[i];
        other.keepDirection(side);
        side.boundary = sides[i].boundary, side.masters = sides[i].masters, side.place = sides[i].place;
        sides[i] = std::move(side);
    }
    return true;
}

template <class Kind>
bool AlignOf<Kind>::replace(const CommandThing& input, const CommandThing& replacement) {
    // The slave goes on as itself, and never as its own master.
    if (slave && (input == CommandThing(slave->value) || replacement.node == (*slave)->node())) return false;
    std::vector<bool> areReplaced;
    for (const auto& master : masters) areReplaced.push_back(CommandThing(*master) == input);
    if (!CommandOf<Kind>::replace(input, replacement)) return false;
    if (replacement.node == input.node) return true;  // the same place, by other parameters
    for (AlignSide& side : sides)
        if (std::ranges::any_of(side.masters, [&](int32_t number) { return areReplaced[number]; }))
            findPlace(side, true);
    return true;
}

/// A slave that is turned round is joined where it was.
template <class Kind>
bool AlignOf<Kind>::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    const bool isSlave = slave && node == (*slave)->node();
    const auto followSide = [&](AlignSide& side) {
        if (isSlave && side.isUsed())
            side.boundary = isCurve() ? side.boundary ^ int(parameters.isReversed(false))
                                      : parameters.edge(side.boundary);
    };
    const auto follow = [&](std::vector<AlignSide>& its, AlignShapes& kept, AlignStructure& asked) {
        for (AlignSide& side : its) followSide(side);
        if (!isSlave) return;
        for (OwnShape<zq_surface>* shape : {&kept.original, &kept.free, &kept.joined}) {
            if (!isCurve() || !*shape)
                *shape = parameters.shape(*shape);
            else if (const auto curve = parameters.shape(OwnShape<zq_spline>(curveOf(**shape))))
                *shape = sheetOf(*curve);
        }
        if (!parameters.areSwapped) return;
        std::swap(asked.degreeU, asked.degreeV), std::swap(asked.spansU, asked.spansV);
    };
    follow(sides, shapes, structure);
    for (AlignCheckpoint& checkpoint : checkpoints)
        follow(checkpoint.sides, checkpoint.shapes, checkpoint.structure);
    return true;
}

// ---- What it can do without

template <class Kind>
bool AlignOf<Kind>::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;  // what it has lost comes and goes with the step
    return dropUnneeded([=](const MoContact& master) { return master.node() == node; });
}
template <class Kind>
bool AlignOf<Kind>::onCosDeleted(MO_Curve_on_Surface* curve) {
    if (VO_undo_is_active()) return true;
    const bool isDrawn =
        std::ranges::find(projected, curve, &Output<MO_Curve_on_Surface*>::value) != projected.end();
    if (isDrawn)
        return MO_cmd_edit(command(), [=](BaseCommand& object) {
            auto& drawn = static_cast<AlignOf&>(object).projected;
            return std::erase_if(drawn, [=](const auto& each) { return each.value == curve; }) > 0;
        });
    return dropUnneeded([=](const MoContact& master) { return master.contact().curve == curve; });
}

template <class Kind>
bool AlignOf<Kind>::onDisplayableDeleted(VO_Displayable* displayable) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& align = static_cast<AlignOf&>(object);
        const auto gone = std::ranges::find(align.picked, displayable, &Input<VO_Displayable*>::value) -
                          align.picked.begin();
        if (gone == std::ssize(align.picked)) return false;
        const auto leads = [=](const AlignSide& side) { return side.picked == gone; };
        if (Kind::kGoesWithDirection && std::ranges::any_of(align.sides, leads)) return false;
        const auto letGo = [&](std::vector<AlignSide>& sides) {
            for (AlignSide& side : sides) {
                if (leads(side)) align.keepDirection(side);
                side.picked -= side.picked > gone;
            }
        };
        letGo(align.sides);
        for (AlignCheckpoint& checkpoint : align.checkpoints) letGo(checkpoint.sides);
        align.picked.erase(align.picked.begin() + gone);
        return true;
    });
}

/// Masters that only checkpoints know take these along.
template <class Kind>
template <class IsGone>
bool AlignOf<Kind>::dropUnneeded(IsGone isGone) {
    const auto names = [&](const std::vector<AlignSide>& all) {
        return std::ranges::any_of(all, [&](const AlignSide& side) {
            return std::ranges::any_of(side.masters,
                                       [&](int32_t number) { return isGone(*masters[number]); });
        });
    };
    if (names(sides) ||
        std::ranges::none_of(checkpoints, [&](const auto& each) { return names(each.sides); }))
        return false;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& align = static_cast<AlignOf&>(object);
        for (size_t number = align.masters.size(); number-- > 0;) {
            if (!isGone(*align.masters[number])) continue;
            std::erase_if(align.checkpoints, [&](const AlignCheckpoint& checkpoint) {
                return std::ranges::any_of(checkpoint.sides, [&](const AlignSide& side) {
                    return std::ranges::find(side.masters, static_cast<int32_t>(number)) !=
                           side.masters.end();
                });
            });
            align.dropMaster(number);
        }
        return true;
    });
}

// ---- Checkpoints

template <class Kind>
void AlignOf<Kind>::makeCheckpoint() {
    MO_cmd_edit(command(), [](BaseCommand& object) {
        auto& align = static_cast<AlignOf&>(object);
        const ZqOwned<zq_surface> now = align.shapeNow();
        if (!now) return false;
        align.checkpoints.push_back({align.sides, align.shapes, align.structure, {}});
        align.shapes.original = align.shapes.free = align.shapes.joined = copyOf(*now);
        for (AlignSide& side : align.sides) {
            side.takesMasterLegs = false, side.legFactors = {1, 1, 1};
            if (side.way != AlignSide::Way::Projected || !side.isComplete()) continue;
            // The curves that the edge was thrown to are curves like others from now on.
            std::vector<int32_t> edges;
            for (const int32_t number : side.masters)
                for (const auto& curve : align.projected) {
                    if (!curve.value || curve->surfaceNode != align.masters[number]->node()) continue;
                    edges.push_back(static_cast<int32_t>(align.masters.size()));
                    align.masters.emplace_back(MoContact(align.masters[number]->instance(), curve.value));
                    align.checkpoints.back().drawn.push_back(edges.back());
                }
            if (edges.empty()) continue;
            side.masters = edges, side.way = AlignSide::Way::Plain, side.from = 0, side.to = 1;
        }
        for (const int32_t number : align.checkpoints.back().drawn) {
            const MO_Curve_on_Surface* curve = align.masters[number]->contact().curve;
            std::erase_if(align.projected, [=](const auto& each) { return each.value == curve; });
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
        for (const int32_t number : last.drawn)
            align.projected.emplace_back(align.masters[number]->contact().curve);
        align.sides = std::move(last.sides), align.structure = last.structure;
        align.shapes = std::move(last.shapes);
        for (size_t number = align.masters.size(); number-- > 0;) align.dropMaster(number);
        return true;
    });
    if (isRestored && shapes.joined) setShape(*shapes.joined);
    return isRestored;
}

template struct AlignOf<Align>;
template struct AlignOf<SurfaceAlign>;
