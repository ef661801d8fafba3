#include "commands/other_grounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <unordered_map>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/fillets/edge_parts.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/places_on.h"
#include "commands/replaced_by_copy.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

/// What lies on the curve, whatever trims leave of it.
MoContact untrimmed(const MO_CmdContact& place, const DagNodeInstance& surface) {
    return MoContact(PickRecord{place, surface}, {}, false);
}

/// A curve as it runs in the world.
class Course {
 public:
    explicit Course(MoContact its) : m_contact(std::move(its)), m_curve(m_contact.xyzCurve(true)) {}
    explicit Course(MO_Curve_on_Surface* curve)
        : Course(untrimmed({.type = MO_CmdContact::CurveOnSurface, .curve = curve},
                           DagNodeInstance(curve->surfaceNode))) {}

    const MoContact& contact() const { return m_contact; }
    bool isThere() const { return m_curve; }
    double at(double share) const { return std::lerp(m_curve->start(), m_curve->end(), share); }
    qxLinear::Point placeAt(double share) const { return nurbs::pointAt(*m_curve, at(share)); }
    double nearest(const qxLinear::Point& place) const {
        double t = m_curve->start();
        zq_cls_pt_bs(m_curve, place.data(), &t);
        return (t - m_curve->start()) / (m_curve->end() - m_curve->start());
    }
    /// How far the other one lies from this one, on the whole. What lies farther away than that isn't looked at any closer.
    double farTo(const Course& other, double least) const {
        constexpr int kPlaces = 8;
        if (!isThere() || !other.isThere()) return HUGE_VAL;
        double sum = 0;
        for (int i = 0; i < kPlaces && sum < least * kPlaces; ++i) {
            const qxLinear::Point place = other.placeAt((i + 0.5) / kPlaces);
            sum += distance(place, placeAt(nearest(place)));
        }
        return sum / kPlaces;
    }
    /// A neighbour that the same thing cuts lies at least half of its size away.
    bool liesInPlaceOf(const Course& former) const {
        if (!former.isThere()) return false;
        double size = 0;
        for (const double share : {0.25, 0.5, 0.75, 1.})
            size = std::max(size, distance(former.placeAt(0), former.placeAt(share)));
        return farTo(former, size / 4) < size / 4;
    }
    /// Both may have corners, where their ways say little.
    bool runsBackAlong(const Course& other) const {
        double along = 0;
        for (const double share : {0.07, 0.31, 0.53, 0.79}) {
            const qxLinear::Vector way = nurbs::wayAt(*m_curve, at(share)),
                                   others =
                                       nurbs::wayAt(*other.m_curve, other.at(other.nearest(placeAt(share))));
            const double lengths = way.length() * others.length();
            if (lengths > 0) along += dot(way, others) / lengths;
        }
        return along < 0;
    }
    /// Where a part of the other one lies on this one, from the least share on. A ring ends where it begins.
    std::array<double, 2> partOf(const Course& other, double from, double to) const {
        double first = nearest(other.placeAt(from)), last = nearest(other.placeAt(to));
        const double middle = nearest(other.placeAt(std::midpoint(from, to)));
        if ((first < middle) == (last < middle)) {
            const auto fromEnd = [](double share) { return std::abs(share - std::round(share)); };
            double& end = fromEnd(first) < fromEnd(last) ? first : last;
            end = 1 - std::round(end);
        }
        return {std::min(first, last), std::max(first, last)};
    }

 private:
    MoContact m_contact;
    const zq_spline* m_curve;
};

std::vector<MO_Command*> readersOf(const MO_Curve_on_Surface* curve) {
    std::vector<MO_Command*> readers = MO_cmd_users(curve, NodeUse::Read);
    std::erase_if(readers, [](const MO_Command* its) { return !MO_cmd_is_history_type(its); });
    return readers;
}

/// The surface is trimmed along it, or others go along it.
bool isNeeded(const MO_Curve_on_Surface* curve) {
    return MO_cos_is_trim_boundary(curve) || !readersOf(curve).empty();
}

// ---- What goes on as what

