#include "commands/fillets/round.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "application/tolerances.h"
#include "commands/fillets/picked_side.h"
#include "commands/registry.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/rings.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow now(Round::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<Round>);
const CommandRow former(Round90::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<Round90>);

/// Which faces meet along which edges.
class MeetingFaces {
 public:
    MeetingFaces(const PickedFaces& faces, double tolerance) {
        for (const zq_face* face : faces.all()) m_copies.emplace_back(zq_copy(face));
        std::vector<zq_face*> all;
        for (const ZqOwnedFaces& face : m_copies) all.push_back(face.get());
        for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(all, tolerance)) {
            Meeting meeting;
            for (const int i : {0, 1}) {
                const zq_face* face = joint.edges[i]->boundary->face;
                meeting.faces[i] = static_cast<int>(std::ranges::find(all, face) - all.begin());
            }
            double uv[3], P[3];
            if (meeting.faces[0] == meeting.faces[1] ||
                zq_eval1_0((joint.from[0] + joint.to[0]) / 2, joint.edges[0]->pedge, uv) != 0 ||
                zq_eval2_0(uv[0], uv[1], joint.edges[0]->boundary->face->surface, P) != 0)
                continue;
            meeting.middle = Point(P);
            m_meetings.push_back(meeting);
        }
    }

    /// Null where no two faces meet along the curve.
    const int* along(const zq_spline& curve, double tolerance) const {
        const nurbs::CurveSearch search(&curve);
        const Meeting* best = nullptr;
        nurbs::CurvePoint nearest{0, tolerance};
        for (const Meeting& meeting : m_meetings)
            if (search.closest(meeting.middle.data(), nearest, nearest.distance)) best = &meeting;
        return best ? best->faces : nullptr;
    }

 private:
    struct Meeting {
        int faces[2];
        Point middle;
    };
    std::vector<ZqOwnedFaces> m_copies;
    std::vector<Meeting> m_meetings;
};

/// What the user hears of edges and corners that stay as they were. Both are counted from 1 on.
void tellOfFailures(const Rounds& rounds, const std::vector<RoundEdge>& tasks, const PickedFaces& faces) {
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (rounds.edges[i].status == RoundStatus::IsTangent)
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

}  // namespace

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
    const MeetingFaces meetings(faces, together);
    int status = 0;
    std::vector<RoundEdge> tasks;
    for (size_t i = 0; i < edges.size(); ++i) {
        const zq_spline* curve = edges[i]->xyzCurve(true);
        const int* pair = curve ? meetings.along(*curve, together) : nullptr;
        if (!pair) {  // it comes back when they meet again
            status = EdgesHaveParted;
            continue;
        }
        RoundEdge task{{pair[0], pair[1]}, curve};
        MO_ValueLaw& law = radii[std::min(i, radii.size() - 1)];
        task.radius = law.samples.empty() ? 1 : 0;
        for (const auto& sample : law.samples) task.radius = std::max(task.radius, sample.value);
        if (!(task.radius > 0)) continue;  // it stays sharp
        if (std::ranges::count(extended, static_cast<int32_t>(i)) > 0) {
            double sum = law.samples.empty() ? task.radius : 0;
            for (const auto& sample : law.samples) sum += sample.value;
            task.runsOn = 1.5 * sum / std::max<size_t>(law.samples.size(), 1);
        }
        const bool isRing = distance(nurbs::pointAt(*curve, curve->start()),
                                     nurbs::pointAt(*curve, curve->end())) <= together;
        const auto isOther = [&](const auto& sample) { return sample.value != task.radius; };
        if (std::ranges::any_of(law.samples, isOther))
            task.law = [values = law.buildSpline(isRing), radius = task.radius](double share) {
                double value = radius;
                zq_eval_bs_0(std::clamp(share, values->start(), values->end()), values, &value);
                return std::max(value, 0.) / radius;
            };
        tasks.push_back(std::move(task));
    }
    if (tasks.empty()) {
        this->keepFirst(0, fillets), this->keepFirst(0, corners), this->keepFirst(0, contacts);
        return status;
    }

    FilletOptions options;
    options.gap = tolerance, options.angle = get_continuity_angle_tolerance(), options.reach = together;
    options.mostSpans = std::max(1, get_max_surf_spans());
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
    if (along.empty() && between.empty()) return HasNoRoom;
    if (!this->showAll(fillets, std::move(along), "fillet")) this->keepFirst(0, fillets);
    if (!this->showAll(corners, std::move(between), "corner")) this->keepFirst(0, corners);
    std::vector<Dag_node*> all(fillets.begin(), fillets.end());
    all.insert(all.end(), corners.begin(), corners.end());
    this->gather(group, all, "round");
    this->showEnds(contacts, ends.take(trim), trim);
    return status;
}

template struct RoundOf<Round>;
template struct RoundOf<Round90>;
