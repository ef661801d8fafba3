#include "commands/surfaces/curve_network.h"

#include <algorithm>
#include <set>
#include <utility>

#include "commands/commands.h"
#include "commands/registry.h"
#include "commands/surfaces/network_turns.h"
#include "commands/trim/absent.h"
#include "events/events.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/symmetry/symmetry_view.h"
#include "shapes/networks/curve_network.h"
#include "shapes/networks/sculpt.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow network(CurveNet::kNumber, kPlainCommand, makeCommand<CurveNet>);

ZqOwned<zq_spline> pulledBy(std::span<zq_surface* const> surfaces, const zq_spline& curve,
                            MO_ValueLaw strength, double gap) {
    const zq_spline* const law = strength.buildSpline(false);
    const auto strengthAt = [&](double share) {
        double value[2] = {1};
        zq_eval_bs_0(std::clamp(share, law->start(), law->end()), law, value);
        return std::clamp(value[0], 0., 1.);
    };
    return law ? MS_weakened_pull(surfaces, curve, strengthAt, gap / 4) : nullptr;
}

/// Whether the faces go through all shape curves.
bool pull(const std::vector<NetworkFace>& faces, const CurveNet& command,
          const std::vector<NetworkCurve>& net) {
    if (command.shapeCurves.empty()) return true;
    std::vector<zq_surface*> moved;
    double size = 0;
    for (const NetworkFace& face : faces) {
        const zq_mmbox* box = zq_box(moved.emplace_back(face.surface.get()));
        size = std::max(size, distance(Point(box->min), Point(box->max)));
    }
    std::vector<const zq_spline*> pulling;
    std::vector<ZqOwned<zq_spline>> weakened;
    std::vector<double> reaches;
    for (const NetworkPull& its : command.shapeCurves) {
        const zq_spline* curve = its.curve->xyzCurve(true);
        if (curve && !its.strength.samples.empty())
            curve =
                weakened.emplace_back(pulledBy(moved, *curve, its.strength, command.tolerances.gap)).get();
        if (!curve) continue;
        pulling.push_back(curve);
        reaches.push_back(its.reach);
    }
    std::vector<const zq_surface*> neighbours;
    for (const NetworkCurve& curve : net)
        if (curve.neighbour) neighbours.push_back(curve.neighbour);
    const double off = MS_sculpt_patchwork(moved, pulling, command.tolerances.gap, neighbours, reaches,
                                           command.pullsOnlyTouched);
    constexpr double kExactly = 1e-6;  // of a surface: no fit is nearer
    if (pulling.size() == command.shapeCurves.size() && off >= 0 &&
        off <= std::max(command.tolerances.gap, kExactly * size))
        return true;
    if (off < 0)
        api_prompt_printf("The surfaces can't follow the shape curves.");
    else
        api_prompt_printf("The surfaces miss the shape curves by up to %g.", off);
    return false;
}

int32_t reachedBy(const NetworkEdge& edge, const Tolerances& tolerances) {
    if (edge.left.gap > tolerances.gap) return -1;
    if (!edge.isJoint || edge.left.angle > tolerances.angle) return 0;
    return edge.left.curvature > tolerances.curvature ? 1 : 2;
}

}  // namespace

template class CommandOf<CurveNet>;

bool CurveNet::goAlong(const qxLinear::AffineMatrix& move) {
    for (CurveNetEdge& edge : edges) edge.from = edge.from * move, edge.to = edge.to * move;
    return true;
}

int CurveNet::validate() const {
    return curves.empty() && tangents.empty() ? -1 : CommandOf::validate();
}

/// Before a scene that was read joins another one, its nodes still have the identifiers that older files go by.
void CurveNet::declare() {
    CommandOf::declare();
    for (const auto* list : {&curves, &tangents, &creases})
        for (const MoContact& contact : *list) nameOf(contact);
}

void CurveNet::forget(const void* record) {
    CommandOf::forget(record);
    std::erase_if(names, [=](const NetworkName& its) { return its.node == record; });
}

/// By which a curve is known again, whatever else is in the list by then.
int32_t CurveNet::nameOf(const MoContact& contact) {
    Dag_node* const node = contact.node();
    if (!node) return 0;
    auto its = std::ranges::find(names, node, &NetworkName::node);
    if (its == names.end()) its = names.insert(its, {node, static_cast<int32_t>(node->uuid.hash())});
    const MO_CmdContact& place = contact.contact();
    const size_t line = place.isLine() ? std::hash<double>()(place.value) : place.curveNumber;
    return its->name ^ static_cast<int32_t>(line * 31 + place.type);
}

