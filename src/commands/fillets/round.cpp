#include "commands/fillets/round.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <numbers>
#include <numeric>
#include <set>

#include "application/tolerances.h"
#include "base/box_tree.h"
#include "commands/fillets/picked_side.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "shapes/curves/segments.h"
#include "shapes/regions/loops.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow now(Round::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<Round>);
const CommandRow former(Round90::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<Round90>);

bool comesBack(const zq_spline& curve, double reach) {
    const Point start = nurbs::pointAt(curve, curve.start());
    const auto awayAt = [&](double t) { return distance(start, nurbs::pointAt(curve, t)); };
    return awayAt(curve.end()) <= std::min(reach, awayAt(std::midpoint(curve.start(), curve.end())));
}

/// Which faces meet along which edges.
class MeetingFaces {
 public:
    /// A part of a curve that has the same two faces beside it all along.
    struct Stretch : CurveStretch {
        int faces[2];
        int meeting;  ///< its number; -1 for several in a row
    };

    MeetingFaces(const PickedFaces& faces, double tolerance) : m_reach(tolerance) {
        for (const zq_face* face : faces.all()) m_copies.emplace_back(zq_copy(face));
        std::vector<zq_face*> all;
        for (const ZqOwnedFaces& face : m_copies) all.push_back(face.get());
        for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(all, tolerance)) {
            Meeting meeting{joint, {}, {}, nullptr};
            for (const int i : {0, 1}) {
                const zq_face* face = joint.edges[i]->boundary->face;
                meeting.faces[i] = static_cast<int>(std::ranges::find(all, face) - all.begin());
            }
            if (meeting.faces[0] == meeting.faces[1]) continue;
            bool isThere = true;
            for (const int i : {0, 1, 2}) {
                double uv[3], P[3];
                isThere &= zq_eval1_0(std::lerp(joint.from[0], joint.to[0], i / 2.), joint.edges[0]->pedge,
                                      uv) == 0 &&
                           zq_eval2_0(uv[0], uv[1], joint.edges[0]->boundary->face->surface, P) == 0;
                meeting.places[i] = Point(P);
            }
            if (isThere) m_meetings.push_back(std::move(meeting));
        }
        m_middles = qx::BoxTree(m_meetings.size(), [&](int i) {
            return qx::Box(m_meetings[i].places[1], m_meetings[i].places[1]);
        });
    }

    /// In their order; none where no two faces meet along the curve.
    std::vector<Stretch> along(const zq_spline& curve) {
        const nurbs::CurveSearch search(&curve);
        const Meeting* best = nullptr;
        nurbs::CurvePoint nearest{0, m_reach};
        const zq_mmbox& box = *zq_box(&curve);
        const qx::Box around(Point(box.min), Point(box.max));
        m_middles.find([&](const qx::Box& its) { return its.overlaps(around, m_reach); },
                       [&](int i) {
                           const Meeting& meeting = m_meetings[i];
                           if (search.closest(meeting.places[1].data(), nearest, nearest.distance))
                               best = &meeting;
                           return false;
                       });
        const Point ends[] = {nurbs::pointAt(curve, curve.start()), nurbs::pointAt(curve, curve.end())};
        const auto endsTogether = [&](int first) {
            return distance(ends[0], best->places[first]) <= m_reach &&
                   distance(ends[1], best->places[2 - first]) <= m_reach;
        };
        if (best && (endsTogether(0) || endsTogether(2) || isRing(*best, curve)))
            return {{{curve.start(), curve.end()}, {best->faces[0], best->faces[1]}, -1}};

        std::vector<Stretch> found;
        for (int i = 0; i < static_cast<int>(m_meetings.size()); ++i)
            for (const CurveStretch& common : inCommon(curve, search, m_meetings[i]))
                found.push_back({common, {m_meetings[i].faces[0], m_meetings[i].faces[1]}, i});
        std::ranges::stable_sort(found, {}, &Stretch::from);
        std::vector<Stretch> stretches;
        for (const Stretch& next : found) {
            if (stretches.empty()) {
                stretches.push_back(next);
                continue;
            }
            Stretch& last = stretches.back();
            const bool touches =
                distance(nurbs::pointAt(curve, last.to), nurbs::pointAt(curve, next.from)) <= m_reach;
            if (touches && std::ranges::is_permutation(last.faces, next.faces))
                last.to = std::max(last.to, next.to), last.meeting = -1;
            else if (touches || next.from > last.to)  // else three faces meet there
                stretches.push_back(next);
        }
        return stretches;
    }

    /// Faces may have grown since the edge was picked, as when a fillet that it ends at gets a smaller radius: all of the edge there is now, in
    /// the curve's direction. Null where that is no longer.
    ZqOwned<zq_spline> grown(const zq_spline& curve, const Stretch& picked) const {
        if (picked.meeting < 0) return nullptr;
        const Meeting& meeting = m_meetings[picked.meeting];
        const nurbs::CurveSearch search(&curve);
        nurbs::CurvePoint near;
        const auto isCovered = [&](int place) {
            return search.closest(meeting.places[place].data(), near, m_reach);
        };
        const zq_spline* const line = meeting.line ? meeting.line->first : nullptr;
        if (!line || line->next != line || (isCovered(0) && isCovered(2))) return nullptr;
        ZqOwned<zq_spline> whole(zq_bs_copy(line));
        const nurbs::CurveSearch onWhole(whole.get());
        nurbs::CurvePoint first, last;
        if (!onWhole.closest(nurbs::pointAt(curve, picked.from).data(), first) ||
            !onWhole.closest(nurbs::pointAt(curve, picked.to).data(), last))
            return nullptr;
        if (last.t < first.t) zq_bs_dir_rev(whole.get());
        return whole;
    }

 private:
    struct Meeting {
        nurbs::EdgeJoint joint;
        int faces[2];
        Point places[3];  ///< start, middle, end
        ZqOwned<zq_curve> line;
    };

    /// Both are, wherever they begin.
    bool isRing(const Meeting& meeting, const zq_spline& curve) const {
        return distance(meeting.places[0], meeting.places[2]) <= m_reach && comesBack(curve, m_reach);
    }

    /// What of the curve runs along the meeting: two parts where a ring begins on the way.
    std::vector<CurveStretch> inCommon(const zq_spline& curve, const nurbs::CurveSearch& search,
                                       Meeting& meeting) const {
        if (!meeting.line) {
            const nurbs::EdgeJoint& joint = meeting.joint;
            const ZqOwned<zq_spline> part(
                zq_bs_trim(joint.from[0], joint.to[0], joint.edges[0]->pedge->first));
            if (part)
                meeting.line.reset(
                    zq_crv_fit_bs_uv(part.get(), joint.edges[0]->boundary->face->surface, m_reach / 10));
            if (!meeting.line) return {};
        }
        std::vector<double> ends{curve.start(), curve.end()};
        nurbs::CurvePoint near;
        for (const int i : {0, 2})
            if (search.closest(meeting.places[i].data(), near, m_reach)) ends.push_back(near.t);
        std::ranges::sort(ends);
        const nurbs::CurveSearch line(meeting.line.get());
        std::vector<CurveStretch> common;
        for (size_t i = 1; i < ends.size(); ++i) {
            const Point middle = nurbs::pointAt(curve, std::midpoint(ends[i - 1], ends[i]));
            if (distance(middle, nurbs::pointAt(curve, ends[i])) > m_reach &&
                line.closest(middle.data(), near, m_reach))
                common.push_back({ends[i - 1], ends[i]});
        }
        return common;
    }

    double m_reach;
    std::vector<ZqOwnedFaces> m_copies;
    std::vector<Meeting> m_meetings;
    qx::BoxTree m_middles;  ///< of the meetings
};

