// Edits of whole subdivision bodies. All of them can be undone, and leave the surfaces up to date.
//
// Parts of a cage have numbers, which others hold: sets, commands, picks. An edit that changes them, or takes parts to other bodies, tells
// so with a remapping (`MSG_connect_subdiv_remapping`). Undo and redo tell it as well.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/linear/matrix.h"
#include "bodies/subdiv.h"

namespace qxDMD {

class SubdivRemapping {
 public:
    struct Target {
        Dag_node* body;
        int32_t number;
        bool operator==(const Target&) const = default;
    };
    using Map = std::unordered_map<int32_t, Target>;

    /// What isn't named stays as it is, with the body it was in.
    Dag_node* body = nullptr;
    Map vertices, edges, faces;
    /// The whole cage has moved within its own space, as when its node loses its transform: what others remember of places has, too.
    std::optional<qxLinear::AffineMatrix> moved;

    /// Where a part is now; itself, where it isn't named.
    Target find(const Map& map, int32_t number) const {
        const auto found = map.find(number);
        return found == map.end() ? Target{body, number} : found->second;
    }
    /// The body that holds all of these now; null when they have parted.
    Dag_node* findSingleTarget(std::span<const int32_t> vertices, std::span<const int32_t> edges,
                               std::span<const int32_t> faces) const;
    /// The way back, one for each body that parts have gone to.
    std::vector<SubdivRemapping> inverse() const;
};

/// A copy gets the cage that the original has by now. False where one of them is no body.
bool followSubdiv(const Dag_node* original, Dag_node* copy);

/// A copy gets the new numbers of its original: its surfaces go on standing for the same faces, whatever becomes of the cage then.
void renumberCopy(Subdiv& copy, const SubdivRemapping& original);

/// The cage where the surfaces have gone already.
void moveCage(Subdiv& body, const qxLinear::AffineMatrix& matrix);

/// The body's node is about to go, and its surfaces stay: below an instance, or wherever they were put. The body there goes on with them.
void passSubdiv(Subdiv& body);

/// What users have put below the body's node goes beside the groups of the scene, and stays in its place.
void moveForeignNodesToWorld(Subdiv& body);

/// Numbers without gaps, in the same order.
void compressSubdiv(Subdiv& body);

/// Each part that hangs together becomes a body of its own, beside this one, which keeps the one with this face; else the first.
/// Patches stay the same nodes. Answers the new ones.
std::vector<Subdiv*> splitSubdiv(Subdiv& body, int32_t keepsFace = -1);

/// Takes away what a cage needn't have: vertices inside with two faces, and those without any. False when there are none.
bool tidyCage(Subdiv::Cage& cage);

struct SubdivParts {
    Dag_node* body;
    std::vector<int32_t> vertices, edges, faces;
};
/// A face leaves a hole. Without an edge its two faces become one, without a vertex all around it. A body that comes apart is split, and
/// one without faces goes. What can't be deleted stays, and the message tells; else it is empty.
struct SubdivDeletion {
    std::string message;
    std::vector<Subdiv*> newBodies;
};
SubdivDeletion deleteSubdivParts(std::span<const SubdivParts> parts);

}  // namespace qxDMD
