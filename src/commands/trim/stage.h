// Trimming a surface, one stage: the curves on it cut it into regions, and picked points say which of them stay. A surface that
// is trimmed already goes on being trimmed. All of it can be undone.
//
// Both answer false, and change nothing, for other nodes, without points, and where the curves don't cut regions off. The user is
// told why.
#pragma once
#include <span>
#include <utility>
#include <vector>

struct Dag_node;

/// What becomes of the regions that hold a point. The numbers are those that trims are kept by.
enum class TrimSide : unsigned { Keep = 0, Discard = 1 };
using UvPoints = std::span<const std::pair<double, double>>;

bool mo_trim_node_with_picks(Dag_node* surface, TrimSide side, UvPoints points);

/// The regions that hold a point become nodes of their own beside the surface, which keeps the rest. Where nothing is left of it, it
/// keeps the first of them. `pieces` (may be null) gets the new nodes.
bool mo_extract_regions(Dag_node* surface, UvPoints points, std::vector<Dag_node*>* pieces = nullptr);
