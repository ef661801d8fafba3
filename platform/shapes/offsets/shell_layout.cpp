/*
 * Cuts the given surfaces into steady pieces, finds which of their edges run together, and sorts
 * every loop of edges into stretches by how the offsets on both sides would meet. The constructor
 * lays all out once to learn where more cuts are needed, does so again from the same parts if
 * there are such cuts, and lengthens the pieces last. Stretches, turned normals and spent rounds
 * refer to pieces by their index, so these lists have to be rebuilt together. Normals are turned
 * alike before rounds are tested, and both before stretches get their kinds.
 */
#include "shapes/offsets/shell_layout.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/groups.h"
#include "base/linear/shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/one_side.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/faces.h"
#include "shapes/offsets/steady_pieces.h"
#include "shapes/regions/bounded_faces.h"

using qxLinear::Point;
using qxLinear::Vector;

bool ShellLoop::hasSharp() const {
    return std::ranges::any_of(stretches, [](const EdgeStretch& s) { return s.kind == EdgeStretch::Sharp; });
}

bool ShellLayout::hasSpent() const {
    return std::ranges::any_of(m_spent, [](const SpentRound& its) { return bool(its); });
}

// Free in spite of a neighbour is what kindOf gives where the normals are all but opposite. At an
// open edge, other stays -1.
bool ShellLoop::comesApart() const {
    return std::ranges::any_of(
        stretches, [](const EdgeStretch& s) { return s.kind == EdgeStretch::Free && s.other >= 0; });
}

const OffsetPole* ShellLoop::tipPassed(size_t stretch, const OffsetEdges& edges) const {
    const size_t count = stretches.size();
    // The loop is closed, so the first stretch follows the last one. Adding the count before
    // taking one away keeps the unsigned index from going below zero: with four stretches, 0 leads
    // to 3.
    const bool isBetween = stretches[(stretch + count - 1) % count].kind == EdgeStretch::Sharp &&
                           stretches[(stretch + 1) % count].kind == EdgeStretch::Sharp;
    return isBetween ? edges.tipBeyond(stretches[stretch]) : nullptr;
}

std::vector<double> breaksOf(const EdgeStretch& stretch, const EdgeReach& reach) {
    std::vector<double> shares;
    for (const double t : stretch.curve.breaks()) {
        // Shares count from the stretch's start, and the reach can go below 0 or above 1. On a
        // stretch from 2 to 6, a break at 3 has the share 0.25. Breaks right at the ends of the
        // reach are left out.
        const double share = (t - stretch.from) / (stretch.to - stretch.from);
        if (share > reach.from && share < reach.to) shares.push_back(share);
    }
    return shares;
}

// The reaches have to be in the order of the loop's stretches; lost ones are skipped. At the first
// place that can't be found it gives up, and the box keeps what it has taken in until then.
bool UvBox::include(const ShellLoop& loop, const std::vector<EdgeReach>& reaches, const OffsetEdges& edges) {
    constexpr int kPlaces = 16;
    for (size_t k = 0; k < reaches.size(); ++k)
        for (int i = 0; i <= kPlaces && !reaches[k].isLost; ++i) {
            const auto uv =
                edges.at(loop.stretches[k], std::lerp(reaches[k].from, reaches[k].to, double(i) / kPlaces));
            if (!uv) return false;
            for (const int c : {0, 1})
                from[c] = std::min(from[c], (*uv)[c]), to[c] = std::max(to[c], (*uv)[c]);
        }
    return true;
}

// Only the stretch itself counts, at 17 places along it. Places where the curve can't be evaluated
// are passed over.
void UvBox::include(const EdgeStretch& stretch) {
    constexpr int kPlaces = 16;
    double uv[2];
    Point point;
    for (int i = 0; i <= kPlaces; ++i)
        if (stretch.curve.at(std::lerp(stretch.from, stretch.to, double(i) / kPlaces), uv, point.data()))
            for (const int c : {0, 1}) from[c] = std::min(from[c], uv[c]), to[c] = std::max(to[c], uv[c]);
}

