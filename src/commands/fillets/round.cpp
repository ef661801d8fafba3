/*
 * Rounds picked edges between surfaces and shows the fillets, corner pieces and trim contacts that
 * result. A run splits each edge into tasks, one for each stretch with the same two faces beside
 * it, and hands them all to the engine at once. Task i belongs to edge i of the engine's answer,
 * and names, messages and corners rely on that index. What comes back is moved out step by step
 * into face ends, then into named faces, then into output nodes, so the order of these steps
 * matters. Edge numbers carry over from run to run, and a result finds its former node by the
 * sorted numbers of its edges.
 */
#include "commands/fillets/round.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <list>
#include <map>
#include <memory>
#include <numbers>
#include <numeric>

#include "base/in_order.h"
#include "commands/commands.h"
#include "commands/fillets/edge_parts.h"
#include "commands/fillets/ends_at_fillets.h"
#include "commands/fillets/meeting_faces.h"
#include "commands/fillets/opened_body.h"
#include "commands/fillets/other_edges.h"
#include "commands/former_results.h"
#include "commands/registry.h"
#include "commands/results_of.h"
#include "commands/trim/idle_ends.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "shapes/regions/loops.h"
#include "system/user_messages.h"

namespace {

using qxLinear::Point;

// Both kinds run the same RoundOf code; they differ only in the number they are registered under
// and in the names of their nodes.
const CommandRow now(Round::kNumber, kDrawsOnSurfaces, makeCommand<Round>);
const CommandRow former(Round90::kNumber, kDrawsOnSurfaces, makeCommand<Round90>);

/// A fillet may fade out towards the ends of its edge, but on the way something is left of it: on rings, where a surface has to follow it
/// all round, a hundredth of the largest radius.
void keepTogether(MO_ValueLaw& law, bool isRing, double tolerance) {
    // With a tolerance of 0.001 and a largest radius of 5, the least is 0.002 on an open edge and
    // 0.05 on a ring. Samples at exactly 0 and 1 of an open edge are left alone, so a radius may
    // still go down to zero there.
    const double least = std::max(2 * tolerance, isRing ? 0.01 * law.maxValue() : 0);
    for (MO_ValueLaw::Sample& sample : law.samples)
        if (isRing || (sample.parameter > 0 && sample.parameter < 1))
            sample.value = std::max(sample.value, least);
}

/// What an edge asks for.
struct RadiusAlong {
    // A law without samples counts as radius 1, both as the largest and as the average. The
    // average is taken over the samples, not over the length: samples 1 and 3 give 2. No spline is
    // built where no value is positive or all are equal. The law is brought onto the ring before
    // the small values are raised, so that samples which come with that step are raised too.
    RadiusAlong(MO_ValueLaw law, bool isRing, double tolerance) : most(law.samples.empty() ? 1 : 0) {
        double sum = law.samples.empty() ? most : 0;
        for (const auto& sample : law.samples) most = std::max(most, sample.value), sum += sample.value;
        average = sum / std::max<size_t>(law.samples.size(), 1);
        const auto isOther = [&](const auto& sample) { return sample.value != most; };
        if (!(most > 0) || std::ranges::none_of(law.samples, isOther)) return;
        if (isRing) law = law.onRing();
        keepTogether(law, isRing, tolerance);
        m_values.reset(zq_bs_copy(law.buildSpline(isRing)), ZqDelete());
    }

    /// For a part of the way, as shares of the largest radius. Null where it is the same all along.
    std::function<double(double share)> part(double from, double to) const {
        // An empty function tells the engine that the largest radius holds all along.
        if (!m_values) return {};
        // The spline is captured as a shared pointer, since the task keeps this function after the
        // RadiusAlong it came from is gone.
        return [=, values = m_values, radius = most](double share) {
            double value = radius;
            // The share runs within the part: over a part from 0.25 to 0.75, share 0.5 reads the
            // law at 0.5. Clamping keeps rounding errors from reading beyond the ends of the
            // spline.
            zq_eval_bs_0(std::clamp(std::lerp(from, to, share), values->start(), values->end()), values.get(),
                         &value);
            // Between samples the spline may dip below zero, which counts as 0. A value of 1.5
            // with a largest radius of 3 gives 0.5.
            return std::max(value, 0.) / radius;
        };
    }

