// People round an inner upright and one of the two edges that meet it on top. That one's fillet can't run on round the upright, as the
// other edge stays sharp: it ends where the upright's begins, and a flat ledge closes what is left between them. Outer uprights stand on a
// floor alike.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/regions/planar_face.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Between both places, where the plane that they have in common with the third one meets the ground.
ZqOwned<zq_spline> lineOnGround(const zq_surface& ground, const Point& from, const Point& to,
                                const Point& third, double tolerance) {
    // The rays go square to the chord, within the plane that holds the third place. So the hits on
    // a curved ground stay in the plane of the ledge.
    Vector along = to - from;
    if (!along.normalize()) return nullptr;
    const Vector across = third - from - dot(third - from, along) * along;
    constexpr int kParts = 32;
    zq_cpl points;
    for (int i = 0; i <= kParts; ++i) {
        Point place = from + double(i) / kParts * (to - from);
        std::vector<ZqRayHit> hits;
        // Both ends are kept exactly as given, so that the line closes up with its neighbours.
        // Inside, a place without a hit stays on the straight chord.
        if (i % kParts != 0) zq_x_ray_srf_eps(place.data(), across.data(), &ground, 0, tolerance, &hits);
        // A ray can meet a curved ground more than once; the hit closest to the chord belongs to
        // this line.
        const auto nearest =
            std::ranges::min_element(hits, {}, [](const ZqRayHit& hit) { return std::abs(hit.t); });
        if (nearest != hits.end()) place = Point(nearest->point);
        zq_cpl_app_pt(&points, place.data());
    }
    return ZqOwned<zq_spline>(zq_bs_cub_fit_cpl(&points, tolerance));
}

}  // namespace

// The face itself is asked first and comes back as a part that isn't turned, so callers can treat
// it like a neighbour.
std::optional<Rounding::Neighbour> Rounding::partAt(int face, const Point& place) {
    if (placeOn(*m_faces[face], place)) return Neighbour{face, false, true};
    for (const Neighbour& next : smoothNeighbours()[face])
        if (placeOn(*m_faces[next.face], place)) return next;
    return std::nullopt;
}

// Tells whether the edge in which both faces would meet beyond the corner bends the same way as
// the given one. It takes a short step from the corner along the cross product of their normals
// and builds a course on that piece. The face has to be one of the edge's own two.
bool Rounding::staysInside(int edge, int face, int other, const Point& corner) {
    // With a radius of 5 the step is 0.5, unless four times reach() is more.
    const double length = std::max(0.1 * m_tasks[edge].radius, 4 * reach());  // beyond doubt on the faces
    const int* own = m_courses[edge].faces;
    double uv[2], P[3];
    Vector normals[2];
    for (const int i : {0, 1}) {
        const zq_surface* surface = m_faces[i ? other : face]->surface;
        if (zq_cls_pt_srf(surface, corner.data(), uv) != 1 ||
            zq_eval2_0normal(uv[0], uv[1], surface, P, normals[i].data()) != 0)
            return false;
    }
    Vector along = cross(normals[0], normals[1]);
    if (!along.normalize()) return false;
    // The sign of the cross product doesn't tell which way the faces go on, so both are tried. The
    // first way with ground on both sides decides.
    for (const double way : {length, -length}) {
        const Point end = corner + way * along;
        const auto first = partAt(face, end), second = partAt(other, end);
        if (!first || !second) continue;
        const ZqOwned<zq_spline> line(zq_bs_line_2pt(corner.data(), end.data()));
        RoundStatus status;
        Point middle;
        const RoundCourse third = courseOf({{first->face, second->face}, line.get()}, status, middle);
        // The new course may stand on a neighbour instead of the face itself. If that one is
        // turned, its inside flag is flipped before it is compared.
        return status == RoundStatus::Done &&
               (third.isInside[0] != first->isTurned) == m_courses[edge].isInside[own[1] == face];
    }
    return false;
}

