/*
 * Finds shapes that repeat others, exactly or within a tolerance. Exact copies are found by
 * sorting the shapes by a cheap number made from their control values and comparing in full only
 * those whose numbers are close. For overlaps, one leader of each group of equals is tested for
 * the rest: boxes and sample points rule pairs out before the deviation is measured, one way at a
 * time. Lying in each other makes duplicates, lying one way only makes an embedded shape. Shapes
 * go by their index in the input, and so do the resulting columns.
 */
#include "checks/pairs.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/box_tree.h"
#include "base/os/tasks.h"
#include "commands/history.h"
#include "construction/blends/blend_curves.h"
#include "display/entities/displayables.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/queries.h"
#include "nurbs/distances/distances.h"
#include "nurbs/evaluate/evaluate.h"
#include "universe/names.h"

using qxLinear::Point;

namespace {

// ---- Copies

/// The same for equal shapes, to about the last digits; hardly ever for others.
double mark(const McheckShape& shape) {
    // The weights make order count: {1, 2} gives 1 + 2.74 = 3.74, but {2, 1} gives 2 + 1.37 =
    // 3.37. Equal sums prove nothing, so equalShapes goes on to compare the shapes.
    const std::vector<double>& cvs = shape.isCurve() ? shape.spline->cvs : shape.surface().cvs;
    double sum = 0;
    for (size_t i = 0; i < cvs.size(); ++i) sum += cvs[i] * (1 + 0.37 * static_cast<double>(i % 11));
    for (const McheckEdge& edge : shape.edges) sum += edge.length;  // regions of one surface differ in these
    return sum;
}

bool isSame(const McheckShape& a, const McheckShape& b) {
    if (a.type != b.type || a.at == b.at) return false;
    if (a.isCurve()) return zq_compare(a.spline.get(), b.spline.get()) == 0;
    return a.isTrimmed() ? zq_compare(a.face.get(), b.face.get()) == 0
                         : zq_compare(&a.surface(), &b.surface()) == 0;
}

/// The smaller, the more there is to lose with the shape.
auto rank(const McheckShape& shape) {
    const Dag_node* node = shape.at.node();
    const Ar_SplitName name = Ar_Split_Name(shape.name);
    const bool isRead = MO_cmd_user_below(node, NodeUse::Read) || MO_blend_node_has_history(node);
    const bool isMade = MO_cmd_node_has_history(node) || MO_blend_curve_of_node(node);
    // False sorts before true, so a shape with isRead set comes first, then one with something
    // resting on it, then one with isMade, then a name without a number, then the lower number.
    return std::tuple(!isRead, DISP_resting_on(node).empty(), !isMade, name.hasNumber, name.number,
                      shape.name);
}

/// The numbers of those that are equal, in ascending order; each shape is in one of the groups.
std::vector<std::vector<size_t>> equalShapes(const std::vector<McheckShape>& shapes) {
    struct Marked {
        double mark;
        size_t shape;
    };
    std::vector<Marked> marked(shapes.size());
    qxUtil::parallelFor(shapes.size(), 64, [&](size_t i) { marked[i] = {mark(shapes[i]), i}; });
    std::ranges::sort(marked, {}, [](const Marked& m) { return std::pair(m.mark, m.shape); });

    // Equal ones lie next to each other here, and each is compared with the first of its group alone.
    std::vector<std::vector<size_t>> groups;
    // Groups begin in the order of marks, so one that has fallen too far behind stays out of reach
    // and this index only moves forward.
    size_t nearest = 0;
    for (const Marked& each : marked) {
        // Relative room for rounding: about 1e-6 for a mark of 1000, and still 1e-9 near zero.
        const double near = 1e-9 * (1 + std::abs(each.mark));
        const auto markOf = [&](const std::vector<size_t>& group) { return mark(shapes[group.front()]); };
        while (nearest < groups.size() && markOf(groups[nearest]) < each.mark - near) ++nearest;
        const auto group = std::find_if(groups.begin() + static_cast<ptrdiff_t>(nearest), groups.end(),
                                        [&](const std::vector<size_t>& other) {
                                            return isSame(shapes[other.front()], shapes[each.shape]);
                                        });
        if (group == groups.end())
            groups.push_back({each.shape});
        else
            group->push_back(each.shape);
    }

    return groups;
}

}  // namespace

