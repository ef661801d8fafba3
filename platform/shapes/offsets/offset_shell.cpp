/*
 * Builds the offsets of a set of surfaces on one or both sides, with walls where asked for, and
 * judges whether the result holds together. MS_offset_shell makes one or more attempts, each a
 * Shell with its own layout, and settles on one by its faults. An attempt works out how far edges
 * reach, makes the pieces of a side in parallel, then does what needs neighbours: refusing,
 * closing edges and measuring. Walls and overlaps come next, while everything still lies where the
 * layout put it; the test for closedness comes last, after the move back.
 */
#include "shapes/offsets/offset_shell.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>

#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/faces.h"
#include "shapes/offsets/shell_layout.h"
#include "shapes/offsets/shell_overlaps.h"
#include "shapes/offsets/shell_walls.h"
#include "shapes/patchworks/edges_that_met.h"
#include "shapes/regions/bounded_faces.h"
#include "shapes/sweeps/skin.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Uv = std::array<double, 2>;

// A side that wasn't asked for has no pieces and counts as made.
bool isAllMade(const OffsetShell& shell) {
    return std::ranges::all_of(shell.sides, [](const auto& side) {
        return std::ranges::all_of(
            side, [](const ShellPiece& piece) { return piece.made.status == OffsetSurface::Made; });
    });
}

/// A side of it is one point.
bool hasTip(const zq_surface& surface) {
    const auto isPoint = [&](bool v, double at) {
        const ZqOwned<zq_spline> side(zq_bs_srf_u_v(v, at, &surface));
        return side && MO_is_point(*side);
    };
    return std::ranges::any_of(std::array{false, true}, [&](bool v) {
        const zq_surface::Direction& d = nurbs::directionOf(surface, v);
        return isPoint(v, d.start()) || isPoint(v, d.end());
    });
}

/// What users get who join the walls with what is on both sides of them.
bool isClosed(std::span<const ShellPart> parts, const ShellOffset& offset, const OffsetShell& made) {
    std::vector<zq_face*> faces;
    const auto add = [&](const zq_surface* surface, const zq_face* trimmed) {
        zq_face* ring = trimmed ? TR_face_list_copy(const_cast<zq_face*>(trimmed)) : zq_face_srf(surface);
        TR_setFaceSurface(ring, const_cast<zq_surface*>(surface));
        for (zq_face* face : zq_ring_members<zq_face>(ring)) faces.push_back(face);
    };
    // With offsets on two sides the surfaces themselves lie inside the body, and would hang in it
    // as extra sheets.
    for (const ShellPart& part : parts)
        if (part.surface && !offset.isTwoSided) add(part.surface, part.faces);
    for (const auto& side : made.sides)
        for (const ShellPiece& piece : side)
            if (piece.made.surface) add(piece.made.surface.get(), piece.faces.get());
    for (const ShellWall& wall : made.walls) add(wall.surface.get(), nullptr);
    // Either edge may be off by the tolerance, and leap by it at a seam. Both sides of a thin sheet don't meet.
    constexpr double kTolerances = 3, kOfThickness = 0.25;
    // With a tolerance of 0.01, a gap of 0.02 and a distance of 1, edges may be 0.03 apart; at a
    // distance of 0.04 the thickness holds that to 0.01.
    const double apart = std::min(std::max(kTolerances * offset.tolerance, offset.gap),
                                  kOfThickness * std::abs(offset.distance));
    return std::ranges::all_of(nurbs::stitched(faces, apart),
                               [](const auto& shell) { return shell->closed; });
}

/// Nothing is wrong with it.
bool isWhole(const OffsetShell& made, const ShellOffset& offset) {
    // Deviations are read from the first side alone: callers pass shells made for one side, or
    // those of inHalves, which has judged the second side already and put the answer into isOpen.
    return isAllMade(made) && !made.isOpen && !made.overlaps &&
           std::ranges::all_of(made.sides[0], [&](const ShellPiece& piece) {
               return piece.made.deviation <= std::max(offset.gap, offset.tolerance);
           });
}

