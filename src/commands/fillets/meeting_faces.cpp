#include "commands/fillets/meeting_faces.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"

using qxLinear::Point;

bool MO_comes_back(const zq_spline& curve, double reach) {
    const Point start = nurbs::pointAt(curve, curve.start());
    const auto awayAt = [&](double t) { return distance(start, nurbs::pointAt(curve, t)); };
    return awayAt(curve.end()) <= std::min(reach, awayAt(std::midpoint(curve.start(), curve.end())));
}

MeetingFaces::MeetingFaces(const PickedFaces& faces, double reach) : m_reach(reach) {
    for (const zq_face* face : faces.all()) m_copies.emplace_back(zq_copy(face));
    std::vector<zq_face*> all;
    for (const ZqOwnedFaces& face : m_copies) all.push_back(face.get());
    for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(all, reach)) {
        Meeting meeting{joint, {}, {}, nullptr};
        for (const int i : {0, 1}) {
            const zq_face* face = joint.edges[i]->boundary->face;
            meeting.faces[i] = static_cast<int>(std::ranges::find(all, face) - all.begin());
        }
        if (meeting.faces[0] == meeting.faces[1]) continue;
        bool isThere = true;
        for (const int i : {0, 1, 2}) {
            double uv[3], P[3];
            isThere &=
                zq_eval1_0(std::lerp(joint.from[0], joint.to[0], i / 2.), joint.edges[0]->pedge, uv) == 0 &&
                zq_eval2_0(uv[0], uv[1], joint.edges[0]->boundary->face->surface, P) == 0;
            meeting.places[i] = Point(P);
        }
        if (isThere) m_meetings.push_back(std::move(meeting));
    }
    m_middles = qx::BoxTree(m_meetings.size(),
                            [&](int i) { return qx::Box(m_meetings[i].places[1], m_meetings[i].places[1]); });
}

std::vector<MeetingFaces::Stretch> MeetingFaces::along(const zq_spline& curve) {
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

ZqOwned<zq_spline> MeetingFaces::grown(const zq_spline& curve, const Stretch& picked) const {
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

/// Both are, wherever they begin.
bool MeetingFaces::isRing(const Meeting& meeting, const zq_spline& curve) const {
    return distance(meeting.places[0], meeting.places[2]) <= m_reach && MO_comes_back(curve, m_reach);
}

/// What of the curve runs along the meeting: two parts where a ring begins on the way.
std::vector<CurveStretch> MeetingFaces::inCommon(const zq_spline& curve, const nurbs::CurveSearch& search,
                                                 Meeting& meeting) const {
    if (!meeting.line) {
        const nurbs::EdgeJoint& joint = meeting.joint;
        const ZqOwned<zq_spline> part(zq_bs_trim(joint.from[0], joint.to[0], joint.edges[0]->pedge->first));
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
