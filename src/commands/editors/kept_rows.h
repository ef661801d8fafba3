// Several commands may join the edges of one shape, as users do one today and the next one tomorrow. None takes what an elder one needs:
// the rows of control points beside the opposite edge, and those in the corners that two edges share.
#pragma once
#include <span>
#include <vector>

#include "commands/own_shape.h"
#include "shapes/joints/joined_rows.h"

class DagNodeInstance;
struct Dag_node;
struct MO_Command;

/// A command that joins edges in place.
class KeepsRows {
 public:
    /// Those that its joints need of the node's shape.
    virtual std::vector<JoinedRows> rowsKept(const Dag_node* node) const = 0;
    /// What they ask of the node's surface, and how nearly. `inWorld` is that surface as it lies now. Ends of curves have no corners.
    virtual std::vector<JointTask> jointsKept(const Dag_node* node, const zq_surface& inWorld) const = 0;
    virtual JointDeviation tolerancesKept() const = 0;
    /// The node's surface as the last run left it, null for other nodes.
    virtual const zq_surface* surfaceLeft(const Dag_node* node) const = 0;

 protected:
    ~KeepsRows() = default;
};

/// So many rows across u, or across v, the commands that were there before this one need of the node's shape, but for the edges
/// that it joins itself. One without a record comes last.
int MO_rows_kept_before(const Dag_node* node, const MO_Command* command, bool acrossV,
                        std::span<const SurfaceEdge> own);

/// All rows of the commands that were there before this one.
std::vector<JoinedRows> MO_rows_of_elders(const Dag_node* node, const MO_Command* command);

/// What the commands that were there before one have joined of a surface, as far as they have met it.
class ElderJoints {
 public:
    ElderJoints(const Dag_node* node, const MO_Command* command, const zq_surface& inWorld);

    bool areMet(const zq_surface& inWorld) const;
    /// Brings the surface back to them.
    void join(zq_surface& inWorld) const;
    /// The control points that they need. Whoever opens them gives these back (`giveBackRows`), and tells that his own joint isn't met.
    const std::vector<JoinedRows>& rows() const { return m_rows; }

 private:
    std::vector<JointTask> m_tasks;
    std::vector<JoinedRows> m_rows;
    JointDeviation m_tolerances;
};

bool MO_is_joint_met(const zq_surface& inWorld, const JointTask& joint, const JointDeviation& tolerances);

/// Before the sheet of a curve or surface as it is `now` tells what users have done since the command has `joined` it: what symmetry and
/// later joints have made of its rows is no edit of theirs.
void MO_forget_later_commands(const MO_Command* command, const DagNodeInstance& whose, zq_surface& now,
                              const zq_surface& joined, const zq_surface& free,
                              std::span<const JoinedRows> rows);

/// `PulledLegs` in the node's own space, for as long as nothing but pulls has changed the legs.
struct KeptPulls {
    OwnShape<zq_surface> before, put, summed, begun;
    OwnShape<zq_surface> left;  ///< the shape without its joint, after the last pull

    /// When the joint has been made.
    void keepLeft(const OwnShape<zq_surface>& free) {
        if (before && !left) left = free;
    }
    template <class After>
    void follow(After after) {
        for (OwnShape<zq_surface>* shape : {&before, &put, &summed, &begun, &left}) *shape = after(*shape);
    }
    bool operator==(const KeptPulls&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("before", before);
        io("put", put);
        io("summed", summed);
        io("left", left);
        io("begun", begun);
    }
};
/// The others of a surface's rows follow the legs that users have pulled, where the joint leads these: see `followPulledLegs`. `free` is
/// the surface without its joint: as long as that has the same legs, only the neighbour has changed meanwhile.
void MO_follow_pulled_legs(const KeepsRows& keeper, const MO_Command* command, const DagNodeInstance& whose,
                           zq_surface& now, const zq_surface& joined, const zq_surface& free,
                           KeptPulls& kept);

/// Call it before the command runs. Whoever edits a shape in place comes before the commands that keep it or its edges symmetric,
/// whenever he came to it: they go along.
void MO_come_before_symmetry(const MO_Command& command);
