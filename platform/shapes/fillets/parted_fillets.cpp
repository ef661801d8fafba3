#include "shapes/fillets/parted_fillets.h"

#include <algorithm>
#include <array>

#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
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
    Parts(const FaceSide& whole, double gap, double angle) : m_whole(whole) {
        std::vector<std::array<std::vector<double>, 2>> edges;
        for (int i = 0; i < whole.count(); ++i)
            edges.push_back(
                {MS_creases(*whole[i].surface, false, angle), MS_creases(*whole[i].surface, true, angle)});
        if (std::ranges::all_of(edges, [](const auto& its) { return its[0].empty() && its[1].empty(); }))
            return;
        for (int i = 0; i < whole.count(); ++i) cut(i, {edges[i][0], edges[i][1]});
        std::vector<const zq_face*> faces;
        for (const Piece& piece : m_pieces) faces.push_back(piece.face.get());
        const std::vector<int> groups = MS_smooth_groups(faces, gap, angle);
        for (int group = 0; group < static_cast<int>(groups.size()); ++group) {
            std::vector<SideFace> side;
            Part part;
            for (size_t i = 0; i < groups.size(); ++i) {
                if (groups[i] != group) continue;
                SideFace face = whole[m_pieces[i].from];
                face.surface = m_pieces[i].face->surface;
                if (face.face) face.face = m_pieces[i].face.get();
                side.push_back(face), part.from.push_back(m_pieces[i].from);
            }
            if (side.empty()) continue;
            part.side.emplace(side);
            m_parts.push_back(std::move(part));
        }
        if (m_parts.size() == 1) m_parts.clear();  // one edge parts no wall that goes on round the back
    }

    int count() const { return std::max(1, static_cast<int>(m_parts.size())); }
    bool areSeveral() const { return m_parts.size() > 1; }
    const FaceSide& operator[](int part) const { return m_parts.empty() ? m_whole : *m_parts[part].side; }
    /// On the whole surfaces again, which have the same parameters.
    void giveBack(std::vector<FilletContact>& contacts, int part) const {
        if (m_parts.empty()) return;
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
        const ZqOwnedFaces own(face.face && face.face->outer ? zq_face_copy(face.face) : nullptr);
        for (SurfacePiece& piece : MS_cut_along_lines(*face.surface, own.get(), edges)) {
            if (!piece.faces) {
                m_pieces.push_back({ZqOwnedFaces(zq_face_srf(piece.surface.get())), number});
                continue;
            }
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
    int number;           ///< among those between these parts
    bool goesOn[2] = {};  ///< beyond its part, at its start or its end
    const CornerEnd* ends[2] = {};
};

/// Two fillets that end on one edge between parts.
struct PartCorner {
    int fillets[2];
    bool atEnd[2];
    Point at;
    std::optional<Mitre> mitre = {};
};

class PartedFillets {
 public:
    PartedFillets(const FaceSide& first, const FaceSide& second, const FilletOptions& options)
        : m_sides{Parts(first, options.reach, options.angle), Parts(second, options.reach, options.angle)},
          m_options(options) {}

    std::vector<SurfaceFillet> run() {
        if (!m_sides[0].areSeveral() && !m_sides[1].areSeveral())
            return MS_fillet_sides(m_sides[0][0], m_sides[1][0], m_options);
        for (int i = 0; i < m_sides[0].count(); ++i)
            for (int k = 0; k < m_sides[1].count(); ++k) {
                int number = 0;
                for (SurfaceFillet& fillet : MS_fillet_sides(m_sides[0][i], m_sides[1][k], m_options))
                    m_fillets.push_back({std::move(fillet), {i, k}, number++});
            }
        findCorners();
        lengthen();
        for (PartCorner& corner : m_corners) meet(corner);
        std::vector<SurfaceFillet> made;
        for (PartFillet& part : m_fillets) {
            cut(part);
            for (const int side : {0, 1})
                for (auto* contacts : {&part.fillet.contacts[side], &part.fillet.points[side]})
                    m_sides[side].giveBack(*contacts, part.parts[side]);
            made.push_back(std::move(part.fillet));
        }
        return made;
    }

 private:
    static Point endOf(const SurfaceFillet& fillet, int side, bool atEnd) {
        const zq_surface& s = *fillet.surface;
        return pointAt(s, side ? s.u.end() : s.u.start(), atEnd ? s.v.end() : s.v.start());
    }

    void findCorners() {
        const double near = std::max(m_options.reach, 2 * m_options.gap);
        const int count = static_cast<int>(m_fillets.size());
        for (int i = 0; i < count; ++i)
            for (int k = i + 1; k < count; ++k)
                for (const int side : {0, 1}) {
                    const PartFillet &a = m_fillets[i], &b = m_fillets[k];
                    if (a.parts[side] == b.parts[side] || a.parts[1 - side] != b.parts[1 - side] ||
                        a.fillet.isClosed || b.fillet.isClosed)
                        continue;
                    for (const bool atEnd : {false, true})
                        for (const bool itsEnd : {false, true})
                            if (const Point at = endOf(a.fillet, side, atEnd);
                                distance(at, endOf(b.fillet, side, itsEnd)) <= near)
                                m_corners.push_back({{i, k}, {atEnd, itsEnd}, at});
                }
    }

    void meet(PartCorner& corner) {
        corner.mitre = MS_mitre(m_fillets[corner.fillets[0]].fillet, m_fillets[corner.fillets[1]].fillet,
                                corner.at, m_options);
        if (corner.mitre && (corner.mitre->needsCut || corner.mitre->wider >= 0)) corner.mitre.reset();
        if (!corner.mitre) return;
        for (const int i : {0, 1})
            m_fillets[corner.fillets[i]].ends[corner.atEnd[i]] = &corner.mitre->ends[i];
    }

    /// Round an outer corner they meet beyond their parts. A law would be spread over more than the way.
    void lengthen() {
        if (m_options.law) return;
        for (const PartCorner& corner : m_corners) {
            PartFillet* const fillets[] = {&m_fillets[corner.fillets[0]], &m_fillets[corner.fillets[1]]};
            if (MS_contact_crossing(fillets[0]->fillet, fillets[1]->fillet, corner.at)) continue;
            for (const int i : {0, 1}) fillets[i]->goesOn[corner.atEnd[i]] = true;
        }
        for (PartFillet& part : m_fillets) {
            if (!part.goesOn[0] && !part.goesOn[1]) continue;
            FilletOptions options = m_options;
            std::ranges::copy(part.goesOn, options.goesOn);
            auto longer = MS_fillet_sides(m_sides[0][part.parts[0]], m_sides[1][part.parts[1]], options);
            if (part.number >= static_cast<int>(longer.size())) {
                std::ranges::fill(part.goesOn, false);
                continue;
            }
            longer[part.number].isWhole = part.fillet.isWhole;
            part.fillet = std::move(longer[part.number]);
        }
    }

    /// Where both sides are still there.
    static double endOfSides(const SurfaceFillet& fillet, bool atEnd) {
        const zq_surface::Direction& way = fillet.surface->v;
        double at = atEnd ? way.end() : way.start();
        for (const auto& contacts : fillet.contacts)
            if (!contacts.empty())
                at = atEnd ? std::min(at, contacts.back().line->end())
                           : std::max(at, contacts.front().line->start());
        return at;
    }

    void cut(PartFillet& part) const {
        if (!part.goesOn[0] && !part.goesOn[1] && !part.ends[0] && !part.ends[1]) return;
        FilletEnd lines[2], plain[2];
        for (const int i : {0, 1}) {
            const zq_surface& s = *part.fillet.surface;
            const double at = part.goesOn[i] ? endOfSides(part.fillet, i) : i ? s.v.end() : s.v.start();
            plain[i] = FilletEnd::straight(s, at, at);
            lines[i] = part.ends[i] ? part.ends[i]->line : plain[i];
        }
        if (MS_cut_fillet(part.fillet, lines[0], lines[1], m_options))
            for (const int i : {0, 1}) part.fillet.isAtCorner[i] = part.ends[i];
        else
            MS_cut_fillet(part.fillet, plain[0], plain[1], m_options);
    }

    const Parts m_sides[2];
    const FilletOptions& m_options;
    std::vector<PartFillet> m_fillets;
    std::vector<PartCorner> m_corners;
};

}  // namespace

std::vector<SurfaceFillet> MS_fillet_parted_sides(const FaceSide& first, const FaceSide& second,
                                                  const FilletOptions& options) {
    return PartedFillets(first, second, options).run();
}
