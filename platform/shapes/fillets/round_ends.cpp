// Where a fillet ends without another: what it takes from the faces there, and what they lack.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/offsets/calm_extension.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point middleOfEnd(const zq_surface& fillet, bool atStart) {
    double P[3] = {};
    zq_eval_srf_0(std::midpoint(fillet.u.start(), fillet.u.end()),
                  atStart ? fillet.v.start() : fillet.v.end(), &fillet, P);
    return Point(P);
}

// Surfaces are compared by address, so the face must refer to the very one noted in the contact.
bool leansOn(const SurfaceFillet& fillet, const zq_face& face) {
    return std::ranges::any_of(fillet.contacts, [&](const auto& contacts) {
        return std::ranges::find(contacts, face.surface, &FilletContact::surface) != contacts.end();
    });
}

// Side 0 is the u start and side 1 the u end, in step with contacts[side]. share runs from 0 at
// the v start to 1 at the v end.
Point pointOn(const zq_surface& fillet, int side, double share) {
    double P[3] = {};
    zq_eval_srf_0(side ? fillet.u.end() : fillet.u.start(),
                  std::lerp(fillet.v.start(), fillet.v.end(), share), &fillet, P);
    return Point(P);
}

/// Or there is only one.
bool lieInOnePlane(std::span<const zq_face* const> faces, double within) {
    // Tests the control points against the plane through the middle of the first face. The first
    // face is tested too, so it can't be curved itself.
    if (faces.size() < 2) return true;
    const zq_surface& first = *faces[0]->surface;
    const double u = std::midpoint(first.u.start(), first.u.end()),
                 v = std::midpoint(first.v.start(), first.v.end());
    const Vector origin(pointAt(first, u, v)), normal = nurbs::normalAt(first, u, v);
    return std::ranges::all_of(faces, [&](const zq_face* face) {
        const zq_surface& s = *face->surface;
        for (int i = 0; i < s.u.cvCount(); ++i)
            for (int j = 0; j < s.v.cvCount(); ++j) {
                const double weight = s.weight(i, j);
                // Control points are stored multiplied by their weight, hence the weight on both
                // sides: at 0.5 the offset and the limit are both halved. Written as a negation,
                // the test also fails for a value that is not a number.
                if (!(std::abs(dot(Vector(s.cv(i, j)) - weight * origin, normal)) < within * weight))
                    return false;
            }
        return true;
    });
}

/// The opposite fillet touches the face where its line begins. So both lines make one smooth way.
void endOnFace(WiderEnd& end, zq_spline& onOpposite) {
    const auto cut = [](ZqOwned<zq_spline>& line, double share) {
        line.reset(zq_bs_trim(line->start(), std::lerp(line->start(), line->end(), share), line.get()));
    };
    // The lines hold u and v, and share tells how far along onFace the opposite line begins,
    // measured in u: on a way from 0 to 2 a start at 1.5 gives 0.75. The lower bound keeps the
    // trimmed lines from coming out empty.
    const double from = end.onFace->cv(0)[0], to = end.onFace->cv(end.onFace->cvCount() - 1)[0],
                 share = std::clamp((onOpposite.cv(0)[0] - from) / (to - from), 0.01, 1.);
    cut(end.onFace, share), cut(end.besideFace, share);
    // Both lines now meet in exactly one point, which leaves no break for keepBehind(). The box
    // goes because a control point has moved.
    std::copy_n(end.onFace->cv(end.onFace->cvCount() - 1), 2, onOpposite.cv(0));
    zq_boxdel(&onOpposite);
}

}  // namespace

