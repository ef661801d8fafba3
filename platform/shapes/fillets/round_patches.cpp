// What faces lack beside fillets that end beyond them, and what others that pass there take of it again.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/regions/uv_clip.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The surface may end before.
bool reaches(const zq_surface& ground, const zq_spline& line, double within) {
    // The closest point on a bounded surface stays at its border where the line leads beyond, so
    // the distance grows there and tells that the ground ends too early.
    for (const double share : {0., 0.25, 0.5, 0.75, 1.}) {
        double P[3], Q[3], uv[2];
        if (zq_eval_bs_0(std::lerp(line.start(), line.end(), share), &line, P) != 0 ||
            zq_cls_pt_srf(&ground, P, uv) != 1 || zq_eval2_0(uv[0], uv[1], &ground, Q) != 0 ||
            distance(Point(P), Point(Q)) > within)
            return false;
    }
    return true;
}

/// It goes on beyond its borders by as much as the lines are long, if they lead there. It stays as it is where that doesn't meet them.
ZqOwned<zq_surface> groundUnder(const zq_surface& surface, std::span<const zq_spline* const> lines,
                                double within) {
    ZqOwned<zq_surface> ground(zq_srf_copy(&surface));
    const auto meetsAll = [&](double near) {
        return std::ranges::all_of(lines,
                                   [&](const zq_spline* line) { return reaches(*ground, *line, near); });
    };
    // Ground that is large enough already is returned as a plain copy. The caller owns the result
    // either way.
    if (meetsAll(within)) return ground;
    double length = 0, P[3];
    for (const zq_spline* line : lines) {
        const zq_mmbox& box = *zq_box(line);
        length = std::max(length, distance(Point(box.min), Point(box.max)));
    }
    for (const bool inV : {false, true}) {
        const zq_surface::Direction& way = inV ? ground->v : ground->u;
        // Both ends are kept from before the extension, as the first pass of the loop below moves
        // one of them.
        const double ends[] = {way.start(), way.end()};
        if (way.form != ZQ_FORM_OPEN) continue;
        for (const bool atEnd : {false, true}) {
            const double u = std::midpoint(ground->u.start(), ground->u.end()),
                         v = std::midpoint(ground->v.start(), ground->v.end());
            Vector along[2];
            if (zq_eval2_1(inV ? u : ends[atEnd], inV ? ends[atEnd] : v, ground.get(), P, along[0].data(),
                           along[1].data()) != 0)
                continue;
            const double most = ends[1] - ends[0], speed = std::max(along[inV].length(), length / most);
            MS_extend_calmly(*ground, inV, atEnd, ends[atEnd] + (atEnd ? length : -length) / speed);
        }
    }
    // Extended ground is a guess at how the surface goes on, so it has to meet the lines four
    // times as closely as the given one.
    return meetsAll(within / 4) ? std::move(ground) : ZqOwned<zq_surface>(zq_srf_copy(&surface));
}

/// Sides that bend far away from each other are more than a plain patch can take.
bool turnsOver(const zq_surface& patch) {
    const auto normalAt = [&](double u, double v) {
        double P[3];
        Vector normal;
        zq_eval2_0normal(std::lerp(patch.u.start(), patch.u.end(), u),
                         std::lerp(patch.v.start(), patch.v.end(), v), &patch, P, normal.data());
        return normal;
    };
    // A negative dot product means that the normal has swung more than 90 degrees away from that
    // in the middle.
    const Vector middle = normalAt(0.5, 0.5);
    for (const double u : {0.02, 0.1, 0.3, 0.5, 0.7, 0.9, 0.98})
        for (const double v : {0.02, 0.1, 0.3, 0.5, 0.7, 0.9, 0.98})
            if (dot(normalAt(u, v), middle) < 0) return true;
    return false;
}

}  // namespace