// One attempt at a shell with one choice of layout. Constructing it settles the pieces, the loops
// and whether planes or spent rounds come into it, so that a caller can ask for these before run.
// Nothing in it changes afterwards; results go into the OffsetShell that run returns.
class Shell {
 public:
    Shell(std::span<const ShellPart> parts, const ShellOffset& offset, double mostApart, bool onPlanes,
          bool spendsRounds = false)
        : m_parts(parts),
          m_offset(offset),
          m_layout(parts, offset, mostApart, onPlanes, spendsRounds),
          m_pieces(m_layout.pieces()),
          m_loops(m_layout.loops()) {}

    bool hasPlanes() const { return m_layout.hasPlanes(); }
    bool hasSpent() const { return m_layout.hasSpent(); }
    OffsetShell run() {
        OffsetShell made;
        // Parts start with their own direction, which stays for those without a piece; the
        // layout's then replaces it, as the offsets are made with that one.
        for (const ShellPart& part : m_parts) made.areTurned.push_back(part.isTurned);
        for (size_t i = 0; i < m_pieces.size(); ++i) made.areTurned[m_pieces[i].part] = m_layout.isTurned(i);
        std::array<ShellReaches, 2> reaches;
        const int count = m_offset.isTwoSided ? 2 : 1;
        for (int side = 0; side < count; ++side) {
            const double distance = side ? -m_offset.distance : m_offset.distance;
            const OffsetEdges edges = m_layout.edgesAt(distance);
            made.sides[side] = offsetSide(distance, edges, reaches[side]);
            // With walls, or on a body without free edges, isClosed below looks for open tips;
            // otherwise their width has to be measured here.
            if (!m_offset.hasWalls && hasFreeEdge()) measureTips(made.sides[side], distance, edges);
        }
        if (m_offset.hasWalls) made.walls = MS_shell_walls(m_layout, m_offset, made.sides, reaches);
        made.isOfBody = !hasFreeEdge();
        const bool encloses = (m_offset.hasWalls || made.isOfBody) && m_offset.distance != 0;
        made.overlaps = encloses && isAllMade(made) && MS_shell_overlaps(m_layout, m_offset, made.sides);
        for (auto& side : made.sides)
            for (ShellPiece& piece : side) {
                // Faces go out without their surface, which the piece holds on its own; isClosed
                // sets it again on copies.
                TR_setFaceSurface(piece.faces.get(), nullptr);
                move(piece.made.surface.get(), m_layout.away());
            }
        for (ShellWall& wall : made.walls) {
            move(wall.surface.get(), m_layout.away());
            for (ShellWall::Foot& foot : wall.feet) foot.place += m_layout.away();
        }
        // Where all runs on smoothly each edge stays above its own, but at a tip, where normals turn.
        const bool mayOpen = std::ranges::any_of(m_loops, &ShellLoop::hasSharp) ||
                             std::ranges::any_of(m_pieces, [](const ShellGround& piece) {
                                 return hasTip(*piece.shape.surface);
                             });
        // Has to follow the move, since it stitches the result to m_parts, which lie where the
        // caller has them. Where a piece is missing isOpen stays false, so it means something only
        // together with isAllMade, as in faultsOf.
        made.isOpen = encloses && mayOpen && isAllMade(made) && !isClosed(m_parts, m_offset, made);
        return made;
    }

 private:
    bool hasFreeEdge() const {
        return std::ranges::any_of(m_loops, [](const ShellLoop& loop) {
            return std::ranges::any_of(
                loop.stretches, [](const EdgeStretch& stretch) { return stretch.kind == EdgeStretch::Free; });
        });
    }

    // ---- One side

