// Lists of fields as files had them once, of editors, trims and commands with chains of curves: see former.cpp.
#include "commands/construction/profile.h"
#include "commands/construction/scans.h"
#include "commands/construction/skin_tool.h"
#include "commands/editors/align.h"
#include "commands/editors/feature_modifier.h"
#include "commands/editors/fit_curves.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/sheets.h"
#include "commands/editors/symmetric_align.h"
#include "commands/subdiv/reform.h"
#include "commands/trim/curve_trim.h"
#include "commands/trim/divided_piece.h"
#include "commands/trim/trim_patchwork.h"
#include "construction/blends/blend_curves.h"

namespace {

/// Nobody had said which of its appearances a node was picked in.
std::vector<Input<DagNodeInstance>> firstOnes(const std::vector<Input<Dag_node*>>& nodes) {
    // Keeps order and count, so a caller can still match entry i here with entry i of a list read
    // beside it, as passStarts does with the results of starts.
    std::vector<Input<DagNodeInstance>> all;
    for (Dag_node* node : nodes) all.emplace_back(DagNodeInstance(node));
    return all;
}

/// Curves of all chains stood one after the other. Those behind the last count were a chain each.
std::vector<CurveChain> chainsOf(const std::vector<Input<MoContact>>& curves,
                                 const std::vector<int32_t>& counts) {
    // Five curves with counts {2, 1} give chains of 2, 1, 1 and 1. A count of zero or less is
    // taken as 1, so each round uses up at least one curve and the loop ends. A count that asks
    // for more than is left gets the rest: {4} with three curves is one chain of 3. With no curves
    // there are no chains, whatever the counts say.
    std::vector<CurveChain> chains;
    for (size_t i = 0, from = 0; from < curves.size(); ++i) {
        const size_t count = i < counts.size() ? std::max(counts[i], 1) : 1;
        const auto first = curves.begin() + from;
        // `first` must be taken before this step, as `from` then marks the end of this chain and
        // the start of the next.
        from += std::min(count, curves.size() - from);
        chains.emplace_back(std::vector(first, curves.begin() + from));
    }
    return chains;
}

}  // namespace

// Alignments had their masters, what led them and what they had drawn in lists of their own, and sides named them by their numbers.

namespace {

// A side whose `masters` and `picked` are places in the lists of the whole alignment. They mean
// nothing until sideOf in readAlignment has looked them up; `side` takes what could be read
// straight into its present form.
struct FormerSide {
    AlignSide side;
    std::vector<int32_t> masters;
    int32_t picked = -1;

    template <class Io>
    void fields(Io& io) {
        io("boundary", side.boundary, Range(-1, 3));
        io("order", side.order, Range(JointOrder::Position, JointOrder::Change));
        io("masters", masters);
        io("way", side.way, Range(AlignSide::Way::Plain, AlignSide::Way::Projected));
        io("direction", side.direction);
        io("picked", picked);
        io("calmRows", side.calmRows, Range(0, 100));
        io("drawsCurves", side.drawsCurves);
        io("from", side.from);
        io("to", side.to);
        io("place", side.place, Range(0., 1.));
        io("takesMasterLegs", side.takesMasterLegs);
        io("legFactors", side.legFactors);
    }
};
// Its `sides` and `drawn` hold numbers too, and these refer to the lists of the alignment, not to
// lists of the checkpoint itself.
struct FormerCheckpoint {
    std::vector<FormerSide> sides;
    AlignShapes shapes;
    AlignStructure structure;
    std::vector<int32_t> drawn;