// Takes out corners of two edges that a ledge can close, so that they aren't handled as ordinary
// corners. The edges have to share a face and lie on opposite sides of it. Either may be the one
// that ends; the first match is kept, which gives a corner one ledge at most.
void Rounding::findLedges() {
    std::erase_if(m_rounds.corners, [&](const Rounds::Corner& corner) {
        if (corner.edges.size() != 2 || runOn(corner)) return false;
        for (const int which : {0, 1}) {
            const int edge = corner.edges[which], beside = corner.edges[1 - which];
            const RoundCourse &own = m_courses[edge], &other = m_courses[beside];
            for (const int i : {0, 1})
                for (const int j : {0, 1}) {
                    if (own.faces[i] != other.faces[j] || own.isInside[i] == other.isInside[j] ||
                        !staysInside(edge, own.faces[1 - i], other.faces[1 - j], corner.at))
                        continue;
                    m_ledges.push_back({edge, beside, own.faces[1 - i], corner.at});
                    m_closedApart.emplace_back(m_lead[edge], startsAt(edge, corner.at));
                    return true;
                }
        }
        return false;
    });
}

// Finds where the fillet of the ledge's edge has to stop and stores the line across it in m_ends.
// The side is set last, once that line is there; close() gives up on a ledge whose side is
// negative.
void Rounding::endOnLedges() {
    for (Ledge& ledge : m_ledges) {
        if (!filletOf(ledge.edge).surface || !filletOf(ledge.beside).surface) continue;
        const SurfaceFillet own = halfAt(ledge.edge, ledge.corner),
                            other = halfAt(ledge.beside, ledge.corner);
        const auto crossing = MS_contact_crossing(own, other, ledge.corner);
        if (!crossing) continue;
        // The plane in which the other one's line leaves the face, and that lies across this fillet.
        const zq_surface& s = *own.surface;
        const double v = crossing->at[0], sides[] = {s.u.start(), s.u.end()};
        const Point from = pointAt(s, sides[crossing->sides[0]], v),
                    to = pointAt(s, sides[1 - crossing->sides[0]], v);
        Vector along = crossing->directions[1], across = to - from;
        if (!along.normalize()) continue;
        // Has to be taken before across is made a unit vector. A fillet 3 wide gives 12, and the
        // plane then reaches 12 to either side of the crossing in both directions.
        const double size = 4 * across.length();
        if (!across.normalize()) continue;
        const Point corner = from - size * (along + across), a = corner + 2 * size * along,
                    b = corner + 2 * size * across;
        const ZqOwned<zq_surface> plane(zq_srf_pln(corner.data(), a.data(), b.data()));
        const auto end = plane ? MS_line_across(s, *plane, v) : std::nullopt;
        if (!end) continue;
        ledge.side = crossing->sides[1];
        Ends& ends = m_ends[m_lead[ledge.edge]];
        (startsAt(ledge.edge, ledge.corner) ? ends.start : ends.end) = *end;
    }
}

// Adds a cap to the leading edge of the ledge's fillet: the line drawn on the ground, and a place
// a tenth of the way towards aside that tells which side of the line is meant.
bool Rounding::endOnGround(const Ledge& ledge, int face, const zq_spline& line, const Vector& aside) {
    const zq_surface& ground = *m_faces[face]->surface;
    const Point behind = pointAt(line, std::midpoint(line.start(), line.end())) + 0.1 * aside;
    zq_spline* drawn = nullptr;
    double uv[2];
    if (zq_cls_pt_srf(&ground, behind.data(), uv) != 1 ||
        rma_pullback(&ground, &line, line.start(), nullptr, nullptr, line.end(), nullptr, nullptr,
                     m_options.gap, 0, &drawn) != 0)
        return false;
    m_rounds.edges[m_lead[ledge.edge]].caps.push_back({&ground, ZqOwned<zq_spline>(drawn), {uv[0], uv[1]}});
    return true;
}