/// Each face keeps its surface, whichever others come or go. Surfaces that others go on from wait until there is a face where they lie.
void CurveNet::giveSurfaces(const std::vector<NetworkPlace>& faces) {
    outlines.resize(surfaces.size()), homes.resize(surfaces.size());
    std::set<int32_t> all;
    for (const auto* list : {&curves, &tangents, &creases})
        for (const MoContact& contact : *list) all.insert(nameOf(contact));
    std::vector<KnownSurface> known;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (homes[i].round.empty())  // in older files
            for (const int32_t curve : outlines[i]) homes[i].round.push_back({curve});
        const NetworkOutline its = curvesOf(homes[i]);
        const auto left = std::ranges::count_if(its, [&](int32_t curve) { return all.contains(curve); });
        // Curves are also taken out for a while.
        const bool mayReturn = left > 0 && 2 * left >= std::ssize(its);
        known.push_back({homes[i], outlines[i], mayReturn, MO_is_built_on(surfaces[i])});
    }

    std::vector<Output<Dag_node*>> now, leaving;
    std::vector<char> isGiven(surfaces.size());
    outlines.clear(), homes.clear();
    const std::vector<size_t> given = surfacesFor(faces, known);
    for (size_t f = 0; f < faces.size(); ++f) {
        const size_t i = given[f];
        const bool isGuest =
            i != kNewSurface && known[i].mayReturn && curvesOf(known[i].home) != curvesOf(faces[f]);
        now.push_back(i == kNewSurface ? Output<Dag_node*>() : surfaces[i]);
        outlines.push_back(curvesOf(faces[f])), homes.push_back(isGuest ? known[i].home : faces[f]);
        if (i != kNewSurface) isGiven[i] = true;
    }
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (isGiven[i]) continue;
        if (known[i].isBuiltOn)
            now.push_back(surfaces[i]), outlines.push_back(known[i].last), homes.push_back(known[i].home);
        else
            leaving.push_back(surfaces[i]);
    }
    surfaces = std::move(now);
    surfaces.insert(surfaces.end(), leaving.begin(), leaving.end());
    keepFirst(outlines.size(), surfaces);
}

/// `faces`: of each surface, the number of the face that it is a part of.
void CurveNet::gatherAll(const std::vector<int>& faces) {
    std::vector<Output<Dag_node*>> before = std::exchange(faceGroups, {});
    std::erase_if(before, [](Dag_node* its) { return !its || DAG_is_deleted(its); });
    const bool hasParts = std::ranges::adjacent_find(faces) != faces.end();
    Dag_node* const whole = std::exchange(group.value, nullptr);
    if (!before.empty() || hasParts)
        declare();  // who leaves a group that the command makes, too, would end it
    const auto groupOf = [&](const Dag_node* surface) {
        return std::ranges::find(before, MO_symm_parent(surface), &Output<Dag_node*>::value);
    };
    const std::vector<Output<Dag_node*>> former = before;
    const auto isFormer = [&](const Dag_node* its) {
        return std::ranges::find(former, its, &Output<Dag_node*>::value) != former.end();
    };
    std::vector<Dag_node*> all;
    for (size_t i = 0, end; i < surfaces.size(); i = end) {
        for (end = i + 1; end < faces.size() && faces[end] == faces[i];) ++end;
        if (end == i + 1) {
            if (Dag_node* const old = MO_symm_parent(surfaces[i]); old && isFormer(old))
                DAG_group_node_beside(old, surfaces[i], true);
            all.push_back(surfaces[i]);
            continue;
        }
        Output<Dag_node*>& its = faceGroups.emplace_back();
        for (size_t k = i; k < end && !its; ++k)
            if (const auto old = groupOf(surfaces[k]); old != before.end()) its = *old, before.erase(old);
        if (!its) showNew(its, DAG_new_node("cnet_sub_group"));
        for (size_t k = i; k < end; ++k) {
            const Dag_node* parent = MO_symm_parent(surfaces[k]);
            if (!parent || parent == whole || (isFormer(parent) && parent != its.value))
                DAG_group_general(its, surfaces[k], true, true);
        }
        all.push_back(its);
    }
    group.value = whole;
    std::erase_if(before, [](Dag_node* its) { return DAG_get_first_child(its); });  // of the user's own
    const size_t count = faceGroups.size();
    faceGroups.insert(faceGroups.end(), before.begin(), before.end());
    keepFirst(count, faceGroups);
    if (all.size() != 1) return gather(group, all, "cnet_group");
    // A lone face lies in the group as well: others may come.
    if (!group || DAG_is_deleted(group)) showNew(group, DAG_new_node("cnet_group"));
    if (!MO_symm_parent(all[0])) DAG_group_general(group, all[0], true, true);
}

