/*
 * Builds a tree of bounding boxes over numbered things, dividing them up to eight ways at the
 * middles of their boxes. Builder reads the middles, divides the top levels in sequence, gives the
 * remaining subtrees to parallel tasks and joins their cells into one array. Partitioning reorders
 * m_things in place, and its final order becomes m_order. Leaves take their boxes from the things,
 * and inner cells get theirs last, from their children.
 */
#include "base/box_tree.h"

#include <array>
#include <numeric>
#include <utility>

#include "base/finite.h"
#include "base/os/tasks.h"

namespace qx {

// Serves one constructor call and holds boxOf by reference. Parallel tasks call boxOf, so it must
// bear concurrent calls; it is asked twice for each thing that is kept, for the middle and for the
// leaf's box.
class BoxTree::Builder {
 public:
    Builder(BoxTree& tree, size_t count, const std::function<Box(int32_t)>& boxOf, int few)
        : m_tree(tree), m_boxOf(boxOf), m_few(std::max(few, 1)), m_things(count) {}

    void build() {
        readMiddles();
        // With nothing sound to hold, the tree gets neither cells nor an order.
        if (m_things.empty()) return;
        const int32_t last = divideTop();
        divideRest(last);
        // A cell's smaller ones stand behind it.
        std::vector<Cell>& cells = m_tree.m_cells;
        // Backwards, so that a cell's children have their full boxes before it includes them.
        for (size_t i = cells.size(); i-- > 0;)
            if (!cells[i].isLeaf)
                for (int32_t k = cells[i].first; k < cells[i].first + cells[i].count; ++k)
                    cells[i].box.include(cells[k].box);
        m_tree.m_order.resize(m_things.size());
        for (size_t i = 0; i < m_things.size(); ++i) m_tree.m_order[i] = m_things[i].number;
    }

 private:
    static constexpr int kTopLevels = 4;

    struct Thing {
        std::array<double, 3> middle;
        int32_t number;
    };

    void readMiddles() {
        qxUtil::parallelFor(m_things.size(), 4096, [&](size_t i) {
            const Box box = m_boxOf(int32_t(i));
            const bool isSound = areFinite(box.min().data(), 3) && areFinite(box.max().data(), 3) &&
                                 !box.side(0).isEmpty() && !box.side(1).isEmpty() && !box.side(2).isEmpty();
            const qxLinear::Point middle = box.mid();
            m_things[i] = {{middle[0], middle[1], middle[2]}, isSound ? int32_t(i) : -1};
        });
        // Dropped only after the parallel loop, as erasing moves elements. The rest keep the
        // caller's numbers: if thing 1 of three is unsound, 0 and 2 remain.
        std::erase_if(m_things, [](const Thing& thing) { return thing.number < 0; });
    }

    /// Lays the things on one side of a plane before those on the other. Answers where the latter begin.
    int32_t part(int32_t first, int32_t last, int axis, double plane) {
        const auto at = m_things.begin();
        return int32_t(std::partition(at + first, at + last,
                                      [&](const Thing& thing) { return thing.middle[axis] < plane; }) -
                       at);
    }

    /// Puts smaller cells behind the others. False where there is nothing to divide.
    bool divide(std::vector<Cell>& cells, size_t index) {
        const Cell cell = cells[index];
        if (cell.count <= m_few) return false;
        std::array<double, 3> low = m_things[cell.first].middle, high = low;
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
            for (int k = 0; k < 3; ++k) {
                low[k] = std::min(low[k], m_things[i].middle[k]);
                high[k] = std::max(high[k], m_things[i].middle[k]);
            }
        // All middles coincide, so no plane can part them, and the cell stays a leaf however many
        // things it has.
        if (low == high) return false;
        // Through the middle of the middles: what is flat or long isn't cut across where nothing lies.
        int32_t bounds[9] = {cell.first, 0, 0, 0, 0, 0, 0, 0, cell.first + cell.count};
        // The steps are 4, 2 and 1: the first axis sets bounds[4], the second bounds[2] and
        // bounds[6], the third the odd ones. Child i then owns the things from bounds[i] up to
        // bounds[i + 1]. Halving before adding keeps huge coordinates from overflowing.
        for (int axis = 0, step = 4; axis < 3; ++axis, step /= 2)
            for (int i = 0; i < 8; i += 2 * step)
                bounds[i + step] =
                    part(bounds[i], bounds[i + 2 * step], axis, 0.5 * low[axis] + 0.5 * high[axis]);

        const auto firstChild = int32_t(cells.size());
        for (int i = 0; i < 8; ++i)
            if (bounds[i] < bounds[i + 1]) cells.push_back({{}, bounds[i], bounds[i + 1] - bounds[i]});
        // From here first and count name child cells, no longer things. The cell is reached by
        // index because push_back may have moved the array.
        cells[index].first = firstChild;
        cells[index].count = int32_t(cells.size()) - firstChild;
        cells[index].isLeaf = false;
        return true;
    }

