/*
 * Throws curves onto surfaces, either along a direction or along the surface normals, and draws
 * the images on the surfaces or as curves in space. The shared template gathers the inputs,
 * matches them with those of the last run, throws each spline onto each surface through a cache
 * and hands the parts on for drawing; Project and ProjectNormal supply the throw, the sides and
 * the search for rings. The numbers of the inputs tie it together: sourcesNow and drawn have to
 * list curves and groups in the same order, as the numbers index drawnFrom.
 */
#include "commands/surfaces/project.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <utility>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/registry.h"
#include "commands/results_of.h"
#include "commands/surfaces/drawn_on_each.h"
#include "commands/surfaces/shapes_below.h"
#include "display/entities/displayables.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"
#include "shapes/regions/uv_clip.h"

namespace {

const CommandRow along(Project::kNumber, kDrawsOnSurfaces | kReadsBranches, makeCommand<Project>);
const CommandRow normal(ProjectNormal::kNumber, kDrawsOnSurfaces | kReadsBranches,
                        makeCommand<ProjectNormal>);

double middle(const zq_surface::Direction& range) {
    return std::midpoint(range.start(), range.end());
}

/// Some of them stood elsewhere in the list.
bool areReordered(const DrawnSources& now, const DrawnSources& before) {
    // Compares place by place. From A, B to B, A is a change of order, and so is B alone after A
    // was taken away; A, C is not, since C was not there before.
    for (size_t i = 0; i < std::min(now.size(), before.size()); ++i)
        if (!now[i].isSame(before[i]) && std::ranges::any_of(before, [&](const DrawnSource& source) {
                return source.isListed && source.isSame(now[i]);
            }))
            return true;
    return false;
}

}  // namespace

// The members are defined in this source file, so other files can link to them only through
// explicit instantiations such as these.
template class CommandOf<Project>;
template class CommandOf<ProjectNormal>;

template <class Kind>
DrawnSources ProjectionOf<Kind>::sourcesNow() const {
    // Single curves come first, then those of the groups, spline by spline. A first spline is
    // named by its node alone and later ones by their number too.
    DrawnSources sources = MO_sources_of(curves);
    for (const Input<Dag_node*>& whole : groups)
        for (const DagNodeInstance& curve : MO_curve_nodes_below(whole.place()))
            for (int n = 1; n <= DAG_count_splines(curve.node()); ++n)
                sources.push_back(n == 1 ? DrawnSource(curve) : DrawnSource(MoContact(curve, n)));
    return sources;
}
template <class Kind>
void ProjectionOf<Kind>::read(ioReadContext& io) {
    CommandOf<Kind>::read(io);
    // Runs after the base class has read the fields, since the names are taken from the curves and
    // groups just read.
    MO_name_sources(sourcesNow(), drawnFrom);
}
template <class Kind>
SourceOfCurve ProjectionOf<Kind>::sourcesOfCurves() const {
    SourceOfCurve found;
    MO_find_sources(results, partCounts, drawnFrom, found);
    return found;
}

// The pointers lead into drawnFrom and hold until that list changes.
template <class Kind>
std::vector<std::vector<const DrawnSource*>> ProjectionOf<Kind>::ringsOfSources() const {
    std::vector<std::vector<const DrawnSource*>> all;
    const Drawn its = drawn();
    for (const RingInPieces& ring : this->self().ringsOf(its.splines)) {
        all.emplace_back();
        // The inputs may have grown since the last run, so numbers beyond drawnFrom are left out.
        // A ring can therefore come back shorter, or empty.
        for (const size_t piece : ring.pieces)
            if (its.sources[piece] < drawnFrom.size()) all.back().push_back(&drawnFrom[its.sources[piece]]);
    }
    return all;
}

template <class Kind>
ProjectionOf<Kind>::Drawn ProjectionOf<Kind>::drawn() const {
    Drawn all;
    const auto add = [&](size_t number, const zq_spline* spline) {
        if (spline) all.sources.push_back(number), all.splines.push_back(spline);
    };
    // The number is that of the input, not of the spline: if curve 1 of three gives no spline,
    // sources is 0, 2 while splines has two entries.
    for (size_t i = 0; i < curves.size(); ++i) add(i, curves[i]->xyzCurve(true));
    size_t number = curves.size();
    for (const Input<Dag_node*>& whole : groups)
        for (ZqOwned<zq_spline>& curve : MO_curves_below(whole.place())) {
            // Curves from groups are made for this call, so they are kept in owned; splines holds
            // bare pointers to them and must not outlive the Drawn.
            all.owned.push_back(std::move(curve));
            add(number++, all.owned.back().get());
        }
    return all;
}