// The place has to be close to the cap's surface, and the face itself has to be there just beside
// the corner, on the way to the place. A place at the corner itself gives no way and fails.
bool Rounding::passesHole(const Cap& cap, const Point& place, double within) const {
    const zq_surface& ground = *cap.face->surface;
    const auto onGround = [&](const Point& point) {
        double uv[2];
        Point foot;
        const bool isThere = zq_cls_pt_srf(&ground, point.data(), uv) == 1 &&
                             zq_eval2_0(uv[0], uv[1], &ground, foot.data()) == 0;
        return isThere ? std::optional(foot) : std::nullopt;
    };
    const auto foot = onGround(place);
    Vector inwards = place - cap.corner;
    if (!cap.face->outer || !foot || distance(*foot, place) > within || !inwards.normalize()) return false;
    // Four times reach() keeps the probe clear of the corner, where the borders would make the
    // answer doubtful.
    const auto inside = onGround(cap.corner + 4 * reach() * inwards);
    return inside && placeOn(*cap.face, *inside, m_options.gap);  // a narrow notch isn't the face yet
}

// Where the end of a fillet crosses gaps in the face, the stretches on the face get caps of their
// own. What lies between two of them is capped on parts of the same surface, and is kept as an
// overhang for cutPatches().
void Rounding::addCapBesideHole(Rounds::Edge& edge, const Cap& cap, const zq_spline& end) {
    const zq_surface& ground = *cap.face->surface;
    zq_spline* drawn = nullptr;
    if (rma_pullback(&ground, &end, end.start(), nullptr, nullptr, end.end(), nullptr, nullptr, m_options.gap,
                     0, &drawn) != 0)
        return;
    const ZqOwned<zq_spline> line(drawn);
    // The stretches are found on the line drawn in u and v but cut from the one in space. This
    // relies on both having the same parameter.
    const auto part = [&](double from, double to) { return ZqOwned<zq_spline>(zq_bs_trim(from, to, &end)); };
    const auto stretches = MO_uv_stretches_in_face(line.get(), cap.face);
    const size_t number = std::ranges::find(m_faces, cap.face) - m_faces.begin();
    for (size_t i = 0; i < stretches.size(); ++i) {
        addCap(edge, *cap.face, *part(stretches[i].from, stretches[i].to), cap.corner);
        // There is a gap before each stretch but the first. Stretches from 0 to 0.3 and from 0.6
        // to 1 give an overhang from 0.3 to 0.6.
        if (i == 0) continue;
        ZqOwned<zq_spline> over = part(stretches[i - 1].to, stretches[i].from);
        const Point middle = pointAt(*over, std::midpoint(over->start(), over->end()));
        for (const Neighbour& next : smoothNeighbours()[number])
            if (next.isPart && placeOn(*m_faces[next.face], middle))
                addCap(edge, *m_faces[next.face], *over, cap.corner);
        m_overhangs.push_back({&ground, std::move(over), cap.corner});
    }
}

// Draws the line on the ground and adds a place behind it, on the side away from the corner. If
// either can't be found, the edge is left without this cap.
void Rounding::addCap(Rounds::Edge& edge, const zq_face& face, const zq_spline& end,
                      const Point& corner) const {
    const zq_surface& ground = *face.surface;
    zq_spline* line = nullptr;
    if (rma_pullback(&ground, &end, end.start(), nullptr, nullptr, end.end(), nullptr, nullptr, m_options.gap,
                     0, &line) != 0)
        return;
    RoundCap cap{&ground, ZqOwned<zq_spline>(line), {}};
    const Point middle = pointAt(end, std::midpoint(end.start(), end.end()));
    Vector away = middle - corner;
    // Needs the length of away before it is normalized. With the middle 4 from the corner and the
    // ends 3 apart, the place is 0.3 beyond the line.
    const double far =
        0.1 * std::min(away.length(), distance(pointAt(end, end.start()), pointAt(end, end.end())));
    double uv[2];
    if (!away.normalize() || zq_cls_pt_srf(&ground, (middle + far * away).data(), uv) != 1) return;
    cap.behind = {uv[0], uv[1]};
    edge.caps.push_back(std::move(cap));
}

// Compares nine places of the patch with the closest ones on the ground, in position and
// direction. Opposed normals count as alike. The patch may be smaller than the ground, but not the
// other way round.
bool Rounding::liesOn(const zq_surface& patch, const zq_surface& ground) const {
    for (const double u : {0.1, 0.5, 0.9})
        for (const double v : {0.1, 0.5, 0.9}) {
            double P[3], Q[3], own[3], its[3], uv[2];
            if (zq_eval2_0normal(std::lerp(patch.u.start(), patch.u.end(), u),
                                 std::lerp(patch.v.start(), patch.v.end(), v), &patch, P, own) != 0 ||
                zq_cls_pt_srf(&ground, P, uv) != 1 || zq_eval2_0normal(uv[0], uv[1], &ground, Q, its) != 0 ||
                distance(Point(P), Point(Q)) > m_options.gap / 2 ||
                cross(Vector(own), Vector(its)).length() > m_options.angle / 2)
                return false;
        }
    return true;
}