// Unit directions in which the face's borders leave the corner, taken as chords over the first
// hundredth of a curve's parameter range. Both ends of a curve are tried, as one may end at the
// corner where the next begins. A face without a boundary gets that of its whole surface for the
// time of the search.
std::vector<Vector> MS_borders_from(const zq_face& face, const Point& corner, double reach) {
    const ZqOwned<zq_boundary> whole(face.outer ? nullptr : zq_bld_srf_bnd(face.surface, 0));
    std::vector<Vector> ways;
    zq_for_ring(face.outer ? face.outer : whole.get(), [&](const zq_boundary* border) {
        zq_for_ring(border->first, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve curve(edge->pedge, face.surface);
            for (const bool atEnd : {false, true}) {
                double uv[2];
                Point from, on;
                constexpr double kStep = 0.01;
                const double step = curve ? kStep * (curve.end() - curve.start()) : 0;
                if (!curve || !curve.at(atEnd ? curve.end() : curve.start(), uv, from.data()) ||
                    distance(from, corner) > reach ||
                    !curve.at(atEnd ? curve.end() - step : curve.start() + step, uv, on.data()))
                    continue;
                Vector way = on - from;
                if (way.normalize()) ways.push_back(way);
            }
        });
    });
    return ways;
}

// Tells whether something other than a cap decides this end. An end that is set where no cap lies
// comes from another fillet. Otherwise it is enough to be listed at a corner on this end.
bool Rounding::meetsAnother(size_t number, bool atStart) const {
    if (isClosedApart(number, atStart)) return true;
    const auto isCap = [=](const Cap& cap) { return cap.atStart == atStart; };
    if ((atStart ? m_ends[number].start : m_ends[number].end) && std::ranges::none_of(m_caps[number], isCap))
        return true;
    return std::ranges::any_of(m_rounds.corners, [&](const Rounds::Corner& corner) {
        return std::ranges::any_of(corner.edges, [&](int edge) {
            return m_lead[edge] == static_cast<int>(number) && startsAt(edge, corner.at) == atStart;
        });
    });
}

// Lengthens ends that meet nothing by the length in runsOn. A fillet with a rest is left as it is,
// since that trimmed region was made for the present surface.
void Rounding::goBeyond(size_t number) {
    Rounds::Edge& edge = m_rounds.edges[number];
    const double way = m_tasks[number].runsOn;
    if (!(way > 0) || !edge.fillet.surface || edge.fillet.isClosed || edge.rest) return;
    zq_surface& fillet = *edge.fillet.surface;
    for (const bool atStart : {true, false}) {
        if (meetsAnother(number, atStart)) continue;
        const double from = atStart ? fillet.v.start() : fillet.v.end();
        double P[4], across[4], along[4];
        if (zq_eval2_1(std::midpoint(fillet.u.start(), fillet.u.end()), from, &fillet, P, across, along) !=
                0 ||
            Vector(across).length() * (fillet.u.end() - fillet.u.start()) < m_options.gap)  // it fades out
            continue;
        // The speed turns the length into v: 3 at a speed of 6 adds 0.5 to the range.
        const double far = way / Vector(along).length();
        MS_extend_calmly(fillet, true, !atStart, atStart ? from - far : from + far);
    }
}

// Cuts the fillet along the line that join() noted for a mitre. The line is pulled back to u and v
// within the gap; if that fails, the fillet stays uncut.
void Rounding::endOnLine(const EndLine& end) {
    Rounds::Edge& edge = m_rounds.edges[end.edge];
    if (!edge.fillet.surface) return;
    const zq_surface& fillet = *edge.fillet.surface;
    zq_spline* line = nullptr;
    if (rma_pullback(&fillet, end.line.get(), end.line->start(), nullptr, nullptr, end.line->end(), nullptr,
                     nullptr, m_options.gap, 0, &line) != 0)
        return;
    const ZqOwned<zq_spline> cut(line);
    const auto& across = fillet.u;
    for (const bool atEnd : {false, true}) {
        double* const uv = line->cv(atEnd ? line->cvCount() - 1 : 0);
        // An end of the line belongs to the nearer u border, and is set exactly on it if it misses
        // by less than half the reach in space. The contacts on that side are cut at the same v,
        // so that they stop where the surface does.
        const bool side = uv[0] > std::midpoint(across.start(), across.end());
        const double border = side ? across.end() : across.start();
        double P[3], du[3], dv[3];
        if (zq_eval2_1(uv[0], uv[1], &fillet, P, du, dv) != 0) return;
        if (std::abs(uv[0] - border) * Vector(du).length() < reach() / 2) uv[0] = border;
        MS_keep_contacts(edge.fillet.contacts[side], end.atStart ? uv[1] : fillet.v.start(),
                         end.atStart ? fillet.v.end() : uv[1]);
    }
    zq_boxdel(line);
    keepBehind(edge, {&line, 1}, end.atStart);
}