/// A fillet may fade out towards the ends of its edge, but on the way something is left of it: on rings, where a surface has to follow it
/// all round, a hundredth of the largest radius.
void keepTogether(MO_ValueLaw& law, bool isRing, double tolerance) {
    const double least = std::max(2 * tolerance, isRing ? 0.01 * law.maxValue() : 0);
    for (MO_ValueLaw::Sample& sample : law.samples)
        if (isRing || (sample.parameter > 0 && sample.parameter < 1))
            sample.value = std::max(sample.value, least);
}

bool isTangent(const Rounds::Edge& edge) {
    return edge.status == RoundStatus::IsTangent;
}

/// What the user hears of edges and corners that stay as they were. Both are counted from 1 on.
void tellOfFailures(const Rounds& rounds, const std::vector<RoundEdge>& tasks, const PickedFaces& faces) {
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (isTangent(rounds.edges[i]))
            api_error_printf("Round: Edge is tangent plane continuous or close to it.  Not creating fillet.");
        if (rounds.edges[i].status == RoundStatus::HasNoRoom)
            api_error_printf("Round: failed to build fillet surface %zu", i + 1);
    }
    for (size_t i = 0; i < rounds.corners.size(); ++i) {
        const Rounds::Corner& corner = rounds.corners[i];
        if (!corner.isOpen) continue;
        std::set<Dag_node*> between;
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
    double turn = 0;
    for (int i = 2; i < line.cvCount(); ++i) {
        const double *a = line.cv(i - 2), *b = line.cv(i - 1), *c = line.cv(i);
        const double before[] = {b[0] - a[0], b[1] - a[1]}, after[] = {c[0] - b[0], c[1] - b[1]};
        turn += std::abs(std::atan2(before[0] * after[1] - before[1] * after[0],
                                    before[0] * after[0] + before[1] * after[1]));
    }
    return turn > std::numbers::pi && !MC_self_intersection_pairs(&line).empty();
}

}  // namespace

