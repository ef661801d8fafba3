// Edges that come in more pieces than before, or lack some of them, as where a window moves over its panel's border.
#pragma once
#include <cstddef>
#include <functional>
#include <vector>

#include "commands/inputs.h"

class BaseCommand;
struct MO_Command;
struct MO_Curve_on_Surface;

/// The command has picked edges along the curve.
bool MO_goes_along_edges(const MO_Command& reader, const MO_Curve_on_Surface* curve);
/// The same, or along the curve itself, from end to end. Stretches of a source count on all its curves on the surface.
bool MO_goes_along_all_of(const MO_Command& reader, const MO_Curve_on_Surface* curve);
/// The part comes from the same input as the standing curve, and goes on as its neighbour: a flange, a pipe, an offset or another that goes
/// along both of these goes on along it, too. False for who doesn't.
bool MO_go_on_along(MO_Command& reader, const MO_Curve_on_Surface* standing,
                    const MO_Curve_on_Surface* neighbour, MO_Curve_on_Surface* part);
/// The part has become one with others again. Who goes along several of them goes on along the whole, and so does who goes along the part
/// alone, if nobody of its kind does.
void MO_go_on_along_whole(const MO_Curve_on_Surface* part, MO_Curve_on_Surface* whole);

/// Whoever goes along such an edge goes along these from now on, one after the other. None: it stays.
void MO_replace_edges(MO_Command& reader,
                      const std::function<std::vector<MoContact>(const MoContact&)>& edgesFor);

/// For the time of a run, flanges, pipes and others go along what there is of their edges. Who has results or numbers of each sees to that
/// itself. What has come apart is several lines: who can't go along these goes along the longest one.
class EdgesThere {
 public:
    explicit EdgesThere(BaseCommand& object);
    ~EdgesThere();
    EdgesThere(const EdgesThere&) = delete;
    EdgesThere& operator=(const EdgesThere&) = delete;
    bool areAll() const { return m_lines.empty(); }
    bool areLongestAlone() const { return m_areLongestAlone; }

 private:
    void seek(std::vector<Input<MoContact>>& line, bool isOneLine);

    struct Line {
        std::vector<Input<MoContact>>& line;
        std::vector<Input<MoContact>> all;
        std::vector<size_t> places;  ///< of all in the line
    };
    std::vector<Line> m_lines;
    bool m_areLongestAlone = false;
};
