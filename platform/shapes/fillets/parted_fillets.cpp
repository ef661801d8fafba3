/*
 * Fillets two sides that may have sharp edges within them. Each side is split into parts at its
 * edges of more than an angle, every pair of parts is filleted on its own, and ends that come
 * together on neighbouring parts of one side are matched up as corners. There both fillets are
 * lengthened where their lines don't cross yet, and then cut along a common mitre; without one
 * they are marked open. Contacts refer to the parts until the very end, and only then to the whole
 * sides again.
 */
#include "shapes/fillets/parted_fillets.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"
#include "shapes/fillets/mitre.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/patchworks/patchwork.h"

using nurbs::pointAt;
using qxLinear::Point;

namespace {

/// A side as it is, or each of its parts between edges of more than an angle.
class Parts {
 public:
    // `m_parts` stays empty where the side has no such edge, and everything then works on `whole`
    // itself. That is held by reference, so it has to outlive this object.
    Parts(const FaceSide& whole, double gap, double angle) : m_whole(whole) {
        std::vector<std::array<std::vector<double>, 2>> edges;
        for (int i = 0; i < whole.count(); ++i)
            edges.push_back({MS_cuts_between_parts(*whole[i].surface, false, angle),
                             MS_cuts_between_parts(*whole[i].surface, true, angle)});
        // A single surface without cuts can't have parts. Several surfaces go on even without
        // cuts, since a sharp edge may lie between two of them.
        if (whole.count() == 1 && edges[0][0].empty() && edges[0][1].empty()) return;
        for (int i = 0; i < whole.count(); ++i) cut(i, {edges[i][0], edges[i][1]});
        std::vector<const zq_face*> faces;
        for (const Piece& piece : m_pieces) faces.push_back(piece.face.get());
        const std::vector<int> groups = MS_smooth_groups(faces, gap, angle);
        // All pieces run smoothly into each other, so the side stays whole. The pieces are kept in
        // `m_pieces`, but `isWhole()` goes by `m_parts` alone.
        if (std::ranges::adjacent_find(groups, std::not_equal_to()) == groups.end()) return;
        // A group's number is below the count of pieces, but not each number needs to occur: with
        // groups 0, 0, 2 the turn for 1 finds nothing and is skipped below.
        for (int group = 0; group < static_cast<int>(groups.size()); ++group) {
            std::vector<SideFace> side;
            Part part;
            for (size_t i = 0; i < groups.size(); ++i) {
                if (groups[i] != group) continue;
                // The entry of the whole is kept but for its surface, and its face where it had
                // one. Both then point into faces that `m_pieces` owns, so no piece may go while
                // the parts are in use.
                SideFace face = whole[m_pieces[i].from];
                face.surface = m_pieces[i].face->surface;
                if (face.face) face.face = m_pieces[i].face.get();
                side.push_back(face), part.from.push_back(m_pieces[i].from);
            }
            if (side.empty()) continue;
            part.side.emplace(side);
            m_parts.push_back(std::move(part));
        }
    }

    bool isWhole() const { return m_parts.empty(); }
    int count() const { return std::max(1, static_cast<int>(m_parts.size())); }
    const FaceSide& operator[](int part) const { return m_parts.empty() ? m_whole : *m_parts[part].side; }
    /// On the whole surfaces again, which have the same parameters.
    void giveBack(std::vector<FilletContact>& contacts, int part) const {
        if (m_parts.empty()) return;
        // The order counts: `contact.face` first turns from a number in the part into one in the
        // whole, and the surface is then looked up by the new number. With `from` = {2, 5}, face 1
        // becomes 5.
        for (FilletContact& contact : contacts)
            contact.face = m_parts[part].from[contact.face], contact.surface = m_whole[contact.face].surface;
    }

 private:
    struct Piece {
        ZqOwnedFaces face;
        int from;  ///< its number in the whole
    };
    struct Part {
        std::optional<FaceSide> side;
        std::vector<int> from;
    };

