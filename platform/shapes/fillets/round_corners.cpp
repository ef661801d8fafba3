// Where fillets meet: who has to give way, how they are cut there, and what closes the corner.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>

#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/ball_patch.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/reading/pinches.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// It multiplies the angle in the options. fill() stops turning a three-sided corner once its worst
// joint is below the product, and tellIfOpen() takes a corner for open from there on, so both have
// to share one limit.
constexpr double kRough = 10;  // times the tolerance: plainly no smooth corner

/// Of its joints. A patch that folds over closes nothing.
double worstAngle(const CornerPatch& patch) {
    // No surface, or a pinched one, counts as infinitely bad: it loses against a patch that has an
    // angle, and tellIfOpen() then finds the corner beyond its limit. A patch with a surface needs
    // at least one joint, as the maximum of nothing is undefined.
    return patch.surface && !MS_is_pinched(*patch.surface)
               ? std::ranges::max(patch.joints, {}, &JointDeviation::angle).angle
               : HUGE_VAL;
}

double widthOf(const FilletEdge& end) {
    const zq_surface& s = end.fillet;
    const double v = end.atStart ? s.v.start() : s.v.end();
    return distance(nurbs::pointAt(s, s.u.start(), v), nurbs::pointAt(s, s.u.end(), v));
}

}  // namespace

// Tells whether the corner lies at the fillet's v start. A fillet along several edges is judged by
// its run, not by distance: if the first step goes forwards, the run's first edge gives true and
// another one false, and backwards it is the other way round. The corner is not looked at then, so
// the edge has to be at one end of its run, and a run with its lead must exist.
bool Rounding::startsAt(int edge, const Point& corner) const {
    if (!isAlongSeveral(edge)) return MS_is_near_start(*filletOf(edge).surface, corner);
    const auto isIts = [&](const RoundRun& run) { return run.steps[0].edge == m_lead[edge]; };
    const RoundRun& run = *std::ranges::find_if(m_runs, isIts);
    const bool isForwards = runsAlong(run.steps[0].edge) != run.steps[0].isReversed;
    return (run.steps[0].edge == edge) == isForwards;
}

// Owned surfaces and lines are duplicated, while a contact's face and surface stay shared with the
// original. The fields are listed by hand, so one added to SurfaceFillet is lost in copies until
// it is added here too.
SurfaceFillet Rounding::wholeCopy(int edge) const {
    const SurfaceFillet& whole = filletOf(edge);
    SurfaceFillet copy;
    copy.surface.reset(zq_srf_copy(whole.surface.get()));
    const auto copyContacts = [](const std::vector<FilletContact>& from, std::vector<FilletContact>& to) {
        for (const FilletContact& contact : from)
            to.push_back({contact.face, contact.surface,
                          ZqOwned<zq_spline>(contact.line ? zq_bs_copy(contact.line.get()) : nullptr)});
    };
    for (const int side : {0, 1})
        copyContacts(whole.contacts[side], copy.contacts[side]),
            copyContacts(whole.points[side], copy.points[side]);
    copy.deviation = whole.deviation, copy.isRough = whole.isRough, copy.isClosed = whole.isClosed,
    copy.isRing = whole.isRing;
    copy.isWhole = whole.isWhole;
    return copy;
}

// A long fillet may take part in a corner at either end, so a corner only gets the half next to
// it. With v from 0 to 6 the start keeps 0 to 3 and the far end 3 to 6. The fillet of a single
// edge comes back whole. The stored one is left alone either way.
SurfaceFillet Rounding::halfAt(int edge, const Point& corner) const {
    SurfaceFillet half = wholeCopy(edge);
    if (!isAlongSeveral(edge)) return half;
    const bool atStart = startsAt(edge, corner);
    const double middle = std::midpoint(half.surface->v.start(), half.surface->v.end());
    // Ownership has to leave half.surface first, since the division writes through plain pointers.
    // Both pieces get owners again below, and the one not chosen is freed with the array.
    zq_surface *before = half.surface.release(), *behind = nullptr;
    zq_srf_div(middle, 2, &before, &behind);
    ZqOwned<zq_surface> parts[] = {ZqOwned<zq_surface>(before), ZqOwned<zq_surface>(behind)};
    half.surface = std::move(parts[!atStart]);
    for (const int side : {0, 1})
        MS_keep_contacts(half.contacts[side], atStart ? -HUGE_VAL : middle, atStart ? middle : HUGE_VAL);
    return half;
}

