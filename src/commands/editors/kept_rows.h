// Several commands may join the edges of one shape, as users do one today and the opposite one tomorrow. None takes the rows of
// control points that an elder one needs.
#pragma once
#include <span>
#include <vector>

#include "shapes/joints/joined_rows.h"

struct Dag_node;
struct MO_Command;

/// A command that joins edges in place.
class KeepsRows {
 public:
    /// Those that its joints need of the node's shape.
    virtual std::vector<JoinedRows> rowsKept(const Dag_node* node) const = 0;

 protected:
    ~KeepsRows() = default;
};

/// So many rows across u, or across v, the commands that were there before this one need of the node's shape, but for the edges
/// that it joins itself. One without a record comes last.
int MO_rows_kept_before(const Dag_node* node, const MO_Command* command, bool acrossV,
                        std::span<const SurfaceEdge> own);
