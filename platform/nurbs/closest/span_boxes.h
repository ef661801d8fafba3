// Boxes around the spans of a surface, under a tree of boxes around squares of them: finds those near something without
// asking each.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/numbers/point4.h"

namespace nurbs {

struct SpanBox {
    Point4 min, max;
    int spanU, spanV;

    void include(const SpanBox& other) {
        min = lower(min, other.min);
        max = upper(max, other.max);
    }
};

class SpanBoxes {
 public:
    SpanBoxes() = default;
    /// Row by row, with as many in each.
    SpanBoxes(std::vector<SpanBox> spans, int inRow) {
        m_levels.push_back({inRow, std::move(spans)});
        while (m_levels.back().boxes.size() > kSide) m_levels.push_back(above(m_levels.back()));
    }

    size_t size() const { return m_levels[0].boxes.size(); }
    const SpanBox& operator[](size_t i) const { return m_levels[0].boxes[i]; }

    /// Calls `visit(number)` for the boxes that `isNear(box)` lets pass; it has to let pass what lies around them as well.
    template <class IsNear, class Visit>
    void visitNear(const IsNear& isNear, const Visit& visit) const {
        const Level& top = m_levels.back();
        for (size_t i = 0; i < top.boxes.size(); ++i)
            if (isNear(top.boxes[i])) visitNear(m_levels.size() - 1, i, isNear, visit);
    }

    /// One that isn't far off: down the tree where `distance(box)` is least.
    template <class Distance>
    const SpanBox& near(const Distance& distance) const {
        const SpanBox* near = nullptr;
        double least = HUGE_VAL;
        size_t number = 0;
        const auto offer = [&](size_t i, const SpanBox& box) {
            const double here = distance(box);
            if (!near || here < least) near = &box, least = here, number = i;
        };
        const std::vector<SpanBox>& top = m_levels.back().boxes;
        for (size_t i = 0; i < top.size(); ++i) offer(i, top[i]);
        for (size_t level = m_levels.size() - 1; level > 0; --level) {
            near = nullptr;
            forEachBelow(level, number, offer);
        }
        return *near;
    }

 private:
    static constexpr int kSide = 4;

    struct Level {
        int inRow;
        std::vector<SpanBox> boxes;

        int rows() const { return static_cast<int>(boxes.size()) / inRow; }
    };

    static Level above(const Level& below) {
        const auto squares = [](int count) { return (count + kSide - 1) / kSide; };
        Level level{squares(below.inRow), {}};
        level.boxes.resize(static_cast<size_t>(level.inRow) * squares(below.rows()));
        for (int j = 0; j < below.rows(); ++j)
            for (int i = 0; i < below.inRow; ++i) {
                SpanBox& box = level.boxes[static_cast<size_t>(j / kSide) * level.inRow + i / kSide];
                const SpanBox& part = below.boxes[static_cast<size_t>(j) * below.inRow + i];
                if (i % kSide == 0 && j % kSide == 0)
                    box = part;
                else
                    box.include(part);
            }
        return level;
    }

    template <class Visit>
    void forEachBelow(size_t level, size_t number, const Visit& visit) const {
        const Level& below = m_levels[level - 1];
        const int i = kSide * static_cast<int>(number % m_levels[level].inRow);
        const int j = kSide * static_cast<int>(number / m_levels[level].inRow);
        for (int v = j; v < std::min(j + kSide, below.rows()); ++v)
            for (int u = i; u < std::min(i + kSide, below.inRow); ++u) {
                const size_t part = static_cast<size_t>(v) * below.inRow + u;
                visit(part, below.boxes[part]);
            }
    }

    template <class IsNear, class Visit>
    void visitNear(size_t level, size_t number, const IsNear& isNear, const Visit& visit) const {
        if (level == 0) return visit(number);
        forEachBelow(level, number, [&](size_t part, const SpanBox& box) {
            if (isNear(box)) visitNear(level - 1, part, isNear, visit);
        });
    }

    std::vector<Level> m_levels;
};

}  // namespace nurbs