    /// Neighbours may be off in different directions, and together by no more than the tolerance. Slight creases may be too much for half
    /// of it.
    OffsetSurface fitted(int piece, const zq_surface& surface, const SurfaceOffset& how,
                         std::span<const OffsetPole> poles) const {
        const bool hasNeighbour = std::ranges::any_of(m_loops, [=](const ShellLoop& loop) {
            return loop.piece == piece &&
                   std::ranges::any_of(loop.stretches, [](const EdgeStretch& its) { return its.other >= 0; });
        });
        if (hasNeighbour) {
            SurfaceOffset nearer = how;
            nearer.tolerance /= 2;
            // Half of 0.01 on both sides of an edge adds up to no more than 0.01. Where no surface
            // comes of that, the full tolerance is tried and its status counts.
            if (OffsetSurface made = MS_offset_surface_fit(surface, nearer, poles); made.surface) return made;
        }
        return MS_offset_surface_fit(surface, how, poles);
    }

    std::vector<ShellPiece> offsetSide(double distance, const OffsetEdges& edges,
                                       ShellReaches& reaches) const {
        // Pieces are made first, one by one; what concerns several of them follows. Refusing has
        // to come before closeEdges and measureCorners, as these pass over pieces whose surface
        // was dropped.
        reaches = reachesOf(m_loops, edges, m_offset.gap);
        std::vector<ShellPiece> made(m_pieces.size());
        // Each task writes its own made[i] and only reads the rest, so the reaches have to be
        // complete before the first one starts.
        qxUtil::parallelFor(m_pieces.size(), 1, [&](size_t i) {
            const ShellGround& piece = m_pieces[i];
            made[i].part = piece.part;
            // Made, but without a surface: isAllMade takes it as a success, and later steps pass
            // over it.
            if (m_layout.isSpent(i)) {
                made[i].made.status = OffsetSurface::Made;
                return;
            }
            SurfaceOffset how = m_offset;
            // A turned piece has its normal against the shell's, so a distance of 2 is -2 for it.
            how.distance = m_layout.isTurned(i) ? -distance : distance;
            // At a sharp crease an edge goes to where two offsets cross, and some edges lead on to
            // a tip beyond the surface. Such pieces need new bounds; the others keep their own
            // trims.
            const bool isMoved = std::ranges::any_of(m_loops, [&](const ShellLoop& loop) {
                return loop.piece == int(i) &&
                       std::ranges::any_of(loop.stretches, [&](const EdgeStretch& its) {
                           return its.kind == EdgeStretch::Sharp || edges.tipBeyond(its);
                       });
            });
            if (isMoved) {
                offsetMoved(int(i), how, edges, reaches, made[i]);
                return;
            }
            std::vector<OffsetPole> poles(edges.polesOf(int(i)).begin(), edges.polesOf(int(i)).end());
            std::erase_if(poles, &OffsetPole::isBeyond);  // trims have taken their place away
            SurfacePiece left = MS_between_poles(*piece.shape.surface, piece.shape.faces.get(), poles);
            if (left.surface)
                made[i].made = fitted(int(i), *left.surface, how, poles);
            else
                made[i].made.status = OffsetSurface::Folded;
            made[i].faces = std::move(left.faces);
        });
        refuseNothing(made);
        closeEdges(made);
        for (size_t i = 0; i < m_loops.size(); ++i) {
            double& deviation = made[m_loops[i].piece].made.deviation;
            for (const EdgeReach& reach : reaches[i]) deviation = std::max(deviation, reach.parted);
            for (const EdgeStretch& stretch : m_loops[i].stretches)
                deviation = std::max(deviation, stretch.apart);
            // Both offsets of a point on an edge lie at the distance from it, so they can't be
            // farther apart than twice that. This stands for the worst case.
            if (m_loops[i].comesApart()) deviation = 2 * std::abs(distance);
        }
        measureCorners(made, edges, reaches);
        return made;
    }

