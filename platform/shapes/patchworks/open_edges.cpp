/*
 * Finds open edges of faces, and faces that pass through each other, by measuring distances to
 * edges as polylines in space. `wayOf` makes such a polyline from a trim line, as fine as `near`
 * asks for, and `waysAround` gathers those of a face. `MS_open_edges` reports places of an edge
 * that no other edge runs by. `MS_run_through` seeks places where both faces meet away from their
 * edges, and `MS_do_cross` asks it about pairs from two groups.
 */
#include "shapes/patchworks/open_edges.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A piece of an edge, in space.
struct Way {
    size_t face;
    std::vector<Point> places;  ///< nearer to each other than it bends away between them
    zq_mmbox box;

    double length() const {
        double sum = 0;
        for (size_t i = 1; i < places.size(); ++i) sum += distance(places[i - 1], places[i]);
        return sum;
    }
    bool runsBy(const Point& place, double near) const {
        const zq_mmbox around = zq_box_of_pt(place.data());
        // The box distance is squared, hence `near * near`. It spares the segments of edges that
        // are far off.
        if (zq_box_Xld2(&box, &around, 3) > near * near) return false;
        for (size_t i = 1; i < places.size(); ++i) {
            const Vector along = places[i] - places[i - 1], there = place - places[i - 1];
            // The nearest place of the segment, clamped to its ends; a segment of length zero is
            // taken as its first point.
            const double square = dot(along, along),
                         share = square > 0 ? std::clamp(dot(there, along) / square, 0., 1.) : 0;
            if ((there - share * along).length() < near) return true;
        }
        return false;
    }
};

Way wayOf(const zq_spline& line, const zq_surface& surface, size_t face, double near) {
    const auto at = [&](double share) {
        const Point uv = nurbs::pointAt(line, std::lerp(line.start(), line.end(), share));
        return nurbs::pointAt(surface, uv[0], uv[1]);
    };
    Way way{.face = face, .places = {at(0), at(0.5), at(1)}, .box = {}};
    constexpr size_t kMost = 512;
    for (bool isBent = true; isBent && way.places.size() < kMost;) {
        std::vector<Point> finer;
        // The first round always leads to a second, so a curve whose first middles happen to lie
        // on the chord is looked at more closely. That leaves at least 9 places, and at most 513,
        // since the count goes from 257 to 513 before the loop stops.
        isBent = way.places.size() < 5;
        const size_t steps = way.places.size() - 1;
        for (size_t i = 0; i < steps; ++i) {
            const Point &from = way.places[i], &to = way.places[i + 1],
                        middle = at((double(i) + 0.5) / double(steps));
            // Half the steps are added in each round, evenly in the parameter, so the number of
            // steps stays a power of two. `MS_open_edges` relies on that for its eighths.
            isBent |= distance(middle, from + 0.5 * (to - from)) > 0.25 * near;
            finer.push_back(from), finer.push_back(middle);
        }
        finer.push_back(way.places.back());
        way.places = std::move(finer);
    }
    zq_set_box_init(&way.box, 3);
    for (const Point& place : way.places) {
        const zq_mmbox its = zq_box_of_pt(place.data());
        zq_box_box_join(&way.box, &its, &way.box, 3);
    }
    return way;
}

/// All of the face's edges.
std::vector<Way> waysAround(const zq_face& face, size_t number, double near) {
    std::vector<Way> ways;
    // Without an outer boundary the surface's own is built for the time being. The ways hold
    // points of their own, so it can go when this returns.
    const ZqOwned<zq_boundary> whole(face.outer ? nullptr : zq_bld_srf_bnd(face.surface, 0));
    const auto take = [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* line) {
            ways.push_back(wayOf(*line, *face.surface, number, near));
        });
    };
    zq_for_face_edges(&face, take);
    if (whole) zq_for_ring(whole->first, take);
    return ways;
}

}  // namespace

std::vector<OpenEdge> MS_open_edges(std::span<const zq_face* const> faces, const zq_mmbox& within,
                                    double near) {
    std::vector<Way> ways;
    for (size_t i = 0; i < faces.size(); ++i)
        for (Way& way : waysAround(*faces[i], i, near))
            if (zq_box_box_meet(&way.box, &within, 3)) ways.push_back(std::move(way));
    std::vector<OpenEdge> open;
    constexpr double kShort = 10;
    for (const Way& way : ways) {
        // With `near` at 0.1, edges shorter than 1 are passed over, as neighbours at their ends
        // would hide or blur the answer.
        if (way.length() < kShort * near) continue;
        for (const size_t eighth : {1, 3, 5, 7}) {
            // The number of steps is a multiple of 8, so this division is exact: 9 places give the
            // indices 1, 3, 5 and 7, and 17 give 2, 6, 10 and 14.
            const Point& place = way.places[eighth * (way.places.size() - 1) / 8];
            // Just the way itself is left out, so another edge of the same face counts too, as
            // along a seam.
            const auto goesOn = [&](const Way& other) { return &other != &way && other.runsBy(place, near); };
            const zq_mmbox there = zq_box_of_pt(place.data());
            if (zq_box_box_meet(&there, &within, 3) && std::ranges::none_of(ways, goesOn))
                open.push_back({way.face, place});
        }
    }
    return open;
}

bool MS_run_through(const zq_face& a, const zq_face& b, double near) {
    if (!zq_box_box_meet(zq_box(a.surface), zq_box(b.surface), 3)) return false;
    UvCurves onA, onB;
    // Keeps the intersection a hundred times finer than `near`, so that its error hardly matters
    // in the comparison with the edges.
    constexpr double kFine = 0.01;
    if (!MO_intersect_surfaces(*a.surface, *b.surface, kFine * near, onA, onB)) return false;
    std::vector<Way> edges;
    for (size_t i = 0; i < onA.size(); ++i) {
        const zq_spline& line = *onA[i].spline;
        for (const CurveStretch& part : MO_meeting_of_two_faces(a, line, b, *onB[i].spline)) {
            // The edges are gathered at the first stretch that lies in both faces, and not at all
            // if there is none.
            if (edges.empty())
                for (const zq_face* const face : {&a, &b})
                    std::ranges::move(waysAround(*face, 0, near), std::back_inserter(edges));
            for (const double share : {0.3, 0.5, 0.7}) {
                const Point uv = nurbs::pointAt(line, std::lerp(part.from, part.to, share)),
                            place = nurbs::pointAt(*a.surface, uv[0], uv[1]);
                // Faces that share an edge, or of which one ends on the other, meet along an edge
                // and aren't counted. One place away from the edges of both is enough.
                if (std::ranges::none_of(edges, [&](const Way& edge) { return edge.runsBy(place, near); }))
                    return true;
            }
        }
    }
    return false;
}

bool MS_do_cross(std::span<const zq_face* const> a, std::span<const zq_face* const> b, double near) {
    return std::ranges::any_of(a, [&](const zq_face* its) {
        return std::ranges::any_of(b,
                                   [&](const zq_face* other) { return MS_run_through(*its, *other, near); });
    });
}