// Describes what the fillet takes from one of the edge's two faces: the rim there, three places on
// it, and their largest distance from the edge as the width. The u borders need not follow the
// order of the task's faces, so both are searched. Without a contact on the face the rim stays
// null and the width zero.
Rounding::Strip Rounding::stripOf(int edge, int side) const {
    const SurfaceFillet& fillet = m_rounds.edges[edge].fillet;
    const zq_surface& s = *fillet.surface;
    Strip strip{edge, m_faces[m_tasks[edge].faces[side]]->surface, {}, nullptr, 0};
    for (const int i : {0, 1})
        for (const FilletContact& contact : fillet.contacts[i]) {
            if (contact.surface != strip.face) continue;
            const double u = i ? s.u.end() : s.u.start();
            strip.rim.reset(zq_bs_srf_u(u, &s));
            // A contact line shares its parameter with the fillet's v, so a place on the line can
            // be evaluated on the surface directly.
            for (const double share : {0.25, 0.5, 0.75}) {
                double P[3];
                zq_eval_srf_0(u, std::lerp(contact.line->start(), contact.line->end(), share), &s, P);
                strip.contact.emplace_back(P);
            }
        }
    const nurbs::CurveSearch search(m_tasks[edge].curve);
    for (const Point& point : strip.contact) {
        nurbs::CurvePoint near;
        if (search.closest(point.data(), near)) strip.width = std::max(strip.width, near.distance);
    }
    return strip;
}

// A place is taken when it lies beside the edge, on the rim's side and nearer than the rim. If the
// closest place on the edge is one of its ends, the place lies before or behind the edge rather
// than beside it. An evaluation that fails counts as not taken.
bool Rounding::takes(const Strip& strip, const Point& place, bool withEdge) const {
    if (!strip.rim) return false;  // it leans on what lies behind the face
    const zq_spline& edge = *m_tasks[strip.edge].curve;
    nurbs::CurvePoint near, across;
    double onEdge[3], onRim[3];
    if (!nurbs::CurveSearch(&edge).closest(place.data(), near, strip.width) || near.t <= edge.start() ||
        near.t >= edge.end() || zq_eval_bs_0(near.t, &edge, onEdge) != 0 ||
        !nurbs::CurveSearch(strip.rim.get()).closest(onEdge, across) ||
        zq_eval_bs_0(across.t, strip.rim.get(), onRim) != 0)
        return false;
    const double nothing = reach() / 2;  // fillets that overlap by more are no neighbours
    // The product divided by the distance to the rim is how far the place lies towards the rim.
    // With a reach of 0.02 and the rim 3 away, a place must be nearer than 2.99 and more than 0.02
    // inwards; withEdge also admits the edge itself and places less than 0.02 behind it.
    return near.distance < across.distance - nothing &&
           dot(place - Point(onEdge), Point(onRim) - Point(onEdge)) >
               (withEdge ? -1 : 1) * reach() * across.distance;
}

// Lists the hole's corners that other fillets cut off: those fillets end there without leaning on
// the hole's own face. A corner is read from the start of a boundary curve, and if several such
// fillets end there it gets an entry for each.
std::vector<Rounding::CutCorner> Rounding::cutCornersOf(const zq_boundary& hole) const {
    std::vector<CutCorner> cut;
    const auto cutBy = [&](int edge, const Point& corner) {
        const zq_surface& fillet = *filletOf(edge).surface;
        const double end = startsAt(edge, corner) ? fillet.v.start() : fillet.v.end();
        CutCorner its{corner, 0, {}};
        constexpr int kPlaces = 8;
        for (int i = 0; i <= kPlaces; ++i)
            its.section.push_back(nurbs::pointAt(
                fillet, std::lerp(fillet.u.start(), fillet.u.end(), double(i) / kPlaces), end));
        // The nearer rim sets the size, so takesHoles() passes over the border only as far as both
        // rims reach.
        its.size = std::min(distance(its.section.front(), corner), distance(its.section.back(), corner));
        cut.push_back(std::move(its));
    };
    zq_for_ring(hole.first, [&](const zq_tedge* part) {
        const nurbs::TrimCurve curve(part);
        double uv[2];
        Point corner;
        if (!curve || !curve.at(curve.start(), uv, corner.data())) return;
        for (int i = 0; i < static_cast<int>(m_tasks.size()); ++i) {
            const auto leansOn = [&](int face) { return m_faces[face]->surface == hole.face->surface; };
            const auto isHere = [&](const Point& end) { return distance(end, corner) < reach(); };
            if (m_courses[i].hasCorners && filletOf(i).surface &&
                std::ranges::none_of(m_courses[i].faces, leansOn) &&
                std::ranges::any_of(m_courses[i].ends, isHere))
                cutBy(i, corner);
        }
    });
    return cut;
}