// It never widens the box: with a pole from 5 at the upper end, 7 becomes 5, but 4 stays.
void UvBox::endAt(std::span<const OffsetPole> poles) {
    for (const OffsetPole& pole : poles) {
        double& end = pole.atEnd ? to[pole.inV] : from[pole.inV];
        if (pole.isBeyond()) end = pole.atEnd ? std::min(end, pole.from) : std::max(end, pole.from);
    }
}

namespace {

/// Where edges go on beyond a surface, rounding grows: what stands far off the origin comes there first.
Vector placeFarOff(const std::vector<ShellGround>& pieces) {
    qxLinear::Range3d box;
    for (const ShellGround& piece : pieces) {
        const zq_mmbox& its = *zq_box(piece.shape.surface.get());
        box.include(Point(its.min)), box.include(Point(its.max));
    }
    // Without pieces the box holds nothing, and there is no middle to compute.
    if (pieces.empty()) return {};
    const Vector middle(box.min() + (box.max() - box.min()) / 2);
    constexpr double kFar = 10;
    // Null means that nothing is to be moved. With a diagonal of 3, a middle 50 from the origin is
    // far off, one at 20 isn't.
    return middle.length() > kFar * distance(box.min(), box.max()) ? middle : Vector();
}

/// Gives it faces with boundaries.
void addBoundaries(ShellGround& piece) {
    zq_surface* const surface = piece.shape.surface.get();
    if (piece.shape.faces) {
        // The shape's own faces stay as they are. The copy is led to the piece's surface, which
        // can have been moved by now.
        piece.faces.reset(TR_face_list_copy(piece.shape.faces.get()));
        TR_setFaceSurface(piece.faces.get(), surface);
        return;
    }
    piece.faces.reset(zq_face_srf(surface));
    // Pieces are later looked up from an edge by way of its boundary and its face, so a boundary
    // built here needs that pointer.
    if (!piece.faces->outer && (piece.faces->outer = zq_bld_srf_bnd(surface, 0)))
        piece.faces->outer->face = piece.faces.get();
}

/// It is made of flat facets.
bool isNet(const zq_surface& surface) {
    return surface.u.degree == 1 && surface.v.degree == 1;
}

/// What is trimmed along the lines of its surface becomes a smaller one, which nothing trims.
void endAtTrims(SurfacePiece& piece) {
    const zq_face* const face = piece.faces.get();
    // Only one face with one boundary will do; a hole or a second face can't be had by making the
    // surface smaller.
    if (!face || face->next != face || !face->outer || face->outer->next != face->outer) return;
    const ZqOwned<zq_curve> outline(zq_crv_bnd_uv(face->outer));
    const std::optional<UvRectangle> sides = rectangleOf(outline.get(), ZQ_tol_knot);
    if (!sides) return;
    for (const bool v : {false, true}) {
        const zq_surface::Direction& d = nurbs::directionOf(*piece.surface, v);
        // Trims can overshoot the surface a little, so the range is held within its own. Sides
        // that end with it already aren't cut: on 0 to 1, trims from 0.2 to 1 cut only the start.
        const double from = std::max(sides->low[v], d.start()), to = std::min(sides->high[v], d.end());
        if (from > d.start() + ZQ_tol_knot || to < d.end() - ZQ_tol_knot)
            nurbs::partIn(*piece.surface, v, from, to);
    }
    // From here on it counts as untrimmed. findSpent looks only at such pieces.
    piece.faces.reset();
}

// True if there are creases in exactly one direction. A single flat facet has none, a net has them
// in both.
bool isRowOfFacets(const zq_surface& surface, double angle) {
    return isNet(surface) &&
           MS_creases(surface, false, angle).empty() != MS_creases(surface, true, angle).empty();
}

std::vector<double> cornersOf(const nurbs::TrimCurve& curve) {
    constexpr double kCorner = 1e-3;  // radians
    std::vector<double> corners;
    for (const double t : curve.breaks()) {
        double uv[2];
        Point point;
        Vector before, behind;
        // The ends of the edge are no corners of it. At a break the tangents from both sides are
        // compared at unit length, so their difference is about the angle between them, and a mere
        // change of speed doesn't count. Where a tangent vanishes no corner is reported.
        if (t <= curve.start() || t >= curve.end() ||
            !curve.at(t, uv, point.data(), nullptr, before.data(), nurbs::Side::Left) ||
            !curve.at(t, uv, point.data(), nullptr, behind.data()))
            continue;
        if (before.normalize() && behind.normalize() && (before - behind).length() > kCorner)
            corners.push_back(t);
    }
    return corners;
}

}  // namespace