/// There may be thousands, and each is drawn once.
class Courses {
 public:
    const Course& of(MO_Curve_on_Surface* curve) { return m_all.try_emplace(curve, curve).first->second; }
    /// Null where there is none.
    MO_Curve_on_Surface* nearest(const Course& course, const std::vector<MO_Curve_on_Surface*>& curves) {
        MO_Curve_on_Surface* nearest = nullptr;
        double least = HUGE_VAL;
        for (MO_Curve_on_Surface* curve : curves)
            if (const double far = of(curve).farTo(course, least); far < least) nearest = curve, least = far;
        return nearest;
    }

 private:
    std::unordered_map<MO_Curve_on_Surface*, Course> m_all;
};

struct Inheritance {
    MO_Curve_on_Surface* former;
    std::vector<MO_Curve_on_Surface*> heirs;  ///< the nearest one first; several where a seam cuts it now
};
using Inheritances = std::vector<Inheritance>;

using ByInput = std::map<size_t, std::vector<MO_Curve_on_Surface*>>;
ByInput byInput(const std::vector<DrawnFrom>& drawn) {
    ByInput all;
    for (const auto& [curve, input] : drawn)
        if (curve && curve->surfaceNode) all[input].push_back(curve);
    return all;
}

Inheritances inheritancesOf(const std::vector<DrawnFrom>& left, const std::vector<DrawnFrom>& now,
                            Courses& courses) {
    Inheritances all;
    ByInput drawn = byInput(now);
    for (const auto& [input, before] : byInput(left)) {
        std::vector<MO_Curve_on_Surface*>& next = drawn[input];
        std::erase_if(next, DAG_is_curve_waiting);
        for (MO_Curve_on_Surface* former : before)
            if (MO_Curve_on_Surface* const heir = courses.nearest(courses.of(former), next))
                all.push_back({former, {heir}});
        if (next.size() <= before.size()) continue;
        for (MO_Curve_on_Surface* part : next) {
            const auto its =
                std::ranges::find(all, courses.nearest(courses.of(part), before), &Inheritance::former);
            if (its != all.end() && its->heirs[0] != part) its->heirs.push_back(part);
        }
    }
    return all;
}

// ---- Readers

/// As the curves themselves are compared: in the first appearance of their surfaces.
Course courseOf(const MoContact& picked) {
    return Course(untrimmed(picked.contact(), DagNodeInstance(picked.node())));
}

/// Another surface in the same group appears wherever the former one was picked.
DagNodeInstance placeBeside(const MoContact& former, Dag_node* ground) {
    const bool isBeside = DAG_get_parent(ground) == DAG_get_parent(former.node());
    return DagNodeInstance(ground, isBeside ? former.instance().path() : nullptr);
}

/// The same part of the other curve, and the same way along it.
MoContact sameOn(const MoContact& former, MO_Curve_on_Surface* curve, Courses& courses) {
    const MO_CmdContact& its = former.contact();
    const Course part = courseOf(former);
    const Course& whole = courses.of(curve);
    MO_CmdContact place = whole.contact().contact();
    if (its.max > its.min && part.isThere() && whole.isThere()) {
        const auto [first, last] = whole.partOf(part, 0, 1);
        place.min = first, place.max = last;
        place.value = std::lerp(curve->spline->start(), curve->spline->end(), std::midpoint(first, last));
    }
    const int stage = static_cast<int>(curve->trimStage);
    const bool isBeforeTrim =
        MO_cos_is_trim_boundary(curve) && former.trimStage() <= static_cast<int>(its.curve->trimStage);
    MoContact now(PickRecord{place, placeBeside(former, curve->surfaceNode), former.isReversed()},
                  isBeforeTrim ? std::optional(stage) : std::nullopt);
    now.setJoined(former.isChained());
    return now;
}

bool isPart(const MoContact& edge) {
    return edge.contact().max > edge.contact().min;
}
/// As it is seen: cuts that end it may come later to where it goes over. What runs from end to end of its curve goes along all of that, in
/// whatever pieces it comes there.
MoContact seenOf(const MoContact& picked) {
    const std::vector<MoContact> seen = isPart(picked) ? MO_edges_there(picked) : std::vector<MoContact>();
    const MoContact& edge = seen.size() == 1 ? seen[0] : picked;
    constexpr double kNothing = 1e-6;
    MO_CmdContact place = edge.contact();
    if (seen.size() != 1 || place.min > kNothing || place.max < 1 - kNothing) return edge;
    place.min = place.max = 0;
    MoContact all(PickRecord{place, edge.instance(), edge.isReversed()}, edge.trimStage());
    all.setJoined(edge.isChained());
    return all;
}