    /// Of each body something has to be left.
    void refuseNothing(std::vector<ShellPiece>& made) const {
        qx::Groups<> bodies(made.size());
        for (const ShellLoop& loop : m_loops)
            for (const EdgeStretch& stretch : loop.stretches)
                if (stretch.other >= 0) bodies.join(stretch.piece, stretch.other);
        const bool isAllLeft =
            std::ranges::all_of(made, [](const ShellPiece& its) { return bool(its.made.surface); });
        std::vector<char> isLeft(made.size());
        // One surface that others don't cover is enough for a whole body; once it is found, the
        // rest of that body isn't tested. Where no piece lacks its surface the test is left out
        // altogether.
        for (size_t i = 0; i < made.size(); ++i)
            if (char& its = isLeft[bodies.of(int32_t(i))]; !its && made[i].made.surface)
                its = isAllLeft || !MS_is_covered(m_layout, made, i, 2 * m_offset.tolerance);
        for (size_t i = 0; i < made.size(); ++i) {
            ShellPiece& its = made[i];
            // Spent pieces keep their status. Pieces that were made as nothing are refused as
            // well, if no other piece of their body is left.
            if (its.made.status != OffsetSurface::Made || m_layout.isSpent(i) ||
                isLeft[bodies.of(int32_t(i))])
                continue;
            its.made = {}, its.made.status = OffsetSurface::Folded;
            its.faces.reset();
        }
    }

    /// Nothing else tells where sheets that enclose nothing have come apart.
    void measureTips(std::vector<ShellPiece>& made, double distance, const OffsetEdges& edges) const {
        for (size_t i = 0; i < made.size(); ++i) {
            if (!made[i].made.surface) continue;
            const double width =
                MS_widest_open_tip(m_pieces[i].shape, m_layout.isTurned(i) ? -distance : distance,
                                   m_offset.tolerance, edges.polesOf(int(i)));
            made[i].made.deviation = std::max(made[i].made.deviation, width);
        }
    }