/// Flat facets stay joined when all of them move. Only those in a row can do without that: at the points of a net, four planes needn't meet
/// again.
ShellLayout::ShellLayout(std::span<const ShellPart> parts, const ShellOffset& offset, double mostApart,
                         bool onPlanes, bool spendsRounds)
    : m_offset(offset), m_mostApart(mostApart), m_onPlanes(onPlanes), m_spendsRounds(spendsRounds) {
    std::vector<Cuts> cuts(parts.size());
    // The first time without further cuts. Openings, sharp edges and turned normals are only known
    // once there are pieces and loops.
    layOut(parts, cuts);
    bool areMore = cutOpenings(cuts);
    for (const ShellLoop& loop : m_loops) {
        const ShellGround& piece = m_pieces[loop.piece];
        // Facets in a row are cut apart only if an edge of theirs is sharp.
        if (loop.hasSharp() && isRowOfFacets(*piece.shape.surface, MS_crease_angle(m_offset)))
            cuts[piece.part].betweenFacets = areMore = true;
    }
    for (size_t i = 0; i < m_pieces.size() && spendsRounds; ++i) {
        const double distance = m_isTurned[i] ? -offset.distance : offset.distance;
        for (const bool v : {false, true})
            if (!MS_cuts_beside_spent(*m_pieces[i].shape.surface, v, distance, offset.tolerance).empty())
                cuts[m_pieces[i].part].besideSpent = distance, areMore = true;
    }
    if (areMore) layOut(parts, cuts);
    // This comes last, since laying out clears the pieces and the longer surfaces with them.
    lengthen();
}

void ShellLayout::layOut(std::span<const ShellPart> parts, const std::vector<Cuts>& cuts) {
    constexpr double kRedrawn = 0.1;  // of the tolerance: trims, where the surface stands still
    m_pieces.clear(), m_isTurned.clear(), m_loops.clear(), m_spentEdges.clear();
    for (size_t i = 0; i < parts.size(); ++i) {
        // Unusable parts are skipped, but their numbers still count: a piece's part is an index
        // into the parts as given, which its own index needn't equal.
        if (!parts[i].surface || !nurbs::isSound(parts[i].surface) || parts[i].surface->dim != 3) continue;
        // Only an untrimmed surface may be replaced by such a ring, since trims are drawn in the
        // parameters of the one they came with.
        const ZqOwned<zq_surface> ring = parts[i].faces ? nullptr : MS_steady_ring(*parts[i].surface);
        const zq_surface& surface = ring ? *ring : *parts[i].surface;
        std::vector<double> lines[2];
        for (const int v : {0, 1}) {
            if (!isNet(surface) || cuts[i].betweenFacets)
                lines[v] = MS_cuts_between_parts(surface, v, MS_crease_angle(m_offset));
            std::ranges::copy(cuts[i].inOpenings[v], std::back_inserter(lines[v]));
            if (const double distance = cuts[i].besideSpent; distance != 0)
                std::ranges::copy(MS_cuts_beside_spent(surface, v, distance, m_offset.tolerance),
                                  std::back_inserter(lines[v]));
            std::ranges::sort(lines[v]);
            // Lines of several origins can fall together. Two within the knot tolerance would
            // leave a piece of next to no width between them.
            const auto areSame = [](double a, double b) { return b - a <= ZQ_tol_knot; };
            lines[v].erase(std::ranges::unique(lines[v], areSame).begin(), lines[v].end());
        }
        for (SurfacePiece& piece :
             MS_steady_pieces(surface, parts[i].faces, lines, kRedrawn * m_offset.tolerance)) {
            // Where no plane fits, the result has no surface and the piece stays as it was.
            if (SurfacePiece flat =
                    m_onPlanes ? MS_piece_on_plane(piece, kRedrawn * m_offset.tolerance) : SurfacePiece();
                flat.surface)
                piece = std::move(flat), m_hasPlanes = true;
            if (m_spendsRounds) endAtTrims(piece);
            m_pieces.push_back({i, std::move(piece), nullptr, nullptr});
            m_isTurned.push_back(parts[i].isTurned);
        }
    }
    // All pieces are moved by the same way, so they stay together. Their boundaries are added
    // afterwards, on the surfaces where they are then.
    m_away = placeFarOff(m_pieces);
    for (ShellGround& piece : m_pieces) {
        if (m_away.length2() > 0) zq_translate(piece.shape.surface.get(), (-m_away).data());
        addBoundaries(piece);
    }
    findStretches();
}