void goOver(MO_Command& reader, const Inheritance& its, Courses& courses) {
    std::vector<CommandThing> places;
    for (const MO_CmdReference* entry = reader.constructors; entry; entry = entry->next)
        if (entry->curve == its.former) places.push_back(*entry);
    MO_Curve_on_Surface* const heir = its.heirs[0];
    for (CommandThing& place : places) {
        place.isSameInput = true;  // and no other part of its curve
        if (!place.contact) {
            MO_cmd_replace(&reader, place, heir);
            continue;
        }
        const MoContact former = seenOf(*place.contact);
        if (isPart(former)) {
            const Course part = courseOf(former);
            if (MO_Curve_on_Surface* const nearest = courses.nearest(part, its.heirs))
                MO_cmd_replace(&reader, place, sameOn(former, nearest, courses));
        } else if (MO_cmd_is_constructor(&reader, heir)) {
            MO_go_on_along_whole(its.former, heir);  // two have become one
        } else if (MO_cmd_replace(&reader, place, sameOn(former, heir, courses))) {
            for (MO_Curve_on_Surface* part : its.heirs) MO_go_on_along(reader, heir, heir, part);
        }
    }
}

/// What follows the surface that was there before follows the one that has taken its place.
void passNumbers(const Inheritances& all) {
    for (const auto& [former, heirs] : all)
        for (MO_Curve_on_Surface* heir : heirs)
            if (MO_cos_number(former) != 0 && MO_cos_number(heir) == 0)
                MO_cos_set_number(heir, MO_cos_number(former));
}

// ---- Trims

/// Left and right of a line are seen from the normal, also in a mirror.
bool haveOtherNormals(const MoContact& a, const MoContact& b) {
    const auto copy = MO_copy_elsewhere(a.instance(), b.instance());
    return a.node() != b.node() && MO_normals_agree(a, b, copy) < -kUpright;
}

/// The same side of the same stretches.
void addEdgeBeside(const trim_selector::Edge& edge, const std::vector<MO_Curve_on_Surface*>& heirs,
                   Courses& courses, std::vector<trim_selector::Edge>& edges) {
    const Course& before = courses.of(edge.curve);
    for (MO_Curve_on_Surface* heir : heirs) {
        const Course& now = courses.of(heir);
        if (!before.isThere() || !now.isThere()) continue;
        auto its = std::ranges::find(edges, heir, [](const auto& known) { return known.curve; });
        if (its == edges.end()) its = edges.insert(its, {KnownCurve(heir), {}, MO_trim_course(*heir)});
        if (edge.ranges.empty()) continue;
        const bool isTurned = haveOtherNormals(before.contact(), now.contact());
        for (const TrimEdgeRange& range : edge.ranges) {
            const auto [first, last] =
                heirs.size() > 1 ? std::array{0., 1.} : now.partOf(before, range.low, range.high);
            its->ranges.push_back({first, last, range.increasing != (now.runsBackAlong(before) != isTurned)});
        }
    }
}

/// Another command may have gone over before.
std::vector<MO_Curve_on_Surface*> heirsThere(MO_Curve_on_Surface* curve, const Inheritances& all,
                                             const Dag_node* ground, Courses& courses) {
    const auto its = std::ranges::find(all, curve, &Inheritance::former);
    if (its != all.end()) return its->heirs;
    const MO_Command* const drawer = curve->surfaceNode ? MO_cos_drawer(curve) : nullptr;
    std::vector<MO_Curve_on_Surface*> drawn;
    for (const MO_CmdReference* made = drawer ? drawer->targets : nullptr; made; made = made->next)
        if (made->curve && made->curve->surfaceNode == ground) drawn.push_back(made->curve);
    MO_Curve_on_Surface* const heir = drawn.empty() ? nullptr : courses.nearest(courses.of(curve), drawn);
    return heir ? std::vector{heir} : std::vector<MO_Curve_on_Surface*>();
}

