#include "commands/fillets/below_fillets.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "shapes/fillets/surface_fillets.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The parameter at which a fillet leaves a side.
double edgeOn(const zq_surface& fillet, int side) {
    return side ? fillet.u.end() : fillet.u.start();
}

/// The end of a fillet over a face that it leaves there, or lies above.
class EndOver {
 public:
    EndOver(const zq_face& face, const zq_surface& fillet, int side, bool atEnd, const Tolerances& tolerances)
        : m_face(face), m_tolerances(tolerances) {
        const double v = atEnd ? fillet.v.end() : fillet.v.start();
        double other[4], on[4];
        Vector across, along, normal;
        if (zq_eval2_1(edgeOn(fillet, side), v, &fillet, m_rim.data(), across.data(), along.data()) != 0 ||
            zq_eval_srf_0(edgeOn(fillet, !side), v, &fillet, other) != 0 ||
            zq_cls_pt_srf(face.surface, m_rim.data(), m_foot.data()) != 1 ||
            zq_eval2_0normal(m_foot[0], m_foot[1], face.surface, on, normal.data()) != 0 ||
            !along.normalize())
            return;
        m_into = MS_way_into_fillet(fillet, side, v, normal);
        if (!m_into) return;
        m_reach = MO_reach_below(distance(m_rim, Point(other)), MO_way_to_corner(fillet, side, v, normal));
        constexpr double kSteps = 4;  // a crumb that is narrower may go
        m_out = (atEnd ? 1 : -1) * kSteps * tolerances.together * along;
    }

    /// Where the face goes on beyond it: a line from border to border, and a place of what stays.
    struct Cut {
        ZqOwned<zq_spline> line;
        FaceUv beyond;
    };
    std::optional<Cut> cut() const {
        if (!m_into) return std::nullopt;
        std::vector<Uv> inside;
        std::optional<Uv> beyond;
        constexpr int kLooks = 128;
        for (int i = 0; i <= kLooks; ++i) {
            const Point at = m_rim + m_reach * i / kLooks * *m_into;
            const auto place = placeAt(at);
            if (place) inside.push_back(*place);
            if (place && !beyond) beyond = placeAt(at + m_out);
        }
        if (inside.size() < 2 || !beyond) return std::nullopt;
        ZqOwned<zq_spline> line = lineThrough(inside);
        return line ? std::optional(Cut{std::move(line), {(*beyond)[0], (*beyond)[1]}}) : std::nullopt;
    }

 private:
    using Uv = std::array<double, 2>;

    std::optional<Uv> placeAt(const Point& at) const {
        Uv uv;
        const bool isThere =
            zq_cls_pt_srf(m_face.surface, at.data(), uv.data()) == 1 && MO_is_inside(m_face, uv.data());
        return isThere ? std::optional(uv) : std::nullopt;
    }
    /// Where the face comes up to the fillet's edge, the line ends there, and else at the border.
    ZqOwned<zq_spline> lineThrough(const std::vector<Uv>& inside) const {
        const Uv& middle = inside[inside.size() / 2];
        const Uv on = {inside.back()[0] - inside.front()[0], inside.back()[1] - inside.front()[1]};
        const double toRim = distance(m_rim, nurbs::pointAt(*m_face.surface, middle[0], middle[1]));
        const WayOut back = MO_way_out(m_face, middle.data(), {-on[0], -on[1]}, toRim, m_tolerances.lines),
                     ahead = MO_way_out(m_face, middle.data(), on, m_reach, m_tolerances.lines);
        if (!ahead.isOut) return nullptr;
        return ZqOwned<zq_spline>(zq_bs_line_2pt(back.line ? back.line->cv(1) : m_foot.data(),
                                                 ahead.line ? ahead.line->cv(1) : middle.data(), 2));
    }

    const zq_face& m_face;
    const Tolerances& m_tolerances;
    Point m_rim;                   ///< where the fillet leaves the side
    Uv m_foot;                     ///< the nearest place of the face
    std::optional<Vector> m_into;  ///< from there to below the fillet
    double m_reach = 0;
    Vector m_out;  ///< a little way beyond the fillet's end
};

bool isOnRimOfHole(const zq_face& face, const double* uv, double tolerance) {
    const zq_boundary* const outline = zq_outermost(&face);
    const zq_surface& surface = *face.surface;
    const Point place = nurbs::pointAt(surface, uv[0], uv[1]);
    const double from[] = {uv[0], uv[1], 0};
    bool isThere = false;
    const auto look = [&](const zq_spline* piece) {
        double t;
        if (isThere || zq_cls_pt_bs(piece, from, &t) != 1) return;
        const Point near = nurbs::pointAt(*piece, t);
        isThere = distance(place, nurbs::pointAt(surface, near[0], near[1])) <= tolerance;
    };
    zq_for_ring(face.outer, [&](const zq_boundary* boundary) {
        if (boundary == outline) return;
        zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
            zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, look);
        });
    });
    return isThere;
}

/// The place of a fillet that is nearest to one of its side.
struct Above {
    const FilletCover* fillet = nullptr;
    double v = 0;
    Vector off;  ///< from there to the side's place
};
Above nearestAbove(std::span<const FilletCover> fillets, const Point& place) {
    Above nearest;
    double least = HUGE_VAL;
    for (const FilletCover& fillet : fillets) {
        double uv[2], P[4];
        if (!fillet.surface || zq_cls_pt_srf(fillet.surface, place.data(), uv) != 1 ||
            zq_eval_srf_0(uv[0], uv[1], fillet.surface, P) != 0 || distance(Point(P), place) >= least)
            continue;
        nearest = {&fillet, uv[1], place - Point(P)};
        least = nearest.off.length();
    }
    return nearest;
}

}  // namespace