McheckColumn mcheckCopies(const std::vector<McheckShape>& shapes) {
    McheckColumn column(shapes.size());
    for (const std::vector<size_t>& group : equalShapes(shapes)) {
        if (group.size() < 2) continue;
        // The lowest rank is kept as the original; its finding is shown but is no fault.
        const size_t original =
            *std::ranges::min_element(group, {}, [&](size_t i) { return rank(shapes[i]); });
        for (const size_t i : group)
            column[i] = i == original ? McheckFinding{"Original", false} : McheckFinding{};
    }
    return column;
}

namespace {

// ---- Shapes within others

nurbs::Measured measured(const McheckShape& shape) {
    if (shape.isCurve()) return nurbs::Measured(shape.spline.get());
    return shape.isTrimmed() ? nurbs::Measured(shape.face.get()) : nurbs::Measured(&shape.surface());
}

/// Some places of a shape. What has one of them elsewhere needn't be measured.
std::vector<Point> somePlaces(const McheckShape& shape) {
    std::vector<Point> places;
    const auto add = [&](const zq_spline& curve) {
        for (const double share : {0.0, 0.3, 0.55, 1.0}) {
            double place[3] = {};
            zq_eval_bs_0(std::lerp(curve.start(), curve.end(), share), &curve, place);
            places.emplace_back(place);
        }
    };
    if (shape.isCurve()) add(*shape.spline);
    // At most 16 places for a surface. One without edges gets none, and mayLieIn then never lets
    // it lie in another.
    for (size_t i = 0; i < std::min<size_t>(shape.edges.size(), 4); ++i) add(*shape.edges[i].curve);
    return places;
}

class Overlaps {
 public:
    /// Among these shapes.
    Overlaps(const std::vector<McheckShape>& shapes, const std::vector<size_t>& among, double tolerance)
        : m_shapes(shapes), m_tolerance(tolerance), m_boxes(shapes.size()), m_places(shapes.size()) {
        // The vectors span all shapes so that indices fit, but only those in among are filled. The
        // others have no places, so mayLieIn never finds them to lie in anything.
        qxUtil::parallelFor(among.size(), 64, [&](size_t number) {
            const size_t i = among[number];
            const zq_mmbox* box =
                shapes[i].isCurve() ? zq_box(shapes[i].spline.get()) : zq_box(&shapes[i].surface());
            if (box) m_boxes[i] = qx::Box(Point(box->min), Point(box->max));
            m_places[i] = somePlaces(shapes[i]);
        });
    }

    /// Each shape, and those that it lies in.
    std::vector<std::vector<size_t>> find() const {
        const double reach2 = m_tolerance * m_tolerance;
        std::vector<std::pair<size_t, size_t>> pairs;
        const auto consider = [&](size_t a, size_t b) {
            if (mayLieIn(a, b)) pairs.emplace_back(a, b);
        };
        // Lying in another isn't mutual: a short curve can lie in a long one but not the reverse.
        // Both ways are therefore candidates.
        qx::BoxTree(m_boxes).forPairs(
            [&](const qx::Box& a, const qx::Box& b) { return distance2(a, b) <= reach2; },
            [&](int32_t a, int32_t b) { consider(a, b), consider(b, a); });
        // This makes each list in found ascending, which the binary search in Partners::of relies
        // on.
        std::ranges::sort(pairs);
        // Not bool: vector<bool> packs its elements into shared bytes, which tasks can't write
        // side by side.
        std::vector<char> isIn(pairs.size());
        qxUtil::parallelFor(pairs.size(), 1,
                            [&](size_t i) { isIn[i] = liesIn(pairs[i].first, pairs[i].second); });
        std::vector<std::vector<size_t>> found(m_shapes.size());
        for (size_t i = 0; i < pairs.size(); ++i)
            if (isIn[i]) found[pairs[i].first].push_back(pairs[i].second);
        return found;
    }