    template <class Io>
    void fields(Io& io) {
        io("sides", sides);
        io("shapes", shapes);
        io("structure", structure);
        io("drawn", drawn);
    }
};

// Serves both kinds of alignment. What has kept its form is read straight into `a`, the rest into
// locals, and the numbers are resolved after the whole list has been read.
template <class Kind>
void readAlignment(ioReadContext& io, Kind& a) {
    std::vector<Input<MoContact>> masters;
    std::vector<Input<VO_Displayable*>> picked;
    std::vector<Output<MO_Curve_on_Surface*>> drawn;
    std::vector<FormerSide> sides;
    AlignShapes shapes;
    std::vector<FormerCheckpoint> checkpoints;
    io(a.slave, masters, picked, drawn, sides, shapes, a.structure, checkpoints, a.left);
    // Turns away -1, which stands for nothing picked, as well as numbers behind the end of the
    // list. Such a reference is dropped and the rest of the side is kept.
    const auto isAny = [](int32_t number, const auto& list) {
        return number >= 0 && size_t(number) < list.size();
    };
    // Works on a copy of the side and puts the inputs themselves where numbers stood: former
    // masters {2, 0} become masters[2] and masters[0], in this order. Sides of the alignment and
    // of its checkpoints both pass through here, against the same two lists.
    const auto sideOf = [&](const FormerSide& former) {
        AlignSide side = former.side;
        for (const int32_t number : former.masters)
            if (isAny(number, masters)) side.masters.push_back(masters[number]);
        if (isAny(former.picked, picked)) side.picked = picked[former.picked];
        return side;
    };
    // The number of sides in `a` is left as it is: further ones in the file are dropped, and where
    // the file has fewer, the last ones of `a` keep what they had.
    for (size_t i = 0; i < std::min(sides.size(), a.sides.size()); ++i) a.sides[i] = sideOf(sides[i]);
    // Nobody had noted whose they are: the next run draws them where they belong.
    const auto thrown = std::ranges::find(a.sides, AlignSide::Way::Projected, &AlignSide::way);
    (thrown == a.sides.end() ? a.sides.front() : *thrown).drawn = std::move(drawn);
    for (const FormerCheckpoint& former : checkpoints) {
        AlignCheckpoint& checkpoint = a.checkpoints.emplace_back();
        for (const FormerSide& side : former.sides) checkpoint.sides.push_back(sideOf(side));
        checkpoint.shapes = former.shapes, checkpoint.structure = former.structure;
        // Gives `drawn` an entry for each side. The former list didn't tell sides apart, so its
        // curves all go to the first entry.
        checkpoint.drawn.resize(checkpoint.sides.size());
        // These numbers count in `masters`, not in the `drawn` list of the alignment. A master
        // that has no curve in its contact is passed over.
        for (const int32_t number : former.drawn)
            if (isAny(number, masters) && masters[number]->contact().curve)
                checkpoint.drawn.front().curves.emplace_back(masters[number]->contact().curve);
    }
    // Shapes are now kept with what has changed on the slave, so without a slave there is nowhere
    // to put them and they are dropped. The cast sets the AlignShapes part and leaves the rest of
    // that record alone.
    if (a.slave) static_cast<AlignShapes&>(a.changed.of(*a.slave)) = std::move(shapes);
}

}  // namespace

void readFormerList(ioReadContext& io, Align& align) {
    readAlignment(io, align);
}
void readFormerList(ioReadContext& io, SurfaceAlign& align) {
    readAlignment(io, align);
}

void readFormerList(ioReadContext& io, SkinTool& t) {
    std::vector<Input<MoContact>> curves;
    std::vector<int32_t> counts;
    io(curves, counts, t.atFirst, t.atLast, t.surfaces, t.group, t.isLinear, t.isClosed, t.isEven);
    io(t.matchesFirst, t.followsLength, t.tolerance, t.subdivisions, t.gap, t.angle, t.curvature);
    io.chunk();
    io(t.tolerances);
    // Both lists must have been read by now, as the counts alone tell where a chain ends.
    t.sections = chainsOf(curves, counts);
}

void readFormerList(ioReadContext& io, Profile& p) {
    std::vector<Input<MoContact>> curves;
    std::vector<int32_t> counts;
    std::vector<Input<Dag_node*>> ground, targets;
    io(curves, counts, p.rail, p.second, ground, targets, p.directionPicked, p.mode, p.direction);
    io(p.startsOnRail, p.touchPlace, p.stations, p.isLimited, p.limits, p.secondLimits, p.makesTouchCurves);
    // The gap stands alone here, while the tolerances as a whole are read behind the chunk into
    // the same member. The two reads must keep this order.
    io(p.maxSpans, p.tolerances.gap, p.surfaces, p.touchCurves, p.group, p.deviation, p.message);
    io.chunk();
    io(p.tolerances);
    p.profiles = chainsOf(curves, counts);
    p.ground = firstOnes(ground), p.targets = firstOnes(targets);
}

namespace {

// Has neither curve nor fit, since these stood in two lists of their own; readFormerList for
// FitCurves joins them by position.
struct FormerSegment {
    FitSegment segment;
    template <class Io>
    void fields(Io& io) {
        io("from", segment.from, Range(0., 1.));
        io("to", segment.to, Range(0., 1.));
        io("degree", segment.degree, Range(1, 31));
        io("spans", segment.spans, Range(1, 10000));
    }
};

}  // namespace