namespace {

bool isFreeEdge(const EdgeStretch& stretch) {
    return stretch.kind == EdgeStretch::Free && stretch.other < 0;
}

/// Trims leave tiny edges where their lines come together. Between edges that have neighbours nothing is open there.
void dropCrumbs(ShellLoop& loop, double gap) {
    const std::vector<EdgeStretch>& all = loop.stretches;
    std::vector<char> isCrumb;
    for (size_t i = 0; i < all.size(); ++i) {
        const auto isFree = [&](size_t k) { return all[k % all.size()].kind == EdgeStretch::Free; };
        // In a loop of a single edge, that edge is its own neighbour, so a free one is never
        // dropped there.
        isCrumb.push_back(isFreeEdge(all[i]) && !isFree(i + 1) && !isFree(i + all.size() - 1) &&
                          all[i].length() <= gap);
    }
    size_t number = 0;
    // All are judged before the first one goes, so that neighbours are those of the full loop. The
    // number keeps step with the stretches as they are visited.
    std::erase_if(loop.stretches, [&](const EdgeStretch&) { return isCrumb[number++] != 0; });
}

}  // namespace

/// The part of an edge that runs beside another one, from its own lower parameter on.
struct ShellLayout::Side {
    // from is below to. The values beside belong to them in this order, so besideFrom is the
    // greater one where the other edge runs against this one.
    double from, to;
    const zq_tedge* beside;
    double besideFrom, besideTo;
    bool isOverRound = false;
};

/// Edges beside a spent round get those on its other side for neighbours.
template <class Sides, class PieceAt>
void ShellLayout::leadOverRounds(Sides& all, PieceAt pieceAt) const {
    const auto isOfSpent = [&](const zq_tedge* edge) { return isSpent(pieceAt(edge)); };
    const Sides before = all;
    const auto acrossFrom = [&](const zq_tedge* edge) {  // its sides are numbered in turns
        // In a ring of four edges, two steps on is the opposite one. Even sides ask for across[1],
        // odd ones for across[0]. An edge that is on no side has a negative number and leads
        // nowhere.
        const int number = zq_te_on_srf_e(edge);
        const bool leadsOver = number >= 0 && m_spent[pieceAt(edge)].across[number % 2 == 0];
        return leadsOver ? before.find(edge->next->next) : before.end();
    };
    for (auto& [edge, sides] : all) {
        // Those of the spent round itself keep their neighbours, from which the way across is
        // looked up.
        if (isOfSpent(edge)) continue;
        std::vector<Side> led;
        for (const Side& near : sides) {
            const size_t count = led.size();
            if (const auto opposite = acrossFrom(near.beside); opposite != before.end())
                for (const Side& far : opposite->second) {
                    if (isOfSpent(far.beside)) continue;
                    // Both edges of the round run from 0 to 1, one against the other.
                    const auto shareAt = [&](double t) {
                        return std::clamp((1 - t - near.besideFrom) / (near.besideTo - near.besideFrom), 0.,
                                          1.);
                    };
                    const auto farAt = [&](double share) {
                        const double t = 1 - std::lerp(near.besideFrom, near.besideTo, share);
                        return std::lerp(far.besideFrom, far.besideTo, (t - far.from) / (far.to - far.from));
                    };
                    const auto [from, to] = std::minmax({shareAt(far.from), shareAt(far.to)});
                    if (from < to)
                        led.push_back({std::lerp(near.from, near.to, from), std::lerp(near.from, near.to, to),
                                       far.beside, farAt(from), farAt(to), true});
                }
            // With nothing found across, the neighbour stays as it is. If that is a spent round,
            // the stretch becomes a spent one later.
            if (led.size() == count) led.push_back(near);
        }
        sides = std::move(led);
    }
}

