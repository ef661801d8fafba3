#include "shapes/fillets/mitre.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/face_side.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

double sideOf(const zq_surface& fillet, int side) {
    return side ? fillet.u.end() : fillet.u.start();
}

/// So many places tell where fillets meet, as a section may run. The line itself may turn faster.
constexpr int kPlaces = 9, kMorePlaces = 17;
/// v over the share of the way across, by powers of that.
using WayAcross = Eigen::VectorXd;

/// Where a fillet meets another surface, between two of its lines of constant u.
class Meeting {
 public:
    Meeting(const zq_surface& fillet, const zq_surface& other, double from, double to)
        : m_fillet(fillet), m_other(std::array{SideFace{&other}}), m_search(&other), m_from(from), m_to(to) {}

    /// Followed from place to place. Both ends are known: there both surfaces may touch, or one has its border. Beside such an end they lie
    /// so near to each other that surfaces which are off by the `gap` meet elsewhere, or not at all: then the other places tell the way.
    std::optional<WayAcross> follow(double start, double end, double gap, int places = kPlaces) const {
        Eigen::MatrixXd powers(places, places);  // at Chebyshev's places
        WayAcross values(places);
        int count = 0;
        for (int i = 0; i < places; ++i) {
            const int fromEnd = std::min(i, places - 1 - i);
            const double share = (1 - std::cos(i * std::numbers::pi / (places - 1))) / 2,
                         guess = std::lerp(start, end, share);
            if (fromEnd > 0 && fromEnd < places / 4 && isVague(share, guess, gap)) continue;
            const double value = fromEnd == 0 ? guess : at(share, guess, std::abs(end - start));
            if (!std::isfinite(value)) return std::nullopt;
            values[count] = value;
            for (int k = 0; k < places; ++k) powers(count, k) = std::pow(share, k);
            ++count;
        }
        WayAcross way = WayAcross::Zero(places);
        way.head(count) = powers.topLeftCorner(count, count).partialPivLu().solve(values.head(count));
        return way;
    }

    /// v where the fillet lies on the other surface; not a number where it doesn't. `away`: about how far it may be from the guess.
    double at(double share, double guess, double away) const {
        const double u = std::lerp(m_from, m_to, share);
        Foot foot;
        double uv[2];
        const auto above = [&](double v) {  // the foot follows
            const Point place = pointAt(m_fillet, u, v);
            for (int i = 0; i < 8; ++i) {
                if (!m_other.footAt(0, uv, foot)) return std::nan("");
                const auto move = foot.along(place - foot.at);
                uv[0] += move[0], uv[1] += move[1];
                constexpr double kThere = 1e-9;  // of the way there
                if ((move[0] * foot.du + move[1] * foot.dv).length() <= kThere * away) break;
            }
            return dot(place - foot.at, foot.normal);
        };
        nurbs::SurfacePoint near;
        if (!m_search.closest(pointAt(m_fillet, u, guess).data(), near)) return std::nan("");
        uv[0] = near.u, uv[1] = near.v;
        const double size = std::max(away, 0.01 * (m_fillet.v.end() - m_fillet.v.start()));
        double before = guess, v = guess + 1e-3 * size, valueBefore = above(before), value = above(v);
        for (int i = 0; i < 60 && std::isfinite(value); ++i) {  // a secant's way
            if (value == valueBefore) return value == 0 ? v : std::nan("");
            const double move =
                std::clamp(-value * (v - before) / (value - valueBefore), -0.25 * size, 0.25 * size);
            before = v, valueBefore = value, v += move;
            if (std::abs(move) < 1e-9 * size) return v;
            value = above(v);
        }
        return std::nan("");
    }

 private:
    /// They cross at so small an angle that the gap moves the place by more than a little of the fillet's width.
    bool isVague(double share, double v, double gap) const {
        constexpr double kLittle = 0.03;
        Point place;
        Vector across, along;
        nurbs::SurfacePoint near;
        double uv[2];
        Foot foot;
        if (zq_eval2_1(std::lerp(m_from, m_to, share), v, &m_fillet, place.data(), across.data(),
                       along.data()) != 0 ||
            !along.normalize() || !m_search.closest(place.data(), near))
            return false;
        uv[0] = near.u, uv[1] = near.v;
        return m_other.footAt(0, uv, foot) &&
               gap > kLittle * std::abs(dot(along, foot.normal)) * across.length() * std::abs(m_to - m_from);
    }