    void cut(int number, const std::vector<double> (&edges)[2]) {
        const SideFace& face = m_whole[number];
        // Null where there is no outer border to cut along with the surface. A piece that comes
        // back without faces gets one made from its surface, so that the grouping has a face for
        // each piece.
        const ZqOwnedFaces own(face.face && face.face->outer ? zq_face_copy(face.face) : nullptr);
        for (SurfacePiece& piece : MS_cut_along_lines(*face.surface, own.get(), edges)) {
            if (!piece.faces) {
                m_pieces.push_back({ZqOwnedFaces(zq_face_srf(piece.surface.get())), number});
                continue;
            }
            // This has to come before the copies, whose surface the constructor reads. One piece
            // of surface may carry several faces, and each becomes a piece of its own with the
            // same number.
            TR_setFaceSurface(piece.faces.get(), piece.surface.get());
            zq_for_ring(piece.faces.get(), [&](const zq_face* part) {
                m_pieces.push_back({ZqOwnedFaces(zq_face_copy(part)), number});
            });
        }
    }

    const FaceSide& m_whole;
    std::vector<Piece> m_pieces;
    std::vector<Part> m_parts;
};

struct PartFillet {
    SurfaceFillet fillet;
    int parts[2];         ///< of both sides
    // `longer()` makes the fillets between both parts again, and finds this one among them by its
    // number.
    int number;           ///< among those between these parts
    bool goesOn[2] = {};  ///< beyond its part, at its start or its end
    bool isMet[2] = {};   ///< by another one there
    // These point into the mitres within `m_corners`, which must not grow or be reordered once
    // `meet()` has set them.
    const CornerEnd* ends[2] = {};
};

/// Two fillets that end on one edge between parts.
struct PartCorner {
    // Numbers in `m_fillets`, not pointers, as `lengthen()` replaces the fillets.
    int fillets[2];
    bool atEnd[2];
    // The end of the first fillet, or of its longer form where they meet beyond.
    Point at;
    int side;               ///< which has the edge
    bool isBeyond = false;  ///< they come there only when they go on
    std::optional<Mitre> mitre = {};
};

// The options and both sides are only referred to and have to last until `run()` is done. It moves
// the fillets out, so it can be called once.
class PartedFillets {
 public:
    PartedFillets(const FaceSide& first, const FaceSide& second, const FilletOptions& options)
        : m_sides{Parts(first, options.reach, options.angle), Parts(second, options.reach, options.angle)},
          m_options(options),
          m_near(std::max(options.reach, 2 * options.gap)) {}

    std::vector<SurfaceFillet> run() {
        if (m_sides[0].isWhole() && m_sides[1].isWhole())
            return MS_fillet_sides(m_sides[0][0], m_sides[1][0], m_options);
        for (int i = 0; i < m_sides[0].count(); ++i)
            for (int k = 0; k < m_sides[1].count(); ++k) {
                int number = 0;
                for (SurfaceFillet& fillet : MS_fillet_sides(m_sides[0][i], m_sides[1][k], m_options))
                    m_fillets.push_back({std::move(fillet), {i, k}, number++});
            }
        // Fillets that already meet come first, because the search beyond takes only ends that are
        // still not met.
        findCorners();
        findCornersBeyond();
        // Fillets are replaced while this goes on, so a later corner is tested with what an
        // earlier one has lengthened.
        for (const PartCorner& corner : m_corners)
            if (corner.isBeyond || !crossHere(corner))
                lengthen(corner.fillets[0], corner.atEnd[0], corner.side),
                    lengthen(corner.fillets[1], corner.atEnd[1], corner.side);
        markOpenEdges();
        // All mitres are found before the first cut. A fillet may have a corner at both ends, and
        // cutting it for one would change what the other is computed from.
        for (PartCorner& corner : m_corners) meet(corner);
        for (PartFillet& part : m_fillets) cut(part);
        // This can be measured only on the finished ends. With a gap of 0.01, ends that stay 0.03
        // apart leave both fillets open.
        for (const PartCorner& corner : m_corners)
            if (corner.mitre && apartAt(corner) > 2 * m_options.gap)
                for (const int i : corner.fillets) m_fillets[i].fillet.isOpen = true;
        std::vector<SurfaceFillet> made;
        for (PartFillet& part : m_fillets) {
            // Nothing may ask a part about these contacts after this, since they no longer have
            // the part's numbers.
            for (const int side : {0, 1})
                for (auto* contacts : {&part.fillet.contacts[side], &part.fillet.points[side]})
                    m_sides[side].giveBack(*contacts, part.parts[side]);
            made.push_back(std::move(part.fillet));
        }
        return made;
    }

