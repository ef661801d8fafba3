#include "shapes/offsets/offset_shell.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/curves/segments.h"
#include "shapes/faces.h"
#include "shapes/joints/continuing_surfaces.h"
#include "shapes/joints/edges_that_met.h"
#include "shapes/offsets/shell_edges.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Uv = std::array<double, 2>;

/// One way round a face.
struct Loop {
    int piece;
    std::vector<EdgeStretch> stretches;
};

/// Where a stretch begins and ends on an offset, in its shares. Where the next one doesn't follow, a line leads there.
struct Reach {
    double from = 0, to = 1;
};

struct Piece {
    size_t part;
    SurfacePiece shape;
    ZqOwnedFaces faces;  ///< with boundaries, also where nothing trims it
};

class Shell {
 public:
    Shell(std::span<const ShellPart> parts, const ShellOffset& offset) : m_offset(offset) {
        for (size_t i = 0; i < parts.size(); ++i)
            if (parts[i].surface && nurbs::isSound(parts[i].surface) && parts[i].surface->dim == 3)
                for (SurfacePiece& piece : MS_cut_at_creases(*parts[i].surface, parts[i].faces, offset))
                    m_pieces.push_back({i, std::move(piece), nullptr});
        m_away = placeFarOff();
        for (Piece& piece : m_pieces) {
            move(piece.shape.surface.get(), -m_away);
            layOut(piece);
        }
        findStretches();
    }

    OffsetShell run() {
        OffsetShell made;
        std::vector<std::vector<Reach>> reaches[2];
        const int count = m_offset.isTwoSided ? 2 : 1;
        for (int side = 0; side < count; ++side) {
            const double distance = side ? -m_offset.distance : m_offset.distance;
            const OffsetEdges edges = edgesAt(distance);
            made.sides[side] = offsetSide(distance, edges, reaches[side]);
        }
        if (m_offset.hasWalls) makeWalls(made, reaches, count);
        for (auto& side : made.sides)
            for (ShellPiece& piece : side) {
                TR_setFaceSurface(piece.faces.get(), nullptr);
                move(piece.made.surface.get(), m_away);
            }
        for (const ZqOwned<zq_surface>& wall : made.walls) move(wall.get(), m_away);
        return made;
    }

 private:
    /// Where edges go on beyond a surface, rounding grows: what stands far off the origin comes there first.
    Vector placeFarOff() const {
        qxLinear::Range3d box;
        for (const Piece& piece : m_pieces) {
            const zq_mmbox& its = *zq_box(piece.shape.surface.get());
            box.include(Point(its.min)), box.include(Point(its.max));
        }
        if (m_pieces.empty()) return {};
        const Vector middle(box.min() + (box.max() - box.min()) / 2);
        constexpr double kFar = 10;
        return middle.length() > kFar * distance(box.min(), box.max()) ? middle : Vector();
    }
    static void move(zq_surface* surface, const Vector& way) {
        if (surface && way.length2() > 0) zq_translate(surface, way.data());
    }

    // ---- What hangs together

    static void layOut(Piece& piece) {
        zq_surface* const surface = piece.shape.surface.get();
        if (piece.shape.faces) {
            piece.faces.reset(TR_face_list_copy(piece.shape.faces.get()));
            TR_setFaceSurface(piece.faces.get(), surface);
            return;
        }
        piece.faces.reset(zq_face_srf(surface));
        if (!piece.faces->outer && (piece.faces->outer = zq_bld_srf_bnd(surface, 0)))
            piece.faces->outer->face = piece.faces.get();
    }

    /// The part of an edge that runs beside another one, from its own lower parameter on.
    struct Side {
        double from, to;
        const zq_tedge* beside;
        double besideFrom, besideTo;
    };
    using Sides = std::unordered_map<const zq_tedge*, std::vector<Side>>;