void Rounding::addPatch(const zq_face& face, const zq_spline& line, const Point& corner) {
    double ends[2][3];
    zq_eval_bs_0(line.start(), &line, ends[0]), zq_eval_bs_0(line.end(), &line, ends[1]);
    const auto before = MS_border_between(face, corner, Point(ends[0]), reach()),
               after = MS_border_between(face, Point(ends[1]), corner, reach());
    // The three lines form a loop: from the corner to the line's start, along it, and from its end
    // back to the corner. Without both borders there is nothing to span.
    if (before && after) addPatch(face, line, *after, *before, corner);
}

void Rounding::addPatch(const zq_face& face, const zq_spline& line, const zq_spline& after,
                        const zq_spline& before, const Point& corner) {
    const ZqOwned<zq_surface> patch(zq_srf_4bs(&line, &after, &before, nullptr));
    const zq_spline* const sides[] = {&line, &after, &before};
    const ZqOwned<zq_surface> ground = groundUnder(*face.surface, sides, reach());
    // A plain patch between the three sides is taken if it follows the ground and doesn't fold
    // over. Otherwise the piece is cut from the ground itself, extended where needed.
    if (!patch || (liesOn(*patch, *ground) && !turnsOver(*patch))) {
        if (patch) keepPatch(face, ZqOwnedFaces(zq_face_srf(patch.get())));
        return;
    }
    // This list owns the drawn lines, while the next one just points at them, so it has to live as
    // long as the cutting takes.
    std::vector<ZqOwned<zq_spline>> owned;
    std::vector<const zq_spline*> lines;
    for (const zq_spline* side : sides) {
        zq_spline* drawn = nullptr;
        if (reaches(*ground, *side, reach()) &&
            rma_pullback(ground.get(), side, side->start(), nullptr, nullptr, side->end(), nullptr, nullptr,
                         m_options.gap / 4, 0, &drawn) == 0)
            lines.push_back(owned.emplace_back(drawn).get());
    }
    double middle[3], uv[2];
    zq_eval_bs_0(std::midpoint(line.start(), line.end()), &line, middle);
    // Halfway between the corner and the middle of the line is taken to be inside the piece, and
    // picks the region to keep.
    const Point inside = corner + 0.5 * (Point(middle) - corner);
    const ZqOwnedFaces whole(zq_face_srf(ground.get()));
    if (lines.size() == 3 && zq_cls_pt_srf(ground.get(), inside.data(), uv) == 1) {
        std::vector<UvRegion> regions = MO_uv_regions(whole.get(), lines, reach());
        const std::pair place(uv[0], uv[1]);
        for (UvRegion& region : regions)
            if (regions.size() > 1 && !MO_uv_region_points(region, std::span(&place, 1)).empty()) {
                keepPatch(face, std::move(region));
                return;
            }
    }
    // The plain patch is the last resort, even though it strays from the ground or folds.
    keepPatch(face, ZqOwnedFaces(zq_face_srf(patch.get())));
}

void Rounding::keepPatch(const zq_face& face, ZqOwnedFaces patch) {
    m_rounds.patches.push_back(std::move(patch));
    // Keeps both lists in step. Patches that were added elsewhere get a null entry, which matches
    // no overhang.
    m_patched.resize(m_rounds.patches.size());  // balls and ledges have some, too
    m_patched.back() = face.surface;
}