// Compares the strip with the inner boundaries of its face as they will be once other fillets have
// cut their corners: near such a corner the section of that fillet is tested in place of the
// border. One hit is enough.
bool Rounding::takesHoles(const Strip& strip) {
    const int number =
        static_cast<int>(std::ranges::find(m_faces, strip.face, &zq_face::surface) - m_faces.begin());
    const zq_face& face = *m_faces[number];
    const zq_mmbox& edge = *zq_box(m_tasks[strip.edge].curve);
    // The edge's box, grown by the width, spares the closest point search for places far off.
    const auto isNear = [&](const Point& place) {
        for (int c = 0; c < 3; ++c)
            if (place[c] < edge.min[c] - strip.width || place[c] > edge.max[c] + strip.width) return false;
        return true;
    };
    const auto takesPlace = [&](const Point& place) { return isNear(place) && takes(strip, place); };
    bool takesOne = false;
    zq_for_ring(face.outer, [&](const zq_boundary* hole) {
        if (hole == face.outer || takesOne) return;
        const std::vector<CutCorner> corners = cutCornersOf(*hole);
        const auto isCutOff = [&](const Point& place) {
            return std::ranges::any_of(
                corners, [&](const CutCorner& its) { return distance(place, its.at) < its.size; });
        };
        for (const CutCorner& its : corners) {
            const auto isHere = [&](const Point& end) { return distance(end, its.at) < reach(); };
            // A rim of the hole itself goes round its corners.
            if (std::ranges::none_of(m_courses[strip.edge].ends, isHere))
                takesOne |= std::ranges::any_of(its.section, takesPlace);
        }
        zq_for_ring(hole->first, [&](const zq_tedge* part) {
            const nurbs::TrimCurve curve(part);
            constexpr int kPlaces = 8;
            // Eight places per curve; its end is left out because the next curve of the ring
            // starts there.
            for (int i = 0; curve && i < kPlaces && !takesOne; ++i) {
                double uv[2];
                Point place;
                takesOne =
                    curve.at(std::lerp(curve.start(), curve.end(), double(i) / kPlaces), uv, place.data()) &&
                    !isCutOff(place) && takesPlace(place) && !runsOnAt(number, place);
            }
        });
    });
    return takesOne;
}

// Removes fillets that cover a hole, then settles those that overlap on a common face. Strips are
// gathered before anything is dropped and own their rims, so they outlive their fillets. Hence the
// repeated test for a surface: a fillet that is already gone must not push out another one.
void Rounding::dropThoseInTheWay() {
    std::vector<Strip> strips;
    for (size_t i = 0; i < m_tasks.size(); ++i)
        for (const int side : {0, 1})
            if (m_rounds.edges[i].fillet.surface) strips.push_back(stripOf(static_cast<int>(i), side));
    for (const Strip& strip : strips)
        if (m_rounds.edges[strip.edge].fillet.surface && takesHoles(strip)) dropFillet(strip.edge);
    // Fillets with an end in common overlap there by nature, and are left to the handling of
    // corners.
    const auto meet = [&](int a, int b) {
        for (const Point& end : m_courses[a].ends)
            for (const Point& other : m_courses[b].ends)
                if (distance(end, other) < reach()) return true;
        return false;
    };
    // Both orders of a pair are visited, since takes() only asks whether a contact of the one lies
    // in the strip of the other.
    for (const Strip& a : strips)
        for (const Strip& b : strips) {
            if (a.face != b.face || a.edge == b.edge || meet(a.edge, b.edge) ||
                !m_rounds.edges[a.edge].fillet.surface || !m_rounds.edges[b.edge].fillet.surface ||
                std::ranges::none_of(a.contact, [&](const Point& place) { return takes(b, place, true); }))
                continue;
            // The larger radius gives way, and of equal ones the edge with the higher number, so
            // the order within the pair doesn't matter. Radii 3 and 2 drop the 3; with 2 and 2 on
            // edges 4 and 7, edge 7 goes.
            const double widths[] = {m_tasks[a.edge].radius, m_tasks[b.edge].radius};
            const int drop =
                widths[0] != widths[1] ? (widths[0] > widths[1] ? a.edge : b.edge) : std::max(a.edge, b.edge);
            dropFillet(drop);
        }
}

// The number must be that of a lead, which holds the fillet for its whole run: the edges it leads
// get the status, but only the lead has a surface to clear.
void Rounding::dropFillet(int lead) {
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (m_lead[i] == lead) m_rounds.edges[i].status = RoundStatus::HasNoRoom;
    m_rounds.edges[lead].fillet = {};
    for (const RoundRun& run : m_runs) {  // those round which it rolled don't end there any more
        if (run.steps[0].edge != lead) continue;
        for (const RoundRun::Step& step : run.steps) {
            if (step.odd < 0 || !filletOf(step.odd).surface) continue;
            const bool atStart = MS_is_near_start(*filletOf(step.odd).surface, step.corner);
            (atStart ? m_ends[m_lead[step.odd]].start : m_ends[m_lead[step.odd]].end).reset();
            // Their lines have to go as well, or endOnLine() would still cut them along a fillet
            // that is gone.
            std::erase_if(m_endLines, [&](const EndLine& end) {
                return end.edge == m_lead[step.odd] && end.atStart == atStart;
            });
        }
    }
}