    /// Where more than three creases end, as at the tip of an oblong pyramid, the offsets needn't meet in one point again.
    void measureCorners(std::vector<ShellPiece>& made, const OffsetEdges& edges,
                        const ShellReaches& reaches) const {
        // Where two sharp edges of a loop follow each other: the place of their corner on the
        // surface, and that on the piece's offset.
        struct Corner {
            int piece;
            Point before, at;
        };
        std::vector<Corner> corners;
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; k < reaches[i].size(); ++k) {
                const EdgeStretch &its = m_loops[i].stretches[k],
                                  &next = m_loops[i].stretches[(k + 1) % reaches[i].size()];
                if (its.kind != EdgeStretch::Sharp || next.kind != EdgeStretch::Sharp) continue;
                const double begin = reaches[i][(k + 1) % reaches[i].size()].from;
                if (runsOn(edges, its, reaches[i][k].to, next, begin)) continue;  // it may lie anywhere along
                Corner corner{its.piece, {}, {}};
                double uv[2];
                const zq_surface* const surface = made[its.piece].made.surface.get();
                const auto there = surface ? edges.at(its, reaches[i][k].to) : std::nullopt;
                if (there && its.curve.at(its.to, uv, corner.before.data()) &&
                    zq_eval_srf_0((*there)[0], (*there)[1], surface, corner.at.data()) == 0)
                    corners.push_back(corner);
            }
        // Corners that were in one place differ by no more than the gap in their first coordinate
        // too. Sorted by it, the inner loop below can stop at the first one that is farther off,
        // without comparing all pairs.
        std::ranges::sort(corners, {}, [](const Corner& corner) { return corner.before[0]; });
        for (size_t i = 0; i < corners.size(); ++i)
            for (size_t j = i; j > 0 && corners[i].before[0] - corners[j - 1].before[0] <= m_offset.gap;
                 --j) {
                const Corner &a = corners[i], &b = corners[j - 1];
                const double apart = qxLinear::distance(a.at, b.at);
                // Both offsets may be off by the tolerance: with 0.01, corners 0.015 apart still
                // count as one, while at 0.05 both pieces are told that width.
                if (qxLinear::distance(a.before, b.before) > m_offset.gap || apart <= 2 * m_offset.tolerance)
                    continue;
                for (const int piece : {a.piece, b.piece})
                    made[piece].made.deviation = std::max(made[piece].made.deviation, apart);
            }
    }

    /// Its edges run elsewhere than the surface's, perhaps beyond its ends.
    void offsetMoved(int number, const SurfaceOffset& how, const OffsetEdges& edges,
                     const ShellReaches& reaches, ShellPiece& made) const {
        // Collects where the edges have gone into a box, extends or cuts the surface to suit it,
        // offsets that, and draws new trims unless the edges run along the box itself. Where the
        // box can't be had, made keeps the status it came with.
        const ShellGround& piece = m_pieces[number];
        UvBox box;
        constexpr double kRounding = 1e-9;
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            // An edge whose ends have moved in from 0 and 1 to 0.6 and 0.4 has passed itself. The
            // negated test also catches a width that isn't a number.
            if (std::ranges::any_of(reaches[i], [](const EdgeReach& reach) {
                    return !reach.isLost && !(reach.to - reach.from > kRounding);
                })) {
                made.made.status = OffsetSurface::Folded;  // neighbours have come together over it
                return;
            }
            if (!box.include(m_loops[i], reaches[i], edges)) return;
        }
        for (const bool v : {false, true}) {
            const zq_surface::Direction& d = nurbs::directionOf(*piece.shape.surface, v);
            // Folded on two sides is what sends MS_offset_shell on to inHalves. There isTwoSided
            // is off, and a piece that comes to nothing counts as made.
            if (box.to[v] - box.from[v] > kRounding * (d.end() - d.start())) continue;
            // Its neighbours just meet, as in a rib of twice the distance: it is made as nothing. On two sides, each is made for itself.
            made.made.status = m_offset.isTwoSided ? OffsetSurface::Folded : OffsetSurface::Made;
            return;
        }
        const bool isWhole = !piece.shape.faces && isBox(number, edges, reaches, box);
        const std::span<const OffsetPole> poles = edges.polesOf(number);
        // Comes after isBox, which compares the edges with the box they span, and before
        // groundFor, so that the ground of a whole piece ends at its poles.
        box.endAt(poles);
        const ZqOwned<zq_surface> ground = groundFor(piece, box, isWhole);
        if (isWhole) {
            made.made = fitted(number, *ground, how, poles);
            return;
        }
        made.made = fitted(number, *MS_between_poles(*ground, nullptr, poles).surface, how, poles);
        if (!made.made.surface) return;
        // Trims are drawn on the finished offset, as their tolerance depends on how fast it runs.
        // Then what lies beyond the poles is taken off them.
        made.faces = movedFaces(number, *made.made.surface, edges, reaches);
        if (made.faces) made.faces = MS_between_poles(*ground, made.faces.get(), poles).faces;
        if (!made.faces) made.made = {};
    }

    /// Each edge still runs along one side of a box in the parameters: nothing has to be trimmed.
    bool isBox(int number, const OffsetEdges& edges, const ShellReaches& reaches, const UvBox& box) const {
        const auto& [from, to] = box;
        constexpr double kOn = 1e-6;
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (m_loops[i].piece != number) continue;
            for (size_t k = 0; k < reaches[i].size(); ++k) {
                if (reaches[i][k].isLost) continue;
                // Low u, low v, high u and high v. A side is struck off at the first sample that
                // leaves it: a diagonal that starts on low u has lost that at 0.2. One side has to
                // outlast all five samples.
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
            // With an own range of 0 to 1 and edges from -0.2 to 0.8, a whole piece gets exactly
            // these. A trimmed one gets -0.2 to 1, and its trims do the rest.
            const double from = isWhole ? box.from[v] : std::min(box.from[v], own.start()),
                         to = isWhole ? box.to[v] : std::max(box.to[v], own.end());
            // Extending comes first, as partIn can only keep what is there. Differences within the
            // slack are left alone, so that no tiny spans come of rounding.
            if (from < d.start() - slack) (v ? zq_srf_xtd_v_left : zq_srf_xtd_u_left)(surface.get(), from);
            if (to > d.end() + slack) (v ? zq_srf_xtd_v_right : zq_srf_xtd_u_right)(surface.get(), to);
            if (from > d.start() + slack || to < d.end() - slack) nurbs::partIn(*surface, v, from, to);
        }
        return surface;
    }

    ZqOwnedFaces movedFaces(int number, const zq_surface& surface, const OffsetEdges& edges,
                            const ShellReaches& reaches) const {
        zq_face* ring = nullptr;
        // Loops are taken in step with the boundaries of the faces, so those of one piece have to
        // follow one another in the same order. The search below ends because offsetMoved is
        // called only for pieces that have a loop.
        size_t next = 0;
        while (m_loops[next].piece != number) ++next;
        bool areMade = true;
        zq_for_ring(m_pieces[number].faces.get(), [&](const zq_face* old) {
            // Holes are boundaries in the same ring, so the one that encloses them is looked up
            // and not taken from its place in it.
            const zq_boundary* const outline = zq_outermost(old);
            ZqOwnedFaces face(zq_face_srf(&surface));
            zq_for_ring(old->outer, [&](const zq_boundary* oldBoundary) {
                zq_boundary* const boundary = zq_bld_bnd(nullptr, nullptr, face.get(), 0);
                if (oldBoundary == outline) face->outer = boundary;
                areMade &= addEdges(boundary, m_loops[next], reaches[next], surface, edges);
                ++next;
            });
            if (areMade) face = besideHoles(std::move(face), m_offset.tolerance);
            zq_face* its = face.release();
            zq_empty_ring(its, [&](zq_face* each) { zq_join_ring(ring, each); });
        });
        // Takes over the ring before the early return, so that the faces of a failed attempt are
        // freed.
        ZqOwnedFaces faces(ring);
        if (!areMade) return nullptr;
        return faces;
    }

    // Chains the stretches into one closed boundary in the parameters. False gives up the whole
    // piece: an edge couldn't be drawn, or all of them were lost.
    bool addEdges(zq_boundary* boundary, const ShellLoop& loop, const std::vector<EdgeReach>& reaches,
                  const zq_surface& surface, const OffsetEdges& edges) const {
        std::optional<Uv> first, last;
        const auto add = [&](zq_spline* spline) {
            zq_bld_te(nullptr, nullptr, boundary, nullptr, 0, 0, 0, 0, zq_crv_bs(spline), ZQ_tol_knot);
        };
        // Where a stretch is lost, or ends don't quite meet, a straight line bridges what is wider
        // than the knot tolerance.
        const auto lead = [&](const Uv& to) {
            if (last && std::hypot(to[0] - (*last)[0], to[1] - (*last)[1]) > ZQ_tol_knot)
                add(zq_bs_line_2pt(last->data(), to.data(), 2));
        };
        for (size_t i = 0; i < loop.stretches.size(); ++i) {
            if (reaches[i].isLost) continue;
            const EdgeStretch& stretch = loop.stretches[i];
            const auto start = edges.at(stretch, reaches[i].from), end = edges.at(stretch, reaches[i].to);
            zq_spline* const spline = start && end ? drawn(stretch, reaches[i], surface, edges) : nullptr;
            if (!spline) return false;
            lead(*start);
            add(spline);
            if (!first) first = start;
            last = end;
        }
        // Leads back to where the chain began, as a boundary has to close.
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
        // Turns a tolerance in space into one in the parameters: 0.01 allows 0.002 where the
        // surface covers 5 per unit. The tiny bound keeps a standstill from dividing by zero.
        const double speed = std::max({du.length(), dv.length(), 1e-300});
        // The fit can't succeed where the edge can't be followed. Tolerances are tried from tight
        // to loose, with the numbers above 0.0002, 0.002 and 0.008, and the first polygon that
        // comes of it is taken.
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
        // Beside a seam with a crease below the tolerance the edge leaps, by about as little.
        for (const double share : {0.1, 1., 4.})
            if (auto polygon = nurbs::fitFunction(function, share * m_offset.tolerance / speed))
                return nurbs::asSpline(std::move(*polygon));
        return nullptr;
    }
    /// Whole edges that have come to the same place have one common edge. Not all that met do: of three sheets along one line, one goes
    /// its own way.
    void closeEdges(std::vector<ShellPiece>& made) const {
        // Trimmed pieces are left out: their faces bound them, not the ends of the surface.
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

    static void move(zq_surface* surface, const Vector& way) {
        if (surface && way.length2() > 0) zq_translate(surface, way.data());
    }

    const std::span<const ShellPart> m_parts;
    const ShellOffset m_offset;
    // Has to stay ahead of the two references below, which are bound to what it hands out. A copy
    // of a Shell would still refer to the layout of the first.
    const ShellLayout m_layout;
    const std::vector<ShellGround>& m_pieces;
    const std::vector<ShellLoop>& m_loops;
};

