#include "shapes/patchworks/loose_borders.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"

using qxLinear::Point;

std::vector<LooseBorder> MS_loose_borders(std::span<const zq_face* const> faces, double together) {
    std::vector<zq_face*> pieces;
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
                if (std::max(distance(places.front(), middle), distance(places.back(), middle)) >
                    2 * together)
                    loose.push_back({middle, around});
            });
        });
    return loose;
}