    void findStretches() {
        std::vector<zq_face*> faces;
        std::unordered_map<const zq_face*, int> pieceOf;
        for (size_t i = 0; i < m_pieces.size(); ++i)
            zq_for_ring(m_pieces[i].faces.get(),
                        [&](zq_face* face) { faces.push_back(face), pieceOf[face] = static_cast<int>(i); });
        const std::vector<nurbs::EdgeJoint> joints = nurbs::edgesTogether(faces, m_offset.gap);
        const auto pieceAt = [&](const zq_tedge* edge) { return pieceOf.at(edge->boundary->face); };
        turnAlike(joints, pieceAt);

        Sides sides;
        for (const nurbs::EdgeJoint& joint : joints)
            for (const int i : {0, 1}) {
                Side side{joint.from[i], joint.to[i], joint.edges[1 - i], joint.from[1 - i], joint.to[1 - i]};
                if (side.from > side.to)
                    std::swap(side.from, side.to), std::swap(side.besideFrom, side.besideTo);
                sides[joint.edges[i]].push_back(side);
            }
        for (size_t i = 0; i < m_pieces.size(); ++i)
            zq_for_ring(m_pieces[i].faces.get(), [&](const zq_face* face) {
                zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
                    Loop loop{static_cast<int>(i), {}};
                    zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
                        addStretches(*edge, sides[edge], pieceAt, loop);
                    });
                    m_loops.push_back(std::move(loop));
                });
            });
    }

    /// Normals go on from surface to surface on one side.
    template <class PieceAt>
    void turnAlike(const std::vector<nurbs::EdgeJoint>& joints, PieceAt pieceAt) {
        m_isTurned.assign(m_pieces.size(), 0);
        std::vector<std::vector<std::pair<int, bool>>> beside(m_pieces.size());
        for (const nurbs::EdgeJoint& joint : joints) {
            const int a = pieceAt(joint.edges[0]), b = pieceAt(joint.edges[1]);
            beside[a].emplace_back(b, !joint.runsAgainst()), beside[b].emplace_back(a, !joint.runsAgainst());
        }
        std::vector<char> isKnown(m_pieces.size());
        for (size_t first = 0; first < m_pieces.size(); ++first) {
            std::vector<int> next;
            if (!isKnown[first]) next.push_back(static_cast<int>(first)), isKnown[first] = 1;
            while (!next.empty()) {
                const int piece = next.back();
                next.pop_back();
                for (const auto& [other, isOther] : beside[piece])
                    if (!std::exchange(isKnown[other], 1)) {
                        m_isTurned[other] = m_isTurned[piece] != char(isOther);
                        next.push_back(other);
                    }
            }
        }
    }

    OffsetEdges edgesAt(double distance) const {
        std::vector<const zq_surface*> surfaces;
        for (const Piece& piece : m_pieces) surfaces.push_back(piece.shape.surface.get());
        return OffsetEdges(surfaces, m_isTurned, distance);
    }

    /// In the order of the loop, cut where another neighbour begins and at corners.
    template <class PieceAt>
    void addStretches(const zq_tedge& edge, std::vector<Side>& sides, PieceAt pieceAt, Loop& loop) {
        const nurbs::TrimCurve curve(&edge);
        if (!curve) return;
        std::ranges::sort(sides, {}, &Side::from);
        const double least = 1e-6 * (curve.end() - curve.start());
        const auto add = [&](double from, double to, const Side* side) {
            if (to - from <= least) return;
            EdgeStretch stretch;
            stretch.piece = loop.piece, stretch.curve = curve;
            stretch.from = from, stretch.to = to;
            if (edge.twin) stretch.kind = EdgeStretch::Smooth;
            if (zq_q_te_sing(&edge)) stretch.kind = EdgeStretch::Pole;
            if (side) {
                const auto there = [&](double t) {
                    return std::lerp(side->besideFrom, side->besideTo,
                                     (t - side->from) / (side->to - side->from));
                };
                stretch.other = pieceAt(side->beside), stretch.beside = nurbs::TrimCurve(side->beside);
                stretch.besideFrom = there(from), stretch.besideTo = there(to);
                stretch.kind = kindOf(stretch);
            }
            loop.stretches.push_back(std::move(stretch));
        };
        std::vector<double> cuts = cornersOf(curve);
        const auto addUpTo = [&](double from, double to, const Side* side) {
            for (const double cut : cuts)
                if (cut > from + least && cut < to - least) add(std::exchange(from, cut), cut, side);
            add(from, to, side);
        };
        double done = curve.start();
        for (const Side& side : sides) {
            addUpTo(done, side.from, nullptr);
            addUpTo(std::max(done, side.from), side.to, &side);
            done = std::max(done, side.to);
        }
        addUpTo(done, curve.end(), nullptr);
    }

    static std::vector<double> cornersOf(const nurbs::TrimCurve& curve) {
        constexpr double kCorner = 1e-3;  // radians
        std::vector<double> corners;
        for (const double t : curve.breaks()) {
            double uv[2];
            Point point;
            Vector before, behind;
            if (t <= curve.start() || t >= curve.end() ||
                !curve.at(t, uv, point.data(), nullptr, before.data(), nurbs::Side::Left) ||
                !curve.at(t, uv, point.data(), nullptr, behind.data()))
                continue;
            if (before.normalize() && behind.normalize() && (before - behind).length() > kCorner)
                corners.push_back(t);
        }
        return corners;
    }

    /// How far the offsets would lie apart if their edges stayed where they are decides.
    EdgeStretch::Kind kindOf(const EdgeStretch& stretch) const {
        constexpr int kPlaces = 8;
        constexpr double kKnife = 0.1;  // sheets that all but turn back would meet far away
        double most = 0;
        for (int i = 0; i <= kPlaces; ++i) {
            const double share = double(i) / kPlaces;
            Vector a, b;
            if (!normalAt(stretch.piece, stretch.curve, std::lerp(stretch.from, stretch.to, share), a) ||
                !normalAt(stretch.other, stretch.beside,
                          std::lerp(stretch.besideFrom, stretch.besideTo, share), b))
                continue;
            if (1 + dot(a, b) < kKnife) return EdgeStretch::Free;
            most = std::max(most, (a - b).length());
        }
        return most * std::abs(m_offset.distance) > m_offset.tolerance ? EdgeStretch::Sharp
                                                                       : EdgeStretch::Smooth;
    }
    bool normalAt(int piece, const nurbs::TrimCurve& curve, double t, Vector& normal) const {
        double uv[2];
        Point point;
        if (!curve.at(t, uv, point.data()) ||
            zq_eval2_0normal(uv[0], uv[1], m_pieces[piece].shape.surface.get(), point.data(),
                             normal.data()) != 0)
            return false;
        if (m_isTurned[piece]) normal = -normal;
        return true;
    }

    // ---- One side

    std::vector<ShellPiece> offsetSide(double distance, const OffsetEdges& edges,
                                       std::vector<std::vector<Reach>>& reaches) const {
        for (const Loop& loop : m_loops) reaches.push_back(reachesOf(loop, edges));
        std::vector<ShellPiece> made(m_pieces.size());
        qxUtil::parallelFor(m_pieces.size(), 1, [&](size_t i) {
            const Piece& piece = m_pieces[i];
            made[i].part = piece.part;
            SurfaceOffset how = m_offset;
            how.distance = m_isTurned[i] ? -distance : distance;
            const bool isMoved = std::ranges::any_of(
                m_loops, [&](const Loop& loop) { return loop.piece == int(i) && hasSharp(loop); });
            if (isMoved) {
                offsetMoved(int(i), how, edges, reaches, made[i]);
                return;
            }
            made[i].made = MS_offset_surface_fit(*piece.shape.surface, how);
            if (piece.shape.faces) made[i].faces.reset(TR_face_list_copy(piece.shape.faces.get()));
        });
        closeEdges(made);
        return made;
    }

    static bool hasSharp(const Loop& loop) {
        return std::ranges::any_of(loop.stretches,
                                   [](const EdgeStretch& s) { return s.kind == EdgeStretch::Sharp; });
    }

    static std::vector<Reach> reachesOf(const Loop& loop, const OffsetEdges& edges) {
        const size_t count = loop.stretches.size();
        std::vector<Reach> reaches(count);
        for (size_t i = 0; i < count; ++i) {
            const size_t next = (i + 1) % count;
            const EdgeStretch &before = loop.stretches[i], &behind = loop.stretches[next];
            if (before.kind != EdgeStretch::Sharp && behind.kind != EdgeStretch::Sharp) continue;
            if (const auto corner = cornerBetween(edges, before, behind))
                reaches[i].to = corner->first, reaches[next].from = corner->second;
        }
        return reaches;
    }

    /// Its edges run elsewhere than the surface's, perhaps beyond its ends.
    void offsetMoved(int number, const SurfaceOffset& how, const OffsetEdges& edges,
                     const std::vector<std::vector<Reach>>& reaches, ShellPiece& made) const {
        const Piece& piece = m_pieces[number];
        double from[2] = {HUGE_VAL, HUGE_VAL}, to[2] = {-HUGE_VAL, -HUGE_VAL};
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            for (size_t k = 0; k < reaches[i].size(); ++k) {
                const Reach& reach = reaches[i][k];
                if (!(reach.from < reach.to)) {  // neighbours have come together over it
                    made.made.status = OffsetSurface::Folded;
                    return;
                }
                constexpr int kPlaces = 16;
                for (int j = 0; j <= kPlaces; ++j) {
                    const auto uv = edges.at(m_loops[i].stretches[k],
                                             std::lerp(reach.from, reach.to, double(j) / kPlaces));
                    if (!uv) return;
                    for (const int c : {0, 1})
                        from[c] = std::min(from[c], (*uv)[c]), to[c] = std::max(to[c], (*uv)[c]);
                }
            }
        }
        ZqOwned<zq_surface> ground(zq_srf_copy(piece.shape.surface.get()));
        const bool isWhole = !piece.shape.faces && isBox(number, edges, reaches, from, to);
        fitDomain(*ground, from, to, isWhole);
        made.made = MS_offset_surface_fit(*ground, how);
        if (!made.made.surface || isWhole) return;
        made.faces = movedFaces(number, *made.made.surface, edges, reaches);
        if (!made.faces) made.made = {};
    }

    /// Each edge still runs along one side of a box in the parameters: nothing has to be trimmed.
    bool isBox(int number, const OffsetEdges& edges, const std::vector<std::vector<Reach>>& reaches,
               const double* from, const double* to) const {
        constexpr double kOn = 1e-6;
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            for (size_t k = 0; k < reaches[i].size(); ++k) {
                bool isOn[4] = {true, true, true, true};
                for (const double share : {0., 0.2, 0.5, 0.7, 1.}) {
                    const auto uv = edges.at(m_loops[i].stretches[k],
                                             std::lerp(reaches[i][k].from, reaches[i][k].to, share));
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
    static void fitDomain(zq_surface& surface, const double* from, const double* to, bool isWhole) {
        for (const bool v : {false, true}) {
            const zq_surface::Direction& d = nurbs::directionOf(surface, v);
            const double length = d.end() - d.start(), slack = ZQ_tol_knot * length;
            if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED) continue;
            if (from[v] < d.start() - slack) (v ? zq_srf_xtd_v_left : zq_srf_xtd_u_left)(&surface, from[v]);
            if (to[v] > d.end() + slack) (v ? zq_srf_xtd_v_right : zq_srf_xtd_u_right)(&surface, to[v]);
            if (isWhole && (from[v] > d.start() + slack || to[v] < d.end() - slack))
                nurbs::partIn(surface, v, from[v], to[v]);
        }
    }

    ZqOwnedFaces movedFaces(int number, const zq_surface& surface, const OffsetEdges& edges,
                            const std::vector<std::vector<Reach>>& reaches) const {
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

    bool addEdges(zq_boundary* boundary, const Loop& loop, const std::vector<Reach>& reaches,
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
    zq_spline* drawn(const EdgeStretch& stretch, const Reach& reach, const zq_surface& surface,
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
    static std::vector<double> breaksOf(const EdgeStretch& stretch, const Reach& reach) {
        std::vector<double> shares;
        for (const double t : stretch.curve.breaks()) {
            const double share = (t - stretch.from) / (stretch.to - stretch.from);
            if (share > reach.from && share < reach.to) shares.push_back(share);
        }
        return shares;
    }

    /// Whole edges that met have one common edge.
    void closeEdges(std::vector<ShellPiece>& made) const {
        std::vector<zq_surface*> before, after;
        for (size_t i = 0; i < m_pieces.size(); ++i) {
            if (m_pieces[i].shape.faces || made[i].faces || !made[i].made.surface) continue;
            before.push_back(m_pieces[i].shape.surface.get()), after.push_back(made[i].made.surface.get());
        }
        if (after.size() < 2) return;
        int most = 0;
        for (const zq_surface* surface : after) most = std::max({most, surface->u.spans, surface->v.spans});
        EdgesThatMet(before).close(after, {.gap = m_offset.tolerance / 10, .angle = 1e-3}, 2 * most);
    }

    // ---- Walls

    void makeWalls(OffsetShell& made, const std::vector<std::vector<Reach>> (&reaches)[2], int count) const {
        std::vector<OffsetEdges> edges;
        for (int side = 0; side < count; ++side)
            edges.push_back(edgesAt(side ? -m_offset.distance : m_offset.distance));
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; k < m_loops[i].stretches.size(); ++k) {
                const EdgeStretch& stretch = m_loops[i].stretches[k];
                if (stretch.kind != EdgeStretch::Free) continue;
                const auto pointOn = [&](int side, double share, double* point) {
                    const zq_surface* surface = side < count
                                                    ? made.sides[side][stretch.piece].made.surface.get()
                                                    : m_pieces[stretch.piece].shape.surface.get();
                    const Reach reach = side < count ? reaches[side][i][k] : Reach{};
                    if (!surface) return false;
                    const auto uv = edges[side % count].at(stretch, std::lerp(reach.from, reach.to, share));
                    return uv && zq_eval_srf_0((*uv)[0], (*uv)[1], surface, point) == 0;
                };
                if (ZqOwned<zq_surface> wall = wallAlong(stretch, pointOn))
                    made.walls.push_back(std::move(wall));
            }
        made.walls = MS_join_continuing(std::move(made.walls), m_offset.tolerance);
    }

    template <class PointOn>
    ZqOwned<zq_surface> wallAlong(const EdgeStretch& stretch, PointOn pointOn) const {
        const ZqOwned<zq_spline> section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
        Sections sections{.section = *section, .at = [&](double t, double* points) {
                              return pointOn(1, t, points) && pointOn(0, t, points + 3);
                          }};
        sections.joints = breaksOf(stretch, {});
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

    const ShellOffset m_offset;
    Vector m_away;
    std::vector<Piece> m_pieces;
    std::vector<char> m_isTurned;
    std::vector<Loop> m_loops;  ///< in the order of pieces, faces and boundaries
};

}  // namespace

OffsetShell MS_offset_shell(std::span<const ShellPart> parts, const ShellOffset& offset) {
    return Shell(parts, offset).run();
}