 private:
    const SurfaceFillet& fillet(const PartCorner& corner, int i) const {
        return m_fillets[corner.fillets[i]].fillet;
    }
    /// Lines may cross at another corner, too.
    bool crossHere(const PartCorner& corner) const {
        const auto crossing = MS_contact_crossing(fillet(corner, 0), fillet(corner, 1), corner.at);
        for (const int i : {0, 1}) {
            if (!crossing) return false;
            const SurfaceFillet& its = fillet(corner, i);
            // The crossing has to be nearer to this end than to the opposite one. If a line runs
            // from 0 to 10 and its end at 10 is meant, a crossing at 9 counts, but one at 2
            // belongs to another corner.
            const double there = placeOf(its, corner.side, corner.atEnd[i]),
                         other = placeOf(its, corner.side, !corner.atEnd[i]);
            if (std::abs(crossing->at[i] - there) > std::abs(crossing->at[i] - other)) return false;
        }
        return true;
    }
    /// Where it leaves a side at last, or at first. It may go on beyond that.
    static double placeOf(const SurfaceFillet& fillet, int side, bool atEnd) {
        const auto& contacts = fillet.contacts[side];
        const zq_surface::Direction& way = fillet.surface->v;
        // Contact lines have the fillet's v as their parameter, so their ends can be used on its
        // surface. Without contacts the surface's own end has to do.
        if (contacts.empty()) return atEnd ? way.end() : way.start();
        return atEnd ? contacts.back().line->end() : contacts.front().line->start();
    }
    static Point endOf(const SurfaceFillet& fillet, int side, bool atEnd) {
        const zq_surface& s = *fillet.surface;
        // The first side lies at the start of u, the second at its end.
        return pointAt(s, side ? s.u.end() : s.u.start(), placeOf(fillet, side, atEnd));
    }
    bool areNeighbours(int i, int k, int side) const {
        const PartFillet &a = m_fillets[i], &b = m_fillets[k];
        // They have to differ on this side and share the part on the other. Parts {0, 1} and {1,
        // 1} are neighbours on side 0 only, {0, 0} and {1, 1} on neither. Closed fillets have no
        // ends to meet.
        return a.parts[side] != b.parts[side] && a.parts[1 - side] == b.parts[1 - side] &&
               !a.fillet.isClosed && !b.fillet.isClosed;
    }
    template <class Visit>
    void eachPairOfEnds(const Visit& visit) const {
        const int count = static_cast<int>(m_fillets.size());
        for (int i = 0; i < count; ++i)
            for (int k = i + 1; k < count; ++k)
                for (const int side : {0, 1})
                    for (const bool atEnd : {false, true})
                        for (const bool itsEnd : {false, true})
                            if (areNeighbours(i, k, side)) visit(i, atEnd, k, itsEnd, side);
    }