    double most, average = 0;

 private:
    std::shared_ptr<const zq_spline> m_values;
};

/// The edges as the engine takes them: a task for each part that has the same two faces beside it.
class RoundTasks {
 public:
    RoundTasks(const PickedFaces& faces, double reach, double tolerance)
        : m_meetings(faces, reach), m_reach(reach), m_tolerance(tolerance) {}

    const std::vector<RoundEdge>& all() const { return m_tasks; }
    // The box spans the curves of the tasks, not the fillets made along them.
    qx::Box around() const {
        qx::Box all;
        for (const RoundEdge& task : m_tasks) {
            const zq_mmbox& box = *zq_box(task.curve);
            all.include({Point(box.min), Point(box.max)});
        }
        return all;
    }
    /// Of all edges that have these tasks.
    ResultName nameOf(std::span<const int> tasks) const {
        // Sorting makes the name independent of the order in which a corner lists its edges:
        // numbers 5 and 2 give {2, 5}. Two parts of one edge at a corner put its number in twice.
        ResultName name;
        for (const int task : tasks) name.push_back(m_numbers[task]);
        std::ranges::sort(name);
        return name;
    }

    /// False where no two faces meet along the edge.
    bool add(const RoundedEdge& its, const MO_ValueLaw& common) {
        // An edge without a curve has no stretches either, and so counts as one whose faces do not
        // meet.
        const zq_spline* curve = its.edge->xyzCurve(true);
        auto stretches = curve ? m_meetings.along(*curve) : std::vector<MeetingFaces::Stretch>();
        if (stretches.empty()) return false;
        // Only an edge with a single stretch may be replaced by its grown curve, as the stretch is
        // then set to the whole of it. With several, the parameters of the others would no longer
        // fit the curve.
        if (stretches.size() == 1 && !its.edge->isFreeCurve())
            if (auto whole = m_meetings.grown(*curve, stretches[0])) {
                curve = m_curves.emplace_back(std::move(whole)).get();
                stretches[0].from = curve->start(), stretches[0].to = curve->end();
            }
        const RadiusAlong radius(its.radius.samples.empty() ? common : its.radius,
                                 MO_comes_back(*curve, m_reach), m_tolerance);
        // Nothing is added, but the faces do meet. False would make the run report that edges have
        // parted.
        if (!(radius.most > 0)) return true;  // it stays sharp
        // A law runs over the whole way from the first stretch to the last. Where the first covers
        // lengths 0 to 4 and the second 4 to 10, they get shares 0 to 0.4 and 0.4 to 1, so the
        // radius goes on evenly across the joint.
        const auto lengthAt = [&](double t) { return zq_crvd_fs_bs(curve, t, m_tolerance); };
        const double start = lengthAt(stretches.front().from), length = lengthAt(stretches.back().to) - start;
        for (const MeetingFaces::Stretch& stretch : stretches) {
            if (isRounded(*curve, stretch)) continue;
            // Tasks and numbers grow together, and nameOf() looks a task's number up by the task's
            // index.
            RoundEdge& task = m_tasks.emplace_back();
            m_numbers.push_back(its.number);
            std::ranges::copy(stretch.faces, task.faces);
            task.curve = partOf(*curve, stretch);
            // The average decides how far an extended fillet runs on: samples 1 and 3 give 1.5 * 2
            // = 3. With 0 it does not run on.
            task.radius = radius.most, task.runsOn = its.isExtended ? 1.5 * radius.average : 0;
            task.law = radius.part((lengthAt(stretch.from) - start) / length,
                                   (lengthAt(stretch.to) - start) / length);
        }
        return true;
    }