// Narrows edge.rest, the trimmed part of the fillet, to the region on the far side of the lines.
// It begins as the whole surface, and a cut at the other end works on what the first one left.
void Rounding::keepBehind(Rounds::Edge& edge, std::span<const zq_spline* const> lines, bool atStart) const {
    const zq_surface& fillet = *edge.fillet.surface;
    const zq_spline& last = *lines.back();
    double on[3];
    zq_eval_bs_0(lines.size() > 1 ? last.start() : std::midpoint(last.start(), last.end()), &last, on);
    if (!edge.rest) edge.rest.reset(zq_face_srf(&fillet));
    std::vector<UvRegion> regions = MO_uv_regions(edge.rest.get(), lines, m_options.gap);
    // Tries places between the line and the other end until a region contains one. With the line
    // at v 1 and the far end at 5 they lie at 3, 1.4, 1.04 and 1.004. If no region has them, the
    // rest stays undivided.
    for (const double away : {0.5, 0.1, 0.01, 0.001}) {  // it may be cut near there from the other end, too
        const std::pair place(on[0], std::lerp(on[1], atStart ? fillet.v.end() : fillet.v.start(), away));
        for (UvRegion& region : regions)
            if (!MO_uv_region_points(region, std::span(&place, 1)).empty()) {
                edge.rest = std::move(region);
                return;
            }
    }
}

// Gives u and v of the point if it lies on the trimmed face within the distance, else nothing. The
// box comes first, as it spares the closest point search for points far off.
std::optional<std::array<double, 2>> Rounding::placeOn(const zq_face& face, const Point& point,
                                                       double within) const {
    const zq_mmbox& box = *zq_box(face.surface);
    for (int c = 0; c < 3; ++c)
        if (point[c] < box.min[c] - within || point[c] > box.max[c] + within) return std::nullopt;
    double uv[2], P[3], Pu[3], Pv[3];
    if (zq_cls_pt_srf(face.surface, point.data(), uv) != 1 ||
        zq_eval2_1(uv[0], uv[1], face.surface, P, Pu, Pv) != 0 || distance(Point(P), point) > within)
        return std::nullopt;
    // Turns the distance into parameter units by the faster of the two directions: within 0.02 and
    // lengths of 4 and 2 give 0.005. The tiny last value prevents a division by zero.
    const double slack = within / std::max({Vector(Pu).length(), Vector(Pv).length(), 1e-300});
    if (!nurbs::Region(&face).contains(uv[0], uv[1], slack)) return std::nullopt;
    return std::array{uv[0], uv[1]};
}

// The boxes only propose candidates, and placeOn() decides. Sorting puts the faces in the order of
// their numbers, which settles which one findCaps() takes first.
std::vector<const zq_face*> Rounding::facesAt(const Point& point) const {
    std::vector<int> near;
    m_boxes.find([&](const qx::Box& box) { return box.contains(point, reach()); },
                 [&](int number) { return near.push_back(number), false; });
    std::ranges::sort(near);
    std::vector<const zq_face*> faces;
    for (const int number : near)
        if (placeOn(*m_faces[number], point)) faces.push_back(m_faces[number]);
    return faces;
}