template class CommandOf<Round>;
template class CommandOf<Round90>;

template <class Kind>
int RoundOf<Kind>::validate() const {
    return edges.empty() || surfaces.empty() || radii.empty() ? -2 : CommandOf<Kind>::validate();
}

template <class Kind>
void RoundOf<Kind>::addEdge(const MoContact& edge, double radius) {
    edges.push_back(edge);
    radii.resize(edges.size(), radii.empty() ? MO_ValueLaw() : radii.back());
    radii.back().clear();
    radii.back().add(0, radius);
}

template <class Kind>
bool RoundOf<Kind>::toggleExtension(int32_t edge) {
    if (edge < 0 || edge >= static_cast<int32_t>(edges.size()) || std::erase(extended, edge) > 0)
        return false;
    extended.push_back(edge);
    return true;
}

template <class Kind>
int RoundOf<Kind>::run() {
    this->leaveTrimEdges();
    const PickedFaces faces(surfaces, contacts);
    const double together = std::max(get_topological_G0(), tolerance);
    MeetingFaces meetings(faces, together);
    int status = 0;
    std::vector<RoundEdge> tasks;
    std::vector<ZqOwned<zq_spline>> parts;  // of edges that have faces on both sides for a part of their way
    for (size_t i = 0; i < edges.size(); ++i) {
        const zq_spline* curve = edges[i]->xyzCurve(true);
        auto stretches = curve ? meetings.along(*curve) : std::vector<MeetingFaces::Stretch>();
        if (stretches.size() == 1 && !edges[i]->isFreeCurve())
            if (auto whole = meetings.grown(*curve, stretches[0])) {
                curve = parts.emplace_back(std::move(whole)).get();
                stretches[0].from = curve->start(), stretches[0].to = curve->end();
            }
        if (stretches.empty()) {  // it comes back when they meet again
            status = EdgesHaveParted;
            continue;
        }
        RoundEdge task;
        MO_ValueLaw law = radii[std::min(i, radii.size() - 1)];
        task.radius = law.samples.empty() ? 1 : 0;
        for (const auto& sample : law.samples) task.radius = std::max(task.radius, sample.value);
        if (!(task.radius > 0)) continue;  // it stays sharp
        if (std::ranges::count(extended, static_cast<int32_t>(i)) > 0) {
            double sum = law.samples.empty() ? task.radius : 0;
            for (const auto& sample : law.samples) sum += sample.value;
            task.runsOn = 1.5 * sum / std::max<size_t>(law.samples.size(), 1);
        }
        const bool isRing = comesBack(*curve, together);
        const auto isOther = [&](const auto& sample) { return sample.value != task.radius; };
        std::shared_ptr<const zq_spline> values;
        if (std::ranges::any_of(law.samples, isOther)) {
            if (isRing) law = law.onRing();
            keepTogether(law, isRing, tolerance);
            values.reset(zq_bs_copy(law.buildSpline(isRing)), ZqDelete());
        }
        const auto lengthAt = [&](double t) { return zq_crvd_fs_bs(curve, t, tolerance); };
        const double start = lengthAt(stretches.front().from), length = lengthAt(stretches.back().to) - start;
        for (const MeetingFaces::Stretch& stretch : stretches) {
            RoundEdge& part = tasks.emplace_back(task);
            std::ranges::copy(stretch.faces, part.faces);
            part.curve = curve;
            if (stretch.from > curve->start() || stretch.to < curve->end())
                part.curve = parts.emplace_back(zq_bs_trim(stretch.from, stretch.to, curve)).get();
            if (!values) continue;
            const double from = (lengthAt(stretch.from) - start) / length,
                         to = (lengthAt(stretch.to) - start) / length;
            part.law = [=, radius = task.radius](double share) {
                double value = radius;
                zq_eval_bs_0(std::clamp(std::lerp(from, to, share), values->start(), values->end()),
                             values.get(), &value);
                return std::max(value, 0.) / radius;
            };
        }
    }
    const auto leaveNothing = [&] {
        this->keepFirst(0, fillets), this->keepFirst(0, corners), this->keepFirst(0, contacts);
        return status;
    };
    if (tasks.empty()) return leaveNothing();

    FilletOptions options;
    options.gap = tolerance, options.angle = tolerances.angle, options.reach = together;
    options.mostSpans = tolerances.mostSpans;
    Rounds rounds = MS_round_edges(faces.all(), tasks, options);
    tellOfFailures(rounds, tasks, faces);

    std::vector<ZqOwnedFaces> along, between;
    FilletEnds ends;
    for (Rounds::Edge& edge : rounds.edges) {
        if (edge.status == RoundStatus::HasNoRoom) status = HasNoRoom;
        if (edge.status == RoundStatus::OpenAtCorner) status = IsOpenAtCorner;
        for (RoundCap& cap : edge.caps)
            ends.add(faces.nodeOf(cap.surface), *faces.faceOf(cap.surface), std::move(cap.line), cap.behind);
        if (!edge.fillet.surface) continue;
        for (const int side : {0, 1})
            for (FilletContact& contact : edge.fillet.contacts[side]) {
                const zq_surface* const surface = contact.surface;
                if (trim != EndTrim::None && crossesItself(*contact.line))
                    api_error_printf(
                        "Round: a trim curve on %s self-intersects.  This may cause problems.  Reducing the "
                        "radius may help.",
                        DAG_get_name(faces.nodeOf(surface)));
                ends.add(faces.nodeOf(surface), *faces.faceOf(surface), std::move(contact),
                         *edge.fillet.surface, side);
            }
        if (!edge.rest) edge.rest.reset(zq_face_srf(edge.fillet.surface.get()));
        along.push_back(std::move(edge.rest));
    }
    for (const int face : rounds.goneFaces) ends.addGone(faces.nodeOf(face), *faces.all()[face]);
    for (Rounds::Corner& corner : rounds.corners)
        if (corner.surface) between.emplace_back(zq_face_srf(corner.surface.get()));
    std::ranges::move(rounds.patches, std::back_inserter(between));
    if (along.empty() && between.empty())
        return std::ranges::all_of(rounds.edges, isTangent) ? leaveNothing() : HasNoRoom;
    if (!this->showAll(fillets, std::move(along), Kind::kNames.fillet)) this->keepFirst(0, fillets);
    if (!this->showAll(corners, std::move(between), Kind::kNames.corner)) this->keepFirst(0, corners);
    std::vector<Dag_node*> all(fillets.begin(), fillets.end());
    all.insert(all.end(), corners.begin(), corners.end());
    this->gather(group, all, Kind::kNames.group);
    this->showEnds(contacts, ends.take(trim), trim);
    if (status == 0 && trim == EndTrim::Surfaces && (!ends.cutAll() || MO_leave_uncut(contacts)))
        status = IsNotTrimmed;
    return status;
}

template struct RoundOf<Round>;
template struct RoundOf<Round90>;