/// What users have cut off along these curves is cut off there, too, once all that bounds it is there.
void cutOnNewGround(const Inheritances& all, Courses& courses) {
    std::set<const TrimStage*> known;
    for (const auto& [former, heirs] : all) {
        const TrimStage* const stage = MO_trim_stage_along(former);
        if (!MO_cos_is_trim_boundary(former) || !stage || stage->owner != 0 || !known.insert(stage).second)
            continue;
        Dag_node* const ground = heirs[0]->surfaceNode;
        std::vector<trim_selector> picks;
        bool areAllThere = !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(former->surfaceNode);
        for (const trim_selector& pick : stage->picks) {
            trim_selector& its = picks.emplace_back();
            its.sparesIslands = pick.sparesIslands, its.sparesOthers = pick.sparesOthers;
            its.meansAlike = pick.meansAlike, its.meansEnclosed = pick.meansEnclosed;
            for (const trim_selector::Edge& edge : pick.edges) {
                const bool wasLeftWhole = edge.ranges.empty();
                if (wasLeftWhole && !edge.curve->surfaceNode) continue;  // it has gone
                const std::vector<MO_Curve_on_Surface*> there = heirsThere(edge.curve, all, ground, courses);
                areAllThere &= !there.empty() && std::ranges::none_of(there, MO_cos_is_trim_boundary);
                if (areAllThere) addEdgeBeside(edge, there, courses, its.edges);
            }
        }
        if (areAllThere && trimBeside(ground, stage->side, picks) != TrimStatus::Done &&
            MO_trim_cmd_find(ground))
            MO_trim_cmd_ensure(ground);  // a trim of its own knows them again
    }
}

}  // namespace

std::vector<DrawnFrom> MO_name_inputs(const CurveOutputs& outputs, const std::vector<int32_t>& counts) {
    std::vector<DrawnFrom> named;
    for (const auto& output : outputs) named.push_back({output.value});
    if (std::accumulate(counts.begin(), counts.end(), size_t{0}) != named.size()) return named;
    auto next = named.begin();
    for (size_t input = 0; input < counts.size(); ++input)
        for (int32_t left = counts[input]; left > 0; --left) (next++)->input = input;
    return named;
}

bool MO_has_lost_ground(const MO_Command& drawer, const MO_Curve_on_Surface* curve) {
    for (const MO_CmdReference* input = drawer.constructors; input; input = input->next)
        if (input->node && !input->isPart && MO_is_ground_of(input->node, curve)) return false;
    return true;
}

bool MO_is_followed_on_lost_ground(const MO_Command& drawer) {
    std::map<Dag_node*, bool> areLost;
    for (const MO_CmdReference* made = drawer.targets; made; made = made->next) {
        Dag_node* const ground = made->curve ? made->curve->surfaceNode : nullptr;
        if (!ground) continue;
        const auto [its, isNew] = areLost.try_emplace(ground, false);
        if (isNew) its->second = MO_has_lost_ground(drawer, made->curve);
        if (isNew && its->second) MO_leave_trim_edges(ground);
        if (its->second && isNeeded(made->curve)) return true;
    }
    return false;
}

bool MO_is_ground_replaced(const std::vector<DrawnFrom>& left, const std::vector<DrawnFrom>& onNewGround) {
    Courses courses;
    return std::ranges::any_of(inheritancesOf(left, onNewGround, courses), [&](const Inheritance& its) {
        return MO_cmd_is_constructor(MO_cmd_current(), its.heirs[0]->surfaceNode) ||
               courses.of(its.heirs[0]).liesInPlaceOf(courses.of(its.former));
    });
}

void MO_go_over(const std::vector<DrawnFrom>& left, const std::vector<DrawnFrom>& now) {
    std::set<Dag_node*> grounds;
    for (const DrawnFrom& its : left)
        if (its.curve && its.curve->surfaceNode && grounds.insert(its.curve->surfaceNode).second)
            MO_leave_trim_edges(its.curve->surfaceNode);
    const bool isAnyNeeded =
        std::ranges::any_of(left, [](const DrawnFrom& its) { return its.curve && isNeeded(its.curve); });
    if (!isAnyNeeded) return;
    Courses courses;
    const Inheritances all = inheritancesOf(left, now, courses);
    passNumbers(all);
    cutOnNewGround(all, courses);
    for (const Inheritance& its : all)
        for (MO_Command* reader : readersOf(its.former)) goOver(*reader, its, courses);
}