/// Where nothing else is left of a body, as of a ball, there is no room for the distance.
template <class PieceAt>
void ShellLayout::findSpent(const std::vector<nurbs::EdgeJoint>& joints, PieceAt pieceAt) {
    // The list is filled even if no rounds are to be spent, because it is read by piece index in
    // any case.
    m_spent.assign(m_pieces.size(), {});
    if (!m_spendsRounds) return;
    qx::Groups<> bodies(m_pieces.size());
    for (const nurbs::EdgeJoint& joint : joints)
        bodies.join(pieceAt(joint.edges[0]), pieceAt(joint.edges[1]));
    std::vector<char> isLeft(m_pieces.size());
    for (size_t i = 0; i < m_pieces.size(); ++i) {
        // The sign follows the turned normals, so turnAlike has to run before. Pieces that still
        // have trims are never spent.
        if (!m_pieces[i].shape.faces)
            m_spent[i] =
                MS_spent_round(*m_pieces[i].shape.surface,
                               m_isTurned[i] ? -m_offset.distance : m_offset.distance, m_offset.tolerance);
        if (!isSpent(i)) isLeft[bodies.of(int32_t(i))] = 1;
    }
    // If every piece of a connected body were spent, none of them is. A ball by itself is one
    // group with nothing left, so its entry is cleared and it is treated like any other piece.
    for (size_t i = 0; i < m_pieces.size(); ++i)
        if (!isLeft[bodies.of(int32_t(i))]) m_spent[i] = {};
}

void ShellLayout::findStretches() {
    std::vector<zq_face*> faces;
    std::unordered_map<const zq_face*, int> pieceOf;
    for (size_t i = 0; i < m_pieces.size(); ++i)
        zq_for_ring(m_pieces[i].faces.get(),
                    [&](zq_face* face) { faces.push_back(face), pieceOf[face] = static_cast<int>(i); });
    const std::vector<nurbs::EdgeJoint> joints = nurbs::edgesTogether(faces, m_offset.gap);
    const auto pieceAt = [&](const zq_tedge* edge) { return pieceOf.at(edge->boundary->face); };
    turnAlike(joints, pieceAt);
    findSpent(joints, pieceAt);

    std::unordered_map<const zq_tedge*, std::vector<Side>> sides;
    for (const nurbs::EdgeJoint& joint : joints)
        for (const int i : {0, 1}) {
            // Each joint is entered twice, once for either edge, with the other one beside it.
            // Swapping both pairs keeps the ends matched: 0.8 to 0.2 beside 0 to 1 becomes 0.2 to
            // 0.8 beside 1 to 0.
            Side side{joint.from[i], joint.to[i], joint.edges[1 - i], joint.from[1 - i], joint.to[1 - i]};
            if (side.from > side.to) std::swap(side.from, side.to), std::swap(side.besideFrom, side.besideTo);
            sides[joint.edges[i]].push_back(side);
        }
    if (hasSpent()) leadOverRounds(sides, pieceAt);
    for (size_t i = 0; i < m_pieces.size(); ++i)
        zq_for_ring(m_pieces[i].faces.get(), [&](const zq_face* face) {
            zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
                ShellLoop loop{static_cast<int>(i), {}};
                // An edge without joints gets an empty list here, and so no neighbour anywhere
                // along it.
                zq_for_ring(boundary->first,
                            [&](const zq_tedge* edge) { addStretches(*edge, sides[edge], pieceAt, loop); });
                // Only now is the loop whole, and the first and last stretches know their
                // neighbours.
                dropCrumbs(loop, m_offset.gap);
                // Spent pieces have no loops of their own. Just their open edges are kept, apart
                // from the others.
                if (isSpent(i))
                    std::ranges::copy_if(loop.stretches, std::back_inserter(m_spentEdges), isFreeEdge);
                else
                    m_loops.push_back(std::move(loop));
            });
        });
}

