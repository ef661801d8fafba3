// What else of the body lies between a fillet and its edge, as a cavity whose corners are sharp behind a wide outer one.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

// Finds the fillets that have no room, because another face reaches into the space between a
// fillet and its edges or because two fillets overlap. withoutRoom drives it: hasIntruders tests
// each fillet alone, then liesOver tests pairs, and the indices that have to go are returned. Both
// rest on depthUnder, which measures how a point lies in that space. Tasks with the same m_lead
// share one fillet, kept at that index. facesBeside returns its faces sorted, as the binary search
// in hasIntruders needs.
std::vector<int> Rounding::facesBeside(int lead) const {
    std::vector<int> beside;
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (m_lead[i] == lead) beside.insert(beside.end(), m_tasks[i].faces, m_tasks[i].faces + 2);
    for (const auto* sides : {&m_rounds.edges[lead].fillet.contacts, &m_rounds.edges[lead].fillet.points})
        for (const std::vector<FilletContact>& contacts : *sides)
            for (const FilletContact& contact : contacts)
                if (const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
                    face != m_faces.end())
                    beside.push_back(static_cast<int>(face - m_faces.begin()));
    std::ranges::sort(beside);
    beside.erase(std::ranges::unique(beside).begin(), beside.end());
    return beside;
}

// Gives the distances from the place to the fillet and to the nearest face in beside, or nullopt
// outside the space between them. The lead must have a fillet surface.
std::optional<Rounding::Depth> Rounding::depthUnder(int lead, std::span<const int> beside,
                                                    const Point& place) const {
    const zq_surface& fillet = *m_rounds.edges[lead].fillet.surface;
    double uv[2];
    Point on;
    Vector across, along;
    // Beyond an end of the fillet the closest point stays on that end, so the offset gains a part
    // along v. More than reach of it rules the place out.
    if (zq_cls_pt_srf(&fillet, place.data(), uv) != 1 ||
        zq_eval2_1(uv[0], uv[1], &fillet, on.data(), across.data(), along.data()) != 0 ||
        !along.normalize() || std::abs(dot(place - on, along)) > reach())
        return std::nullopt;
    double toEdge = HUGE_VAL;
    Point edge;
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        nurbs::CurvePoint near;
        if (m_lead[i] != lead || !nurbs::CurveSearch(m_tasks[i].curve).closest(on.data(), near, toEdge))
            continue;
        toEdge = near.distance, edge = nurbs::pointAt(*m_tasks[i].curve, near.t);
    }
    const double away = distance(place, on);
    // The place has to be on the edge's side of the fillet and no farther off than the edge. With
    // the edge 4 away and a reach of 0.01, a place 4.02 away is out.
    if (away > toEdge + reach() || dot(place - on, edge - on) < 0) return std::nullopt;
    const auto toBorder = [&](double u) { return distance(nurbs::pointAt(fillet, u, uv[1]), on); };
    // Close to its borders in u the space has no depth left. This has to come before the loop
    // below, which overwrites the uv that toBorder reads.
    if (std::min(toBorder(fillet.u.start()), toBorder(fillet.u.end())) < reach()) return std::nullopt;
    double nearest = HUGE_VAL;
    Point onFace;
    for (const int face : beside) {
        const zq_surface& surface = *m_faces[face]->surface;
        if (zq_cls_pt_srf(&surface, place.data(), uv) != 1) continue;
        const Point onIt = nurbs::pointAt(surface, uv[0], uv[1]);
        if (const double its = distance(onIt, place); its < nearest) nearest = its, onFace = onIt;
    }
    // Between fillet and face the two directions point apart: the fillet 2 to the left and the
    // face 3 to the right give -6, and the place stays. Both on one side give +6, and it is
    // dropped. Within reach of the face its direction says nothing.
    if (nearest > reach() && dot(on - place, onFace - place) > 0) return std::nullopt;
    return Depth{away, nearest};
}

qx::Box Rounding::boxUnder(int lead) const {
    const auto boxOf = [](const auto* shape) {
        const zq_mmbox& box = *zq_box(shape);
        return qx::Box(Point(box.min), Point(box.max));
    };
    qx::Box around = boxOf(m_rounds.edges[lead].fillet.surface.get());
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (m_lead[i] == lead) around.include(boxOf(m_tasks[i].curve));
    return around;
}