void readFormerList(ioReadContext& io, FitCurves& f) {
    std::vector<FormerSegment> segments;
    std::vector<Output<Dag_node*>> curves;
    std::vector<OwnShape<zq_spline>> fits;
    io(f.reference, segments, curves, fits);
    // The loop below appends, so segments that `f` already holds would otherwise stay in front of
    // those from the file.
    f.segments.clear();
    for (size_t i = 0; i < segments.size(); ++i) {
        FitSegment& segment = f.segments.emplace_back(segments[i].segment);
        // Both lists may be shorter than the segments. With three segments and two curves, the
        // third segment stays without a curve but is kept.
        if (i < curves.size()) segment.curve = curves[i];
        if (i < fits.size()) segment.fit = fits[i];
    }
}

void readFormerList(ioReadContext& io, ObjectSymmetric& s) {
    Mirrored its;
    std::vector<qxLinear::Point> points, originalPoints;
    // `points` has to be read because it stands before `originalPoints`, but nothing is taken over
    // from it.
    io(s.node, s.origin, s.normal, s.upperLeads, s.how, its.original, its.mirrored, points, originalPoints);
    // Only the places were known.
    for (const qxLinear::Point& place : originalPoints)
        its.originalPoints.push_back({.place = place, .kind = MO_Blend_Curve_Pt::Through});
    // Both assignments hang on this one condition. A node with neither an original nor original
    // points gets no record of a change at all.
    if (its.original || !originalPoints.empty()) its.whose = *s.node, s.changed.of(*s.node) = its;
}

// Of a boundary that stands on the symmetry plane, only the places of its control points were known.

namespace {

// `whose` isn't among the fields below, so reading them leaves it as it was.
struct FormerPairs {
    DagNodeInstance whose;
    std::vector<int32_t> vertices;
    std::vector<qxLinear::Point> was;

    bool operator==(const FormerPairs&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("vertices", vertices);
        io("was", was);
    }
};

/// The shape is as the last run left it, and stays so.
void keepAsItIs(SymmetricAlign& a) {
    // Without a node there is nothing a change could be noted for.
    if (!a.node) return;
    StoodUpright& its = a.changed.of(*a.node);
    // With `before` and `after` equal, the record shows no change between them. Where the node
    // yields no sheet, both stay as they were.
    if (auto now = MO_sheet_of(*a.node)) its.before = its.after = std::move(now);
}

}  // namespace

void readFormerList(ioReadContext& io, SymmetricAlign& a) {
    // Read to get past the former pairs and then dropped: keepAsItIs takes the shape from the node
    // instead, so it must run after `a.node` has been read.
    FormerPairs its;
    io(a.node, a.boundary, a.cage, a.movesOntoPlane, a.boundaryLeads, its.vertices, its.was, a.moved);
    keepAsItIs(a);
}
void readSecondList(ioReadContext& io, SymmetricAlign& a) {
    // The same pairs, but wrapped in a record of changes instead of standing loose in the list.
    // They are dropped here as well.
    Changed<FormerPairs> its;
    io(a.node, a.boundary, a.cage, a.movesOntoPlane, a.boundaryLeads, its, a.moved);
    keepAsItIs(a);
}

// The results of all starts stood in one list, and behind them the surface between the corners.

namespace {

void passStarts(FitScan& f, const std::vector<Input<DagNodeInstance>>& starts,
                const std::vector<Output<Dag_node*>>& results) {
    // Expects `f.starts` to be empty, because the loop below takes the place of a result as the
    // place of its start.
    for (const DagNodeInstance& start : starts) f.starts.emplace_back(start);
    // With two starts and three results, the first two go to the starts and the third becomes the
    // surface between the corners. With two results, `betweenCorners` is left as it was.
    for (size_t i = 0; i < results.size(); ++i)
        (i < starts.size() ? f.starts[i].result : f.betweenCorners) = results[i];
}

}  // namespace

void readFormerList(ioReadContext& io, FitScan& f) {
    std::vector<Input<Dag_node*>> scans, starts;
    std::vector<Output<Dag_node*>> results;
    io(scans, starts, f.corners, f.degree, f.spans, f.tolerance, results);
    io.chunk();
    io(f.way, f.wayPicked);
    // Scans and starts were plain nodes in this list, so both go through firstOnes. In the second
    // list they are instances already, and the way is no longer behind a chunk.
    f.scans = firstOnes(scans), passStarts(f, firstOnes(starts), results);
}
void readSecondList(ioReadContext& io, FitScan& f) {
    std::vector<Input<DagNodeInstance>> starts;
    std::vector<Output<Dag_node*>> results;
    io(f.scans, starts, f.corners, f.degree, f.spans, f.tolerance, results, f.way, f.wayPicked);
    passStarts(f, starts, results);
}

