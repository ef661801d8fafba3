/*
 * Keeps the pick marks of vertices in maps keyed by address, with a count for each mark so that
 * several picks can share it. From a picked vertex the code walks to its neighbours and marks the
 * spans, patches and hull lines concerned. One shared step, 1 or -1, makes the same walks add
 * marks or take them away. Highlighted isoparametric curves are kept besides as sorted numbers
 * without counts.
 */
#include "picking/part_marks.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <vector>

#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "scene/item_kinds.h"

namespace {

struct Isoparms {
    std::vector<int32_t> u, v;
};

constinit int step = 1;  ///< -1 while marks are taken away

/// Marks, each with the number of picks that it is there for.
class CountedMarks {
 public:
    // Goes through the bits one by one: marks of 5 touch counters 0 and 2. A mark disappears only
    // when its counter is back at 0, and a counter at 0 isn't lowered further, as it would wrap to
    // 65535.
    void add(uint8_t marks) {
        for (int bit = 0; marks >> bit; ++bit) {
            if (!(marks >> bit & 1) || (step < 0 && m_counts[bit] == 0)) continue;
            m_counts[bit] = static_cast<uint16_t>(m_counts[bit] + step);
            m_marks = static_cast<uint8_t>(m_counts[bit] ? m_marks | 1 << bit : m_marks & ~(1 << bit));
        }
    }
    uint8_t marks() const { return m_marks; }

 private:
    std::array<uint16_t, 8> m_counts{};
    uint8_t m_marks = 0;
};
struct CountedMarksUV {
    CountedMarks u, v;
};

std::unordered_map<const Dag_node*, uint32_t> partsOfNodes;
std::unordered_map<const zq_cnode*, CountedMarks> marksOfCurves;
std::unordered_map<const zq_snode*, CountedMarksUV> marksOfSurfaces;
std::unordered_map<const zq_snode*, Isoparms> isoparms;

// Answers an empty value for an unknown key, so that merely asking adds no entry to the map.
template <class Map, class Key>
typename Map::mapped_type lookUp(const Map& map, Key key) {
    const auto found = map.find(key);
    return found == map.end() ? typename Map::mapped_type() : found->second;
}

// Null is allowed, since the walks below step over the edge of the net.
void add(const zq_snode* cv, uint8_t u, uint8_t v) {
    if (!cv) return;
    CountedMarksUV& marks = marksOfSurfaces[cv];
    marks.u.add(u);
    marks.v.add(v);
}
template <class Key>
uint32_t countIn(std::unordered_map<Key, uint32_t>& counts, Key key) {
    uint32_t& count = counts[key];
    // Taking away from a count of 0 leaves it at 0.
    if (step > 0 || count > 0) count += step;
    return count;
}

}  // namespace

TakingMarksAway::TakingMarksAway() {
    step = -1;
}
// Sets the step to 1 whatever it was before, so two of these must not be nested.
TakingMarksAway::~TakingMarksAway() {
    step = 1;
}

void clearPartMarks() {
    partsOfNodes.clear();
    marksOfCurves.clear();
    marksOfSurfaces.clear();
    isoparms.clear();
}

uint32_t countPartOf(const Dag_node* node) {
    return countIn(partsOfNodes, node);
}

void markVertex(const zq_cnode* cv, uint8_t marks) {
    if (cv) marksOfCurves[cv].add(marks);
}
void markVertex(const zq_snode* cv, uint8_t marks) {
    add(cv, marks, marks);
}
void markWholeSpline(zq_spline* spline, uint8_t marks) {
    for (const zq_cnode* cv = zq_first_cv_node(spline); cv; cv = cv->next) markVertex(cv, marks);
}

uint8_t DAG_get_pick_marks(const zq_cnode* cv) {
    return lookUp(marksOfCurves, cv).marks();
}
PickMarksUV DAG_get_pick_marks(const zq_snode* cv) {
    const CountedMarksUV marks = lookUp(marksOfSurfaces, cv);
    return {marks.u.marks(), marks.v.marks()};
}

// ---- Curves. Neighbours with equal knots share their knot's place.

namespace {

// Compares the addresses of the knots and not their values.
bool startsRun(const zq_cnode* cv) {
    return !cv->prev || cv->prev->knot != cv->knot;
}

/// How many neighbours have the vertex's knot, itself included.
int multiplicity(const zq_cnode* cv) {
    while (!startsRun(cv)) cv = cv->prev;
    int count = 1;
    while (cv->next && !startsRun(cv->next)) cv = cv->next, ++count;
    return count;
}

/// The same, up to the vertex.
int placeInRun(const zq_cnode* cv) {
    int place = 1;
    for (; !startsRun(cv); cv = cv->prev) ++place;
    return place;
}

}  // namespace