/// Normals go on from surface to surface on one side: that of the first one of those that hang together.
template <class PieceAt>
void ShellLayout::turnAlike(const std::vector<nurbs::EdgeJoint>& joints, PieceAt pieceAt) {
    nurbs::Neighbours beside(m_pieces.size());
    for (const nurbs::EdgeJoint& joint : joints) {
        const size_t a = pieceAt(joint.edges[0]), b = pieceAt(joint.edges[1]);
        // Where two faces look to the same side, their common edge runs once each way. If both run
        // the same way, one has its normals on the other side.
        const bool isOther = !joint.runsAgainst();
        beside[a].push_back({joint.length, b, isOther}), beside[b].push_back({joint.length, a, isOther});
    }
    std::vector<bool> isKnown(m_pieces.size());
    for (size_t first = 0; first < m_pieces.size(); ++first) {
        const bool isFirstTurned = m_isTurned[first] != 0;
        nurbs::forHangingTogether(beside, first, isKnown, [&](size_t piece, bool isOther) {
            // What the parts said about their normals only counts for the first piece of each
            // body. If that one is turned, a piece on the other side from it is not.
            m_isTurned[piece] = isFirstTurned != isOther;
        });
    }
}

// The surfaces are in the order of the pieces, so that a stretch's piece numbers fit the result.
OffsetEdges ShellLayout::edgesAt(double distance) const {
    std::vector<const zq_surface*> surfaces;
    for (const ShellGround& piece : m_pieces) surfaces.push_back(&piece.surface());
    return OffsetEdges(surfaces, m_isTurned, distance, m_offset.tolerance);
}