// The results of all entities stood in one list, and nobody had noted which way references ran when they were picked.

namespace {

struct FormerFeatures {
    std::vector<Input<DagNodeInstance>> entities;
    std::vector<Output<Dag_node*>> results;

    // Expects `m.entities` to be empty, since results are given out by position from the first
    // entity on.
    void passTo(FeatureModifier& m) const {
        for (const DagNodeInstance& entity : entities) m.entities.emplace_back(entity);
        // Results stood in rounds, one for each entity in turn. With two entities and four
        // results, the first entity gets results 0 and 2, the second 1 and 3. Without entities the
        // loop doesn't start, which also keeps the remainder from dividing by zero.
        for (size_t i = 0; i < results.size() && !entities.empty(); ++i)
            m.entities[i % entities.size()].results.push_back(results[i]);
    }
};
// One reference or replacement that may consist of several pieces. The first list had single
// instances instead, and each of those becomes an entry of its own.
struct FormerPieces {
    std::vector<Input<DagNodeInstance>> pieces;
    template <class Io>
    void fields(Io& io) {
        io("pieces", pieces);
    }
};

}  // namespace

void readFormerList(ioReadContext& io, FeatureModifier& m) {
    FormerFeatures former;
    std::vector<Input<DagNodeInstance>> references, replacements;
    io(former.entities, references, replacements, former.results, m.group, m.tolerance, m.addsKnots);
    for (const DagNodeInstance& each : references) m.references.emplace_back(each);
    for (const DagNodeInstance& each : replacements) m.replacements.emplace_back(each);
    former.passTo(m);
}
void readSecondList(ioReadContext& io, FeatureModifier& m) {
    FormerFeatures former;
    std::vector<FormerPieces> references, replacements;
    io(former.entities, references, replacements, former.results, m.group, m.tolerance, m.addsKnots);
    for (const FormerPieces& each : references) m.references.emplace_back(each.pieces);
    for (const FormerPieces& each : replacements) m.replacements.emplace_back(each.pieces);
    former.passTo(m);
}

// Picks and pieces stood beside the curves, which they named by their numbers. Cutters were counted by kinds.

namespace {

// `curve` is a place in the list of curves to be trimmed, and `piece` still has its cutters
// counted from 0 until passed() has raised them.
struct FormerPiece {
    int32_t curve = 0;
    CurvePiece piece;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("piece", piece);
    }
};
struct FormerPick {
    int32_t curve = 0;
    CurveTrim::Pick pick;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("share", pick.share);
        io("isFound", pick.isFound);
        io("piece", pick.piece);
    }
};

/// Counted from 1 now.
CurvePiece passed(CurvePiece piece) {
    // Changes both ends of the copy it was given. Negative numbers name no cutter and stay; 0
    // becomes 1 and 4 becomes 5.
    for (CurveCut* cut : {&piece.from, &piece.to})
        if (cut->cutter >= 0) ++cut->cutter;
    return piece;
}

}  // namespace

