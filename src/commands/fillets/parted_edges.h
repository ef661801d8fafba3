// Edges that come in more pieces than before, or lack some of them, as where a window moves over its panel's border.
#pragma once
#include <cstddef>
#include <vector>

#include "commands/inputs.h"

class BaseCommand;
struct MO_Curve_on_Surface;

/// The new curve is a part of what the standing one was alone, and begins or ends where its neighbour does: flanges, pipes, offsets and
/// others along both of these go on along it, too. False when there are none.
bool MO_go_on_along(const MO_Curve_on_Surface* standing, const MO_Curve_on_Surface* neighbour,
                    MO_Curve_on_Surface* part);
/// The part has become one with others again. Who goes along several of them goes on along the whole, and so does who goes along the part
/// alone, if nobody of its kind does.
void MO_go_on_along_whole(const MO_Curve_on_Surface* part, MO_Curve_on_Surface* whole);

/// For the time of a run, flanges, pipes and others do without the edges that wait on their surfaces.
class EdgesThere {
 public:
    explicit EdgesThere(BaseCommand& object);
    ~EdgesThere();
    EdgesThere(const EdgesThere&) = delete;
    EdgesThere& operator=(const EdgesThere&) = delete;
    bool areAll() const { return m_waiting.empty(); }

 private:
    struct Waiting {
        std::vector<Input<MoContact>>& line;
        size_t place;
        Input<MoContact> edge;
    };
    std::vector<Waiting> m_waiting;
};
