// Which of a command's inputs its curves on surfaces are drawn from, also while one of these is out of the list. What was trimmed along a
// curve is its input's own, and never goes over to another one.
#pragma once
#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "base/fields.h"
#include "base/linear/points.h"

class DagNodeInstance;
class MoContact;
struct MO_Curve_on_Surface;
template <class T>
struct Input;
template <class T>
struct Output;

struct DrawnSource {
    std::array<uint32_t, 4> node{};  ///< its identifier
    uint64_t place = 0;              ///< which of its appearances, and what on it
    bool isListed = true;            ///< else something of it waits for its return
    bool isSpared = false;           ///< while it was last drawn, no trim was cut along it
    /// The parameters that it ran over when it was last drawn. What was drawn from it has these, too; both are 0 where it hasn't.
    double start = 0, end = 0;
    qxLinear::Vector through;  ///< the way in which a pin last went through what it cuts; none for others

    DrawnSource() = default;
    explicit DrawnSource(const DagNodeInstance& node);
    explicit DrawnSource(const MoContact& contact);
    bool isSame(const DrawnSource& other) const { return node == other.node && place == other.place; }
    bool operator==(const DrawnSource&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("place", place);
        io("isListed", isListed);
        io("isSpared", isSpared, Since(2));
        io("start", start, Since(3));
        io("end", end, Since(3));
        io("through", through, Since(4));
    }
};
using DrawnSources = std::vector<DrawnSource>;
/// The parameters that a source runs over, and those that it had when it was last drawn: both 0 where these aren't known.
struct SourceStep {
    double formerStart = 0, formerEnd = 0, start = 0, end = 0;
    bool isKnown() const { return formerEnd > formerStart; }
};
DrawnSources MO_sources_of(const std::vector<Input<MoContact>>& curves);

/// The list of inputs may have changed. Brings the outputs into its order, surface by surface, and their counts (see `DrawnOnEach`). Behind
/// it stand those that have left it, while there is something of them. What has taken another one's place goes on as that. Answers which
/// ones are new: there is nothing of them for now, and nobody has left them whole. All may be where it is empty.
std::vector<bool> MO_follow_sources(const DrawnSources& now, DrawnSources& sources,
                                    std::vector<int32_t>& counts,
                                    std::vector<Output<MO_Curve_on_Surface*>>& outputs);
/// Once a file was read: it has no names for what lies on surfaces, and older ones have none at all.
void MO_name_sources(const DrawnSources& now, DrawnSources& sources);

/// Numbers for the inputs of a command, which they keep wherever they stand in the list, and when they come back to it. What takes another
/// one's place has its number.
struct NumberedSources {
    DrawnSources sources;  ///< those that have left the list stand behind the others
    std::vector<uint64_t> numbers;

    void follow(const DrawnSources& now);
    void nameAfterRead(const DrawnSources& now);         ///< see `MO_name_sources`
    uint64_t numberOf(const DrawnSource& source) const;  ///< 0 for one that it doesn't know
    bool operator==(const NumberedSources&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("sources", sources);
        io("numbers", numbers);
    }
};

using SourceOfCurve = std::unordered_map<const MO_Curve_on_Surface*, const DrawnSource*>;
/// Nothing where the counts don't tell.
void MO_find_sources(const std::vector<Output<MO_Curve_on_Surface*>>& outputs,
                     const std::vector<int32_t>& counts, const DrawnSources& sources, SourceOfCurve& found);

/// All that a source has drawn on one surface, on one wall of it. Each curve runs at the source's parameters, so it is known which part of
/// the source it is.
struct SourceCourse {
    double start = 0, end = 0;
    std::vector<MO_Curve_on_Surface*> parts;
};
/// That which the curve belongs to. No parts where it runs at other parameters.
SourceCourse MO_course_along(const MO_Curve_on_Surface* curve,
                             const std::vector<Output<MO_Curve_on_Surface*>>& outputs,
                             const std::vector<int32_t>& counts, const DrawnSources& sources);

/// A kind that draws from several inputs.
class DrawsFromSources {
 public:
    virtual SourceOfCurve sourcesOfCurves() const = 0;
    /// Those that close a ring together, which is one window.
    virtual std::vector<std::vector<const DrawnSource*>> ringsOfSources() const { return {}; }
    /// See `MO_course_along`; no parts where its curves run at parameters of their own.
    virtual SourceCourse courseAlong(const MO_Curve_on_Surface*) const { return {}; }
    /// Picked stretches of its curves go along with the sources, also where a window that was mirrored looks as it did.
    virtual bool movesStretches() const { return false; }

 protected:
    ~DrawsFromSources() = default;
};
