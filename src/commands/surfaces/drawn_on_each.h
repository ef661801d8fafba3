// What a command draws on several surfaces: on all that lies below a group, a patchwork or a subdivision body.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "commands/drawn_sources.h"
#include "commands/trim/body_cuts.h"
#include "commands/trim/ends.h"

struct Dag_node;
struct DrawnOfInputs;
struct MO_Curve_on_Surface;
template <class T>
struct Output;

/// How a command shows curves on one surface, and keeps the first of some: `showOn` and `keepFirst` of BaseCommand.
struct DrawingOfCommand {
    using Outputs = std::vector<Output<MO_Curve_on_Surface*>>;
    std::function<bool(Dag_node*, Outputs&, UvCurves, DrawnOfInputs*)> showOn;
    std::function<void(size_t, Outputs&)> keepFirst;
};
/// The same as `DrawnOfInputs`, for each of several surfaces.
struct DrawnOnEach {
    std::vector<int32_t>& counts;  ///< surface by surface
    size_t inputCount;
    std::vector<bool> areNew;
    std::vector<std::vector<size_t>> inputs = {};
    /// Of each input, the first of those that close a window with it. Without any, each is one of its own.
    std::vector<size_t> windows = {};
    static constexpr size_t kNoWindow = SIZE_MAX;
    /// Lines of one of those without a window end so near to each other where they go on over an edge. Users cut along these together.
    double joint = 0;
    std::vector<SourceStep> courses = {};
    /// Of each input, in which direction it goes through surfaces, or back. None where that can't be told.
    std::vector<qxLinear::Vector> ways = {};
    /// Whether all of a surface that nothing is drawn on any more lies in what cut it. Nothing where that can't be told.
    std::function<std::optional<bool>(Dag_node* surface)> isInside = {};
    /// Whether all of a surface that an input has left lies within what that encloses; for a line, to the left of how it ran there. Nothing
    /// where that can't be told.
    std::function<std::optional<bool>(size_t input, const MO_Curve_on_Surface& former)> liesWithin = {};
    /// Whether two of the surfaces hang together.
    std::function<bool(const Dag_node*, const Dag_node*)> areOneBody = {};
    /// Where both are bodies, either lies in the other one or beside it when they don't meet. Else nobody knows what has become of a cut
    /// then.
    struct Bodies {
        /// What lies in the others goes, or what lies outside, though nothing was cut yet.
        bool isPartMeant = false;
        /// What other commands have drawn on the same body, which was cut along some of it.
        std::vector<BodyCuts::Other> others = {};
        /// What the same inputs have drawn on other bodies, by other commands, with their numbers: a body that nothing was ever drawn on is
        /// cut like these.
        std::vector<std::pair<MO_Curve_on_Surface*, size_t>> elsewhere = {};
        /// The surfaces that others have cut for a group which holds the body. What these show is no measure for the lines.
        std::function<bool(const Dag_node*)> isCutForGroup = {};
        /// The surfaces that lie in those of the other body: users only choose which of the two stays.
        std::function<bool(const Dag_node*)> isFlush = {};
    };
    std::optional<Bodies> bodies = {};
    /// The inputs enclose something together, and the surfaces nothing: users cut off what lies in the body, or all else.
    bool areSheetsCutByBody = false;
    /// With what other commands draw. A sheet that halves a body doesn't, and neither do the body's lines on it.
    bool mayCloseWindows = true;
    /// A sheet lies in a gap between the pieces of a body. Lines that run over it there part these.
    bool areLinesInGap = false;
};
/// Draws on each of these surfaces. Where there is nothing any more, curves go; those that others have gone on from, or trimmed along, wait
/// there. False, and all stay as they are, where there is nothing at all, but for surfaces that lie where they were left: they are whole.
bool MO_draw_on_each(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves,
                     const DrawnOnEach& ofInputs, const DrawingOfCommand& drawing);