// Looks four reaches past the corner for the faces on which the fillet leans. If they go on there
// on both sides, this is no free end and the result is empty. Otherwise goesOn marks the side, if
// there is one, where the face continues.
std::optional<Rounding::FreeEnd> Rounding::freeEndOf(const SurfaceFillet& fillet,
                                                     std::span<const zq_face* const> faces,
                                                     const Point& corner, const Vector& out) const {
    FreeEnd end{corner, {}};
    const Point beyond = corner + 4 * reach() * out;
    for (const zq_face* face : faces)
        for (const int side : {0, 1})
            if (std::ranges::count(fillet.contacts[side], face->surface, &FilletContact::surface) > 0 &&
                placeOn(*face, beyond))
                end.goesOn[side] = true;
    if (end.goesOn[0] && end.goesOn[1]) return std::nullopt;
    return end;
}

// Gives the v values at which an extended fillet stops if no end is set. At a free end, a side
// whose face goes on stops beside the corner, the other one with its contact. Elsewhere both rims
// take the shorter way: ends at 4 and 5 become 4, starts at 1 and 2 become 2.
std::array<double, 2> Rounding::endOnSides(size_t number, bool atEnd) const {
    const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    const zq_surface& whole = *fillet.surface;
    const auto& free = m_freeEnds[number][atEnd];
    std::array<double, 2> at;
    for (const int side : {0, 1}) {
        const auto& contacts = fillet.contacts[side];
        at[side] = atEnd ? whole.v.end() : whole.v.start();
        if (contacts.empty()) continue;  // all along that side it touches one point, or what lies beyond
        at[side] = atEnd ? contacts.back().line->end() : contacts.front().line->start();
        if (!free || !free->goesOn[side]) continue;
        const ZqOwned<zq_spline> rim(zq_bs_srf_u(side ? whole.u.end() : whole.u.start(), &whole));
        nurbs::CurvePoint near;
        if (nurbs::CurveSearch(rim.get()).closest(free->corner.data(), near)) at[side] = near.t;
    }
    if (!free) at[0] = at[1] = atEnd ? std::min(at[0], at[1]) : std::max(at[0], at[1]);
    return at;
}

// A fillet along several edges has its ends on different ones, so the ends of the edges it leads
// are compared and the one nearest to this end of the surface wins.
Rounding::EdgeEnd Rounding::edgeEndOf(size_t number, bool atStart) const {
    const Point middle = middleOfEnd(*m_rounds.edges[number].fillet.surface, atStart);
    EdgeEnd nearest;
    double least = HUGE_VAL;
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        if (m_lead[i] != static_cast<int>(number)) continue;
        for (const int end : {0, 1})
            if (const double away = distance(m_courses[i].ends[end], middle); away < least)
                least = away, nearest = {m_courses[i].ends[end], m_courses[i].out[end]};
    }
    return nearest;
}

// Estimates how much further to roll so that the fillet passes slanting borders of its faces, at
// least twice the radius. It reads the present surface and contacts, so it has to be asked before
// they are replaced.
double Rounding::wayBeyond(size_t number) const {
    const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    double ahead = 2 * m_tasks[number].radius, behind = 0;
    if (!fillet.surface || fillet.isClosed) return ahead;
    for (const bool atStart : {true, false}) {
        const auto [corner, out] = edgeEndOf(number, atStart);
        for (const int side : {0, 1}) {
            const auto& contacts = fillet.contacts[side];
            if (contacts.empty()) continue;
            const zq_surface* const ground = (atStart ? contacts.front() : contacts.back()).surface;
            const auto face = std::ranges::find(m_faces, ground, &zq_face::surface);
            if (face == m_faces.end()) continue;
            const double width =
                cross(pointOn(*fillet.surface, side, atStart ? 0 : 1) - corner, out).length();
            for (const Vector& border : MS_borders_from(**face, corner, reach())) {
                constexpr double kMost = 10;  // else it is the edge itself, or next to it
                const double along = dot(border, out), aside = cross(border, out).length();
                if (std::abs(along) > kMost * aside) continue;
                // Out at the rim a slanting border has moved on by width times along / aside, and
                // a tenth is added to spare. With a width of 3 and a border at 45 degrees that
                // makes 3.3. One that leans back counts as behind instead.
                ahead = std::max(ahead, 1.1 * width * along / aside);
                behind = std::max(behind, -1.1 * width * along / aside);
            }
        }
    }
    return ahead + behind;  // it goes on from where the first border passes
}

