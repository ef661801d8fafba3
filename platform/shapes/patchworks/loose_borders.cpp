/*
 * Looks for face borders without a neighbour, in a thorough and a quick way. `MS_loose_borders`
 * stitches copies of the faces and reports edges that got no twin. `MS_end_far_from_others`
 * stitches nothing: it takes places on the borders and asks a tree of surface boxes whether
 * another face could be near.
 */
#include "shapes/patchworks/loose_borders.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <memory>

#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"

using qxLinear::Point;

std::vector<LooseBorder> MS_loose_borders(std::span<const zq_face* const> faces, double together) {
    std::vector<zq_face*> pieces;
    // Stitching works on copies, so the caller's faces stay as they are.
    for (const zq_face* const face : faces) pieces.push_back(zq_copy(face));
    std::vector<LooseBorder> loose;
    for (const auto& shell : nurbs::stitched(pieces, together))
        zq_for_ring(shell->first, [&](const zq_face* face) {
            zq_for_face_edges(face, [&](const zq_tedge* edge) {
                const nurbs::TrimCurve border(edge);
                if (edge->twin || !border) return;
                constexpr int kParts = 8;
                std::array<Point, kParts + 1> places;
                qx::Box around;
                for (int i = 0; i <= kParts; ++i) {
                    double uv[2];
                    if (!border.at(std::lerp(border.start(), border.end(), double(i) / kParts), uv,
                                   places[i].data()))
                        return;
                    around.include(places[i]);
                }
                const Point& middle = places[kParts / 2];
                // Measured from the middle and not from end to end, so a closed border, whose ends
                // coincide, still counts. With `together` at 0.01 a straight border must be longer
                // than 0.04.
                if (std::max(distance(places.front(), middle), distance(places.back(), middle)) >
                    2 * together)
                    loose.push_back({middle, around});
            });
        });
    return loose;
}

bool MS_end_far_from_others(std::span<const zq_face* const> faces, const qx::Box& within, double together) {
    const double far = 10 * together;
    std::vector<qx::Box> boxes;
    for (const zq_face* const face : faces) {
        const zq_mmbox& box = *zq_box(face->surface);
        boxes.emplace_back(Point(box.min), Point(box.max));
    }
    const qx::BoxTree tree(boxes);
    const auto isAlone = [&](int32_t own, const Point& place) {
        // A box holds the whole surface, even where the face is trimmed away. So a place outside
        // the widened boxes is surely alone, while one within them may be alone unnoticed.
        return !tree.find([&](const qx::Box& cell) { return cell.contains(place, far); },
                          [&](int32_t other) { return other != own && boxes[other].contains(place, far); });
    };
    for (int32_t i = 0; i < std::ssize(faces); ++i) {
        if (!within.overlaps(boxes[i])) continue;
        const std::unique_ptr<zq_face> face(zq_copy(faces[i]));
        // A face without an outer boundary is given that of its whole surface, so that it has
        // edges to go through. This changes the face, hence the copy.
        if (!face->outer && (face->outer = zq_bld_srf_bnd(face->surface, 1))) face->outer->face = face.get();
        bool isAnyAlone = false;
        zq_for_face_edges(face.get(), [&](const zq_tedge* edge) {
            if (isAnyAlone || edge->twin) return;
            const nurbs::TrimCurve border(edge);
            // The shares keep clear of the border's ends, where faces next to it may meet in a
            // corner.
            for (const double share : {0.1, 0.3, 0.5, 0.7, 0.9}) {
                double uv[2];
                Point place;
                isAnyAlone |= border &&
                              border.at(std::lerp(border.start(), border.end(), share), uv, place.data()) &&
                              within.contains(place) && isAlone(i, place);
            }
        });
        if (isAnyAlone) return true;
    }
    return false;
}