int CurveNet::run() {
    std::vector<NetworkCurve> all;
    std::vector<int32_t> numbers, itsNames;
    enum Kind { Smooth, Tangent, Crease };
    const auto add = [&](const std::vector<Input<MoContact>>& contacts, Kind kind) {
        const bool isCrease = kind == Crease;
        for (int32_t i = 0; i < static_cast<int32_t>(contacts.size()); ++i) {
            const MoContact& contact = contacts[i];
            const zq_spline* curve = contact.xyzCurve(true);
            if (!curve) continue;
            const bool runsOn = meetsNeighbours && !isCrease && contact.isOnSurface();
            all.push_back({curve, runsOn ? contact.surface(true) : nullptr, isCrease, kind == Tangent});
            numbers.push_back(isCrease ? -1 - i : i + (kind == Tangent ? std::ssize(curves) : 0));
            itsNames.push_back(nameOf(contact));
        }
    };
    add(curves, Smooth), add(tangents, Tangent), add(creases, Crease);
    NetworkOptions options;
    options.gap = tolerances.gap, options.angle = tolerances.angle;
    options.curvature = tolerances.curvature;
    options.mostSpans = std::clamp(tolerances.mostSpans, 1, mostSpans);
    options.sharesKnots = sharesKnots;
    if (surfaces.empty()) foldsAlongLines = true;  // a new one
    options.foldsAlongLines = foldsAlongLines;
    double missed = 0;
    int open = 0, openEnds = 0, idle = 0;
    std::vector<NetworkEdge> stretches;
    std::vector<NetworkFace> faces =
        MS_curve_network(all, options, &missed, &stretches, &open, &openEnds, &idle);
    if (missed > 0)
        api_prompt_printf("Curves miss each other by up to %g.", missed);
    else if (faces.empty())
        api_prompt_printf("The curves enclose no surface.");
    else if (idle > 0)
        api_prompt_printf("Some of the curves don't reach the others.");
    if (faces.empty()) return HasNoSurface;
    edges.clear();
    bool isSmooth = true;
    for (const NetworkEdge& its : stretches) {
        const int reached = reachedBy(its, tolerances);
        isSmooth &= reached >= (its.isJoint && !its.isCrease ? 1 : 0);
        if (its.curve < 0) continue;
        edges.push_back({numbers[its.curve], its.from, its.to, reached, its.left.gap, its.left.angle,
                         its.left.curvature});
    }
    if (openEnds > 0)
        api_prompt_printf("Ends of the network stay open. A network of their own curves closes them.");
    const bool isFolded = std::ranges::any_of(faces, &NetworkFace::foldsBack);
    if (isFolded) api_prompt_printf("Between some of the curves a surface folds back over itself.");
    if (open > 0) api_prompt_printf("Some of the curves leave no room for a surface between them.");
    if (!isSmooth)
        api_prompt_printf("Some of the surfaces don't run on into each other within the tolerances.");
    if (std::ranges::any_of(faces, &NetworkFace::hasKink)) {
        isSmooth = false;
        api_prompt_printf("Between some of the curves a surface turns sharply.");
    }
    if (std::ranges::any_of(faces, &NetworkFace::hasDent)) {
        isSmooth = false;
        api_prompt_printf(
            "Between some of the curves a surface has a dent, though all of them bow outwards.");
    }
    const bool isPulled = pull(faces, *this, all);

    std::vector<NetworkPlace> places;
    std::vector<int> itsFaces;
    for (const NetworkFace& face : faces) {
        NetworkPlace& its = places.emplace_back();
        for (const NetworkStretch& part : face.stretches)
            its.round.push_back({itsNames[part.curve], part.from, part.to});
        std::ranges::sort(its.round, {}, &NamedStretch::curve);
        its.part = static_cast<int32_t>(std::ranges::count(itsFaces, face.number));
        itsFaces.push_back(face.number);
    }
    giveSurfaces(places);
    turnAsBefore(faces, surfaces);
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (i < faces.size()) show(surfaces[i], faces[i].surface.release(), "cnet_srf");
        MO_set_absent(surfaces[i], i >= faces.size());
    }
    gatherAll(itsFaces);
    if (!isPulled) return MissesShapeCurves;
    return open > 0                 ? HasOpenFaces
           : missed > 0 || idle > 0 ? CurvesMiss
           : isFolded               ? FoldsBack
           : isSmooth               ? 0
                                    : IsNotSmooth;
}

void MO_networks_listen() {
    MSG_connect_cmd_destroy([](int, MO_Command* command) {
        if (command->row.number == CurveNet::kNumber)
            MSG_send_cnet_deleted(&static_cast<CurveNet&>(*command->object));
    });
}