bool Rounding::hasIntruders(int lead) {
    const std::vector<int> beside = facesBeside(lead);
    const qx::Box around = boxUnder(lead);
    // Edges that are rounded themselves go, also where a corner takes over from their fillet.
    const auto isRounded = [&](int edge, const Point& place) {
        nurbs::CurvePoint near;
        return m_lead[edge] != lead && m_rounds.edges[m_lead[edge]].fillet.surface &&
               nurbs::CurveSearch(m_tasks[edge].curve).closest(place.data(), near, reach());
    };
    const auto isTaken = [&](const Point& place) {
        // The lead is left out of the second test, as a place asked about already lies under its
        // fillet and would count as taken.
        for (int other = 0; other < static_cast<int>(m_tasks.size()); ++other)
            if (isRounded(other, place) || (other != lead && m_rounds.edges[other].fillet.surface &&
                                            depthUnder(other, facesBeside(other), place)))
                return true;
        return false;
    };
    const auto intrudes = [&](int face, const Point& place) {
        if (!around.contains(place)) return false;
        const auto depth = depthUnder(lead, beside, place);
        return depth && std::min(depth->toFillet, depth->toFaces) > reach() && !isTaken(place) &&
               !runsOnAt(face, place);  // else it is no edge
    };
    const auto hasPlaceUnder = [&](int number) {
        const zq_face* face = m_faces[number];
        // A face without an outer loop has no border to walk, so a whole face is made from its
        // surface and kept while its edges are visited.
        const ZqOwnedFaces whole(face->outer ? nullptr : zq_face_srf(face->surface));
        bool isThere = false;
        zq_for_face_edges(whole ? whole.get() : face, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve border(edge);
            constexpr int kPlaces = 8;
            // Takes places at 0, 1/8 and so on up to 7/8. The end is left out, since the next edge
            // of a closed loop starts there.
            for (int i = 0; border && i < kPlaces && !isThere; ++i) {
                double uv[2];
                Point place;
                isThere = border.at(std::lerp(border.start(), border.end(), double(i) / kPlaces), uv,
                                    place.data()) &&
                          intrudes(number, place);
            }
        });
        return isThere;
    };
    return m_boxes.find(
        [&](const qx::Box& box) { return box.overlaps(around); },
        [&](int number) { return !std::ranges::binary_search(beside, number) && hasPlaceUnder(number); });
}

bool Rounding::meet(int lead, int other) const {
    const auto endsAt = [&](const Point& place) {
        for (size_t i = 0; i < m_tasks.size(); ++i)
            if (m_lead[i] == other)
                for (const Point& end : m_courses[i].ends)
                    if (distance(end, place) < reach()) return true;
        return false;
    };
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (m_lead[i] == lead && std::ranges::any_of(m_courses[i].ends, endsAt)) return true;
    return false;
}

// Follows both u borders of the other fillet and asks whether a point on them lies deeper under
// the lead's than the gap option. This looks one way only, so the caller asks both ways round.
bool Rounding::liesOver(int lead, int other) const {
    const zq_surface& fillet = *m_rounds.edges[other].fillet.surface;
    const qx::Box around = boxUnder(lead);
    const std::vector<int> beside = facesBeside(lead);
    for (const double u : {fillet.u.start(), fillet.u.end()}) {
        const ZqOwned<zq_spline> rim(zq_bs_srf_u(u, &fillet));
        const double length = zq_crvd_fs_bs(rim.get(), rim->end(), reach());
        // They may come near each other in one bend alone.
        const int places = std::clamp(static_cast<int>(length / m_tasks[other].radius), 16, 256);
        // Steps are about one radius long: a length of 100 with radius 2 gives 50 steps and 51
        // points, both ends included. Radius 20 would give 5, which is raised to 16.
        for (int i = 0; i <= places; ++i) {
            const Point place = nurbs::pointAt(*rim, std::lerp(rim->start(), rim->end(), double(i) / places));
            const auto depth = around.contains(place) ? depthUnder(lead, beside, place) : std::nullopt;
            if (depth && depth->toFillet > m_options.gap) return true;
        }
    }
    return false;
}

std::vector<int> Rounding::withoutRoom() {
    const int count = static_cast<int>(m_tasks.size());
    const auto isThere = [&](int edge) { return m_rounds.edges[edge].fillet.surface != nullptr; };
    std::vector<std::vector<int>> sides(count);
    std::vector<qx::Box> boxes(count);
    for (int i = 0; i < count; ++i)
        if (isThere(i)) sides[i] = facesBeside(i), boxes[i] = boxUnder(i);
    // Else they end on each other at a sharp edge that is too short for both.
    const auto areSideBySide = [&](int a, int b) {
        return std::ranges::find_first_of(sides[a], sides[b]) != sides[a].end() ||
               std::ranges::find_first_of(m_caps[a], m_caps[b], {}, &Cap::face, &Cap::face) !=
                   m_caps[a].end();
    };
    std::vector<char> areOut(count);
    // Intruders are settled for all fillets first, so that one which goes anyway doesn't push out
    // a neighbour in the pairs below.
    for (int i = 0; i < count; ++i) areOut[i] = isThere(i) && hasIntruders(i);
    for (int a = 0; a < count; ++a)
        for (int b = 0; b < a; ++b) {
            // The cheap tests come before the sampling in liesOver. A fillet put out by an earlier
            // pair no longer counts, so the order of pairs matters.
            if (!isThere(a) || !isThere(b) || areOut[a] || areOut[b] || !boxes[a].overlaps(boxes[b]) ||
                !areSideBySide(a, b) || meet(a, b))
                continue;
            if (!liesOver(a, b) && !liesOver(b, a)) continue;
            // The larger radius goes: with 2 for a and 5 for b it is b. Equal radii take out a,
            // the higher index.
            areOut[m_tasks[b].radius > m_tasks[a].radius ? b : a] = true;
        }
    std::vector<int> out;
    for (int i = 0; i < count; ++i)
        if (areOut[i]) out.push_back(i);
    return out;
}