// Splits contact lines that leave their face and come back. With stretches from 0 to 2 and from 3
// to 5, these two become the pieces, and the notch from 2 to 3 goes to closeNotch(). The pieces
// keep their order along the fillet.
void Rounding::closeNotches(Rounds::Edge& edge) {
    for (const int side : {0, 1}) {
        std::vector<FilletContact> pieces;
        for (FilletContact& contact : edge.fillet.contacts[side]) {
            const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
            const auto stretches = face == m_faces.end() || !(*face)->outer
                                       ? std::vector<CurveStretch>()
                                       : MO_uv_stretches_in_face(contact.line.get(), *face);
            // One stretch or none leaves the contact whole, even if it runs beyond the face at an
            // end.
            if (stretches.size() < 2) {
                pieces.push_back(std::move(contact));
                continue;
            }
            for (size_t i = 0; i < stretches.size(); ++i) {
                const auto& [from, to] = stretches[i];
                pieces.push_back({contact.face, contact.surface,
                                  ZqOwned<zq_spline>(zq_bs_trim(from, to, contact.line.get()))});
                if (i > 0) closeNotch(**face, contact, *edge.fillet.surface, side, stretches[i - 1].to, from);
            }
        }
        edge.fillet.contacts[side] = std::move(pieces);
    }
}

// The gap either lacks ground or has too much of it. The nearest end of a course serves as its
// corner: if that lies on the fillet's side of the line, the line is kept to cut patches with,
// otherwise a patch fills the gap.
void Rounding::closeNotch(const zq_face& face, const FilletContact& contact, const zq_surface& fillet,
                          int side, double from, double to) {
    const ZqOwned<zq_spline> part(zq_bs_trim(from, to, contact.line.get()));
    const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(part.get(), face.surface, m_options.gap / 4));
    if (!drawn) return;
    const zq_spline& line = *drawn->first;
    const double middle = std::midpoint(from, to);
    double uv[3], P[3], normal[3];
    if (zq_eval_bs_0(middle, contact.line.get(), uv) != 0 ||
        zq_eval2_0normal(uv[0], uv[1], face.surface, P, normal) != 0)
        return;
    const Point* corner = nullptr;
    for (const RoundCourse& course : m_courses)
        for (const Point& end : course.ends)
            if (!corner || distance(end, Point(P)) < distance(*corner, Point(P))) corner = &end;
    const auto into = MS_way_into_fillet(fillet, side, middle, Vector(normal));
    if (into && dot(*corner - Point(P), *into) > 0)
        m_overhangs.push_back({face.surface, ZqOwned<zq_spline>(zq_bs_copy(&line)), *corner});
    else
        addPatch(face, line, *corner);
}

// Has to come after the patches and overhangs are gathered, as either may be added later than the
// other. They belong together if they lie on the same surface of the body.
void Rounding::cutPatches() {
    for (size_t i = 0; i < m_patched.size(); ++i)
        for (const Overhang& over : m_overhangs)
            if (over.ground == m_patched[i]) cutPatch(m_rounds.patches[i], over);
}

// Keeps the region on the far side of the line from the corner. The patch stays whole where the
// line's middle isn't on it, or where the line doesn't divide it.
void Rounding::cutPatch(ZqOwnedFaces& patch, const Overhang& over) const {
    const zq_surface& surface = *patch->surface;
    const Point middle = pointAt(*over.line, std::midpoint(over.line->start(), over.line->end()));
    zq_spline* drawn = nullptr;
    if (!placeOn(*patch, middle) ||
        rma_pullback(&surface, over.line.get(), over.line->start(), nullptr, nullptr, over.line->end(),
                     nullptr, nullptr, m_options.gap / 4, 0, &drawn) != 0)
        return;
    const ZqOwned<zq_spline> line(drawn);
    const zq_spline* const lines[] = {line.get()};
    std::vector<UvRegion> regions = MO_uv_regions(patch.get(), lines, reach());
    if (regions.size() < 2) return;
    // Steps of a tenth, a hundredth and a thousandth of the distance from the corner are tried in
    // turn, as a long one can overshoot a narrow region.
    for (const double away : {0.1, 0.01, 0.001}) {  // it may be narrow there
        double uv[2];
        if (zq_cls_pt_srf(&surface, (middle + away * (middle - over.corner)).data(), uv) != 1) continue;
        const std::pair place(uv[0], uv[1]);
        for (UvRegion& region : regions)
            if (!MO_uv_region_points(region, std::span(&place, 1)).empty()) {
                // This replaces the faces to which the surface above belongs, so nothing may use
                // that one afterwards.
                patch = std::move(region);
                return;
            }
    }
}