// Finds the faces that close the ends of the fillet, and rolls it further if it isn't flush with
// them; the result tells whether that worked. Ends at a listed corner are skipped, so
// findCorners() has to come first.
bool Rounding::findCaps(size_t number) {
    const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
    if (!fillet.surface || fillet.isClosed) return false;
    bool isFlush = true;
    for (const bool atStart : {true, false}) {
        if ((atStart ? m_ends[number].start : m_ends[number].end) || isClosedApart(number, atStart)) continue;
        const Point middle = middleOfEnd(*fillet.surface, atStart);
        const auto [corner, out] = edgeEndOf(number, atStart);
        const auto isHere = [&](const Rounds::Corner& other) { return distance(other.at, corner) < reach(); };
        if (std::ranges::any_of(m_rounds.corners, isHere)) continue;
        const std::vector<const zq_face*> faces = facesAt(corner);
        std::vector<const zq_face*> caps;
        for (const zq_face* face : faces)
            if (!leansOn(fillet, *face)) caps.push_back(face);
        // The end counts as open until a usable cap is found below. Faces in different planes, or
        // one which the fillet runs along, therefore leave it in the count.
        if (!caps.empty()) ++m_openEnds[number];
        if (caps.empty()) m_freeEnds[number][!atStart] = freeEndOf(fillet, faces, corner, out);
        if (const auto& free = m_freeEnds[number][!atStart])
            for (const int side : {0, 1})
                isFlush &= std::abs(dot(pointOn(*fillet.surface, side, atStart ? 0 : 1) - corner, out)) <
                               m_options.gap &&
                           (free->goesOn[side] || !endsEarly(fillet, side, !atStart));
        if (caps.empty() || !lieInOnePlane(caps, m_options.gap)) continue;
        double uv[2], P[3], Q[4], N[3], across[4], along[4];
        if (zq_cls_pt_srf(caps[0]->surface, middle.data(), uv) != 1 ||
            zq_eval2_0normal(uv[0], uv[1], caps[0]->surface, P, N) != 0 ||
            zq_eval2_1(std::midpoint(fillet.surface->u.start(), fillet.surface->u.end()),
                       atStart ? fillet.surface->v.start() : fillet.surface->v.end(), fillet.surface.get(), Q,
                       across, along) != 0)
            continue;
        constexpr double kAcross = 0.1;  // others go on from one of the fillet's own faces
        // The product over the length is the sine of the angle between fillet and face. Below 0.1,
        // about six degrees, the fillet runs along the face rather than into it.
        if (std::abs(dot(Vector(along), Vector(N))) < kAcross * Vector(along).length()) continue;
        m_caps[number].push_back({caps[0], atStart, corner, {caps.begin() + 1, caps.end()}});
        --m_openEnds[number];
        // Beside the face, what counts is how that goes on.
        isFlush &= std::abs(dot(middle - Point(P), Vector(N))) < m_options.gap;
    }
    const bool isFree = !m_ends[number].start && !m_ends[number].end && !m_extends[number];
    if (isFlush || !isFree) return false;
    m_extends[number] = rollFurther(static_cast<int>(number));
    return m_extends[number];
}