template <class Kind>
int ProjectionOf<Kind>::run() {
    const Drawn drawn = this->drawn();
    // This and the order are looked at before MO_follow_sources, which brings drawnFrom up to date
    // with the inputs of this run.
    const bool isFirstRun = results.empty();
    const bool isReordered = isInSpace && areReordered(sourcesNow(), drawnFrom);
    std::vector<bool> areNew = MO_follow_sources(sourcesNow(), drawnFrom, partCounts, results);

    const std::vector<SurfaceInWorld> grounds = MO_surfaces_below(surface.place(), results);
    const std::vector<RingInPieces> rings = this->self().ringsOf(drawn.splines);
    // Goes by spline, not by source, and stays null for a spline that is in no ring.
    std::vector<const zq_spline*> ringOf(drawn.splines.size());
    for (const RingInPieces& ring : rings)
        for (const size_t piece : ring.pieces) ringOf[piece] = ring.whole.get();
    // Inputs start with a window of their own, and the pieces of a ring then take the number of
    // its first piece: pieces from inputs 2, 3 and 5 all get window 2.
    std::vector<size_t> windows(drawnFrom.size());
    std::iota(windows.begin(), windows.end(), size_t{0});
    for (const RingInPieces& ring : rings) {
        const auto isNew = [&](size_t piece) { return areNew.empty() || areNew[drawn.sources[piece]]; };
        // A ring is new if all its pieces are, and the answer is then written back to each of
        // them. One known piece makes the whole ring known, so it is not treated partly as new.
        const bool isWindowNew = std::ranges::all_of(ring.pieces, isNew);  // some may lie beside the surface
        for (const size_t piece : ring.pieces) {
            windows[drawn.sources[piece]] = drawn.sources[ring.pieces[0]];
            if (!areNew.empty()) areNew[drawn.sources[piece]] = isWindowNew;
        }
    }
    CurvesByNode onSurfaces;
    DrawnOnEach ofInputs{partCounts, drawnFrom.size(), areNew};
    ofInputs.windows = std::move(windows);
    ofInputs.ways.assign(drawnFrom.size(), this->self().wayThrough());
    // Starts with the range of the last run as both the former and the present one. An input that
    // gives no spline now keeps it; for the others the loop below puts in the range of today.
    for (const DrawnSource& source : drawnFrom)
        ofInputs.courses.push_back({source.start, source.end, source.start, source.end});
    for (size_t i = 0; i < drawn.splines.size(); ++i) {
        SourceStep& its = ofInputs.courses[drawn.sources[i]];
        its.start = drawn.splines[i]->start(), its.end = drawn.splines[i]->end();
    }
    std::vector<ZqOwned<zq_spline>> inSpace;
    // With matchesInput, degree and spans come from the first spline rather than from the fields,
    // for the other inputs too.
    const zq_spline* const first = matchesInput && !drawn.splines.empty() ? drawn.splines[0] : nullptr;
    bool areAllKnown = true;
    double deviation = 0;
    const nurbs::EvenSpans wanted{first ? first->degree : degree, first ? first->spans : spans};
    for (const auto& [node, inWorld, isMirrored] : grounds) {
        UvCurves its;
        std::vector<size_t> inputs;
        // Whatever changes an image besides the curve itself has to go into this key: the surface
        // in the world, the tolerance and the way. Otherwise the cache would hand out an image
        // from before the change.
        const uint64_t ground = Fingerprint::of(inWorld.get(), tolerance, this->self().way());
        for (size_t i = 0; i < drawn.splines.size(); ++i) {
            const zq_spline* const spline = drawn.splines[i];
            const auto made = thrownBefore.get(Fingerprint::of(ground, spline),
                                               [&] { return this->self().thrown(*spline, *inWorld); });
            areAllKnown = areAllKnown && made->isKnown;
            for (const auto& [part, sides, met] : made->parts) {
                // The node is mirrored in the world, so what is one wall there is the other on the
                // node.
                const CosWall wall = isMirrored ? MO_other_wall(sides.wall) : sides.wall;
                // A piece of a ring takes its inside from the whole ring, as it encloses nothing
                // alone; other curves keep the side found by the throw.
                const CosInside inside =
                    ringOf[i] ? this->self().insideOf(*ringOf[i], *inWorld, *part) : sides.inside;
                its.push_back({ZqOwned<zq_spline>(zq_copy(part.get())), {inside, wall}});
                inputs.push_back(drawn.sources[i]);
            }
        }
        // Surfaces that nothing falls on are skipped in both lists, so that entry n of
        // ofInputs.inputs still belongs to entry n of onSurfaces.
        if (its.empty()) continue;
        if (!isInSpace) {
            onSurfaces.emplace_back(node, std::move(its));
            ofInputs.inputs.push_back(std::move(inputs));
            continue;
        }
        // In space there is no trimmed face to hide what lies beyond its edge, so the image is
        // clipped to the node first and each remaining part becomes a curve.
        for (const UvCurve& curve : its)
            if (const ZqOwned<zq_curve> shown = MO_clip_uv_curve_for_node(node, curve.spline.get()))
                zq_for_ring(shown->first, [&, &world = *inWorld](const zq_spline* part) {
                    // Degree and spans are in this key as well, since the same part gives another
                    // curve when they change.
                    const auto made =
                        drawnBefore.get(Fingerprint::of(ground, part, wanted.degree, wanted.spans), [&] {
                            ThrownInSpace its;
                            its.curve = MO_uv_curve_in_space(*part, world, tolerance, wanted, &its.deviation);
                            return its;
                        });
                    if (!made->curve) return;
                    inSpace.emplace_back(zq_bs_copy(made->curve.get()));
                    deviation = std::max(deviation, made->deviation);
                });
    }
    thrownBefore.endRun(), drawnBefore.endRun();
    // Sides are offered if all images are known. The lambda refers to locals of this run, so it is
    // good until run returns.
    if (areAllKnown)
        ofInputs.liesWithin = [&](size_t source, const MO_Curve_on_Surface& former) -> std::optional<bool> {
            const auto at = std::ranges::find(drawn.sources, source);
            const auto ground = std::ranges::find(grounds, former.surfaceNode, &SurfaceInWorld::node);
            // An empty answer means not known: the input gave no spline, or the line lies on a
            // surface that is no longer among those below.
            if (at == drawn.sources.end() || ground == grounds.end()) return {};
            const size_t i = size_t(at - drawn.sources.begin());
            const zq_surface& surface = *ground->surface;
            const double u = middle(surface.u), v = middle(surface.v);
            qxLinear::Vector way = this->self().wayThrough();
            // A way of zero length stands for a throw without one direction; the surface normal at
            // the middle of the range is used instead.
            if (!way.normalize()) way = nurbs::normalAt(surface, u, v);
            const zq_spline& curve = ringOf[i] ? *ringOf[i] : *drawn.splines[i];
            const std::optional<bool> isWithin = MO_lies_within(nurbs::pointAt(surface, u, v), curve, way);
            // If the curve cannot tell inside from outside and the former line had no inside
            // either, the question becomes which side is left of the line.
            const bool isLine = !isWithin && MO_cos_inside(&former) == CosInside::Unknown;
            return isLine ? MO_lies_left(surface, curve, way, *former.spline) : isWithin;
        };
    const DrawingOfCommand drawing{[this](Dag_node* node, auto& outputs, UvCurves its, DrawnOfInputs* known) {
                                       return this->showOn(node, outputs, std::move(its), known);
                                   },
                                   [this](size_t count, auto& outputs) { this->keepFirst(count, outputs); }};
    // Places are put in order before showAll hands the new curves to the outputs one after
    // another.
    if (isReordered)
        command_fields::keepPlaces(*this->command(), inSpace, curvesInSpace, ShapeOrder::AsFound);
    if (isInSpace ? !this->showAll(curvesInSpace, std::move(inSpace), "projected_curve")
                  : !MO_draw_on_each(results, std::move(onSurfaces), ofInputs, drawing))
        return NotAllKnown;
    // Curves of older files run at parameters of their own, and so do the edges that were picked along these.
    for (size_t i = 0; i < drawnFrom.size() && !isInSpace; ++i)
        if (const SourceStep& its = ofInputs.courses[i];
            its.isKnown() || isFirstRun || (i < areNew.size() && areNew[i]))
            drawnFrom[i].start = its.start, drawnFrom[i].end = its.end;
    // The two kinds of output exclude each other: in space, what was drawn on the surfaces is
    // taken off, and otherwise the curves in space go. This clears up after a switch of isInSpace.
    isInSpace ? this->keepFirst(MO_take_off(results, partCounts), results) : this->keepMade(0, curvesInSpace);
    this->gather(group, {curvesInSpace.begin(), curvesInSpace.end()}, "projected_curves");
    // Unknown images take precedence over the deviation. The margin of one percent lets rounding
    // pass: at a tolerance of 0.01, a deviation of 0.01005 is accepted and 0.0102 gives StaysOff.
    return !areAllKnown ? NotAllKnown : deviation > tolerance * 1.01 ? StaysOff : 0;
}