    /// Level by level, until there is work for all cores. Answers how many cells are done with.
    int32_t divideTop() {
        constexpr size_t kWorthSharing = 20'000, kEnough = 64;
        std::vector<Cell>& cells = m_tree.m_cells;
        cells.push_back({{}, 0, int32_t(m_things.size())});
        size_t next = 0;
        // The cell count is tested between levels only: full divisions give 1, 9, then 73 cells,
        // which ends the loop. With 20,000 things or fewer it doesn't run, and the root alone goes
        // to divideRest.
        for (int level = 0; level < kTopLevels && m_things.size() > kWorthSharing && cells.size() < kEnough;
             ++level)
            for (const size_t end = cells.size(); next < end; ++next)
                if (!divide(cells, next)) enclose(cells[next]);
        return int32_t(next);
    }

    void divideRest(int32_t first) {
        std::vector<Cell>& cells = m_tree.m_cells;
        std::vector<std::vector<Cell>> parts(cells.size() - first);
        // The cells own separate ranges of m_things, so tasks can partition them at the same time;
        // each task adds cells to its own vector.
        qxUtil::parallelFor(parts.size(), 1, [&](size_t i) {
            parts[i].push_back(cells[first + i]);
            divideAll(parts[i], 0, kTopLevels);
        });
        size_t size = cells.size();
        for (const std::vector<Cell>& part : parts) size += part.size() - 1;
        cells.reserve(size);
        for (size_t i = 0; i < parts.size(); ++i) {
            // A part's root replaces the cell it came from, so its local index 1 lands at
            // cells.size(). With 73 cells there, the shift is 72. Leaves aren't shifted, since
            // their first counts things.
            const int32_t shift = int32_t(cells.size()) - 1;
            for (Cell& cell : parts[i])
                if (!cell.isLeaf) cell.first += shift;
            cells[first + i] = parts[i][0];
            cells.insert(cells.end(), parts[i].begin() + 1, parts[i].end());
        }
    }

    void divideAll(std::vector<Cell>& cells, size_t index, int depth) {
        // The depth limit also ends divisions that rounding keeps from parting anything. The test
        // is for equality, so kDeepest must not be below kTopLevels.
        if (depth == kDeepest || !divide(cells, index)) return enclose(cells[index]);
        const int32_t first = cells[index].first, last = first + cells[index].count;
        for (int32_t i = first; i < last; ++i) divideAll(cells, i, depth + 1);
    }

    void enclose(Cell& leaf) const {
        for (int32_t i = leaf.first; i < leaf.first + leaf.count; ++i)
            leaf.box.include(m_boxOf(m_things[i].number));
    }

    BoxTree& m_tree;
    const std::function<Box(int32_t)>& m_boxOf;
    const int m_few;
    std::vector<Thing> m_things;
};

BoxTree::BoxTree(std::span<const Box> boxes, int few)
    : BoxTree(
          boxes.size(), [boxes](int32_t i) { return boxes[i]; }, few) {}

BoxTree::BoxTree(size_t count, const std::function<Box(int32_t)>& boxOf, int few) {
    Builder(*this, count, boxOf, few).build();
}

// Gives away the order and puts 0, 1, 2 and so on in its place, so the caller has to rearrange the
// things to match: after a result of 2, 0, 1, old thing 2 belongs at place 0.
std::vector<int32_t> BoxTree::renumber() {
    std::vector<int32_t> places(m_order.size());
    std::iota(places.begin(), places.end(), 0);
    return std::exchange(m_order, std::move(places));
}

// Counts capacity, so room that is reserved but unfilled is included.
size_t BoxTree::sizeInBytes() const {
    return sizeof *this + m_cells.capacity() * sizeof(Cell) + m_order.capacity() * sizeof(int32_t);
}

}  // namespace qx