// Where the cap faces cover the fillet's end, its section is cut out of them. Otherwise something
// is lacking there, and it is added beside a hole or at the missing corner.
void Rounding::drawCaps(size_t number) {
    Rounds::Edge& edge = m_rounds.edges[number];
    for (const Cap& cap : m_caps[number]) {
        // Of one that has vanished the corner at its other end reaches down to the cap.
        const zq_surface* const left =
            edge.fillet.surface ? edge.fillet.surface.get() : m_beyond[number][!cap.atStart].get();
        if (!left) continue;
        const zq_surface& fillet = *left;
        const ZqOwned<zq_spline> section(
            zq_bs_srf_v(cap.atStart ? fillet.v.start() : fillet.v.end(), &fillet));
        // The ends of small ones lie beside the face by less than the reach.
        const Point middle = middleOfEnd(fillet, cap.atStart);
        constexpr double kBeside = 0.1;
        // A tenth of the distance from the corner, but no less than the gap and no more than the
        // reach. At 0.05 from the corner, with a gap of 0.001 and a reach of 0.02, it is 0.005.
        const double within =
            std::min(reach(), std::max(kBeside * distance(middle, cap.corner), m_options.gap));
        if (cap.further.empty() ? placeOn(*cap.face, middle, within).has_value() : takesCorner(cap, middle)) {
            double ends[] = {section->start(), section->end()};
            for (const int side : {0, 1}) {
                const auto line = endOnOpposite(static_cast<int>(number), cap.atStart, side);
                if (!line) continue;
                // The section's parameter is the fillet's u, so the u at which the line begins is
                // also where the section is trimmed on this side. The line's start is then put
                // exactly on the fillet's end.
                ends[side] = line->cv(0)[0];
                line->cv(0)[1] = cap.atStart ? fillet.v.start() : fillet.v.end();
                zq_boxdel(line.get());
                const zq_spline* const lines[] = {line.get()};
                keepBehind(edge, lines, cap.atStart);
            }
            const ZqOwned<zq_spline> left(zq_bs_trim(ends[0], ends[1], section.get()));
            if (left) addCaps(edge, cap, *left);
            continue;
        }
        if (passesHole(cap, middle, within))
            addCapBesideHole(edge, cap, *section);
        else
            closeEnd(edge, cap, *section);
    }
}

std::vector<const zq_face*> Rounding::Cap::faces() const {
    std::vector<const zq_face*> all{face};
    all.insert(all.end(), further.begin(), further.end());
    return all;
}

// With several faces the middle of the end may lie on none of them, though they do take the
// corner. So the test is made close to the corner, four reaches towards the middle. A middle right
// on the corner gives no direction and counts as a no.
bool Rounding::takesCorner(const Cap& cap, const Point& middle) const {
    Vector inwards = middle - cap.corner;
    if (!inwards.normalize()) return false;
    const Point inside = cap.corner + 4 * reach() * inwards;
    return std::ranges::any_of(
        cap.faces(), [&](const zq_face* face) { return placeOn(*face, inside, m_options.gap).has_value(); });
}

// Divides the section among the cap faces. If stretches are found from 0 to 0.4 and from 0.6 to 1,
// both become caps, and 0.4 to 0.6 goes to m_overhangs once for each face. Sorting by start is
// what makes neighbours in the list neighbours on the section.
void Rounding::addCaps(Rounds::Edge& edge, const Cap& cap, const zq_spline& end) {
    if (cap.further.empty()) return addCap(edge, *cap.face, end, cap.corner);
    const auto part = [&](double from, double to) { return ZqOwned<zq_spline>(zq_bs_trim(from, to, &end)); };
    std::vector<CurveStretch> on;
    for (const zq_face* face : cap.faces()) {
        const auto stretch = stretchOn(*face, end);
        if (!stretch) continue;
        on.push_back(*stretch);
        addCap(edge, *face, *part(stretch->from, stretch->to), cap.corner);
    }
    std::ranges::sort(on, {}, &CurveStretch::from);
    for (size_t i = 1; i < on.size(); ++i) {
        if (distance(pointAt(end, on[i - 1].to), pointAt(end, on[i].from)) < reach() ||
            on[i].from < on[i - 1].to)
            continue;
        for (const zq_face* face : cap.faces())
            m_overhangs.push_back({face->surface, part(on[i - 1].to, on[i].from), cap.corner});
    }
}