/// In the order of the loop, cut where another neighbour begins and at corners.
template <class PieceAt>
void ShellLayout::addStretches(const zq_tedge& edge, std::vector<Side>& sides, PieceAt pieceAt,
                               ShellLoop& loop) {
    const nurbs::TrimCurve curve(&edge);
    if (!curve) return;
    // The walk below goes along the edge once and needs its neighbours by where they begin.
    std::ranges::sort(sides, {}, &Side::from);
    const double least = 1e-6 * (curve.end() - curve.start());
    const auto add = [&](double from, double to, const Side* side) {
        if (to - from <= least) return;
        EdgeStretch stretch;
        stretch.piece = loop.piece, stretch.curve = curve;
        stretch.from = from, stretch.to = to;
        // The later of these wins: an edge with a twin is smooth, unless it is singular, and a
        // neighbour found by the joints overrides both.
        if (edge.twin) stretch.kind = EdgeStretch::Smooth;
        if (zq_q_te_sing(&edge)) stretch.kind = EdgeStretch::Pole;
        if (side) {
            // Parameters are matched in proportion, which kindOf then takes as a first guess. For
            // 0.2 to 0.6 beside 1 to 0, 0.3 leads to 0.75.
            const auto there = [&](double t) {
                return std::lerp(side->besideFrom, side->besideTo,
                                 (t - side->from) / (side->to - side->from));
            };
            stretch.other = pieceAt(side->beside), stretch.beside = nurbs::TrimCurve(side->beside);
            stretch.besideFrom = there(from), stretch.besideTo = there(to);
            stretch.isOverRound = side->isOverRound;
            stretch.kind = isSpent(stretch.other) ? EdgeStretch::Spent : kindOf(stretch);
        }
        loop.stretches.push_back(std::move(stretch));
    };
    std::vector<double> cuts = cornersOf(curve);
    // Each cut ends one stretch and begins the next: 0 to 1 with corners at 0.3 and 0.7 gives
    // three. Corners right at an end make no sliver. An empty or backward range adds nothing.
    const auto addUpTo = [&](double from, double to, const Side* side) {
        for (const double cut : cuts)
            if (cut > from + least && cut < to - least) add(std::exchange(from, cut), cut, side);
        add(from, to, side);
    };
    double done = curve.start();
    for (const Side& side : sides) {
        addUpTo(done, side.from, nullptr);
        addUpTo(std::max(done, side.from), side.to, &side);
        // Where neighbours overlap, the one that begins first keeps the common part. With 0.2 to
        // 0.6 and 0.5 to 0.9 on an edge from 0 to 1, the second one gets 0.6 to 0.9, and 0 to 0.2
        // and 0.9 to 1 have none.
        done = std::max(done, side.to);
    }
    addUpTo(done, curve.end(), nullptr);
}

/// How far the offsets would lie apart if their edges stayed where they are decides.
EdgeStretch::Kind ShellLayout::kindOf(EdgeStretch& stretch) const {
    if (stretch.piece == stretch.other && isNet(*m_pieces[stretch.piece].shape.surface))
        return EdgeStretch::Smooth;  // facets stay joined over their seam, too
    constexpr int kPlaces = 8;
    constexpr double kKnife =
        0.02;  // sheets that all but turn back would meet farther away than ten distances
    double most = 0;
    for (int i = 0; i <= kPlaces; ++i) {
        const double share = double(i) / kPlaces,
                     guess = std::lerp(stretch.besideFrom, stretch.besideTo, share);
        Point place;
        Vector a, b;
        double gap;
        if (!normalAt(stretch.piece, stretch.curve, std::lerp(stretch.from, stretch.to, share), place, a))
            continue;
        // Equal shares needn't be equal places on two edges, so the nearest point is sought from
        // the guess. Otherwise normals of different places would be compared.
        const double beside = stretch.beside.nearestFrom(place.data(), guess, &gap);
        if (!normalAt(stretch.other, stretch.beside, beside, place, b)) continue;
        // One such place is enough. The limit is a cosine of -0.98, about 168 degrees between the
        // normals. The neighbour stays entered, by which comesApart tells this from an open edge.
        if (1 + dot(a, b) < kKnife) return EdgeStretch::Free;
        most = std::max(most, (a - b).length());
    }
    // Offset points of one place lie apart by the difference of the unit normals times the
    // distance. At a right angle that is 1.41, so a distance of 2 gives 2.83. Across a spent round
    // the edges themselves are apart, so there it is sharp whatever the normals are.
    const double apart = most * std::abs(m_offset.distance);
    if (stretch.isOverRound || apart > m_mostApart) return EdgeStretch::Sharp;
    stretch.apart = apart;
    return EdgeStretch::Smooth;
}

bool ShellLayout::normalAt(int piece, const nurbs::TrimCurve& curve, double t, Point& point,
                           Vector& normal) const {
    double uv[2];
    // On success the point is the one on the surface, not that of the trim curve, which can be
    // slightly off it. On failure neither output is to be used.
    if (!curve.at(t, uv, point.data()) ||
        zq_eval2_0normal(uv[0], uv[1], m_pieces[piece].shape.surface.get(), point.data(), normal.data()) != 0)
        return false;
    if (m_isTurned[piece]) normal = -normal;
    return true;
}