/// Rounds may be spent on one side alone: each side is made for itself, and walls lead from the surfaces to either.
OffsetShell inHalves(std::span<const ShellPart> parts, const ShellOffset& offset) {
    // With one side asked for, MS_offset_shell doesn't come back here, so the recursion ends after
    // one step.
    ShellOffset how = offset;
    how.isTwoSided = false;
    OffsetShell both = MS_offset_shell(parts, how);
    if (!isWhole(both, offset)) return both;
    how.distance = -offset.distance;
    OffsetShell other = MS_offset_shell(parts, how);
    // isWhole measures the first side alone, so whatever is wrong with the second has to be told
    // through isOpen.
    both.isOpen = !isWhole(other, offset);
    both.sides[1] = std::move(other.sides[0]);
    std::ranges::move(other.walls, std::back_inserter(both.walls));
    return both;
}

}  // namespace

/// Where two surfaces all but run on into each other, there may be no telling where their offsets cross. If these come no farther apart
/// than surfaces that hang together may be, they stay where they are. Where all parameters come together nothing leads beyond an edge: flat
/// pieces do without such a place where that is in the way.
OffsetShell MS_offset_shell(std::span<const ShellPart> parts, const ShellOffset& offset) {
    // 0 where all is made and nothing was found open, 1 where it is open, 2 where a piece is
    // missing. Overlaps don't count here.
    const auto faultsOf = [](const OffsetShell& made) { return isAllMade(made) ? int(made.isOpen) : 2; };
    OffsetShell made = Shell(parts, offset, offset.tolerance, false).run();
    const auto tryAgain = [&](Shell&& shell) {
        OffsetShell other = shell.run();
        // Of two attempts with equal faults the earlier one stays.
        if (faultsOf(other) < faultsOf(made)) made = std::move(other);
    };
    if (faultsOf(made) && offset.gap > offset.tolerance) tryAgain({parts, offset, offset.gap, false});
    if (faultsOf(made))
        if (Shell shell(parts, offset, offset.tolerance, true); shell.hasPlanes()) tryAgain(std::move(shell));
    // An open shell goes back as well: what follows is for pieces that couldn't be made.
    if (isAllMade(made)) return made;
    if (offset.isTwoSided) {
        OffsetShell halves = inHalves(parts, offset);
        // Halves count only when whole; otherwise the earlier result goes back, with the status of
        // its pieces.
        return isWhole(halves, offset) ? std::move(halves) : std::move(made);
    }
    // Reached for one side alone, also from inHalves. The result has to be whole, which rules out
    // overlaps and large deviations too; faultsOf would let these pass.
    if (Shell shell(parts, offset, offset.tolerance, false, true); shell.hasSpent())
        if (OffsetShell other = shell.run(); isWhole(other, offset)) return other;
    return made;
}