// Looks at 65 places for the first and the last on the face, then refines both borders. The result
// is one stretch; what lies between the two is not examined. A single place on the face gives
// nothing.
std::optional<CurveStretch> Rounding::stretchOn(const zq_face& face, const zq_spline& line) const {
    constexpr int kPlaces = 64;
    const auto at = [&](int i) { return std::lerp(line.start(), line.end(), double(i) / kPlaces); };
    const auto isOn = [&](double t) {
        return placeOn(face, pointAt(line, t), m_options.gap / 10).has_value();
    };
    int first = 0, last = kPlaces;
    while (first <= kPlaces && !isOn(at(first))) ++first;
    while (last > first && !isOn(at(last))) --last;
    if (first >= last) return std::nullopt;
    const auto borderBetween = [&](double in, double out) {
        // Of the two, in stays on the face and out off it, so the place returned is one that was
        // found on the face. Forty halvings divide the first step by about a million million.
        for (int i = 0; i < 40; ++i) {
            const double middle = std::midpoint(in, out);
            (isOn(middle) ? in : out) = middle;
        }
        return in;
    };
    return CurveStretch{first > 0 ? borderBetween(at(first), at(first - 1)) : at(first),
                        last < kPlaces ? borderBetween(at(last), at(last + 1)) : at(last)};
}

// Fills the corner that the cap faces lack with a patch between the section and two ways from the
// corner to its ends. An existing border of a cap face serves as a way. Where there is none, a
// line is drawn on the face that the fillet touches on that side.
void Rounding::closeEnd(Rounds::Edge& edge, const Cap& cap, const zq_spline& section) {
    ZqOwned<zq_spline> ways[2];
    for (const int side : {0, 1}) {
        double P[3];
        zq_eval_bs_0(side ? section.end() : section.start(), &section, P);
        for (const zq_face* face : cap.faces())
            if (!ways[side]) ways[side] = MS_border_between(*face, cap.corner, Point(P), reach());
        const auto& contacts = edge.fillet.contacts[side];
        if (ways[side] || contacts.empty()) continue;
        const FilletContact& contact = cap.atStart ? contacts.front() : contacts.back();
        const ZqOwned<zq_spline> chord(zq_bs_line_2pt(cap.corner.data(), P));
        zq_spline* line = nullptr;
        if (rma_pullback(contact.surface, chord.get(), 0, nullptr, nullptr, 1, nullptr, nullptr,
                         m_options.gap, 0, &line) != 0)
            return;
        RoundCap end{contact.surface, ZqOwned<zq_spline>(line), {}};
        const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(line, contact.surface, m_options.gap / 4));
        if (drawn) ways[side].reset(zq_bs_copy(drawn->first));
        double uv[2], middle[3];
        zq_eval_bs_0(0.5, chord.get(), middle);
        const Point inside = pointOn(*edge.fillet.surface, side, cap.atStart ? 0.01 : 0.99);
        Vector away = Point(P) - inside;
        if (!away.normalize()) return;
        // A place beside the middle of the chord, off by a tenth of its length and away from the
        // fillet. Its u and v tell the two sides of the line apart.
        const Point behind = Point(middle) + 0.1 * distance(cap.corner, Point(P)) * away;
        if (zq_cls_pt_srf(contact.surface, behind.data(), uv) != 1) return;
        end.behind = {uv[0], uv[1]};
        edge.caps.push_back(std::move(end));
    }
    if (ways[0] && ways[1]) addPatch(*cap.face, section, *ways[1], *ways[0], cap.corner);
}