 private:
    /// Users may pick an edge twice, once from each side: then the first one counts.
    bool isRounded(const zq_spline& curve, const MeetingFaces::Stretch& part) const {
        // A part counts as taken when its middle lies within reach of a task's curve and both have
        // the same two faces, in either order. Faces 2 and 5 match 5 and 2, as they come when an
        // edge is picked from its other side.
        const Point middle = nurbs::pointAt(curve, std::midpoint(part.from, part.to));
        return std::ranges::any_of(m_tasks, [&](const RoundEdge& task) {
            nurbs::CurvePoint found;
            return std::ranges::is_permutation(task.faces, part.faces) &&
                   nurbs::CurveSearch(task.curve).closest(middle.data(), found, m_reach);
        });
    }
    const zq_spline* partOf(const zq_spline& curve, const CurveStretch& part) {
        // A whole curve is passed on without a copy and still belongs to the edge or to m_curves.
        // Trimmed ones go into m_curves, so this object has to outlive the use of its tasks.
        if (part.from <= curve.start() && part.to >= curve.end()) return &curve;
        return m_curves.emplace_back(zq_bs_trim(part.from, part.to, &curve)).get();
    }

    MeetingFaces m_meetings;
    double m_reach, m_tolerance;
    std::vector<RoundEdge> m_tasks;
    std::vector<int32_t> m_numbers;            ///< of their edges
    std::vector<ZqOwned<zq_spline>> m_curves;  ///< that tasks name, and no contact has
};

bool isTangent(const Rounds::Edge& edge) {
    return edge.status == RoundStatus::IsTangent;
}

/// What the user hears of edges and corners that stay as they were. Both are counted from 1 on.
void tellOfFailures(const Rounds& rounds, const std::vector<RoundEdge>& tasks, const PickedFaces& faces) {
    // Edges are counted here by task, so one picked edge with several parts takes up several
    // numbers.
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (isTangent(rounds.edges[i]))
            api_error_printf("Round: Edge is tangent plane continuous or close to it.  Not creating fillet.");
        if (rounds.edges[i].status == RoundStatus::HasNoRoom)
            api_error_printf("Round: failed to build fillet surface %zu", i + 1);
    }
    for (size_t i = 0; i < rounds.corners.size(); ++i) {
        const Rounds::Corner& corner = rounds.corners[i];
        if (!corner.isOpen) continue;
        // Each node is kept once: three edges with faces 0 and 1, 1 and 2, 2 and 0 name six faces
        // but only three nodes. The message that names the surfaces needs exactly three.
        SetInOrder<Dag_node*> between;
        for (const int edge : corner.edges)
            for (const int face : tasks[edge].faces) between.insert(faces.nodeOf(face));
        if (corner.edges.size() > 4) {
            api_error_printf(
                "Round: Vertex %zu has too many connecting edges.  Only 1, 2, 3 or 4 are blended.", i + 1);
        } else if (between.size() == 3) {
            const auto name = [&](int which) { return DAG_get_name(*std::next(between.begin(), which)); };
            api_error_printf("Round: blend failed between: '%s', '%s' and '%s'.\n", name(0), name(1),
                             name(2));
        } else {
            api_error_printf("Round: blend failed at vertex %zu.", i + 1);
        }
    }
}

/// Only what turns by more than half a circle can.
bool crossesItself(const zq_spline& line) {
    // The turns of the control polygon are added without their signs, so an S that bends 100
    // degrees each way counts as 200 and is searched. An L with one right angle stays at 90 and is
    // spared the search for crossings. Fewer than three control points give no turn at all.
    double turn = 0;
    for (int i = 2; i < line.cvCount(); ++i) {
        const double *a = line.cv(i - 2), *b = line.cv(i - 1), *c = line.cv(i);
        const double before[] = {b[0] - a[0], b[1] - a[1]}, after[] = {c[0] - b[0], c[1] - b[1]};
        turn += std::abs(std::atan2(before[0] * after[1] - before[1] * after[0],
                                    before[0] * after[0] + before[1] * after[1]));
    }
    return turn > std::numbers::pi && !MC_self_intersection_pairs(&line).empty();
}