// A stored direction of zero length is refused with -3 unless a vector object is there to give one
// when the command runs.
int Project::validate() const {
    return vector || qxLinear::Vector(direction).length2() > 0 ? ProjectionOf::validate() : -3;
}
void Project::followMoves() {
    // A group may stay where it is when all that lies in it is carried along, as panels are with their curves, or an array's copies.
    std::vector<DagNodeInstance> all = MO_surface_nodes_below(surface.place());
    // With no surface found below, the place itself stands in, so that its moves are still
    // followed.
    if (all.empty()) all.push_back(surface.place());
    for (const Input<MoContact>& curve : curves) all.push_back(curve->instance());
    for (const Input<Dag_node*>& group : groups)
        std::ranges::move(MO_curve_nodes_below(group.place()), std::back_inserter(all));
    qxLinear::Vector way(direction);
    groupMoves.leadThrow(way, all);
    // The moves are followed with a vector object too, but the direction is then left to that
    // object.
    if (!vector) std::copy_n(way.data(), 3, direction);
}
/// False where the direction stays.
bool Project::goAlong(const qxLinear::AffineMatrix& move) {
    // Worked out first, since followMoves may turn the direction. The result then tells whether
    // the moves seen there have already carried it along, within a billionth of its length.
    const qxLinear::Vector wanted = qxLinear::Vector(direction) * move;
    followMoves();
    return !vector && equivalent(qxLinear::Vector(direction), wanted, 1e-9 * wanted.length());
}
int Project::run() {
    // Moves come first, then the vector object overrides them. If it gives no direction, or one of
    // zero length, the stored one stays.
    followMoves();
    if (qxLinear::Vector way; vector && (*vector)->direction(way) && way.normalize())
        std::copy_n(way.data(), 3, direction);
    return ProjectionOf::run();
}
bool Project::onDisplayableDeleted(VO_Displayable* displayable) {
    // During undo nothing is edited, and true is returned at once.
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        // Works on the object that the edit hands over, not on this one. The stored direction
        // stays, so the command goes on along the last way of the deleted vector.
        auto& project = static_cast<Project&>(object);
        const bool wasLed = project.vector && project.vector->value == displayable;
        if (wasLed) project.vector.reset();
        return wasLed;
    });
}
// Must cover all that thrown reads from the fields besides the tolerance, as the cache goes by it:
// with reach.along left out, a changed reach would bring back the old parts.
uint64_t Project::way() const {
    return Fingerprint::of(direction[0], direction[1], direction[2], reach.along, reach.against);
}
ThrownCurve Project::thrown(const zq_spline& curve, const zq_surface& onto) const {
    const qxLinear::Vector way(direction);
    ThrownCurve made;
    // The curve is thrown the whole way first, and the parts are then limited by the reach on
    // either side.
    made.parts = MO_within_reach(MO_project_along(curve, onto, way, tolerance, &made.isKnown), curve, onto,
                                 way, reach);
    return made;
}
CosInside Project::insideOf(const zq_spline& ring, const zq_surface& onto, const zq_spline& image) const {
    qxLinear::Vector way(direction);
    way.normalize();
    return MO_inside_of_curve(ring, way, onto, image);
}
// Normalized, unlike in thrown, since the direction may be of any length here. The gap that still
// joins two pieces into a ring is the general one for curves on surfaces.
std::vector<RingInPieces> Project::ringsOf(std::span<const zq_spline* const> pieces) const {
    qxLinear::Vector way(direction);
    way.normalize();
    return MO_rings_in_pieces(pieces, way, get_cos_gap());
}
ThrownCurve ProjectNormal::thrown(const zq_spline& curve, const zq_surface& onto) const {
    ThrownCurve made;
    made.parts = MO_project_normal(curve, onto, tolerance, &made.isKnown);
    return made;
}

CosInside ProjectNormal::insideOf(const zq_spline& ring, const zq_surface& onto,
                                  const zq_spline& image) const {
    return MO_inside_of_curve(ring, onto, image);
}
// There is no common direction here, so an empty one is passed on.
std::vector<RingInPieces> ProjectNormal::ringsOf(std::span<const zq_spline* const> pieces) const {
    return MO_rings_in_pieces(pieces, {}, get_cos_gap());
}

// These stand after the members of both kinds, and make the code of the template available to
// other source files.
template struct ProjectionOf<Project>;
template struct ProjectionOf<ProjectNormal>;

static bool showsStatusInfo = true;

// Gives back the former setting, so a caller can put it back afterwards.
bool mo_set_project_status_info(bool show) {
    return std::exchange(showsStatusInfo, show);
}
bool mo_project_status_info() {
    return showsStatusInfo;
}