// First marks the ends at which a run rolls on, then groups the remaining ends of finished fillets
// by place. The position in this list is the number by which m_joints, m_mitres and m_atStart are
// indexed later, so its order and length must not change after that.
void Rounding::findCorners() {
    std::vector<std::array<bool, 2>> isPassed(m_tasks.size());
    for (const RoundRun& run : m_runs)
        for (size_t i = 0; i < run.steps.size(); ++i) {
            const RoundRun::Step& step = run.steps[i];
            // The last step of an open run leads nowhere, while a closed run wraps round: of four
            // steps, number 3 is followed by number 0.
            const bool leadsOn = i + 1 < run.steps.size() || run.isClosed;
            if (!leadsOn || m_lead[run.steps.back().edge] != run.steps[0].edge) continue;
            const RoundRun::Step& next = run.steps[(i + 1) % run.steps.size()];
            for (const int edge : {step.edge, next.edge, step.odd})
                for (const bool atEnd : {false, true})
                    if (edge >= 0)
                        isPassed[edge][atEnd] |= distance(m_courses[edge].ends[atEnd], step.corner) < reach();
        }
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        const int edge = static_cast<int>(i);
        if (m_rounds.edges[i].status != RoundStatus::Done || !m_courses[i].hasCorners ||
            filletOf(edge).isClosed)
            continue;
        for (const bool atEnd : {false, true}) {
            if (isPassed[i][atEnd]) continue;
            const Point& place = m_courses[i].ends[atEnd];
            const auto isHere = [&](const Rounds::Corner& corner) {
                return distance(corner.at, place) < reach();
            };
            auto corner = std::ranges::find_if(m_rounds.corners, isHere);
            if (corner == m_rounds.corners.end()) {
                m_rounds.corners.emplace_back().at = place;
                // Appending may move the list, so the iterator is taken afresh.
                corner = m_rounds.corners.end() - 1;
            }
            corner->edges.push_back(edge);
        }
    }
    // A single end is no corner. findCaps() skips ends that lie at a listed corner, so leaving it
    // in would keep it from getting a cap.
    std::erase_if(m_rounds.corners, [](const Rounds::Corner& corner) { return corner.edges.size() < 2; });
}

// True where the ends of two fillets fit so well that nothing is needed between them. The corner
// must be the element of m_rounds.corners itself, not a copy, since its number comes from its
// address. A recorded joint decides at once: fillets rolled further may no longer meet there, yet
// the answer has to stay.
bool Rounding::runOn(const Rounds::Corner& corner) const {
    if (corner.edges.size() != 2) return false;
    if (const size_t number = &corner - m_rounds.corners.data(); number < m_joints.size() && m_joints[number])
        return true;
    Point ends[2][2];
    for (const int i : {0, 1}) {
        const zq_surface& s = *filletOf(corner.edges[i]).surface;
        const double v = startsAt(corner.edges[i], corner.at) ? s.v.start() : s.v.end();
        double P[3];
        zq_eval_srf_0(s.u.start(), v, &s, P), ends[i][0] = Point(P);
        zq_eval_srf_0(s.u.end(), v, &s, P), ends[i][1] = Point(P);
    }
    // The two may run across in opposite senses, so their rims are compared both ways round.
    const auto match = [&](int first, int second) {
        return std::max(distance(ends[0][0], ends[1][first]), distance(ends[0][1], ends[1][second])) <
               reach();
    };
    return match(0, 1) || match(1, 0);
}

// Cuts fillets that were rolled beyond the joint back to it. The joint's two points are projected
// onto the longer surface, and one v value then ends both rims. A fillet that was not extended
// still ends there and needs nothing.
void Rounding::endAtJoint(const Rounds::Corner& corner) {
    const auto& joint = m_joints[&corner - m_rounds.corners.data()];
    for (const int edge : corner.edges) {
        if (!joint || !m_extends[m_lead[edge]]) continue;
        const zq_surface& s = *filletOf(edge).surface;
        double at = 0, fastest = -1;  // where one side stands still for a while, the other one tells
        for (const Point& place : *joint) {
            double uv[2], P[4], across[4], along[4];
            if (zq_cls_pt_srf(&s, place.data(), uv) != 1 ||
                zq_eval2_1(uv[0], uv[1], &s, P, across, along) != 0)
                return;
            if (const double speed = Vector(along).length(); speed > fastest) fastest = speed, at = uv[1];
        }
        Ends& own = m_ends[m_lead[edge]];
        (startsAt(edge, corner.at) ? own.start : own.end) = FilletEnd::straight(s, at, at);
    }
}

// Computes mitres for corners of two edges that don't run on, but only where one of the leads is
// flagged; the others keep what they had. The list gets its size before the tasks start, and a
// task writes only its own entry.
void Rounding::findMitres(const std::vector<bool>& areNew) {
    m_mitres.resize(m_rounds.corners.size());
    qxUtil::parallelFor(m_mitres.size(), 1, [&](size_t i) {
        const Rounds::Corner& corner = m_rounds.corners[i];
        if (corner.edges.size() != 2 || runOn(corner)) return;
        const int a = corner.edges[0], b = corner.edges[1];
        if (areNew[m_lead[a]] || areNew[m_lead[b]])
            m_mitres[i] = MS_mitre(halfAt(a, corner.at), halfAt(b, corner.at), corner.at, m_options);
    });
}