// Builds the flat piece from three lines: the end section of the one fillet, a stretch of the
// other's rim, and a line on the ground that joins them. Then the ground gets its caps, and the
// other fillet loses its contact beside the ledge.
bool Rounding::close(const Ledge& ledge) {
    const SurfaceFillet& own = filletOf(ledge.edge);
    SurfaceFillet& other = filletOf(ledge.beside);
    if (ledge.side < 0 || !own.surface || !other.surface) return false;
    const zq_surface &s = *own.surface, &beside = *other.surface;
    const bool atStart = startsAt(ledge.edge, ledge.corner),
               besideAtStart = startsAt(ledge.beside, ledge.corner);
    const ZqOwned<zq_spline> section(zq_bs_srf_v(atStart ? s.v.start() : s.v.end(), &s)),
        rim(zq_bs_srf_u(ledge.side ? beside.u.end() : beside.u.start(), &beside));
    if (!section || !rim) return false;
    Point ends[] = {pointAt(*section, section->start()), pointAt(*section, section->end())};
    nurbs::CurvePoint near[2];
    const nurbs::CurveSearch search(rim.get());
    for (const int i : {0, 1})
        if (!search.closest(ends[i].data(), near[i])) return false;
    // One end of the section lies on the other fillet's rim and the other on the ground. The
    // nearer one is taken to be on the rim, and has to be within reach() of it further down.
    const int onRim = near[0].distance < near[1].distance ? 0 : 1;
    const double t = near[onRim].t, last = besideAtStart ? rim->start() : rim->end();
    const Point foot = pointAt(*rim, last);
    const ZqOwned<zq_spline> upright(zq_bs_trim(std::min(t, last), std::max(t, last), rim.get())),
        border = lineOnGround(*m_faces[ledge.face]->surface, foot, ends[1 - onRim], ends[onRim],
                              m_options.gap / 4);
    if (near[onRim].distance > reach() || !upright || !border) return false;
    // The lines go round in one loop. If the section ends on the rim, the upright leads down to
    // the foot and the border back to the section's start; otherwise the border comes first.
    ZqOwnedFaces flat =
        onRim ? MO_new_planar_faces({section.get(), upright.get(), border.get()}, m_options.gap)
              : MO_new_planar_faces({section.get(), border.get(), upright.get()}, m_options.gap);
    if (!flat) return false;
    // Where flush bodies were united, it runs over more than one face.
    double from = border->start(), to = border->end();
    const auto endOn = [&](int face, double a, double b) {
        return endOnGround(ledge, face, *ZqOwned<zq_spline>(zq_bs_trim(a, b, border.get())),
                           ledge.corner - foot);
    };
    for (const Neighbour& next : smoothNeighbours()[ledge.face]) {
        const auto on = stretchOn(*m_faces[next.face], *border);
        // A stretch that lies on the ledge's own face as well is left to that face, so that it
        // isn't capped twice.
        if (!on || placeOn(*m_faces[ledge.face], pointAt(*border, std::midpoint(on->from, on->to)))) continue;
        if (!endOn(next.face, on->from, on->to)) return false;
        // What a neighbour covers is taken off the front or the back of the rest. With a border
        // from 0 to 1, a stretch from 0 to 0.3 leaves 0.3 to 1 for the ledge's own face.
        on->from <= from ? from = on->to : to = on->from;
    }
    if (from < to && !endOn(ledge.face, from, to)) return false;
    m_rounds.patches.push_back(std::move(flat));
    // Nothing is left of the wall on either side of its line beside the ledge.
    MS_keep_contacts(other.contacts[ledge.side], besideAtStart ? t : -HUGE_VAL, besideAtStart ? HUGE_VAL : t);
    return true;
}

void Rounding::closeLedges() {
    for (const Ledge& ledge : m_ledges) {
        if (close(ledge)) continue;
        // findLedges() took the corner out of the list, so it is entered again as an open one, and
        // both edges are marked.
        for (const int edge : {ledge.edge, ledge.beside})
            m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
        Rounds::Corner& open = m_rounds.corners.emplace_back();
        open.at = ledge.corner, open.edges = {ledge.edge, ledge.beside}, open.isOpen = true;
    }
}