    const zq_surface& m_fillet;
    const FaceSide m_other;
    const nurbs::SurfaceSearch m_search;
    const double m_from, m_to;
};

/// Its ends tell a line across the fillet.
FilletEnd endAlong(const zq_surface& fillet, const WayAcross& way, int side) {
    const double width = sideOf(fillet, 1 - side) - sideOf(fillet, side);
    double last = 0, first = 0, second = 0;
    for (int k = 0; k < way.size(); ++k) last += way[k], first += k * way[k], second += k * (k - 1) * way[k];
    FilletEnd end;
    end.at[side] = way[0], end.slope[side] = way[1] / width, end.bend[side] = 2 * way[2] / (width * width);
    end.at[1 - side] = last, end.slope[1 - side] = first / width,
               end.bend[1 - side] = second / (width * width);
    // What a quintic with these ends leaves over, by its lowest powers.
    const double rise = last - way[0] - way[1] - way[2], climb = first - way[1] - 2 * way[2],
                 turn = second - 2 * way[2];
    const double a = way[3] - (10 * rise - 4 * climb + turn / 2),
                 b = way[4] - (-15 * rise + 7 * climb - turn) + 3 * a,
                 c = way[5] - (6 * rise - 3 * climb + turn / 2) + 3 * b - 3 * a;
    const double fromOther[] = {a + b + c, -b - 2 * c, c}, own[] = {a, b, c};
    std::copy_n(side ? fromOther : own, 3, end.rest);
    return end;
}

/// How far a section of the fillet that ends so is from a line.
double distanceFrom(const zq_spline& line, const zq_surface& fillet, const FilletEnd& end,
                    SectionOrder order) {
    const auto section = MS_section_along(fillet, end, order);
    if (!section) return HUGE_VAL;
    const nurbs::CurveSearch search(&line);
    double most = 0;
    for (int i = 1; i < 12; ++i) {
        double P[3];
        nurbs::CurvePoint near;
        zq_eval_bs_0(std::lerp(section->start(), section->end(), i / 12.), section.get(), P);
        if (search.closest(P, near)) most = std::max(most, near.distance);
    }
    return most;
}

/// Walls round a rim meet in edges, too: there lines on two of them come together, though no face has both.
std::optional<LineCrossing> endsTogether(const SurfaceFillet& a, const SurfaceFillet& b, const Point& corner,
                                         double reach) {
    const SurfaceFillet* const fillets[] = {&a, &b};
    struct End {
        int side;
        double at;
        Point place;
        Vector direction;
    };
    std::vector<End> ends[2];
    for (const int k : {0, 1})
        for (const int side : {0, 1})
            for (const FilletContact& contact : fillets[k]->contacts[side])
                for (const double v : {contact.line->start(), contact.line->end()}) {
                    End end{side, v, {}, {}};
                    Vector across;
                    const zq_surface& s = *fillets[k]->surface;
                    if (zq_eval2_1(sideOf(s, side), v, &s, end.place.data(), across.data(),
                                   end.direction.data()) == 0)
                        ends[k].push_back(end);
                }
    std::optional<LineCrossing> nearest;
    double least = HUGE_VAL;
    for (const End& one : ends[0])
        for (const End& other : ends[1])
            if (const double away = distance(one.place, corner);
                away < least && distance(one.place, other.place) < reach)
                least = away,
                nearest = {{one.side, other.side}, {one.at, other.at}, {one.direction, other.direction}};
    return nearest;
}

/// Where the faces beside fillets run on into each other there is no edge for them to end on.
bool areApart(const Vector (&normals)[2]) {
    return cross(normals[0], normals[1]).length() > 0.05;
}

