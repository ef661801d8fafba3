// Chains of contacts with the faces that they lie on: how surfaces run on from there, and how these end for them.
#pragma once
#include <optional>
#include <vector>

#include "commands/fillets/picked_side.h"
#include "construction/contacts/contact_chain.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/joints/joints.h"

class FilletEnds;

/// At its start and its end: it was picked in part, and its line goes on there, beside or across faces. So do these beside what leaves it.
std::array<bool, 2> MO_ends_in_line(const MoMultiContact& chain);

class ChainOnFaces {
 public:
    /// The faces count as they were before a command drew these curves on them. The chain has to live as long.
    explicit ChainOnFaces(const MoMultiContact& chain);

    /// The chain as a neighbour. From a contact inside a face, what leaves it may go to either side, also once the face ends there.
    Joint joint() const;
    /// How the borders run that come to the chain: at the start of a part of it, between contacts, and at the part's end.
    std::vector<BlendLead> leads(double from, double to, bool atStart, bool between, bool atEnd) const;
    /// A made surface runs along the chain from one share to another. Faces end for it where contacts lie inside them. Nothing is drawn
    /// over curves that lie there already, unless faces are to be trimmed. `stopsEarly`: it was cut off there, and they go on beside it.
    /// Round a closed chain it may begin elsewhere, and run unevenly: `onMade` leads from shares of the way from there to its own.
    void addEnds(FilletEnds& ends, const zq_surface& made, int side, double from, double to, EndTrim trim,
                 std::array<bool, 2> stopsEarly, double begins = 0,
                 const std::function<double(double)>& onMade = {}) const;

 private:
    struct Place {
        double from, to;      ///< shares of the chain
        const zq_face* face;  ///< that goes on to both sides; null at edges, and for curves in space
    };
    /// Nothing of it was drawn on a face, or lies inside one. Drawn lines stay what they are when faces are trimmed along them.
    bool isAlongEdges() const;
    const zq_face* faceAround(const MoContact& contact) const;
    qxLinear::Vector borderAt(const MoContact& contact, bool atEnd) const;

    const MoMultiContact& m_chain;
    PickedFaces m_faces;
    std::vector<Place> m_places;
};
