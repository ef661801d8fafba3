// Edges that come in more pieces than before, or lack some of them, as where a window moves over its panel's border.
#pragma once
#include <cstddef>
#include <utility>
#include <vector>

#include "commands/inputs.h"

class BaseCommand;
struct MO_Curve_on_Surface;

/// The new curve is a part of what the standing one was alone: flanges, pipes, offsets and others along that go on along both.
void MO_go_on_along(const MO_Curve_on_Surface* standing, MO_Curve_on_Surface* part);
/// The part has become one with others again. Who goes along several of them goes on along the whole, and so does who goes along the part
/// alone, if nobody of its kind does.
void MO_go_on_along_whole(const MO_Curve_on_Surface* part, MO_Curve_on_Surface* whole);

/// For the time of a run, flanges and others do without the edges that wait on their surfaces.
class EdgesThere {
 public:
    explicit EdgesThere(BaseCommand& object);
    ~EdgesThere();
    EdgesThere(const EdgesThere&) = delete;
    EdgesThere& operator=(const EdgesThere&) = delete;
    bool areAll() const { return m_waiting.empty(); }

 private:
    std::vector<Input<MoContact>>* const m_edges;
    std::vector<std::pair<size_t, Input<MoContact>>> m_waiting;  ///< with their places
};