/// Tells most curves on a surface at once that don't come near a point.
class ParameterReach {
 public:
    ParameterReach(const zq_surface& surface, const Point& point, double reach) {
        double uv[2], P[3], du[3], dv[3];
        if (zq_cls_pt_srf(&surface, point.data(), uv) != 1 ||
            zq_eval2_1(uv[0], uv[1], &surface, P, du, dv) != 0)
            return;
        constexpr double kMargin = 10;
        for (const int c : {0, 1}) {
            const double speed = Vector(c ? dv : du).length();
            if ((c ? surface.v : surface.u).form > ZQ_FORM_OPEN || !(speed > 0)) continue;
            m_from[c] = uv[c] - kMargin * reach / speed, m_to[c] = uv[c] + kMargin * reach / speed;
        }
    }
    bool comesNear(const zq_curve* curve) const {
        const zq_mmbox& box = *zq_box(curve);
        return box.max[0] >= m_from[0] && box.min[0] <= m_to[0] && box.max[1] >= m_from[1] &&
               box.min[1] <= m_to[1];
    }

 private:
    double m_from[2] = {-HUGE_VAL, -HUGE_VAL}, m_to[2] = {HUGE_VAL, HUGE_VAL};
};

/// The way as a curve in the fillet's parameters.
ZqOwned<zq_spline> lineAlong(const WayAcross& way, double from, double to) {
    const int n = static_cast<int>(way.size()) - 1;
    ZqOwned<zq_spline> line(zq_bld_bs_Bez(2, n, 0));
    for (int i = 0; i <= n; ++i) {
        double v = 0, share = 1;  // of the powers in a control point: i over k, by n over k
        for (int k = 0; k <= i; ++k) v += share * way[k], share *= double(i - k) / (n - k);
        line->cv(i)[0] = std::lerp(from, to, double(i) / n), line->cv(i)[1] = v;
    }
    return line;
}

/// Two fillets whose lines cross on a face that both lean on.
struct MeetingFillets {
    const SurfaceFillet* fillets[2];
    LineCrossing crossing;
    bool atStart[2];
    double to[2];  ///< where their other lines end
    Point inner;   ///< the crossing
    const FilletOptions& options;
    bool mayRaise;
    bool endApart = false;  ///< their other lines do

    /// `wider`: the one that ends on the other; -1 for none.
    std::optional<Mitre> meet(int wider) const {
        Mitre mitre;
        mitre.wider = wider;
        std::array<FilletEnd, 2> whole;  // as they are, whatever sections can do
        for (const int i : {0, 1})
            mitre.sharedSides[i] = crossing.sides[i], mitre.ends[i].atStart = atStart[i];
        for (const int i : {0, 1}) {
            if (wider == i) continue;
            const auto way = wayAcross(i, wider, kPlaces);
            if (!way) return std::nullopt;
            whole[i] = endAlong(*fillets[i]->surface, *way, crossing.sides[i]);
            if (!mitre.line || endApart) mitre.line = drawn(i, *way);
            if (!mitre.line) return std::nullopt;
            const auto end = sectionAlong(*mitre.line, i, whole[i], mayRaise);
            if (end) mitre.ends[i].line = *end;
            mitre.needsCut |= !end;
        }
        if (mitre.needsCut) {
            const int first = wider == 0 ? 1 : 0;
            if (const auto way = wayAcross(first, wider, kMorePlaces))
                if (auto line = drawn(first, *way)) mitre.line = std::move(line);
        }
        for (const int i : {0, 1}) {
            if (wider != i && !mitre.needsCut) continue;
            const auto end = endBehind(i, *mitre.line);
            if (!end) return wider < 0 ? raised(std::move(mitre), whole) : std::nullopt;
            mitre.ends[i].line = *end;
        }
        return mitre;
    }