/// Where the faces end for the fillets.
FilletEnds endsOf(Rounds& rounds, const PickedFaces& faces, const Tolerances& tolerances, bool areTrimmed) {
    // Contacts and cap lines are moved out of `rounds` here, while the surfaces stay for
    // filletsOf() and cornersOf().
    FilletEnds ends(tolerances);
    const auto addLines = [&](SurfaceFillet& fillet) {
        for (const int side : {0, 1})
            for (FilletContact& contact : fillet.contacts[side]) {
                // The pointer is read out first because the contact itself is moved away in the
                // call below. The check for crossings needs the line, so it comes before that move
                // too.
                const zq_surface* const surface = contact.surface;
                if (areTrimmed && crossesItself(*contact.line))
                    api_error_printf(
                        "Round: a trim curve on %s self-intersects.  This may cause problems.  Reducing the "
                        "radius may help.",
                        DAG_get_name(faces.nodeOf(surface)));
                ends.add(faces.nodeOf(surface), *faces.faceOf(surface), std::move(contact), *fillet.surface,
                         side);
            }
    };
    // Caps are added even for an edge that got no fillet, with a null surface then.
    for (Rounds::Edge& edge : rounds.edges) {
        for (RoundCap& cap : edge.caps)
            ends.addEnd(faces.nodeOf(cap.surface), *faces.faceOf(cap.surface), std::move(cap.line),
                        cap.behind, edge.fillet.surface.get());
        if (edge.fillet.surface) addLines(edge.fillet);
    }
    // A ridge goes in unchecked. That works as long as one without a surface has no contacts,
    // since each contact is added together with that surface.
    for (Rounds::Corner& corner : rounds.corners) addLines(corner.ridge);
    for (const int face : rounds.goneFaces) ends.addGone(faces.nodeOf(face), *faces.all()[face]);
    return ends;
}

using NamedFaces = std::vector<std::pair<ResultName, ZqOwnedFaces>>;

NamedFaces filletsOf(Rounds& rounds, const RoundTasks& tasks) {
    NamedFaces fillets;
    for (int i = 0; i < std::ssize(rounds.edges); ++i) {
        Rounds::Edge& edge = rounds.edges[i];
        if (!edge.fillet.surface) continue;
        // Where the engine left faces in `rest`, they are shown instead of the full surface.
        if (!edge.rest) edge.rest.reset(zq_face_srf(edge.fillet.surface.get()));
        fillets.emplace_back(tasks.nameOf({&i, 1}), std::move(edge.rest));
    }
    // Ridges are listed with the fillets, under the numbers of all edges at their corner.
    for (const Rounds::Corner& corner : rounds.corners)
        if (corner.ridge.surface)
            fillets.emplace_back(tasks.nameOf(corner.edges), zq_face_srf(corner.ridge.surface.get()));
    return fillets;
}

// Both pieces of a corner get the same name, and all patches share the name {0}. Such results are
// told apart by place in showNamed().
NamedFaces cornersOf(Rounds& rounds, const RoundTasks& tasks) {
    NamedFaces corners;
    for (const Rounds::Corner& corner : rounds.corners)
        for (const auto* surface : {&corner.surface, &corner.beyondRidge})
            if (*surface) corners.emplace_back(tasks.nameOf(corner.edges), zq_face_srf(surface->get()));
    const ResultName beside = {0};  // no edge has that number
    for (ZqOwnedFaces& patch : rounds.patches) corners.emplace_back(beside, std::move(patch));
    return corners;
}

// Rings are taken apart, with one copy for each face. The originals are given away to the output
// nodes, while the check for an open body still needs the faces afterwards.
void addCopies(const NamedFaces& shapes, std::vector<ZqOwnedFaces>& copies) {
    for (const auto& [name, ring] : shapes)
        zq_for_ring(ring.get(), [&](const zq_face* face) { copies.emplace_back(zq_copy(face)); });
}

}  // namespace

template class CommandOf<Round>;
template class CommandOf<Round90>;

template <class Kind>
int RoundOf<Kind>::validate() const {
    // An edge needs the surfaces beside it, so either list being empty is refused before the
    // common checks.
    return edges.empty() || surfaces.empty() ? -2 : CommandOf<Kind>::validate();
}

template <class Kind>
void RoundOf<Kind>::addEdge(const MoContact& edge, double radius) {
    // One sample gives the same radius all along. Since the law is then not empty, it takes
    // precedence over the common radius, and a radius of 0 keeps the edge sharp. The number stays
    // 0 until the next run.
    edges.emplace_back().edge = edge;
    edges.back().radius.add(0, radius);
}

