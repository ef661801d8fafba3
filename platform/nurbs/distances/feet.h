// Where a shape is nearest to a place, and whether it has something beside that place at all.
#pragma once
#include "base/box_tree.h"
#include "nurbs/closest/closest.h"
#include "nurbs/distances/distances.h"
#include "nurbs/meeting/arcs.h"

namespace nurbs {

struct Foot {
    double distance = HUGE_VAL;
    Vector3 place = {};
    double at[2] = {};
    /// Past the end or edge of the shape: how far beside it. 0 where the way to the place stands on the shape.
    double beyond = 0;
    /// Along the normal, which goes on smoothly past an edge.
    double height = 0;
    int sheet = -1;  ///< the number of the one that it is inside
};

/// For many questions, from several threads. The shape has to stay.
class Ground {
 public:
    explicit Ground(const Measured& shape);

    /// Its distance is infinite where there is none.
    Foot footOf(const Vector3& point) const;
    /// Walks down from a foot inside a sheet: another place, no nearer than the nearest one. False where that leads out of its face.
    bool footFrom(const Foot& start, const Vector3& point, Foot& foot) const;
    double size() const { return m_size; }
    /// Whether more spans than these lie around the box.
    bool hasMoreSpansThan(int many, const Vector3& min, const Vector3& max) const;

 private:
    struct Line {
        const Measured::Line* line;
        CurveSearch search;
        bool isClosed;
    };
    struct Sheet {
        const Measured::Sheet* sheet;
        SurfaceSearch search;
        std::vector<const Line*> edges = {};
    };
    struct Found;
    void lookOn(const Sheet& sheet, const Vector3& point, Found& found) const;
    void measure(const Found& found, const Vector3& point, Foot& foot) const;

    std::deque<Line> m_lines;
    std::deque<Sheet> m_sheets;
    qx::BoxTree m_spans;
    std::vector<qx::Box> m_boxes;
    double m_size = 0;
};

/// Whether a place of the first shape counts by the rules.
class DeviationCounts {
 public:
    /// Ways past an edge may lean so much, as a share of their length.
    DeviationCounts(const Measured& from, const DeviationRules& rules, double lean = 0)
        : m_rules(rules), m_lean(lean) {
        if (rules.onlyMutual) m_own.emplace(from);
    }
    bool operator()(const Vector3& place, const Foot& foot) const;

 private:
    const DeviationRules& m_rules;
    const double m_lean;
    std::optional<Ground> m_own;
};

}  // namespace nurbs