    void findCorners() {
        // In the first round ends meet that are within `m_near` of each other. The second takes
        // only those left over, which come to one edge at different places. In a single round such
        // an uneven pair could take an end whose near partner comes later.
        for (const bool isUneven : {false, true})
            eachPairOfEnds([&](int i, bool atEnd, int k, bool itsEnd, int side) {
                PartFillet &a = m_fillets[i], &b = m_fillets[k];
                const Point at = endOf(a.fillet, side, atEnd), other = endOf(b.fillet, side, itsEnd);
                if (isUneven ? a.isMet[atEnd] || b.isMet[itsEnd] || !comeToOneEdge(a, at, b, other, side)
                             : distance(at, other) > m_near)
                    return;
                a.isMet[atEnd] = b.isMet[itsEnd] = true;
                // Parts that run on into each other need no corner.
                if (distance(endOf(a.fillet, 1 - side, atEnd), endOf(b.fillet, 1 - side, itsEnd)) <= m_near)
                    a.fillet.isAtCorner[atEnd] = b.fillet.isAtCorner[itsEnd] = true;
                else
                    m_corners.push_back({{i, k}, {atEnd, itsEnd}, at, side});
            });
    }

    /// The other side may end before fillets come to the edge, or to each other: they go on, and meet beyond the border.
    void findCornersBeyond() {
        const double size = std::max(m_options.radius, m_options.width);
        eachPairOfEnds([&](int i, bool atEnd, int k, bool itsEnd, int side) {
            PartFillet &a = m_fillets[i], &b = m_fillets[k];
            constexpr double kFar = 4;  // sizes: so far fillets go on
            if (a.isMet[atEnd] || b.isMet[itsEnd] ||
                distance(endOf(a.fillet, side, atEnd), endOf(b.fillet, side, itsEnd)) > kFar * size)
                return;
            // These are made for the test only. The fillets stay as they are until `run()`
            // lengthens them, so the ends that later pairs are compared by don't shift meanwhile.
            auto longA = longer(a, atEnd, side), longB = longer(b, itsEnd, side);
            if (!longA || !longB) return;
            const Point at = endOf(*longA, side, atEnd), other = endOf(*longB, side, itsEnd);
            if (distance(at, other) > m_near && !comeToOneEdge(a, at, b, other, side)) return;
            a.isMet[atEnd] = b.isMet[itsEnd] = true;
            m_corners.push_back({{i, k}, {atEnd, itsEnd}, at, side, true});
        });
    }
    bool isOnPart(const PartFillet& its, int side, const Point& place) const {
        return m_sides[side][its.parts[side]].nearest(place, m_near).has_value();
    }
    /// Where it stands on a slope, or walls lean otherwise, they do at different heights.
    bool comeToOneEdge(const PartFillet& a, const Point& at, const PartFillet& b, const Point& other,
                       int side) const {
        // Each end has to be on the other's part, and the middle between them on both parts. The
        // middle keeps out ends that both touch the edge, but with a straight way between them
        // that leaves it.
        const Point middle = at + 0.5 * (other - at);
        return isOnPart(b, side, at) && isOnPart(a, side, other) && isOnPart(a, side, middle) &&
               isOnPart(b, side, middle);
    }
    /// Nothing closes the corner where fillets come to an edge, and don't meet there.
    void markOpenEdges() {
        eachPairOfEnds([&](int i, bool atEnd, int k, bool itsEnd, int side) {
            PartFillet &a = m_fillets[i], &b = m_fillets[k];
            const auto comesTo = [&](const PartFillet& its, bool end, const PartFillet& other) {
                return !its.isMet[end] && isOnPart(other, side, endOf(its.fillet, side, end));
            };
            // One alone isn't enough: a fillet that ends at the edge with no partner there leaves
            // the flags alone.
            if (comesTo(a, atEnd, b) && comesTo(b, itsEnd, a)) a.fillet.isOpen = b.fillet.isOpen = true;
        });
    }
    /// Round an outer corner they meet beyond their parts. A law would be spread over more than the way.
    std::optional<SurfaceFillet> longer(const PartFillet& part, bool atEnd, int side) const {
        if (m_options.law) return std::nullopt;
        // What was lengthened before stays so, as the fillet is made anew from the parts and not
        // from its present form.
        FilletOptions options = m_options;
        std::ranges::copy(part.goesOn, options.goesOn);
        options.goesOn[atEnd] = true, options.linesGoOn[1 - side] = true;
        auto made = MS_fillet_sides(m_sides[0][part.parts[0]], m_sides[1][part.parts[1]], options);
        // The longer fillets are taken to come in the same order as before. If there are fewer,
        // this one can't be found and stays as it was.
        if (part.number >= static_cast<int>(made.size())) return std::nullopt;
        made[part.number].isWhole = part.fillet.isWhole;
        return std::move(made[part.number]);
    }
    void lengthen(int number, bool atEnd, int side) {
        PartFillet& part = m_fillets[number];
        if (part.goesOn[atEnd]) return;
        auto made = longer(part, atEnd, side);
        if (!made) return;
        // The whole fillet is replaced, so flags that were set since it was made have to be
        // carried over.
        std::ranges::copy(part.fillet.isAtCorner, made->isAtCorner), made->isOpen = part.fillet.isOpen;
        part.fillet = std::move(*made), part.goesOn[atEnd] = true;
    }