template <class Kind>
bool RoundOf<Kind>::toggleExtension(int32_t edge) {
    // An index out of range answers false as well, just like an extension that was switched off.
    if (edge < 0 || edge >= static_cast<int32_t>(edges.size())) return false;
    return edges[edge].isExtended = !edges[edge].isExtended;
}

template <class Kind>
bool RoundOf<Kind>::copySettings(const BaseCommand& from) {
    if (!CommandOf<Kind>::copySettings(from)) return false;
    const std::vector<RoundedEdge>& others = static_cast<const Kind&>(from).edges;
    // The last edge's own radius becomes the common one, so that edges without a law follow it.
    if (!others.empty() && !others.back().radius.samples.empty()) radius = others.back().radius;
    for (size_t i = 0; i < edges.size(); ++i) {
        // Edges beyond the other's list repeat its last radius, but not its extension: with two
        // others, four edges take radii 0, 1, 1, 1. If the other has no edges, the laws are
        // emptied and the common radius counts.
        edges[i].radius = others.empty() ? MO_ValueLaw() : others[std::min(i, others.size() - 1)].radius;
        edges[i].isExtended = i < others.size() && others[i].isExtended;
    }
    return true;
}

template <class Kind>
void RoundOf<Kind>::numberEdges() {
    // New numbers start above every number found in edges, result names and former results. If
    // edges have 1 and 3 and a former result is named {4}, the next new edge gets 5. Reusing 4
    // would hand the new edge the node of one that was taken out.
    int32_t last = 0;
    for (const RoundedEdge& edge : edges) last = std::max(last, edge.number);
    for (const auto* names : {&filletNames, &cornerNames})  // of those that were taken out as well
        for (const ResultName& name : *names)
            if (!name.empty()) last = std::max(last, std::ranges::max(name));
    for (const auto& away : this->command()->formerResults)
        if (!away->name.empty()) last = std::max(last, std::ranges::max(away->name));
    for (RoundedEdge& edge : edges)
        if (edge.number == 0) edge.number = ++last;
}

template <class Kind>
int RoundOf<Kind>::run() {
    this->leaveTrimEdges();
    numberEdges();
    const PickedFaces faces = PickedFaces::steady(surfaces, tolerances.lines, tolerances.angle);
    // Edges and faces count as meeting at least within the fit tolerance, even if `together` is
    // set smaller.
    const double together = std::max(tolerances.together, tolerance);
    int status = 0;
    RoundTasks tasks(faces, together, tolerance);
    // Elements of a list stay where they are as it grows, which the curve pointers in the tasks
    // depend on.
    std::list<RoundedEdge> there;  // tasks go by their curves
    for (const RoundedEdge& edge : edges) {
        if (MO_is_left_by_body(edge.edge->contact().curve)) status = EdgesHaveParted;
        for (const MoContact& part : MO_edges_there(edge.edge)) {
            // Each part is a copy with the number of its edge, so the results of all parts share
            // one name.
            there.push_back(edge);
            there.back().edge = part;
            if (!tasks.add(there.back(), radius))
                status = EdgesHaveParted;  // it comes back when they meet again
        }
    }
    // Former results are cleared. The status is still 0 if all edges are merely sharp.
    if (tasks.all().empty()) return showNothing(), status;

    FilletOptions options;
    options.gap = tolerance, options.angle = tolerances.angle, options.reach = together;
    options.mostSpans = tolerances.mostSpans;
    Rounds rounds = MS_round_edges(faces.all(), tasks.all(), options);
    tellOfFailures(rounds, tasks.all(), faces);
    // A later status replaces an earlier one, so failures at the edges outrank parted edges, and
    // among edges the last failure counts.
    for (const Rounds::Edge& edge : rounds.edges) {
        if (edge.status == RoundStatus::HasNoRoom) status = HasNoRoom;
        if (edge.status == RoundStatus::OpenAtCorner) status = IsOpenAtCorner;
    }

    const bool areRough =
        std::ranges::any_of(rounds.edges, [](const Rounds::Edge& edge) { return edge.fillet.isRough; });
    FilletEnds ends = endsOf(rounds, faces, tolerances, trim != EndTrim::None);
    NamedFaces along = filletsOf(rounds, tasks), between = cornersOf(rounds, tasks);
    // If edges failed for want of room, the run ends before any output is touched and the former
    // results stay. Only when all edges are tangent are the results cleared.
    if (along.empty() && between.empty()) {
        if (!std::ranges::all_of(rounds.edges, isTangent)) return HasNoRoom;
        return showNothing(), status;
    }
    // The copies have to be made before showNamed() takes the faces.
    std::vector<ZqOwnedFaces> made;
    addCopies(along, made), addCopies(between, made);
    showNamed(fillets, filletNames, std::move(along), Kind::kNames.fillet);
    showNamed(corners, cornerNames, std::move(between), Kind::kNames.corner);
    std::vector<Dag_node*> all(fillets.begin(), fillets.end());
    all.insert(all.end(), corners.begin(), corners.end());
    this->gather(group, all, Kind::kNames.group, 1);
    bool areCut = true;
    this->showEnds(contacts, faces.inGiven(ends.take(trim), areCut), trim);
    // The contacts are examined as they have just been shown, so this comes after showEnds().
    areCut &= ends.cutAll() && !MO_leave_uncut(contacts, tolerances);
    if (status != 0) return status;
    if (trim == EndTrim::Surfaces && !areCut) return IsNotTrimmed;
    if (areRough) return HasTooManySpans;
    // The check for an open body is left out as soon as one edge is extended, since fillets that
    // run on past free ends do not close up with the faces.
    const bool endsInAir = std::ranges::any_of(edges, &RoundedEdge::isExtended);
    return trim == EndTrim::Surfaces && !endsInAir &&
                   MO_leaves_body_open(surfaces, contacts, faces.all(), made, tasks.around(), together)
               ? LeavesBodyOpen
               : 0;
}

