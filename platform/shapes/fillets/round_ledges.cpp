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
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/regions/planar_face.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

bool Rounding::staysInside(int edge, int face, int other, const Point& corner) const {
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
    for (const double way : {length, -length}) {
        const Point end = corner + way * along;
        if (!placeOn(*m_faces[face], end) || !placeOn(*m_faces[other], end)) continue;
        const ZqOwned<zq_spline> line(zq_bs_line_2pt(corner.data(), end.data()));
        RoundStatus status;
        Point middle;
        const RoundCourse third = courseOf({{face, other}, line.get()}, status, middle);
        return status == RoundStatus::Done && third.isInside[0] == m_courses[edge].isInside[own[1] == face];
    }
    return false;
}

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
    const int onRim = near[0].distance < near[1].distance ? 0 : 1;
    const double t = near[onRim].t, last = besideAtStart ? rim->start() : rim->end();
    const Point foot = pointAt(*rim, last), top = ends[1 - onRim];
    const ZqOwned<zq_spline> upright(zq_bs_trim(std::min(t, last), std::max(t, last), rim.get())),
        chord(zq_bs_line_2pt(foot.data(), top.data()));
    const zq_surface& ground = *m_faces[ledge.face]->surface;
    zq_spline* line = nullptr;
    if (near[onRim].distance > reach() || !upright || !chord ||
        rma_pullback(&ground, chord.get(), chord->start(), nullptr, nullptr, chord->end(), nullptr, nullptr,
                     m_options.gap, 0, &line) != 0)
        return false;
    RoundCap cap{&ground, ZqOwned<zq_spline>(line), {}};
    const ZqOwned<zq_curve> onGround(
        zq_crv_fit_bs_uv(line, &ground, m_options.gap / 4));  // which may be bent
    if (!onGround) return false;
    ZqOwnedFaces flat = MO_new_planar_faces({section.get(), upright.get(), onGround->first}, m_options.gap);
    double uv[2];
    const Point behind = foot + 0.5 * (top - foot) + 0.1 * (ledge.corner - foot);
    if (!flat || zq_cls_pt_srf(&ground, behind.data(), uv) != 1) return false;
    cap.behind = {uv[0], uv[1]};
    m_rounds.edges[m_lead[ledge.edge]].caps.push_back(std::move(cap));
    m_rounds.patches.push_back(std::move(flat));
    // Nothing is left of the wall on either side of its line beside the ledge.
    MS_keep_contacts(other.contacts[ledge.side], besideAtStart ? t : -HUGE_VAL, besideAtStart ? HUGE_VAL : t);
    return true;
}

void Rounding::closeLedges() {
    for (const Ledge& ledge : m_ledges) {
        if (close(ledge)) continue;
        for (const int edge : {ledge.edge, ledge.beside})
            m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
        Rounds::Corner& open = m_rounds.corners.emplace_back();
        open.at = ledge.corner, open.edges = {ledge.edge, ledge.beside}, open.isOpen = true;
    }
}