 private:
    std::optional<WayAcross> wayAcross(int i, int wider, int places) const {
        const zq_surface& own = *fillets[i]->surface;
        const double from = crossing.at[i];
        const Meeting meeting(own, *fillets[1 - i]->surface, sideOf(own, crossing.sides[i]),
                              sideOf(own, 1 - crossing.sides[i]));
        const double last =
            wider < 0 ? to[i] : meeting.at(1, std::midpoint(from, to[i]), std::abs(to[i] - from));
        return std::isfinite(last) ? meeting.follow(from, last, options.gap, places) : std::nullopt;
    }
    /// In space.
    ZqOwned<zq_spline> drawn(int i, const WayAcross& way) const {
        const zq_surface& own = *fillets[i]->surface;
        const auto line = lineAlong(way, sideOf(own, crossing.sides[i]), sideOf(own, 1 - crossing.sides[i]));
        const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(line.get(), &own, options.gap / 4));
        return ZqOwned<zq_spline>(drawn ? zq_bs_copy(drawn->first) : nullptr);
    }
    /// Nothing where no section follows the line.
    std::optional<FilletEnd> sectionAlong(const zq_spline& line, int i, const FilletEnd& whole,
                                          bool mayRaise) const {
        const zq_surface& fillet = *fillets[i]->surface;
        FilletEnd end = whole;
        std::ranges::fill(end.rest, 0);
        double off = distanceFrom(line, fillet, end, options.order);
        constexpr int kMostMore = 4;
        for (int more = 2; mayRaise && more <= kMostMore && off > options.gap / 2;
             more += 2) {  // the other one is off, too
            end = whole, end.degree = MS_section_degree(options.order) + more;
            off = distanceFrom(line, fillet, end, options.order);
        }
        return endApart || off <= options.gap ? std::optional(end) : std::nullopt;
    }
    /// Where a fillet ends too early to be cut along the line, sections of a higher degree may still follow that.
    std::optional<Mitre> raised(Mitre mitre, const std::array<FilletEnd, 2>& whole) const {
        for (const int i : {0, 1}) {
            const auto end = sectionAlong(*mitre.line, i, whole[i], true);
            if (!end) return std::nullopt;
            mitre.ends[i].line = *end;
        }
        mitre.needsCut = false;
        return mitre;
    }
    /// Straight across behind the line, and a little more. Nothing where the fillet doesn't reach all of that.
    std::optional<FilletEnd> endBehind(int i, const zq_spline& line) const {
        const zq_surface& fillet = *fillets[i]->surface;
        double low = std::min(crossing.at[i], to[i]), high = std::max(crossing.at[i], to[i]);
        const nurbs::SurfaceSearch search(&fillet);
        constexpr int kLooks = 16;
        for (int k = 1; k <= kLooks; ++k) {  // it may bulge beyond its ends
            const Point place = pointAt(line, std::lerp(line.start(), line.end(), double(k) / kLooks));
            nurbs::SurfacePoint near;
            if (!search.closest(place.data(), near) || near.distance > options.gap) return std::nullopt;
            low = std::min(low, near.v), high = std::max(high, near.v);
        }
        const double more = 0.1 * (high - low);
        const double end =
            atStart[i] ? std::max(low - more, fillet.v.start()) : std::min(high + more, fillet.v.end());
        return FilletEnd::straight(fillet, end, end);
    }
};

}  // namespace

std::optional<FilletEnd> MS_line_across(const zq_surface& fillet, const zq_surface& other, int side,
                                        double from, double to) {
    const auto way =
        Meeting(fillet, other, sideOf(fillet, side), sideOf(fillet, 1 - side)).follow(from, to, 0);
    return way ? std::optional(endAlong(fillet, *way, side)) : std::nullopt;
}

std::optional<FilletEnd> MS_line_across(const zq_surface& fillet, const zq_surface& other, double near) {
    const Meeting meeting(fillet, other, fillet.u.start(), fillet.u.end());
    const double width =
        distance(pointAt(fillet, fillet.u.start(), near), pointAt(fillet, fillet.u.end(), near));
    const double from = meeting.at(0, near, width), to = meeting.at(1, near, width);
    if (!std::isfinite(from) || !std::isfinite(to)) return std::nullopt;
    return MS_line_across(fillet, other, 0, from, to);
}

