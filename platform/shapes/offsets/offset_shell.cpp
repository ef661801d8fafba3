#include "shapes/offsets/offset_shell.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>

#include "base/os/tasks.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/curves/segments.h"
#include "shapes/faces.h"
#include "shapes/offsets/shell_layout.h"
#include "shapes/patchworks/continuing_surfaces.h"
#include "shapes/patchworks/edges_that_met.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Uv = std::array<double, 2>;

class Shell {
 public:
    Shell(std::span<const ShellPart> parts, const ShellOffset& offset, double mostApart)
        : m_parts(parts),
          m_offset(offset),
          m_layout(parts, offset, mostApart),
          m_pieces(m_layout.pieces()),
          m_loops(m_layout.loops()) {}

    OffsetShell run() {
        OffsetShell made;
        for (const ShellPart& part : m_parts) made.areTurned.push_back(part.isTurned);
        for (size_t i = 0; i < m_pieces.size(); ++i) made.areTurned[m_pieces[i].part] = m_layout.isTurned(i);
        std::vector<std::vector<EdgeReach>> reaches[2];
        const int count = m_offset.isTwoSided ? 2 : 1;
        for (int side = 0; side < count; ++side) {
            const double distance = side ? -m_offset.distance : m_offset.distance;
            const OffsetEdges edges = m_layout.edgesAt(distance);
            made.sides[side] = offsetSide(distance, edges, reaches[side]);
        }
        if (m_offset.hasWalls) makeWalls(made, reaches, count);
        for (auto& side : made.sides)
            for (ShellPiece& piece : side) {
                TR_setFaceSurface(piece.faces.get(), nullptr);
                move(piece.made.surface.get(), m_layout.away());
            }
        for (const ZqOwned<zq_surface>& wall : made.walls) move(wall.get(), m_layout.away());
        return made;
    }

 private:
    // ---- One side

    std::vector<ShellPiece> offsetSide(double distance, const OffsetEdges& edges,
                                       std::vector<std::vector<EdgeReach>>& reaches) const {
        for (const ShellLoop& loop : m_loops) reaches.push_back(reachesOf(loop, edges));
        std::vector<ShellPiece> made(m_pieces.size());
        qxUtil::parallelFor(m_pieces.size(), 1, [&](size_t i) {
            const ShellGround& piece = m_pieces[i];
            made[i].part = piece.part;
            SurfaceOffset how = m_offset;
            how.distance = m_layout.isTurned(i) ? -distance : distance;
            const bool isMoved = std::ranges::any_of(
                m_loops, [&](const ShellLoop& loop) { return loop.piece == int(i) && loop.hasSharp(); });
            if (isMoved) {
                offsetMoved(int(i), how, edges, reaches, made[i]);
                return;
            }
            made[i].made = MS_offset_surface_fit(*piece.shape.surface, how);
            if (piece.shape.faces) made[i].faces.reset(TR_face_list_copy(piece.shape.faces.get()));
        });
        closeEdges(made);
        for (size_t i = 0; i < m_loops.size(); ++i) {
            double& deviation = made[m_loops[i].piece].made.deviation;
            for (const EdgeReach& reach : reaches[i]) deviation = std::max(deviation, reach.lost);
            for (const EdgeStretch& stretch : m_loops[i].stretches)
                deviation = std::max(deviation, stretch.apart);
            if (m_loops[i].comesApart()) deviation = 2 * std::abs(distance);
        }
        return made;
    }