// Finds pairs at a corner of three or four that share a face but whose contact lines don't cross
// there. Three of equal radius are not examined. An edge may be listed more than once, so the
// caller has to filter repeats.
std::vector<int> Rounding::endTooEarly(const Rounds::Corner& corner) const {
    const std::vector<int>& edges = corner.edges;
    const auto isLikeFirst = [&](int edge) { return m_tasks[edge].radius == m_tasks[edges[0]].radius; };
    if (edges.size() < 3 || edges.size() > 4 ||
        (edges.size() == 3 && std::ranges::all_of(edges, isLikeFirst)))
        return {};
    std::vector<int> early;
    std::vector<SurfaceFillet> halves;
    for (const int edge : edges) halves.push_back(halfAt(edge, corner.at));
    for (size_t i = 0; i < edges.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            if (shareAFace(edges[i], edges[j]) && !MS_contact_crossing(halves[i], halves[j], corner.at))
                early.push_back(edges[i]), early.push_back(edges[j]);
    return early;
}

// Rolls fillets further where they are too short to meet, and takes that back where it did not
// help. The order matters: joints are recorded while the fillets still have their first ends, then
// mitres show who needs more, and after the rolling they are computed again from the new surfaces.
void Rounding::extendIntoCorners() {
    std::vector<std::optional<std::array<Point, 2>>> joints;
    for (const Rounds::Corner& corner : m_rounds.corners) {
        // A corner without a joint gets an empty entry, so that joints can be looked up by the
        // corner's number.
        auto& joint = joints.emplace_back();
        if (!runOn(corner)) continue;
        const zq_surface& s = *filletOf(corner.edges[0]).surface;
        const double v = startsAt(corner.edges[0], corner.at) ? s.v.start() : s.v.end();
        joint = {nurbs::pointAt(s, s.u.start(), v), nurbs::pointAt(s, s.u.end(), v)};
    }
    m_joints = std::move(joints);
    findMitres(std::vector<bool>(m_tasks.size(), true));
    std::vector<bool> isWanted(m_tasks.size());
    std::vector<int> wanted;
    const auto isFree = [&](int edge) { return !m_ends[m_lead[edge]].start && !m_ends[m_lead[edge]].end; };
    const auto forEachOpen = [&](auto visit) {
        for (size_t i = 0; i < m_mitres.size(); ++i) {
            const Rounds::Corner& corner = m_rounds.corners[i];
            if (corner.edges.size() == 2 && !runOn(corner) && std::ranges::all_of(corner.edges, isFree))
                visit(corner, m_mitres[i]);
        }
    };
    forEachOpen([&](const Rounds::Corner& corner, const std::optional<Mitre>& mitre) {
        // A mitre without a wider side needs no longer fillets. With a wider side, or with no
        // mitre, both edges are wanted.
        if (mitre && mitre->wider < 0) return;
        for (const int edge : corner.edges)
            if (const int lead = m_lead[edge]; !isWanted[lead]) isWanted[lead] = true, wanted.push_back(lead);
    });
    std::vector<const Rounds::Corner*> late;
    for (const Rounds::Corner& corner : m_rounds.corners) {
        std::vector<int> early = endTooEarly(corner);
        std::erase_if(early, std::not_fn(isFree));
        if (!early.empty()) late.push_back(&corner);
        for (const int edge : early)
            if (const int lead = m_lead[edge]; !isWanted[lead]) isWanted[lead] = true, wanted.push_back(lead);
    }
    if (wanted.empty()) return;
    std::vector<SurfaceFillet> before(m_tasks.size());
    const auto isLong = [&](int edge) { return isAlongSeveral(edge); };
    // Puts single edges before long ones and keeps the order within both groups. If 5, 2 and 9 are
    // wanted and 2 runs along several edges, the list becomes 5, 9, 2 and single is 2. Only the
    // first group is rolled in parallel.
    const size_t single = std::ranges::stable_partition(wanted, std::not_fn(isLong)).begin() - wanted.begin();
    for (size_t i = single; i < wanted.size(); ++i) {  // they end others on their way
        SurfaceFillet copy = wholeCopy(wanted[i]);
        m_extends[wanted[i]] = rollFurther(wanted[i]);
        before[wanted[i]] = std::move(copy);
    }
    qxUtil::parallelFor(single, 1, [&](size_t i) {
        const int edge = wanted[i];
        // Asked before the fillet is moved away: without a surface wayBeyond() would answer just
        // twice the radius.
        const double way = wayBeyond(edge);
        before[edge] = std::move(filletOf(edge));
        m_extends[edge] = rollAlong({{{edge, false, -1, {}}}, false}, way);
        // A failed roll gets the earlier fillet back. So the status is Done in both cases, as it
        // was when findCorners() listed the edge.
        if (!m_extends[edge]) filletOf(edge) = std::move(before[edge]);
        m_rounds.edges[edge].status = RoundStatus::Done;
    });
    findMitres(isWanted);

    // An extension is kept if at least one corner gains by it: one of two edges has a mitre now,
    // or one of three or four no longer ends too early.
    std::vector<bool> helps(m_tasks.size());
    forEachOpen([&](const Rounds::Corner& corner, const std::optional<Mitre>& mitre) {
        for (const int edge : corner.edges) helps[m_lead[edge]] = helps[m_lead[edge]] || mitre;
    });
    for (const Rounds::Corner* corner : late)
        if (endTooEarly(*corner).empty())
            for (const int edge : corner->edges) helps[m_lead[edge]] = true;
    std::vector<bool> isBack(m_tasks.size());
    for (const int edge : wanted)
        if (m_extends[edge] && !helps[edge]) {
            // Here before[edge] still holds the earlier fillet, since it was moved back only where
            // the roll failed. The corners of what is restored need fresh mitres, taken from the
            // shorter surfaces.
            filletOf(edge) = std::move(before[edge]), m_extends[edge] = 0, isBack[edge] = true;
            passesCorners(runOf(edge), filletOf(edge));  // others end on this one again
        }
    findMitres(isBack);
}

bool Rounding::shareAFace(int a, int b) const {
    const int *f = m_tasks[a].faces, *g = m_tasks[b].faces;
    return f[0] == g[0] || f[0] == g[1] || f[1] == g[0] || f[1] == g[1];
}

// Decides where the fillets of a corner end and leaves that in m_ends for cut(). Two fillets use
// their mitre, three or four a ridge or else a common corner. With more than four, ends stays
// empty and the corner is marked open. It has to run once per corner, since it appends to
// m_atStart.
void Rounding::join(Rounds::Corner& corner) {
    if (runOn(corner)) {
        endAtJoint(corner);
        return;
    }
    std::vector<int>& edges = corner.edges;
    // With edges between faces (1,2), (3,4), (2,3), (4,1) the second and third change places,
    // which gives (1,2), (2,3), (3,4), (4,1). The new order stays in the corner, where fill() uses
    // it.
    for (size_t i = 1; i + 1 < edges.size(); ++i)  // round the corner, neighbours lean on one face
        if (const auto next = std::find_if(edges.begin() + i, edges.end(),
                                           [&](int edge) { return shareAFace(edges[i - 1], edge); });
            next != edges.end())
            std::iter_swap(edges.begin() + i, next);
    std::vector<SurfaceFillet> halves;
    for (const int edge : edges) halves.push_back(halfAt(edge, corner.at));
    // The pointers are taken only when halves is complete, as growing it would move its elements.
    std::vector<const SurfaceFillet*> fillets;
    for (const SurfaceFillet& half : halves) fillets.push_back(&half);
    std::vector<CornerEnd> ends;
    if (edges.size() == 2) {
        if (const auto& mitre = m_mitres[&corner - m_rounds.corners.data()]) {
            ends.assign(mitre->ends.begin(), mitre->ends.end());
            // The narrower fillet, or both if neither is wider, also gets the mitre's line for
            // endOnLine(). The wider one is left to endWider().
            for (const int i : {0, 1})
                if (mitre->needsCut && mitre->wider != i)
                    m_endLines.push_back({m_lead[edges[i]], ends[i].atStart,
                                          ZqOwned<zq_spline>(zq_bs_copy(mitre->line.get()))});
        }
    } else if (edges.size() <= 4) {
        ends = endOnRidge(corner, fillets);
        if (ends.empty()) ends = MS_corner_ends(fillets, corner.at);
    }
    if (ends.empty()) {
        for (const int edge : edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
        corner.isOpen = true;
        return;
    }
    for (size_t i = 0; i < edges.size(); ++i) {
        Ends& own = m_ends[m_lead[edges[i]]];
        (ends[i].atStart ? own.start : own.end) = ends[i].line;
    }
    m_atStart.resize(m_rounds.corners.size());
    for (const CornerEnd& end : ends) m_atStart[&corner - m_rounds.corners.data()].push_back(end.atStart);
}

// Where both rims meet at an end, within a quarter of the gap, the row of control points there is
// gathered midway between its outer two. The box kept with the surface is deleted because the
// points were changed in place.
void Rounding::closeTips(size_t number) {
    if (!m_rounds.edges[number].fillet.surface) return;
    zq_surface& fillet = *m_rounds.edges[number].fillet.surface;
    for (const int j : {0, fillet.v.cvCount() - 1}) {
        const double *first = fillet.cv(0, j), *last = fillet.cv(fillet.u.cvCount() - 1, j);
        if (distance(Point(first), Point(last)) > m_options.gap / 4) continue;
        const Point tip = Point(first) + 0.5 * (Point(last) - Point(first));
        for (int i = 0; i < fillet.u.cvCount(); ++i) std::copy_n(tip.data(), 3, fillet.cv(i, j));
        zq_boxdel(&fillet);
    }
}

// Length left along each rim, negative where the ends have passed each other. From v 2 to 1.5 at a
// speed of 4 the way is -0.5, which makes a length of 2; against a chord of 1.8 the 2 counts, and
// the result is -2.
std::array<double, 2> Rounding::leftBetween(size_t number, const FilletEnd& start,
                                            const FilletEnd& end) const {
    const zq_surface& fillet = *m_rounds.edges[number].fillet.surface;
    std::array<double, 2> left;
    for (const int side : {0, 1}) {
        const double u = side ? fillet.u.end() : fillet.u.start(), way = end.at[side] - start.at[side];
        double P[4], Q[4], across[4], along[4];
        zq_eval2_1(u, start.at[side], &fillet, P, across, along), zq_eval_srf_0(u, end.at[side], &fillet, Q);
        // Round a corner of its own radius its line stands still, and goes on behind that.
        left[side] = std::copysign(
            std::max(std::abs(way) * Vector(along).length(), distance(Point(P), Point(Q))), way);
    }
    return left;
}

// Clears a fillet that has nothing left between its ends. Caps and corners of more than two edges
// still need a border to build on, so two pieces are stored for them: m_beyond[number][0] begins
// at the start line, and [1] stops at the end line.
void Rounding::vanish(size_t number, FilletEnd start, FilletEnd end) {
    SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    const bool isBetweenCorners = std::ranges::any_of(m_rounds.corners, [&](const Rounds::Corner& corner) {
        return corner.edges.size() > 2 && std::ranges::count(corner.edges, static_cast<int>(number)) > 0;
    });
    if (isBetweenCorners || !m_caps[number].empty()) {  // else others run past both ends
        for (const int side : {0, 1}) {
            start.slope[side] = end.slope[side] = std::midpoint(start.slope[side], end.slope[side]);
            start.bend[side] = end.bend[side] = std::midpoint(start.bend[side], end.bend[side]);
        }
        zq_surface& whole = *fillet.surface;
        double P[4], across[4], along[4];
        zq_eval2_1(whole.u.start(), start.at[0], &whole, P, across, along);
        // About one radius of length, turned into v by the speed at the start: radius 2 at speed 4
        // gives 0.5. Both bounds are computed before the surface is extended, because its v range
        // changes then.
        const double more =
            m_tasks[number].radius / Vector(along).length();  // it may end where a corner does
        const double from = whole.v.start() - more, to = whole.v.end() + more;
        MS_extend_calmly(whole, true, false, from), MS_extend_calmly(whole, true, true, to);
        m_beyond[number] = {MS_fillet_between(whole, start, FilletEnd::straight(whole, to, to), m_options),
                            MS_fillet_between(whole, FilletEnd::straight(whole, from, from), end, m_options)};
    }
    fillet = {};
}

// Tells whether the fillet of a single edge ends before its corner with nothing to take over
// there. An end with a neighbour or a cap does not count. Both rims must stay behind the corner by
// at least the reach; one that gets there is enough for a no.
bool Rounding::stopsShort(size_t number) const {
    const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    if (fillet.isClosed || !m_courses[number].hasCorners ||
        std::ranges::count(m_lead, static_cast<int>(number)) > 1)
        return false;
    const zq_spline& edge = *m_tasks[number].curve;
    const bool isAlong = runsAlong(static_cast<int>(number));
    return std::ranges::any_of(std::array{false, true}, [&](bool atEnd) {
        const zq_surface& s = *fillet.surface;
        const Point& corner = m_courses[number].ends[atEnd];
        const bool atStart = MS_is_near_start(s, corner);
        const auto isHere = [=](const Cap& cap) { return cap.atStart == atStart; };
        double at[4], way[4];
        if (meetsAnother(number, atStart) || std::ranges::any_of(m_caps[number], isHere) ||
            zq_eval_bs_1(atEnd ? edge.end() : edge.start(), &edge, at, way) != 0)
            return false;
        // Along the edge: where the radius changes, the fillet's own borders lead away from it.
        const Vector out = (atStart == isAlong ? -1 : 1) / Vector(way).length() * Vector(way);
        for (const double u : {s.u.start(), s.u.end()}) {
            double P[3];
            if (zq_eval2_0(u, atStart ? s.v.start() : s.v.end(), &s, P) != 0 ||
                dot(corner - Point(P), out) < reach())
                return false;
        }
        return true;
    });
}

// Checks that the contact lines get as far as the caps. Only the distance along the cap's normal
// counts. A side without contacts passes, and so does a place that can't be evaluated.
bool Rounding::reachesCaps(size_t number) const {
    const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    return std::ranges::all_of(m_caps[number], [&](const Cap& cap) {
        return std::ranges::all_of(fillet.contacts, [&](const std::vector<FilletContact>& contacts) {
            if (contacts.empty()) return true;
            const FilletContact& contact = cap.atStart ? contacts.front() : contacts.back();
            double uv[3], P[3], Q[3], normal[3], there[2];
            // Beside the cap what counts is how that goes on.
            return zq_eval_bs_0(cap.atStart ? contact.line->start() : contact.line->end(), contact.line.get(),
                                uv) != 0 ||
                   zq_eval2_0(uv[0], uv[1], contact.surface, P) != 0 ||
                   zq_cls_pt_srf(cap.face->surface, P, there) != 1 ||
                   zq_eval2_0normal(there[0], there[1], cap.face->surface, Q, normal) != 0 ||
                   std::abs(dot(Point(P) - Point(Q), Vector(normal))) < reach();
        });
    });
}

// Trims the fillet to the ends that join() and the caps gave, so those must be known before. The
// result tells whether it reaches its caps; a missing fillet, or one that vanishes here, counts as
// done.
bool Rounding::cut(size_t number) {
    Rounds::Edge& edge = m_rounds.edges[number];
    Ends& ends = m_ends[number];
    if (edge.fillet.surface && m_extends[number])
        for (const Cap& cap : m_caps[number])
            (cap.atStart ? ends.start : ends.end) =
                MS_end_on(edge.fillet, cap.atStart, *cap.face->surface, m_options);
    if (!edge.fillet.surface) return true;
    if (!ends.start && !ends.end && !m_extends[number]) return reachesCaps(number) && !stopsShort(number);
    const zq_surface& whole = *edge.fillet.surface;
    std::array from{whole.v.start(), whole.v.start()}, to{whole.v.end(), whole.v.end()};
    if (m_extends[number]) from = endOnSides(number, false), to = endOnSides(number, true);
    FilletEnd start = ends.start.value_or(FilletEnd::straight(whole, from[0], from[1])),
              end = ends.end.value_or(FilletEnd::straight(whole, to[0], to[1]));
    const auto left = leftBetween(number, start, end);
    // Faces beside it keep as narrow strips, and go where others pass each other by as much.
    const double little = 0.01 * m_tasks[number].radius;
    // With radius 2 and a reach of 0.04, little is 0.02. The fillet vanishes if both rims have
    // less than 0.01 left and neither has been passed by 0.02 or more.
    if (std::max(left[0], left[1]) < std::min(reach() / 4, little) &&
        std::min(left[0], left[1]) > -std::min(reach() / 2, little)) {
        vanish(number, start, end);
        return true;
    }
    for (const int side : {0, 1})
        if (std::abs(left[side]) < m_options.gap)
            start.at[side] = end.at[side] = std::midpoint(start.at[side], end.at[side]);
    FilletOptions options = m_options;
    // A fillet that leads three edges may use three times as many spans.
    options.mostSpans *=
        static_cast<int>(std::max<ptrdiff_t>(1, std::ranges::count(m_lead, static_cast<int>(number))));
    if (m_arePassed[number])
        for (FilletEnd* const its : {&start, &end}) MS_lay_end_on(*its, whole, whole, options);
    return MS_cut_fillet(edge.fillet, start, end, options) && reachesCaps(number);
}

// Closes corners of three or more edges. It belongs after cut(), which trims the surfaces read
// here and fills m_beyond for those that vanished. If neither exists for an edge, the corner gets
// no surface and tellIfOpen() reports it.
void Rounding::fill(Rounds::Corner& corner) const {
    if (corner.edges.size() < 3 || corner.isOpen) return;
    const std::vector<bool>& atStart = m_atStart[&corner - m_rounds.corners.data()];
    std::vector<FilletEdge> ends;
    for (size_t i = 0; i < corner.edges.size(); ++i) {
        const int lead = m_lead[corner.edges[i]];
        const zq_surface* fillet = m_rounds.edges[lead].fillet.surface.get();
        if (!fillet) fillet = m_beyond[lead][!atStart[i]].get();
        if (!fillet) return;
        ends.push_back({*fillet, atStart[i]});
    }
    const auto close = [&](std::span<const FilletEdge> between) {
        if (auto ball = MS_ball_patch(between, m_options)) return ball;
        // Of three, the patch has a point where the last one meets the first. It lies across from the narrowest one, in whichever order
        // edges were picked; another corner may suit it better.
        const size_t count = between.size(), mostTurns = count == 3 ? 3 : 1,
                     narrowest = std::ranges::min_element(between, {}, widthOf) - between.begin(),
                     start = count == 3 ? narrowest + 2 : 0;
        CornerPatch patch;
        double worst = HUGE_VAL;
        // With the narrowest at 1, start is 3 and the first order is 0, 1, 2, so the last and the
        // first are its two neighbours. Further turns follow only while the worst joint is too
        // rough. Corners of another size get one attempt.
        for (size_t first = 0; first < mostTurns && worst >= kRough * m_options.angle; ++first) {
            std::vector<FilletEdge> turned;
            for (size_t i = 0; i < count; ++i) turned.push_back(between[(start + first + i) % count]);
            CornerPatch other = MS_corner_between(turned, m_options);
            const double its = worstAngle(other);
            if (its < worst || !patch.surface) patch = std::move(other), worst = its;
        }
        corner.left.angle = std::max(corner.left.angle, worst);
        for (size_t i = 0; i < count; ++i) {
            corner.left.gap = std::max(corner.left.gap, patch.joints[i].gap);
            corner.left.curvature = std::max(corner.left.curvature, patch.joints[i].curvature);
        }
        return std::move(patch.surface);
    };
    const zq_surface* const ridge = corner.ridge.surface.get();
    if (!ridge) {
        corner.surface = close(ends);
        return;
    }
    // A ridge splits the four fillets into two groups with three borders each: the first two, in
    // the order join() left, meet its start and the last two its end.
    const FilletEdge first[] = {ends[0], ends[1], {*ridge, true}},
                     last[] = {ends[2], ends[3], {*ridge, false}};
    corner.surface = close(first), corner.beyondRidge = close(last);
}

// Runs after fill(). A corner is closed if its patch exists, with a ridge the second one too, and
// the joints keep within the limits for gap and angle. Corners of two have no patch, and open ones
// are already marked.
void Rounding::tellIfOpen(Rounds::Corner& corner) {
    const bool isClosed = corner.surface && (corner.beyondRidge || !corner.ridge.surface) &&
                          corner.left.gap < reach() && corner.left.angle < kRough * m_options.angle;
    if (corner.edges.size() < 3 || corner.isOpen || isClosed) return;
    corner.isOpen = true;
    for (const int edge : corner.edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
}