void readFormerList(ioReadContext& io, CurveTrim& t) {
    std::vector<Input<Dag_node*>> curves, cutters;
    std::vector<Input<VO_Displayable*>> planes;
    std::vector<Output<Dag_node*>> pieces;
    std::vector<FormerPick> picks;
    std::vector<FormerPiece> shown, leftOut;
    std::vector<int32_t> turned;
    io(curves, cutters, planes, t.vector, t.group, pieces, picks, t.dividesCurves, t.curvesCutEachOther);
    io(t.cutsInView, t.direction, shown, leftOut);
    io.chunk();
    io(turned);
    for (Dag_node* curve : curves) t.curves.emplace_back(curve);
    for (Dag_node* cutter : cutters) t.cutters.emplace_back(cutter);
    for (VO_Displayable* plane : planes) t.planes.emplace_back(plane);
    constexpr int32_t kKinds = 3;
    // Gives out first, first + 3, first + 6 and so on, and keeps `lastNumber` at the highest one.
    // Two cutters, one plane and two curves get 1 and 4, 2, and 3 and 6, so `lastNumber` ends at
    // 6.
    const auto number = [&](auto& list, int32_t first) {
        for (CurveTrim::Cutter& cutter : list)
            t.lastNumber = std::max(t.lastNumber, cutter.number = std::exchange(first, first + kKinds));
    };
    // The starts 1, 2 and 3 must fit what passed() does. The second plane was number 4 in the
    // file: passed() makes that 5, and 2 + 3 = 5 is what the plane gets here.
    number(t.cutters, 1), number(t.planes, 2), number(t.curves, 3);

    // Looks at `t.curves`, which has to be filled by now. Picks and pieces of a curve that isn't
    // there are dropped.
    const auto isAny = [&](int32_t curve) { return curve >= 0 && size_t(curve) < t.curves.size(); };
    for (FormerPick& each : picks) {
        if (!isAny(each.curve)) continue;
        each.pick.piece = passed(each.pick.piece);
        t.curves[each.curve].picks.push_back(each.pick);
    }
    // A shown piece and its node belong together by position, so an entry that is passed over must
    // not shift the ones after it. What has no partner in the other list is left out.
    for (size_t i = 0; i < std::min(shown.size(), pieces.size()); ++i)
        if (isAny(shown[i].curve))
            t.curves[shown[i].curve].pieces.push_back({passed(shown[i].piece), pieces[i]});
    for (const FormerPiece& each : leftOut)
        if (isAny(each.curve)) t.curves[each.curve].leftOut.push_back(passed(each.piece));
    // Holds numbers of curves, not a flag for each: {0, 2} turns the first and the third.
    for (const int32_t curve : turned)
        if (isAny(curve)) t.curves[curve].isTurned = true;
}

// Copies stood beside what they are copies of, in lists as long.

void readFormerList(ioReadContext& io, DividedPiece& p) {
    std::vector<Input<MO_Curve_on_Surface*>> curves;
    std::vector<Output<MO_Curve_on_Surface*>> counterparts;
    io(p.source, p.piece, curves, counterparts);
    io.chunk();
    io(p.place);
    // Needs both lists complete, as a curve and its copy are matched by their places.
    p.curves = copiedInPairs(curves, counterparts);
}
void readFormerList(ioReadContext& io, TrimPatchwork& t) {
    std::vector<Output<Dag_node*>> pieces, patchCopies;
    std::vector<int32_t> groupOfPiece;
    std::vector<Input<Dag_node*>> patches;
    std::vector<Input<MO_Curve_on_Surface*>> drawn;
    std::vector<Output<MO_Curve_on_Surface*>> drawnCopies;
    io(t.whole, t.curves, t.sources, t.hasLostCurves, t.picks, t.side, t.stage, t.groups, pieces,
       groupOfPiece);
    io(t.keepsFirst, patches, patchCopies, drawn, drawnCopies);
    // A piece for which no group was noted goes to group 0.
    for (size_t i = 0; i < pieces.size(); ++i)
        t.pieces.push_back({pieces[i], i < groupOfPiece.size() ? groupOfPiece[i] : 0});
    t.patches = copiedInPairs(patches, patchCopies);
    t.drawn = copiedInPairs(drawn, drawnCopies);
    t.forget(nullptr);
}

// Settings stood beside the guides, and the curves that were followed beside the first of the tool's own.

namespace {

// Lacks the followed curve, which is put in from a list beside it once everything has been read.
struct FormerToolCurve {
    Reform::ToolCurve curve;

    template <class Io>
    void fields(Io& io) {
        io("setting", curve.setting);
        io("shape", curve.shape);
        io("points", curve.points);
    }
};

}  // namespace

void readFormerList(ioReadContext& io, Reform& r) {
    std::vector<Input<Dag_node*>> guides, followed;
    std::vector<int32_t> settings;
    std::vector<FormerToolCurve> curves;
    io(r.source, r.result, guides, settings, followed, curves, r.firstFlag, r.secondFlag, r.firstMode,
       r.secondMode, r.values);
    // A guide without a setting is dropped, and so is a setting without a guide.
    for (size_t i = 0; i < std::min(guides.size(), settings.size()); ++i)
        r.guides.push_back({guides[i], settings[i]});
    // Unlike guides, curves of the tool are kept when nothing was followed for them: with three
    // curves and one followed, the last two just have `followed` unset by this loop. It must be
    // set before the curve is moved away.
    for (size_t i = 0; i < curves.size(); ++i) {
        if (i < followed.size()) curves[i].curve.followed = followed[i];
        r.toolCurves.push_back(std::move(curves[i].curve));
    }
}