    /// Its edges run elsewhere than the surface's, perhaps beyond its ends.
    void offsetMoved(int number, const SurfaceOffset& how, const OffsetEdges& edges,
                     const std::vector<std::vector<EdgeReach>>& reaches, ShellPiece& made) const {
        const ShellGround& piece = m_pieces[number];
        UvBox box;
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            if (std::ranges::any_of(reaches[i], [](const EdgeReach& reach) {
                    return !reach.lost && !(reach.from < reach.to);
                })) {
                made.made.status = OffsetSurface::Folded;  // neighbours have come together over it
                return;
            }
            if (!box.include(m_loops[i], reaches[i], edges)) return;
        }
        const bool isWhole = !piece.shape.faces && isBox(number, edges, reaches, box);
        const ZqOwned<zq_surface> ground = groundFor(piece, box, isWhole);
        made.made = MS_offset_surface_fit(*ground, how);
        if (!made.made.surface || isWhole) return;
        made.faces = movedFaces(number, *made.made.surface, edges, reaches);
        if (!made.faces) made.made = {};
    }

    /// Each edge still runs along one side of a box in the parameters: nothing has to be trimmed.
    bool isBox(int number, const OffsetEdges& edges, const std::vector<std::vector<EdgeReach>>& reaches,
               const UvBox& box) const {
        const auto& [from, to] = box;
        constexpr double kOn = 1e-6;
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            for (size_t k = 0; k < reaches[i].size(); ++k) {
                if (reaches[i][k].lost) continue;
                bool isOn[4] = {true, true, true, true};
                for (const double share : {0., 0.2, 0.5, 0.7, 1.}) {
                    const auto uv = edges.at(m_loops[i].stretches[k],
                                             std::lerp(reaches[i][k].from, reaches[i][k].to, share));
                    if (!uv) return false;
                    for (const int c : {0, 1}) {
                        isOn[c] &= std::abs((*uv)[c] - from[c]) <= kOn * (to[c] - from[c]);
                        isOn[2 + c] &= std::abs((*uv)[c] - to[c]) <= kOn * (to[c] - from[c]);
                    }
                }
                if (std::ranges::none_of(isOn, std::identity())) return false;
            }
        }
        return true;
    }

    /// The surface goes on to where its edges run, and no further where these bound it.
    static ZqOwned<zq_surface> groundFor(const ShellGround& piece, const UvBox& box, bool isWhole) {
        ZqOwned<zq_surface> surface(zq_srf_copy(&piece.surface()));
        for (const bool v : {false, true}) {
            const zq_surface::Direction &d = nurbs::directionOf(*surface, v),
                                        &own = nurbs::directionOf(*piece.shape.surface, v);
            const double slack = ZQ_tol_knot * (own.end() - own.start());
            if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED) continue;
            const double from = isWhole ? box.from[v] : std::min(box.from[v], own.start()),
                         to = isWhole ? box.to[v] : std::max(box.to[v], own.end());
            if (from < d.start() - slack) (v ? zq_srf_xtd_v_left : zq_srf_xtd_u_left)(surface.get(), from);
            if (to > d.end() + slack) (v ? zq_srf_xtd_v_right : zq_srf_xtd_u_right)(surface.get(), to);
            if (from > d.start() + slack || to < d.end() - slack) nurbs::partIn(*surface, v, from, to);
        }
        return surface;
    }

    ZqOwnedFaces movedFaces(int number, const zq_surface& surface, const OffsetEdges& edges,
                            const std::vector<std::vector<EdgeReach>>& reaches) const {
        zq_face* ring = nullptr;
        size_t next = 0;
        while (m_loops[next].piece != number) ++next;
        bool areMade = true;
        zq_for_ring(m_pieces[number].faces.get(), [&](const zq_face* old) {
            zq_face* const face = zq_face_srf(&surface);
            zq_join_ring(ring, face);
            zq_for_ring(old->outer, [&](const zq_boundary* oldBoundary) {
                zq_boundary* const boundary = zq_bld_bnd(nullptr, nullptr, face, 0);
                if (oldBoundary == old->outer) face->outer = boundary;
                areMade &= addEdges(boundary, m_loops[next], reaches[next], surface, edges);
                ++next;
            });
        });
        ZqOwnedFaces faces(ring);
        if (!areMade) return nullptr;
        return faces;
    }

    bool addEdges(zq_boundary* boundary, const ShellLoop& loop, const std::vector<EdgeReach>& reaches,
                  const zq_surface& surface, const OffsetEdges& edges) const {
        std::optional<Uv> first, last;
        const auto add = [&](zq_spline* spline) {
            zq_bld_te(nullptr, nullptr, boundary, nullptr, 0, 0, 0, 0, zq_crv_bs(spline), ZQ_tol_knot);
        };
        const auto lead = [&](const Uv& to) {
            if (last && std::hypot(to[0] - (*last)[0], to[1] - (*last)[1]) > ZQ_tol_knot)
                add(zq_bs_line_2pt(last->data(), to.data(), 2));
        };
        for (size_t i = 0; i < loop.stretches.size(); ++i) {
            if (reaches[i].lost) continue;
            const EdgeStretch& stretch = loop.stretches[i];
            const auto start = edges.at(stretch, reaches[i].from), end = edges.at(stretch, reaches[i].to);
            zq_spline* const spline = start && end ? drawn(stretch, reaches[i], surface, edges) : nullptr;
            if (!spline) return false;
            lead(*start);
            add(spline);
            if (!first) first = start;
            last = end;
        }
        if (first) lead(*first);
        return boundary->first != nullptr;
    }

    /// The stretch in the parameters of the surface.
    zq_spline* drawn(const EdgeStretch& stretch, const EdgeReach& reach, const zq_surface& surface,
                     const OffsetEdges& edges) const {
        const Uv middle = edges.at(stretch, std::midpoint(reach.from, reach.to)).value_or(Uv{});
        Point point;
        Vector du, dv;
        zq_eval2_1(middle[0], middle[1], &surface, point.data(), du.data(), dv.data());
        const double speed = std::max({du.length(), dv.length(), 1e-300});
        nurbs::FittedFunction function{.value =
                                           [&](double t, double* out) {
                                               const auto uv = edges.at(stretch, t);
                                               if (uv) std::copy_n(uv->data(), 2, out);
                                               return uv.has_value();
                                           },
                                       .from = reach.from,
                                       .to = reach.to,
                                       .size = 2,
                                       .dim = 2,
                                       .joints = breaksOf(stretch, reach)};
        auto polygon = nurbs::fitFunction(function, 0.1 * m_offset.tolerance / speed);
        return polygon ? nurbs::asSpline(std::move(*polygon)) : nullptr;
    }
    static std::vector<double> breaksOf(const EdgeStretch& stretch, const EdgeReach& reach) {
        std::vector<double> shares;
        for (const double t : stretch.curve.breaks()) {
            const double share = (t - stretch.from) / (stretch.to - stretch.from);
            if (share > reach.from && share < reach.to) shares.push_back(share);
        }
        return shares;
    }

    /// Whole edges that have come to the same place have one common edge. Not all that met do: of three sheets along one line, one goes
    /// its own way.
    void closeEdges(std::vector<ShellPiece>& made) const {
        std::vector<zq_surface*> whole;
        for (const ShellPiece& piece : made)
            if (piece.made.surface && !piece.faces) whole.push_back(piece.made.surface.get());
        if (whole.size() < 2) return;
        int most = 0;
        for (const zq_surface* surface : whole) most = std::max({most, surface->u.spans, surface->v.spans});
        constexpr double kOneEdge = 4;  // tolerances, as each side may be off
        EdgesThatMet(whole, kOneEdge * m_offset.tolerance)
            .close(whole, {.gap = m_offset.tolerance / 10, .angle = 1e-3}, 2 * most);
    }

    // ---- Walls

    void makeWalls(OffsetShell& made, const std::vector<std::vector<EdgeReach>> (&reaches)[2],
                   int count) const {
        std::vector<WallEnd> ends;
        std::vector<OffsetEdges> edges;
        for (int side = 0; side < count; ++side)
            edges.push_back(m_layout.edgesAt(side ? -m_offset.distance : m_offset.distance));
        // The second side is the surface itself where it isn't offset there.
        const PointOnEdge pointOn = [&](EdgeNumber edge, int side, double share, double* point) {
            const EdgeStretch& stretch = m_loops[edge.loop].stretches[edge.stretch];
            const zq_surface* surface = side < count ? made.sides[side][stretch.piece].made.surface.get()
                                                     : m_pieces[stretch.piece].shape.surface.get();
            const EdgeReach reach = side < count ? reaches[side][edge.loop][edge.stretch] : EdgeReach{};
            if (!surface) return false;
            const auto uv = edges[side % count].at(stretch, std::lerp(reach.from, reach.to, share));
            return uv && zq_eval_srf_0((*uv)[0], (*uv)[1], surface, point) == 0;
        };
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; k < m_loops[i].stretches.size(); ++k) {
                const EdgeStretch& stretch = m_loops[i].stretches[k];
                if (stretch.kind != EdgeStretch::Free || reaches[0][i][k].lost ||
                    (count > 1 && reaches[1][i][k].lost))
                    continue;
                if (ZqOwned<zq_surface> wall = wallAlong({i, k}, pointOn))
                    made.walls.push_back(std::move(wall));
                const size_t all = m_loops[i].stretches.size();
                for (const bool isLast : {false, true}) {
                    const size_t beside = (k + (isLast ? 1 : all - 1)) % all;
                    if (m_loops[i].stretches[beside].kind != EdgeStretch::Sharp) continue;
                    WallEnd end{.crease = {i, beside}, .isLast = isLast};
                    for (int side = 0; side < count; ++side) end.reach[side] = reaches[side][i][beside];
                    Uv uv;
                    if (stretch.curve.at(isLast ? stretch.to : stretch.from, uv.data(), end.corner.data()) &&
                        pointOn({i, k}, 0, isLast, end.at[0].data()) &&
                        pointOn({i, k}, 1, isLast, end.at[1].data()))
                        ends.push_back(end);
                }
            }
        made.walls = MS_join_continuing(std::move(made.walls), m_offset.tolerance);
        closeSlits(ends, pointOn, made.walls);
    }

    struct EdgeNumber {
        size_t loop, stretch;
    };
    /// A share of what it is on a side.
    using PointOnEdge = std::function<bool(EdgeNumber edge, int side, double share, double* point)>;

    /// Where a free edge runs into a crease.
    struct WallEnd {
        EdgeNumber crease;
        EdgeReach reach[2] = {};  ///< of the crease, on both sides
        bool isLast;              ///< of its edge
        Point corner = {};
        Point at[2] = {};  ///< on both sides
    };
    /// Free edges that run into a crease at different angles leave it in different places: narrow walls lie between theirs.
    void closeSlits(const std::vector<WallEnd>& ends, const PointOnEdge& pointOn,
                    std::vector<ZqOwned<zq_surface>>& walls) const {
        const auto areTogether = [&](const WallEnd& a, const WallEnd& b) {
            return distance(a.corner, b.corner) <= m_offset.gap;
        };
        for (size_t i = 0; i < ends.size(); ++i)
            for (size_t j = 0; j < i; ++j) {
                if (!areTogether(ends[i], ends[j])) continue;
                // Of several sheets it can't be told which ones go together.
                if (std::ranges::count_if(ends,
                                          [&](const WallEnd& its) { return areTogether(ends[i], its); }) != 2)
                    continue;
                const WallEnd &a = ends[ends[i].isLast ? i : j], &b = ends[ends[i].isLast ? j : i];
                // On one side this wall reaches further, on the other one that: in between they come together.
                auto [onA, onB] = nearestPlaces(a.at, b.at);
                if (distance(onA, onB) <= m_offset.tolerance) onA = onB = onA + (onB - onA) / 2;
                for (const int side : {0, 1})
                    if (ZqOwned<zq_surface> wall = slitWall(a, b, onA, onB, side, pointOn))
                        walls.push_back(std::move(wall));
            }
    }

    /// Of two lines.
    static std::pair<Point, Point> nearestPlaces(const Point (&a)[2], const Point (&b)[2]) {
        const Vector u = a[0] - a[1], v = b[0] - b[1], w = a[1] - b[1];
        const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), det = uu * vv - uv * uv;
        const auto share = [&](double value) { return det > 0 ? std::clamp(value / det, 0., 1.) : 0; };
        return {a[1] + u * share(uv * dot(v, w) - vv * dot(u, w)),
                b[1] + v * share(uu * dot(v, w) - uv * dot(u, w))};
    }

    /// From where both walls come together to the crease of the side.
    ZqOwned<zq_surface> slitWall(const WallEnd& a, const WallEnd& b, const Point& onA, const Point& onB,
                                 int side, const PointOnEdge& pointOn) const {
        const double high = std::max(distance(onA, a.at[side]), distance(onB, b.at[side]));
        // Each may be off by the tolerance, and edges that meet may be as far apart as the gap.
        if (distance(a.at[side], b.at[side]) <= std::max(2 * m_offset.tolerance, m_offset.gap) ||
            high <= m_offset.tolerance)
            return nullptr;
        // The face that reaches further has the crease between them.
        const auto isFurther = [&](const WallEnd& end, const WallEnd& other) {
            constexpr double kSome = 1e-3;
            Point inside;
            return pointOn(end.crease, side, end.isLast ? kSome : 1 - kSome, inside.data()) &&
                   dot(inside - end.at[side], other.at[side] - end.at[side]) > 0;
        };
        const bool isA = isFurther(a, b);
        if (!isA && !isFurther(b, a)) return nullptr;
        const WallEnd &longer = isA ? a : b, &shorter = isA ? b : a;
        const auto onCrease = [&](double share, double* point) {
            return pointOn(longer.crease, side, longer.isLast ? share : 1 - share, point);
        };
        const std::optional<double> reach = shareAt(shorter.at[side], longer.at[side], onCrease);

        const ZqOwned<zq_spline> section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1)),
            line(zq_bs_line_2pt(a.at[side].data(), b.at[side].data()));
        zq_bs_chv_ln01(line.get());
        Sections sections{.section = *section, .at = [&](double t, double* points) {
                              const Point foot = onA + (onB - onA) * t;
                              const Point straight = a.at[side] + (b.at[side] - a.at[side]) * t;
                              std::copy_n(foot.data(), 3, points),
                                  std::copy_n(straight.data(), 3, points + 3);
                              return !reach || onCrease(*reach * (isA ? t : 1 - t), points + 3);
                          }};
        sections.rail = line.get();
        SectionFit wall = fitSections(sections, {.gap = m_offset.tolerance}, 1);
        if (!reach || (wall.surface && wall.deviation <= m_offset.tolerance)) return std::move(wall.surface);
        sections.rail = nullptr;
        // Beyond its own end a crease goes straight on.
        for (const double end : {0., 1.}) {
            const EdgeReach& its = longer.reach[side];
            const double there = (end - its.from) / (its.to - its.from),
                         away = longer.isLast ? there : 1 - there;
            if (away > 0 && away < *reach) sections.joints.push_back(isA ? away / *reach : 1 - away / *reach);
        }
        std::ranges::sort(sections.joints);
        return fitSections(sections, {.gap = m_offset.tolerance}).surface;
    }

    /// How far along a crease, which starts at `from`, a place on it is. None where it ends before that.
    template <class OnCrease>
    static std::optional<double> shareAt(const Point& place, const Point& from, OnCrease onCrease) {
        const Vector way = place - from;
        double before = 0, offBefore = -way.length2(), share = 1e-3;
        constexpr int kMostSteps = 30;
        constexpr double kThere = 1e-9;
        for (int i = 0; i < kMostSteps; ++i) {
            Point at;
            if (!onCrease(share, at.data())) return {};
            const double off = dot(at - place, way);
            if (std::abs(off) <= kThere * way.length2()) return share;
            if (off == offBefore) return {};
            const double next = std::clamp(share - off * (share - before) / (off - offBefore), 0., 1.);
            before = std::exchange(share, next), offBefore = off;
        }
        return {};
    }

    ZqOwned<zq_surface> wallAlong(EdgeNumber edge, const PointOnEdge& pointOn) const {
        const EdgeStretch& stretch = m_loops[edge.loop].stretches[edge.stretch];
        const ZqOwned<zq_spline> section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
        Sections sections{.section = *section, .at = [&](double t, double* points) {
                              return pointOn(edge, 1, t, points) && pointOn(edge, 0, t, points + 3);
                          }};
        sections.joints = breaksOf(stretch, {});
        sections.leavesJointsExactly = true;  // a ball that rounds the wall's edge would rest on a crease
        const ZqOwned<zq_spline> line = lineAlong(stretch);
        sections.rail = line.get();
        return fitSections(sections, {.gap = m_offset.tolerance}).surface;
    }

    /// The surface's own line, over 0 to 1, where the stretch runs along one. Null elsewhere.
    ZqOwned<zq_spline> lineAlong(const EdgeStretch& stretch) const {
        Uv places[3];
        Point point;
        for (const int i : {0, 1, 2})
            if (!stretch.curve.at(std::lerp(stretch.from, stretch.to, i / 2.), places[i].data(),
                                  point.data()))
                return nullptr;
        const auto& [start, middle, end] = places;
        const zq_surface& surface = *m_pieces[stretch.piece].shape.surface;
        for (const int constant : {0, 1}) {
            const int along = 1 - constant;
            if (std::abs(start[constant] - end[constant]) > ZQ_tol_knot ||
                std::abs(start[constant] - middle[constant]) > ZQ_tol_knot ||
                std::abs((start[along] + end[along]) / 2 - middle[along]) > ZQ_tol_knot)
                continue;
            const auto [low, high] = std::minmax(start[along], end[along]);
            const ZqOwned<zq_spline> whole(zq_bs_srf_u_v(constant, start[constant], &surface));
            ZqOwned<zq_spline> part(MC_bs_segment(low, high, whole.get()));
            if (part && end[along] < start[along]) zq_bs_dir_rev(part.get());
            if (part) zq_bs_chv_ln01(part.get());
            return part;
        }
        return nullptr;
    }

    static void move(zq_surface* surface, const Vector& way) {
        if (surface && way.length2() > 0) zq_translate(surface, way.data());
    }

    const std::span<const ShellPart> m_parts;
    const ShellOffset m_offset;
    const ShellLayout m_layout;
    const std::vector<ShellGround>& m_pieces;
    const std::vector<ShellLoop>& m_loops;
};

bool isAllMade(const OffsetShell& shell) {
    return std::ranges::all_of(shell.sides, [](const auto& side) {
        return std::ranges::all_of(side, [](const ShellPiece& piece) { return bool(piece.made.surface); });
    });
}

}  // namespace

/// Where two surfaces all but run on into each other, there may be no telling where their offsets cross. If these come no farther apart than
/// surfaces that hang together may be, they stay where they are.
OffsetShell MS_offset_shell(std::span<const ShellPart> parts, const ShellOffset& offset) {
    OffsetShell made = Shell(parts, offset, offset.tolerance).run();
    if (offset.gap <= offset.tolerance || isAllMade(made)) return made;
    OffsetShell other = Shell(parts, offset, offset.gap).run();
    return isAllMade(other) ? std::move(other) : std::move(made);
}
