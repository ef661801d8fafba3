// What commands on subdivision bodies have in common. They change the cage that they read, each in its turn; the surfaces follow once,
// after all of them.
//
//     struct Straighten final : CommandOf<Straighten>, CagePartsUser {
//         Input<qxDMD::CageParts> parts;
//         ...
//         qxDMD::CageParts& cageParts() override { return parts.value; }
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "bodies/cage_parts.h"
#include "bodies/subdiv.h"

/// Where a place beside a vertex goes, in the cage's own space, when the vertex is taken along.
using VertexMove = std::function<qxLinear::Point(int32_t vertex, const qxLinear::Point& place)>;

struct CageUser {
    virtual ~CageUser() = default;
    /// To new numbers, and other bodies. False: it ends.
    virtual bool follow(const qxDMD::SubdivRemapping& remapping) = 0;
    /// The whole cage has, by this matrix in its own space, and what it remembers of places goes along.
    virtual void onCageMoved(const Dag_node* /*body*/, const qxLinear::AffineMatrix& /*matrix*/) {}
    /// What the cage is made from has taken each vertex along, and what it remembers of their places goes along.
    virtual void onVerticesTaken(const VertexMove& /*move*/) {}
    /// An undo or redo that has renumbered parts is over, and the cage as it was then.
    virtual void onReplayed() {}
    /// After those that move vertices by themselves.
    virtual bool comesLast() const { return false; }
};

/// Its parts get the numbers that edits give them, and it ends when they come to lie in several bodies.
struct CagePartsUser : CageUser {
    virtual qxDMD::CageParts& cageParts() = 0;
    bool follow(const qxDMD::SubdivRemapping& remapping) override { return cageParts().follow(remapping); }
};

/// The vertices that a command moves, in the cage's own space. Whoever else moves one gives it another start.
struct CageMoves {
    std::vector<qxLinear::Point> starts, places;
    bool operator==(const CageMoves&) const = default;

    void move(const qxDMD::CageParts& parts, const qxLinear::AffineMatrix& matrix);
    void move(const qxDMD::CageParts& parts, const VertexMove& move);
    /// Before a run. Vertices that are gone leave the parts as well.
    void begin(qxDMD::CageParts& parts, const qxDMD::Subdiv::Cage& cage);
    /// Where the limit surface starts, if that is what moves.
    std::vector<qxLinear::Point> limitStarts(const qxDMD::CageParts& parts, qxDMD::Subdiv::Cage cage) const;
    /// All vertices, or their limit points, go to the targets. False where that can't be.
    bool finish(const qxDMD::CageParts& parts, std::span<const qxLinear::Point> targets, bool moveLimit);
    /// Those that nobody else has moved since are where they were.
    void restore(const qxDMD::CageParts& parts);
};
template <class Io>
void fields(Io& io, CageMoves& moves) {
    io("starts", moves.starts);
    io("places", moves.places);
}

/// An earlier state of a body's cage, which has moved since. Vertices that are where they were get the numbers that they have now.
qxDMD::Subdiv::Cage MO_moved_with_cage(qxDMD::Subdiv::Cage before, const qxLinear::AffineMatrix& matrix,
                                       const qxDMD::Subdiv& body);

/// To whoever remembers where vertices of the body were.
void MO_tell_vertices_taken(const qxDMD::Subdiv& body, const VertexMove& move);

/// To new numbers, and to the end of bodies; called once.
void MO_cage_users_listen();