// Goes back degree - 1 vertices and marks from there: for degree 3 and vertex 5, vertices 3 to 5
// get the marks, and vertex 2 only that of the span. Near the start the walk back is shorter, and
// the marks reach past the vertex instead.
void markHull(const zq_cnode* cv) {
    const int degree = cv->spline->degree;
    const zq_cnode* at = cv;
    for (int i = 1; i < degree && at->prev; ++i) at = at->prev;
    markVertex(at->prev, MARK_SPAN);

    // Where the spline breaks, what lies before the break doesn't follow the vertex.
    int reach = degree - multiplicity(at);
    // With degree 3, a run of three equal knots leaves a reach of 0: its vertices get the span
    // mark alone, except the picked one. The reach is worked out anew where a run starts.
    for (int i = 0; i < degree && at; ++i) {
        markVertex(at, reach > 0 || at == cv ? MARK_SPAN | MARK_HULL : MARK_SPAN);
        at = at->next;
        if (at && startsRun(at)) reach = degree - multiplicity(at);
    }
    // The last vertex can get this mark twice. Taking away goes the same way, so the counts match
    // as long as the knots haven't changed in between.
    if (!cv->next) markVertex(cv, MARK_HULL);
}

void markSpansAround(const zq_cnode* editPoint) {
    constexpr uint8_t kMarks = MARK_SPAN | MARK_MEMBER;
    const int degree = editPoint->spline->degree;
    markVertex(editPoint, kMarks);
    // Stops at the first vertex that is the degree-th of its run, for degree 3 the third with the
    // same knot. Where no run is that long, it goes on to the end of the curve.
    for (const zq_cnode* at = editPoint->next; at && placeInRun(at) < degree; at = at->next)
        markVertex(at, kMarks);

    const zq_cnode* at = editPoint->prev;
    for (; at && placeInRun(at) < degree; at = at->prev) markVertex(at, kMarks);
    // The vertex at which the walk back stopped gets the span mark only; at the start of the curve
    // this is null and ignored.
    markVertex(at, MARK_SPAN);
}

// ---- Surfaces

void markHull(const zq_snode* cv) {
    const int degreeU = cv->surface->u.degree, degreeV = cv->surface->v.degree;
    // For degree 3 both ways, vertex (5, 4) leads to corner (3, 2), and the block marked fully is
    // 3 to 5 by 2 to 4. If the net ends before the corner is reached, nothing is marked.
    const zq_snode* corner = cv;
    for (int i = 1; i < degreeU && corner; ++i) corner = corner->prevu;
    for (int i = 1; i < degreeV && corner; ++i) corner = corner->prevv;
    if (!corner) return;

    constexpr uint8_t kBoth = MARK_PATCH | MARK_PATCH_HULL;
    const zq_snode* at = corner->prevu;
    // The line before the block in u carries hull lines into it in u only, the one before it in v
    // likewise in v. The vertex diagonally before the corner gets just its patch marked.
    for (int j = 0; j < degreeV && at; ++j, at = at->nextv) add(at, kBoth, MARK_PATCH);
    at = corner->prevv;
    for (int i = 0; i < degreeU && at; ++i, at = at->nextu) add(at, MARK_PATCH, kBoth);
    if (corner->prevu) add(corner->prevu->prevv, MARK_PATCH, MARK_PATCH);

    const zq_snode* row = corner;
    for (int i = 0; i < degreeU && row; ++i, row = row->nextu) {
        at = row;
        for (int j = 0; j < degreeV && at; ++j, at = at->nextv) add(at, kBoth, kBoth);
    }
}

void DAG_highlight_iso(const zq_snode* cv, int32_t number, bool alongV) {
    add(cv, alongV ? 0 : MARK_ISOPARM, alongV ? MARK_ISOPARM : 0);
    std::vector<int32_t>& numbers = alongV ? isoparms[cv].v : isoparms[cv].u;
    // Kept sorted, and each number once. The mark set above is counted at every call, even for a
    // number already there.
    const auto place = std::ranges::lower_bound(numbers, number);
    if (place == numbers.end() || *place != number) numbers.insert(place, number);
}

void highlightRow(const zq_snode* first, int32_t number, bool alongV) {
    const int spans = alongV ? first->surface->v.spans : first->surface->u.spans;
    const zq_snode* at = first;
    // Takes one vertex per span, and stops early if the net does.
    for (int i = 0; i < spans && at; ++i, at = alongV ? at->nextv : at->nextu)
        DAG_highlight_iso(at, number, alongV);
}

// The answer looks into the stored list: it holds until another number is added for this vertex in
// the same direction, or the marks are cleared.
std::span<const int32_t> DAG_get_highlighted_isoparms(const zq_snode* cv, bool alongV) {
    const auto found = isoparms.find(cv);
    if (found == isoparms.end()) return {};
    return alongV ? found->second.v : found->second.u;
}