    void meet(PartCorner& corner) {
        // Nothing here cuts a fillet along a line its sections can't follow. So they may get a
        // higher degree, and a mitre that would still need such a cut is dropped, which leaves
        // both open.
        corner.mitre = MS_mitre(fillet(corner, 0), fillet(corner, 1), corner.at, m_options, true);
        if (corner.mitre && corner.mitre->needsCut) corner.mitre.reset();
        for (const int i : {0, 1}) {
            PartFillet& part = m_fillets[corner.fillets[i]];
            if (corner.mitre)
                part.ends[corner.atEnd[i]] = &corner.mitre->ends[i];
            else
                part.fillet.isOpen = true;
        }
    }

    /// How far the end of one fillet is from the other's, or from the side above that. Each follows the mitre as nearly as its sections can.
    double apartAt(const PartCorner& corner) const {
        const auto endOf = [&](int i) {
            return ZqOwned<zq_spline>(zq_bs_srf_e(fillet(corner, i).surface.get(), corner.atEnd[i] ? 2 : 0));
        };
        const ZqOwned<zq_spline> ends[] = {endOf(0), endOf(1)};
        constexpr int kLooks = 16;
        double most = 0;
        // Measured from both ends, since a short one may lie wholly along a longer one whose rest
        // stands off. Each is looked at in 17 places, its borders included.
        for (const int own : {0, 1}) {
            const nurbs::CurveSearch search(ends[1 - own].get());
            const FaceSide& beside =
                m_sides[corner.side][m_fillets[corner.fillets[1 - own]].parts[corner.side]];
            for (int i = 0; i <= kLooks; ++i) {
                const Point place =
                    pointAt(*ends[own], std::lerp(ends[own]->start(), ends[own]->end(), double(i) / kLooks));
                nurbs::CurvePoint near;
                if (!search.closest(place.data(), near) || near.distance <= most) continue;
                // The wider fillet may end partly on the face beside the narrower one, where it is
                // rightly far from the other's end. There the distance to that side counts
                // instead.
                const auto above = beside.neighbour(-1, place, near.distance);
                most = std::max(most, above ? above->distance : near.distance);
            }
        }
        return most;
    }