// Ends the wider of two mitred fillets where it passes the narrower one and comes onto the face on
// that one's other side. There it needs nothing if a border already follows the line, a cap if the
// line lies on the face, and a patch if it lies off it.
void Rounding::endWider(Rounds::Corner& corner, const Mitre& mitre) {
    const int other = 1 - mitre.wider;
    Rounds::Edge &wider = m_rounds.edges[m_lead[corner.edges[mitre.wider]]],
                 &narrower = m_rounds.edges[m_lead[corner.edges[other]]];
    if (!wider.fillet.surface || !narrower.fillet.surface) return;
    const zq_surface &fillet = *wider.fillet.surface, &beside = *narrower.fillet.surface;
    const bool atStart = mitre.ends[mitre.wider].atStart, besideAtStart = mitre.ends[other].atStart;
    const int shared = mitre.sharedSides[mitre.wider], besideShared = mitre.sharedSides[other];
    const std::vector<FilletContact>& contacts = narrower.fillet.contacts[1 - besideShared];
    if (contacts.empty()) return;
    const FilletContact& contact = besideAtStart ? contacts.front() : contacts.back();
    const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
    if (face == m_faces.end()) return;
    auto end = MS_wider_end(fillet, mitre, *contact.surface, m_options.gap);
    if (!end) return;

    double first[3], P[3];
    zq_eval_bs_0(end->onFillet->start(), end->onFillet.get(), first);
    std::vector<const zq_spline*> lines{end->onFillet.get(), end->onFace.get()};
    const auto onOpposite = endOnOpposite(m_lead[corner.edges[mitre.wider]], atStart, 1 - shared);
    if (onOpposite) {
        endOnFace(*end, *onOpposite);
        // endOnFace() has replaced the trimmed lines, so the pointers collected before are dead
        // and the list is made anew.
        lines = {end->onFillet.get(), end->onFace.get(), onOpposite.get()};
    }
    keepBehind(wider, lines, atStart);
    MS_keep_contacts(wider.fillet.contacts[shared], atStart ? first[1] : fillet.v.start(),
                     atStart ? fillet.v.end() : first[1]);

    const zq_spline& line = *end->besideFace;
    const auto border =
        MS_border_between(**face, pointAt(line, line.start()), pointAt(line, line.end()), reach());
    zq_eval_bs_0(std::midpoint(line.start(), line.end()), &line, P);
    // Where radii, or angles, hardly differ, there is nothing between it and the edge.
    nurbs::CurvePoint onBorder;
    if (border && nurbs::CurveSearch(border.get()).closest(P, onBorder, m_options.gap)) return;
    if (placeOn(**face, Point(P), m_options.gap)) {  // of nearly the same radius they end just beside it
        addCap(wider, **face, line, corner.at);
        return;
    }
    // From here on the line lies off the face. The patch fills what is between them, bounded by
    // the line, the face's own border and the narrower fillet's rim opposite the shared side.
    const double v = besideAtStart ? contact.line->start() : contact.line->end();
    const double side = besideShared ? beside.u.start() : beside.u.end();
    zq_eval_srf_0(side, v, &beside, P);
    const Point onEdge(P);
    zq_eval_bs_0(line.end(), &line, P);
    const auto edge = MS_border_between(**face, Point(P), onEdge, reach());
    const ZqOwned<zq_spline> rim(zq_bs_srf_u(side, &beside));
    zq_eval_bs_0(line.start(), &line, P);
    nurbs::CurvePoint near;
    if (!nurbs::CurveSearch(rim.get()).closest(P, near)) return;
    // The line may meet the rim before or behind the end of the contact, so the two parameters are
    // put in ascending order.
    const ZqOwned<zq_spline> part(zq_bs_trim(std::min(near.t, v), std::max(near.t, v), rim.get()));
    if (edge && part) addPatch(**face, line, *edge, *part, onEdge);
}