/// By which they are known again when they have been away.
template <class Kind>
void RoundOf<Kind>::tellNames() const {
    ResultsOfRun::haveNames(0, fillets, filletNames);
    ResultsOfRun::haveNames(1, corners, cornerNames);
}

template <class Kind>
int RoundOf<Kind>::undo() {
    tellNames();
    return CommandOf<Kind>::undo();
}

/// Each edge and corner keeps its result. Where several have one name, as the parts of an edge, each stays in its place.
template <class Kind>
void RoundOf<Kind>::showNamed(std::vector<Output<Dag_node*>>& results, std::vector<ResultName>& names,
                              NamedFaces shapes, const char* name) {
    // Names are told twice: the old ones before nodes are matched, and the new ones once results
    // and names are in step again.
    tellNames();
    std::map<ResultName, std::vector<const zq_surface*>> surfaces;
    for (const auto& [its, face] : shapes) surfaces[its].push_back(face->surface);
    // A name that occurs once finds its node by itself. Only names with several results, now or
    // before, are matched by where their surfaces lie.
    for (const auto& [its, now] : surfaces)
        if (now.size() > 1 || std::ranges::count(names, its) > 1)
            command_fields::showFor(its, results, names, [&, &now = now](auto& own) {
                return command_fields::keepPlaces(*this->command(), now, own), true;
            });
    // From here on the shapes are emptied. Names and faces keep the same order, as nodes are given
    // to faces by index after the sorting.
    std::vector<ResultName> itsNames;
    std::vector<ZqOwnedFaces> faces;
    for (auto& [its, face] : shapes) itsNames.push_back(std::move(its)), faces.push_back(std::move(face));
    MO_sort_by_names(results, names, itsNames);
    this->keepMade(faces.size(), results);
    this->showAll(results, std::move(faces), name);
    // One name is left for each result, so that the next run can pair them by index.
    names.resize(results.size());
    tellNames();
}

template <class Kind>
void RoundOf<Kind>::showNothing() {
    // With no shapes there is no node to be named, hence the null names.
    showNamed(fillets, filletNames, {}, nullptr), showNamed(corners, cornerNames, {}, nullptr);
    this->showEnds(contacts, {}, trim);
}

template struct RoundOf<Round>;
template struct RoundOf<Round90>;
