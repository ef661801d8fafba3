// Four edges meet in a tip, but no ball touches all of its faces: where the tip is longer than wide, one that touches both of its long
// faces rolls on from one end to the other, as along the ridge of a hipped roof.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Of the ball that touches one face in this place, and the other one anywhere.
std::optional<double> radiusBetween(const Point& place, const SideFace& face, const zq_surface& other,
                                    double start) {
    double uv[2];
    if (zq_cls_pt_srf(face.surface, place.data(), uv) != 1) return std::nullopt;
    const Vector normal = (face.isTurned ? -1. : 1.) * nurbs::normalAt(*face.surface, uv[0], uv[1]);
    double radius = start;
    constexpr int kSteps = 8;  // between planes one is enough
    for (int i = 0; i < kSteps; ++i) {
        const Point centre = place + radius * normal;
        if (zq_cls_pt_srf(&other, centre.data(), uv) != 1) return std::nullopt;
        Vector away = centre - nurbs::pointAt(other, uv[0], uv[1]);
        const double gap = away.length() - radius;
        if (!away.normalize() || !(dot(away, normal) < 1)) return std::nullopt;
        radius += gap / (1 - dot(away, normal));
        if (std::abs(gap) < 1e-9 * start) break;
    }
    return radius;
}

}  // namespace

double Rounding::radiusAt(int edge, const Point& corner) const {
    const RoundEdge& task = m_tasks[edge];
    const Point* ends = m_courses[edge].ends;
    return task.radius * (task.law ? task.law(distance(ends[1], corner) < distance(ends[0], corner)) : 1);
}

std::optional<SideFace> Rounding::faceBetween(int a, int b) const {
    const RoundCourse &own = m_courses[a], &other = m_courses[b];
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            if (own.faces[i] == other.faces[j] && own.isInside[i] == other.isInside[j])
                return SideFace{m_faces[own.faces[i]]->surface, m_faces[own.faces[i]], own.isInside[i]};
    return std::nullopt;
}

std::vector<CornerEnd> Rounding::endOnRidge(Rounds::Corner& corner,
                                            std::vector<const SurfaceFillet*>& fillets) const {
    if (fillets.size() != 4) return {};
    SideFace faces[4];  // each between an edge and the next one
    double least = HUGE_VAL, most = 0;
    for (int i = 0; i < 4; ++i) {
        const auto face = faceBetween(corner.edges[i], corner.edges[(i + 1) % 4]);
        if (!face) return {};
        faces[i] = *face;
        const double radius = radiusAt(corner.edges[i], corner.at);
        least = std::min(least, radius), most = std::max(most, radius);
    }
    // Where two fillets meet on a face, the tip may be too narrow for the smallest ball.
    double room[4];
    for (int i = 0; i < 4; ++i) {
        const auto crossing = MS_contact_crossing(*fillets[i], *fillets[(i + 1) % 4], corner.at);
        if (!crossing) return {};
        const zq_surface& s = *fillets[i]->surface;
        const Point place = nurbs::pointAt(s, crossing->sides[0] ? s.u.end() : s.u.start(), crossing->at[0]);
        const auto radius = radiusBetween(place, faces[i], *faces[(i + 2) % 4].surface, least);
        if (!radius) return {};
        room[i] = *radius;
    }
    const int narrow = static_cast<int>(std::ranges::min_element(room) - room), across = (narrow + 2) % 4;
    const double lacks = least - room[narrow];
    if (lacks < m_options.gap / 10) return {};
    // Between dented faces it is too narrow both ways.
    if (least - std::min(room[(narrow + 1) % 4], room[(narrow + 3) % 4]) > lacks / 2) return {};

    // Of a ball that has just room, nothing would be left between both ends. The larger it is, the more do its corners turn.
    constexpr double kMore = 0.2;
    FilletOptions options = m_options;
    options.radius = std::max(least, std::lerp(std::max(room[narrow], room[across]), most, kMore));
    options.runsOn = 2 * options.radius;
    for (SurfaceFillet& ridge :
         MS_fillet_sides(FaceSide({&faces[narrow], 1}), FaceSide({&faces[across], 1}), options)) {
        std::vector<CornerEnd> ends[2];
        for (const int i : {0, 1}) {
            const int first = (i ? across : narrow) + 1;
            const SurfaceFillet* const three[] = {fillets[first % 4], fillets[(first + 1) % 4], &ridge};
            ends[i] = MS_corner_ends(three, corner.at);
        }
        if (ends[0].empty() || ends[1].empty()) continue;
        const bool isTurned = ends[0][2].line.at[0] > ends[1][2].line.at[0];
        if (isTurned) std::swap(ends[0], ends[1]);
        if (!MS_cut_fillet(ridge, ends[0][2].line, ends[1][2].line, options)) continue;
        corner.ridge = std::move(ridge);
        const int first = ((isTurned ? across : narrow) + 1) % 4;
        std::ranges::rotate(corner.edges, corner.edges.begin() + first);
        std::ranges::rotate(fillets, fillets.begin() + first);
        return {ends[0][0], ends[0][1], ends[1][0], ends[1][1]};
    }
    return {};
}
