// Sharp edges that are shorter than the fillets at both their ends take of them, as those of plates: there these end on each other.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>

#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "shapes/regions/face_sections.h"

// Notes for fillet ends on which surface a side runs out and which surface lies beside it there.
// endOnOpposite() searches this list alone, so it has to be filled first.
void Rounding::findTails() {
    const auto lastOn = [](const SurfaceFillet& fillet, int side, bool atStart) {
        const auto& contacts = fillet.contacts[side];
        // Contacts stand in order along the fillet, so the first belongs to its start and the last
        // to its end. A side without contacts gives null.
        return contacts.empty() ? nullptr : (atStart ? contacts.front() : contacts.back()).surface;
    };
    for (size_t i = 0; i < m_mitres.size(); ++i) {
        if (!m_mitres[i] || m_mitres[i]->wider < 0) continue;
        const Mitre& mitre = *m_mitres[i];
        const Rounds::Corner& corner = m_rounds.corners[i];
        const zq_surface* faces[2];
        for (const int k : {0, 1})
            faces[k] = lastOn(filletOf(corner.edges[k]), 1 - mitre.sharedSides[k], mitre.ends[k].atStart);
        // At a mitre it is the wider fillet that has a tail, on the side away from the face that
        // both share.
        m_tails.push_back({m_lead[corner.edges[mitre.wider]], mitre.ends[mitre.wider].atStart,
                           1 - mitre.sharedSides[mitre.wider], faces[mitre.wider], faces[1 - mitre.wider],
                           corner.at});
    }
    for (size_t i = 0; i < m_caps.size(); ++i)
        for (const Cap& cap : m_caps[i])
            for (const int side : {0, 1})
                m_tails.push_back({static_cast<int>(i), cap.atStart, side,
                                   lastOn(m_rounds.edges[i].fillet, side, cap.atStart), cap.face->surface,
                                   cap.corner});
}

// Ends one side of a fillet on the fillet that comes from the other end of the same short edge.
// Returns the line in the fillet's own u and v, or null where there is no such partner or the two
// don't meet.
ZqOwned<zq_spline> Rounding::endOnOpposite(int fillet, bool atStart, int side) {
    const auto isIt = [&](const Tail& tail) {
        return tail.fillet == fillet && tail.atStart == atStart && tail.side == side;
    };
    const auto tail = std::ranges::find_if(m_tails, isIt);
    const auto wall =
        tail != m_tails.end() ? std::ranges::find(m_faces, tail->own, &zq_face::surface) : m_faces.end();
    // Also covers a missing tail, so the search below can rely on it.
    if (wall == m_faces.end()) return nullptr;
    const auto isOpposite = [&](const Tail& other) {
        // Both ends see the same two surfaces with the roles swapped: a tail on A beside B belongs
        // to one on B beside A. The border between their corners rules out pairs at other edges.
        return other.own == tail->beside && other.beside == tail->own &&
               MS_border_between(**wall, tail->corner, other.corner, reach());
    };
    const auto opposite = std::ranges::find_if(m_tails, isOpposite);
    SurfaceFillet& own = m_rounds.edges[fillet].fillet;
    const zq_surface* const other =
        opposite != m_tails.end() ? m_rounds.edges[opposite->fillet].fillet.surface.get() : nullptr;
    if (!own.surface || !other) return nullptr;
    const FaceSections meeting = MS_intersect_surfaces_on_faces(own.surface.get(), nullptr, other, nullptr);
    if (!meeting.onFirst) return nullptr;

    ZqOwned<zq_spline> line(zq_bs_copy(meeting.onFirst->first));
    const auto &u = own.surface->u, &v = own.surface->v;
    const auto fromSide = [&](int cv) { return std::abs(line->cv(cv)[0] - (side ? u.end() : u.start())); };
    const int last = line->cvCount() - 1;
    // The line has to finish at the side asked for. With side 1 and u from 0 to 1, a line from u =
    // 1 to u = 0 is reversed, and its last v is where the contact has to stop.
    if (fromSide(0) < fromSide(last)) zq_bs_rev_dir(line.get());
    const double end = line->cv(last)[1];
    MS_keep_contacts(own.contacts[side], atStart ? end : v.start(), atStart ? v.end() : end);
    return line;
}