double MO_way_to_corner(const zq_surface& fillet, int side, double v, const Vector& normal) {
    constexpr double kMost = 10;  // widths: 6 degrees
    const auto into = MS_way_into_fillet(fillet, side, v, normal);
    double first[4], second[4];
    if (!into || zq_eval_srf_0(fillet.u.start(), v, &fillet, first) != 0 ||
        zq_eval_srf_0(fillet.u.end(), v, &fillet, second) != 0)
        return 0;
    const Vector chord = Point(second) - Point(first);
    const double width = chord.length(), ahead = std::abs(dot(*into, chord));
    return width * width < 2 * kMost * width * ahead ? width * width / (2 * ahead) : 0;
}

double MO_reach_below(double width, double toCorner) {
    constexpr double kWidths = 1.5;
    return std::max(kWidths * width, kBehindCorner * toCorner);
}

BelowFillets::Under BelowFillets::isUnder(const Point& place) const {
    const Above above = nearestAbove(m_fillets, place);
    if (!above.fillet) return Under::No;
    const zq_surface& fillet = *above.fillet->surface;
    Point here;
    Vector across, along;
    if (zq_eval2_1(edgeOn(fillet, m_which), above.v, &fillet, here.data(), across.data(), along.data()) != 0)
        return Under::No;
    const Point there = nurbs::pointAt(fillet, edgeOn(fillet, !m_which), above.v);
    const double width = distance(here, there);
    const auto foot = width > 0 ? m_side.nearest(here, width) : std::nullopt;
    Foot leaves;
    if (!foot || !m_side.footAt(foot->face, foot->uv, leaves) || !along.normalize()) return Under::No;
    const auto into = MS_way_into_fillet(fillet, m_which, above.v, leaves.normal);
    if (!into) return Under::No;
    constexpr double kHair = 1e-3;  // of the fillet's width
    const double hair = kHair * width;
    const auto& v = fillet.v;
    const double rounding = 1e-6 * (v.end() - v.start());
    const bool isFreeEnd = (above.v <= v.start() + rounding && above.fillet->endsFree[0]) ||
                           (above.v >= v.end() - rounding && above.fillet->endsFree[1]);
    if (isFreeEnd && std::abs(dot(along, above.off)) > hair) return Under::No;
    // A ball touches both sides: their normals lie alike to the line between its feet, whatever section runs there.
    const Vector chord = (there - here) / width, up = leaves.normal - 2 * dot(leaves.normal, chord) * chord;
    const double inside = std::min(dot(*into, place - here), dot(up, place - there));
    return inside < -hair ? Under::No : inside > hair ? Under::Yes : Under::OnEdge;
}

BelowFillets::Covered BelowFillets::coveredOf(const zq_face& face) const {
    constexpr int kLooks = 5;
    constexpr double kBesideBorder = 0.01;  // a face may go on by little beyond a fillet's end
    const auto shareOf = [](int i) {
        return std::lerp(kBesideBorder, 1 - kBesideBorder, i / (kLooks - 1.0));
    };
    const zq_surface& surface = *face.surface;
    const nurbs::Region region(&face);
    Covered covered;
    for (int i = 0; i < kLooks * kLooks; ++i) {
        const double u = std::lerp(surface.u.start(), surface.u.end(), shareOf(i / kLooks)),
                     v = std::lerp(surface.v.start(), surface.v.end(), shareOf(i % kLooks));
        double P[4];
        if ((face.outer && !region.contains(u, v, 0)) || zq_eval_srf_0(u, v, &surface, P) != 0) continue;
        const Under under = isUnder(Point(P));
        covered.isAny |= under == Under::Yes;
        if (under == Under::No) covered.elsewhere.emplace_back(u, v);
    }
    return covered;
}

template <class Counts>
SurfaceEnd BelowFillets::endsWhere(const zq_face& face, std::vector<FaceUv> stays,
                                   const Counts& counts) const {
    SurfaceEnd ends{{}, std::move(stays)};
    for (const FilletCover& fillet : m_fillets)
        for (const bool atEnd : {false, true}) {
            if (!fillet.endsFree[atEnd] || !counts(*fillet.surface, atEnd)) continue;
            auto cut = EndOver(face, *fillet.surface, m_which, atEnd, m_tolerances).cut();
            if (!cut) continue;
            ends.curves.push_back({std::move(cut->line)});
            ends.behind.push_back(cut->beyond);
        }
    return ends;
}

SurfaceEnd BelowFillets::endsOver(const zq_face& face, std::vector<FaceUv> stays) const {
    return endsWhere(face, std::move(stays), [](const zq_surface&, bool) { return true; });
}

SurfaceEnd BelowFillets::endsAtHoles(const zq_face& face) const {
    return endsWhere(face, {}, [&](const zq_surface& fillet, bool atEnd) {
        const Point end =
            nurbs::pointAt(fillet, edgeOn(fillet, m_which), atEnd ? fillet.v.end() : fillet.v.start());
        double uv[2];
        return zq_cls_pt_srf(face.surface, end.data(), uv) == 1 &&
               distance(end, nurbs::pointAt(*face.surface, uv[0], uv[1])) <= m_tolerances.together &&
               isOnRimOfHole(face, uv, m_tolerances.together);
    });
}