    /// Where both sides are still there.
    double endOfSides(const PartFillet& part, bool atEnd) const {
        const zq_surface::Direction& way = part.fillet.surface->v;
        // The side that ends first decides. Where v runs from 0 to 10 and the lines leave the
        // sides at 8 and 7, the end is at 7. A side with no line on it has no say.
        double at = atEnd ? way.end() : way.start();
        for (const int side : {0, 1})
            if (const auto stretch = stretchOn(part, side))
                at = atEnd ? std::min(at, stretch->second) : std::max(at, stretch->first);
        return at;
    }
    /// Where its lines lie on what is there of a side. Nothing where none does.
    std::optional<std::pair<double, double>> stretchOn(const PartFillet& part, int which) const {
        const FaceSide& side = m_sides[which][part.parts[which]];
        const auto isOn = [&](const FilletContact& contact, double t) {
            double uv[3];
            Foot foot;
            constexpr double kInside = 1e-6;
            return zq_eval_bs_0(t, contact.line.get(), uv) == 0 && side.footAt(contact.face, uv, foot) &&
                   side.beyond(contact.face, uv, foot, {}) < kInside;
        };
        std::optional<std::pair<double, double>> stretch;
        constexpr int kLooks = 64, kHalvings = 40;
        for (const FilletContact& contact : part.fillet.contacts[which]) {
            const auto at = [&](int i) {
                return std::lerp(contact.line->start(), contact.line->end(), double(i) / kLooks);
            };
            // Halves the way between a place on the side and one off it. It gives back the last
            // place found on it, so the result never lies outside.
            const auto border = [&](double on, double off) {
                for (int i = 0; i < kHalvings; ++i) {
                    const double middle = std::midpoint(on, off);
                    (isOn(contact, middle) ? on : off) = middle;
                }
                return on;
            };
            for (int i = 0; i <= kLooks; ++i) {
                if (!isOn(contact, at(i))) continue;
                // The start is set once, by the first place found on the side, and the end moves
                // on with each later one. Gaps between are therefore included. If place 3 is the
                // first, the start is sought between 2 and 3; at place 0 it is the line's own
                // start.
                if (!stretch) stretch.emplace(i ? border(at(i), at(i - 1)) : at(i), at(i));
                stretch->second = i < kLooks && !isOn(contact, at(i + 1)) ? border(at(i), at(i + 1)) : at(i);
            }
        }
        return stretch;
    }

    void cut(PartFillet& part) const {
        if (!part.goesOn[0] && !part.goesOn[1] && !part.ends[0] && !part.ends[1]) return;
        FilletEnd lines[2], plain[2];
        for (const int i : {0, 1}) {
            const zq_surface& s = *part.fillet.surface;
            // A lengthened end without a mitre goes back to where both sides are still there; one
            // that wasn't lengthened stays at the surface's end.
            const double at = part.goesOn[i] ? endOfSides(part, i) : i ? s.v.end() : s.v.start();
            plain[i] = FilletEnd::straight(s, at, at);
            lines[i] = part.ends[i] ? part.ends[i]->line : plain[i];
        }
        // If the mitres can't be cut, straight ends take their place. The fillet then doesn't
        // close its corners and is marked open.
        if (MS_cut_fillet(part.fillet, lines[0], lines[1], m_options)) {
            for (const int i : {0, 1}) part.fillet.isAtCorner[i] |= part.ends[i] != nullptr;
        } else {
            part.fillet.isOpen = true;
            MS_cut_fillet(part.fillet, plain[0], plain[1], m_options);
        }
        // A lengthened fillet may have contact lines beyond the border of a side. They are
        // shortened after the cut, so that the stretch is measured on the lines that are left.
        if (!part.goesOn[0] && !part.goesOn[1]) return;
        for (const int side : {0, 1})
            if (const auto stretch = stretchOn(part, side))
                MS_keep_contacts(part.fillet.contacts[side], stretch->first, stretch->second);
    }

    const Parts m_sides[2];
    const FilletOptions& m_options;
    // Ends this near to each other count as one place. With a gap of 0.01, a reach of 0.001 gives
    // 0.02, and a reach of 0.1 gives 0.1.
    const double m_near;
    std::vector<PartFillet> m_fillets;
    std::vector<PartCorner> m_corners;
};

}  // namespace

std::vector<SurfaceFillet> MS_fillet_parted_sides(const FaceSide& first, const FaceSide& second,
                                                  const FilletOptions& options) {
    return PartedFillets(first, second, options).run();
}