std::optional<Mitre> MS_mitre(const SurfaceFillet& a, const SurfaceFillet& b,
                              const std::optional<Point>& corner, const FilletOptions& options,
                              bool mayRaise) {
    auto crossing = MS_contact_crossing(a, b, corner);
    if (!crossing && corner) crossing = endsTogether(a, b, *corner, options.reach);
    if (!crossing) return std::nullopt;
    MeetingFillets pair{{&a, &b}, *crossing, {}, {}, {}, options, mayRaise};
    Point far[2];
    Vector normals[2];
    for (const int i : {0, 1}) {
        const zq_surface& s = *pair.fillets[i]->surface;
        const int shared = crossing->sides[i];
        const double at = crossing->at[i];
        const std::vector<FilletContact>& others = pair.fillets[i]->contacts[1 - shared];
        if (others.empty()) return std::nullopt;
        const auto away =
            [&](double v) {  // a short fillet may go on beyond its corner by more than its length
                return distance(pointAt(s, sideOf(s, 1 - shared), v), *corner);
            };
        pair.atStart[i] = corner ? away(others.front().line->start()) < away(others.back().line->end())
                                 : at - s.v.start() < s.v.end() - at;
        pair.to[i] = pair.atStart[i] ? others.front().line->start() : others.back().line->end();
        pair.inner = pointAt(s, sideOf(s, shared), at);
        far[i] = pointAt(s, sideOf(s, 1 - shared), pair.to[i]);
        double P[3];
        if (zq_eval2_0normal(sideOf(s, 1 - shared), pair.to[i], &s, P, normals[i].data()) != 0)
            return std::nullopt;
    }
    const bool areTogether = distance(far[0], far[1]) <= options.reach / 2;
    pair.endApart = mayRaise && !areTogether;
    if (mayRaise || areTogether) return pair.meet(-1);
    if (!areApart(normals)) return std::nullopt;
    const int wider = distance(far[0], pair.inner) > distance(far[1], pair.inner) ? 0 : 1;
    auto mitre = pair.meet(wider);
    return mitre ? std::move(mitre) : pair.meet(1 - wider);  // between slanted faces it may be the other one
}

std::optional<WiderEnd> MS_wider_end(const zq_surface& wider, const Mitre& mitre, const zq_surface& face,
                                     double gap) {
    WiderEnd end;
    zq_spline* line = nullptr;
    if (rma_pullback(&wider, mitre.line.get(), mitre.line->start(), nullptr, nullptr, mitre.line->end(),
                     nullptr, nullptr, gap, 0, &line) != 0)
        return std::nullopt;
    end.onFillet.reset(line);
    double first[3], last[3];
    zq_eval_bs_0(line->start(), line, first), zq_eval_bs_0(line->end(), line, last);
    const double middle = std::midpoint(wider.u.start(), wider.u.end());
    const double side = first[0] < middle ? wider.u.end() : wider.u.start();
    const Meeting meeting(wider, face, last[0], side);
    const double rest = meeting.at(1, last[1], std::abs(last[1] - first[1]));
    const auto way = std::isfinite(rest) ? meeting.follow(last[1], rest, gap) : std::nullopt;
    if (!way) return std::nullopt;
    end.onFace = lineAlong(*way, last[0], side);
    const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(end.onFace.get(), &wider, gap));
    if (!drawn) return std::nullopt;
    end.besideFace.reset(zq_bs_copy(drawn->first));
    return end;
}

ZqOwned<zq_spline> MS_border_between(const zq_face& face, const Point& from, const Point& to, double reach) {
    ZqOwned<zq_boundary> whole(face.outer ? nullptr : zq_bld_srf_bnd(face.surface, 0));
    ZqOwned<zq_spline> found;
    const ParameterReach near(*face.surface, from, reach);
    zq_for_ring(face.outer ? face.outer : whole.get(), [&](const zq_boundary* border) {
        zq_for_ring(border->first, [&](const zq_tedge* edge) {
            if (found || !near.comesNear(edge->pedge)) return;
            const nurbs::TrimCurve curve(edge->pedge, face.surface);
            if (!curve) return;
            double away[2];
            const double first = curve.nearest(from.data(), curve.start(), curve.end(), &away[0]),
                         last = curve.nearest(to.data(), curve.start(), curve.end(), &away[1]);
            if (std::max(away[0], away[1]) > reach || first == last) return;
            constexpr int kSteps = 32;
            const ZqOwned<zq_cpl> points(zq_bld_cpl(3, kSteps + 1));
            for (int i = 0; i <= kSteps; ++i) {
                double uv[2];
                curve.at(std::lerp(first, last, double(i) / kSteps), uv, points->point(i));
            }
            found.reset(zq_bs_fit_cpl(points.get(), 3, 0, 0.1 * reach));
        });
    });
    return found;
}