 private:
    bool mayLieIn(size_t a, size_t b) const {
        if (m_shapes[a].at == m_shapes[b].at || m_shapes[a].isCurve() != m_shapes[b].isCurve()) return false;
        // A place farther from the box of b than the tolerance is farther from b itself, so
        // nothing needs measuring. With 0.01, a place 0.02 off gives 0.0004 against 0.0001.
        return !m_places[a].empty() && std::ranges::all_of(m_places[a], [&](const Point& place) {
            return distance2(m_boxes[b], place) <= m_tolerance * m_tolerance;
        });
    }
    bool liesIn(size_t a, size_t b) const {
        const nurbs::Measured from = measured(m_shapes[a]), to = measured(m_shapes[b]);
        const nurbs::DeviationRules rules{
            .precision = m_tolerance / 100, .withBeyond = true, .limit = m_tolerance};
        // Measured from a to b alone, so b may be larger. Without a result, a doesn't count as
        // lying in b.
        const auto most = nurbs::largestDeviation(from, to, rules);
        return most && most->distance <= m_tolerance;
    }

    const std::vector<McheckShape>& m_shapes;
    const double m_tolerance;
    std::vector<qx::Box> m_boxes;
    std::vector<std::vector<Point>> m_places;
};

/// What lies where a shape does. Equal ones are compared once, for there can be any number of them.
class Partners {
 public:
    Partners(const std::vector<McheckShape>& shapes, double tolerance)
        : m_shapes(shapes), m_groups(equalShapes(shapes)), m_groupOf(shapes.size()) {
        std::vector<size_t> leaders;
        for (size_t g = 0; g < m_groups.size(); ++g) {
            leaders.push_back(m_groups[g].front());
            for (const size_t i : m_groups[g]) m_groupOf[i] = g;
        }
        m_within = Overlaps(shapes, leaders, tolerance).find();
    }

    /// Those that lie in it as well, or those that go on beyond it.
    std::vector<size_t> of(size_t i, bool twins, size_t most) const {
        std::vector<size_t> partners;
        const auto add = [&](size_t group) {
            for (const size_t other : m_groups[group])
                if (other != i && partners.size() < most) partners.push_back(other);
        };
        if (twins) add(m_groupOf[i]);
        const size_t leader = m_groups[m_groupOf[i]].front();
        // The leader lies in other. If the reverse holds too they are twins, otherwise other goes
        // on beyond it.
        for (const size_t other : m_within[leader])
            if (std::ranges::binary_search(m_within[other], leader) == twins) add(m_groupOf[other]);
        std::ranges::sort(partners);
        return partners;
    }

    std::string namesOf(const std::vector<size_t>& partners) const {
        std::string names;
        for (size_t i = 0; i < std::min(partners.size(), kNamed); ++i)
            names += (i ? ", " : "") + m_shapes[partners[i]].name;
        return partners.size() > kNamed ? names + ", ..." : names;
    }
    // Callers ask for one more than this, so that 21 partners print as 20 names and an ellipsis.
    static constexpr size_t kNamed = 20;

 private:
    const std::vector<McheckShape>& m_shapes;
    const std::vector<std::vector<size_t>> m_groups;
    std::vector<size_t> m_groupOf;
    std::vector<std::vector<size_t>> m_within;
};

}  // namespace

McheckOverlaps mcheckOverlaps(const std::vector<McheckShape>& shapes, double tolerance) {
    const Partners partners(shapes, tolerance);
    McheckOverlaps overlaps{McheckColumn(shapes.size()), McheckColumn(shapes.size())};
    std::vector<int> numbers(shapes.size(), -1);
    for (size_t i = 0; i < shapes.size(); ++i) {
        constexpr size_t kMost = Partners::kNamed + 1;
        if (const auto wider = partners.of(i, false, kMost); !wider.empty())
            overlaps.embedded[i] = McheckFinding{partners.namesOf(wider)};
        const auto twins = partners.of(i, true, kMost);
        if (twins.empty()) continue;
        if (numbers[i] < 0) {
            int next = numbers[i] = 0;
            // If 2, 5 and 7 coincide, they get 0, 1 and 2. The list is uncapped here, for twins
            // beyond the printed names need numbers too. One that got its number with an earlier
            // shape keeps it, since closeness within a tolerance doesn't carry over from twin to
            // twin.
            for (const size_t twin : partners.of(i, true, shapes.size()))
                if (numbers[twin] < 0) numbers[twin] = ++next;
        }
        overlaps.duplicates[i] = McheckFinding{std::to_string(numbers[i]) + ": " + partners.namesOf(twins)};
    }
    return overlaps;
}
