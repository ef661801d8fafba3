#include "nurbs/meeting/sign_net.h"

#include <algorithm>
#include <cmath>

#include "nurbs/meeting/borders.h"
#include "nurbs/meeting/gap_model.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_forms.h"

namespace nurbs {
namespace {

constexpr uint32_t kParts = GapModel::kSteps - 1;

/// Enough samples to see each turn of a polynomial of the degree, and knots only between cells.
std::vector<double> cutsOf(const double* knots, int spans, int degree, int density) {
    const int parts = density * ((degree + 2) / 3);
    std::vector<double> cuts{knots[0]};
    for (int i = 0; i < spans; ++i) {
        if (!(knots[i] < knots[i + 1])) continue;
        for (int k = 1; k < parts; ++k) cuts.push_back(knots[i] + (knots[i + 1] - knots[i]) * k / parts);
        cuts.push_back(knots[i + 1]);
    }
    return cuts;
}

uint64_t keyOf(uint32_t i, uint32_t j) {
    return static_cast<uint64_t>(i) << 32 | j;
}

}  // namespace

SignNet::SignNet(const ZeroLineTask& task) : m_task(task), m_surface(*task.surface) {
    const zq_surface& s = *task.surface;
    m_domain = m_inside = {{s.u.start(), s.v.start()}, {s.u.end(), s.v.end()}};
    const Borders borders(m_surface, task.tolerance);
    constexpr int kEdges[2][2] = {{3, 1}, {0, 2}};
    for (int k = 0; k < 2; ++k) {
        m_isClosed[k] = borders.isClosed(k);
        // Far enough for normals to be told from rounding.
        const double inwards = 1e-4 * (m_domain.to[k] - m_domain.from[k]);
        if (zq_q_srf_sing(&s, kEdges[k][0])) m_inside.from[k] += inwards;
        if (zq_q_srf_sing(&s, kEdges[k][1])) m_inside.to[k] -= inwards;
    }
    const int density = std::max(task.density, 1);
    m_cuts[0] = cutsOf(m_surface.knotsU + s.u.degree - 1, s.u.spans, s.u.degree, density);
    m_cuts[1] = cutsOf(m_surface.knotsV + s.v.degree - 1, s.v.spans, s.v.degree, density);
    // Halved as often, cells have so many steps between their samples.
    m_step = 2u << std::clamp(task.depth, 0, 10);
    m_row = kParts * (m_cuts[0].size() - 1) + 1;
    m_samples.assign(m_row * (kParts * (m_cuts[1].size() - 1) + 1), NAN);
}

std::vector<std::vector<UvPoint>> SignNet::lines() {
    const uint32_t size = kParts * m_step;
    for (uint32_t j = 0; j + 1 < m_cuts[1].size(); ++j)
        for (uint32_t i = 0; i + 1 < m_cuts[0].size(); ++i) examine({i * size, j * size}, size);
    while (!settle()) {
    }
    for (const Cell& cell : m_cells) {
        if (cell.most < kUntold) {
            link(cell.from, cell.size);
            continue;
        }
        const uint32_t part = cell.size / kParts;
        for (uint32_t j = 0; j < kParts; ++j)
            for (uint32_t i = 0; i < kParts; ++i)
                link({cell.from.i + i * part, cell.from.j + j * part}, part);
    }
    return chains();
}

UvPoint SignNet::placeOf(Node node) const {
    const uint32_t size = kParts * m_step, at[2] = {node.i, node.j};
    UvPoint place;
    for (int k = 0; k < 2; ++k) {
        const std::vector<double>& cuts = m_cuts[k];
        const uint32_t cell = at[k] / size, rest = at[k] % size;
        place[k] = rest == 0 ? cuts[cell] : cuts[cell] + (cuts[cell + 1] - cuts[cell]) * rest / size;
    }
    return place;
}

double SignNet::valueAt(const UvPoint& uv) const {
    const double value = m_task.value(std::clamp(uv[0], m_inside.from[0], m_inside.to[0]),
                                      std::clamp(uv[1], m_inside.from[1], m_inside.to[1]));
    return std::isfinite(value) ? value : 0;
}

bool SignNet::isSampled(Node node) const {
    return ((node.i | node.j) & (m_step - 1)) == 0 || m_finer.contains(keyOf(node.i, node.j));
}

double SignNet::sampleAt(Node node) {
    const bool isCoarse = ((node.i | node.j) & (m_step - 1)) == 0;
    double& sample = isCoarse ? m_samples[node.j / m_step * m_row + node.i / m_step]
                              : m_finer.try_emplace(keyOf(node.i, node.j), NAN).first->second;
    if (!std::isnan(sample)) return sample;
    const UvPoint place = placeOf(node);
    sample = valueAt(place);
    if (std::abs(sample) <= m_task.nothing) sample = sideAround(place) * std::max(m_task.nothing, 1e-300);
    return sample;
}

/// The side on which a place counts that lies on neither. A line through it needs both sides around it: else the function
/// only comes to zero here. A line along a seam has its other side beyond it, and at an edge of the surface the function may
/// end with zero: there the edge is the line.
double SignNet::sideAround(const UvPoint& uv) const {
    bool hasPositive = false, hasNegative = false, isAtEdge = false;
    for (int i = -1; i <= 1; ++i)
        for (int j = -1; j <= 1; ++j) {
            UvPoint next = uv;
            const int steps[2] = {i, j};
            for (int k = 0; k < 2; ++k) {
                const double from = m_domain.from[k], to = m_domain.to[k];
                next[k] += steps[k] * 1e-4 * (to - from) / static_cast<double>(m_cuts[k].size());
                if (next[k] >= from && next[k] <= to) continue;
                isAtEdge = isAtEdge || !m_isClosed[k];
                if (m_isClosed[k]) next[k] += next[k] < from ? to - from : from - to;
            }
            const double value = valueAt(next);
            hasPositive = hasPositive || value > m_task.nothing;
            hasNegative = hasNegative || value < -m_task.nothing;
        }
    if (hasPositive == hasNegative) return 1;
    return hasPositive != isAtEdge ? 1 : -1;
}

bool SignNet::isSmall(Node from, uint32_t size) const {
    const UvPoint a = placeOf(from), b = placeOf({from.i + size, from.j + size});
    Vector3 corners[4];
    evaluate(m_surface, a[0], a[1], 0, corners[0].data());
    evaluate(m_surface, b[0], b[1], 0, corners[1].data());
    evaluate(m_surface, a[0], b[1], 0, corners[2].data());
    evaluate(m_surface, b[0], a[1], 0, corners[3].data());
    return std::max(length(corners[1] - corners[0]), length(corners[3] - corners[2])) < m_task.tolerance;
}

void SignNet::examine(Node from, uint32_t size) {
    const uint32_t part = size / kParts;
    GapModel::Samples samples;
    int positive = 0;
    for (uint32_t i = 0; i <= kParts; ++i)
        for (uint32_t j = 0; j <= kParts; ++j) {
            samples[i][j] = sampleAt({from.i + i * part, from.j + j * part});
            positive += samples[i][j] > 0;
        }
    const GapModel model(samples);
    const double error = 2 * model.error;
    // A cubic that is off by this much in the middle of its turns is off by nine times as much in its slope at the ends. Where
    // the slope nearly vanishes, lines may cross.
    const double bend = 9 * model.error + 0.1 * std::hypot(model.slope[0], model.slope[1]);
    const auto [low, high] = model.range();
    const bool isOneSided = positive == 0 || positive == GapModel::kSteps * GapModel::kSteps;
    const bool isTold = isOneSided ? low > error || high < -error : model.rises(bend);
    if (isTold || part == 1 || isSmall(from, size))
        m_cells.push_back({from, size, !isTold ? kUntold : isOneSided ? 0 : 2});
    else
        halve(from, size);
}

void SignNet::halve(Node from, uint32_t size) {
    const uint32_t half = size / 2;
    for (const uint32_t j : {0u, half})
        for (const uint32_t i : {0u, half}) examine({from.i + i, from.j + j}, half);
}

/// Neighbours may have seen more along an edge than the cell itself did: then it is halved too. False when there were such.
bool SignNet::settle() {
    bool isSettled = true;
    std::vector<Cell> cells;
    cells.swap(m_cells);
    for (const Cell& cell : cells) {
        if (static_cast<int>(changesAround(cell.from, cell.size).size()) <= cell.most) {
            m_cells.push_back(cell);
            continue;
        }
        isSettled = false;
        if (cell.size > kParts)
            halve(cell.from, cell.size);
        else
            m_cells.push_back({cell.from, cell.size, kUntold});
    }
    return isSettled;
}

/// Those on an edge of a cell, in order. Each piece between two sampled places has one at most.
void SignNet::addChanges(Node from, Node to) {
    const uint32_t size =
        std::max(from.i, to.i) - std::min(from.i, to.i) + std::max(from.j, to.j) - std::min(from.j, to.j);
    const Node middle = {(from.i + to.i) / 2, (from.j + to.j) / 2};
    if (size > 1 && isSampled(middle)) {
        addChanges(from, middle);
        addChanges(middle, to);
    } else if (isPositive(from) != isPositive(to)) {
        m_changes.push_back({from, to});
    }
}

const std::vector<SignNet::Change>& SignNet::changesAround(Node from, uint32_t size) {
    const Node b = {from.i + size, from.j}, c = {from.i + size, from.j + size}, d = {from.i, from.j + size};
    m_changes.clear();
    addChanges(from, b), addChanges(b, c), addChanges(c, d), addChanges(d, from);
    return m_changes;
}

/// Joins the crossings around a cell. Where there are more than two, the middle tells which sides hang together.
void SignNet::link(Node from, uint32_t size) {
    const std::vector<Change>& changes = changesAround(from, size);
    const size_t count = changes.size();
    if (count == 0) return;
    const UvPoint low = placeOf(from), high = placeOf({from.i + size, from.j + size});
    const bool isMiddlePositive =
        count == 2 || valueAt({0.5 * (low[0] + high[0]), 0.5 * (low[1] + high[1])}) > 0;
    for (size_t k = 0; k < count; ++k) {
        if (isPositive(changes[k].to)) continue;
        const Change& other = changes[(k + (isMiddlePositive ? 1 : count - 1)) % count];
        const int here = crossingOn(changes[k]), next = crossingOn(other);
        m_crossings[here].next = next;
        m_crossings[next].last = here;
    }
}

int SignNet::crossingOn(const Change& change) {
    Node a = change.from, b = change.to;
    if (b.i < a.i || b.j < a.j) std::swap(a, b);
    const uint64_t piece = keyOf(a.i, a.j) << 1 | (a.i != b.i);
    const auto [known, isNew] = m_known.try_emplace(piece, static_cast<int>(m_crossings.size()));
    if (isNew) {
        const Passage passage = passageBetween(placeOf(a), placeOf(b));
        m_crossings.push_back({passage.at, a.i != b.i ? 0 : 1, passage.leaps});
    }
    return known->second;
}

Passage SignNet::passageBetween(UvPoint a, UvPoint b) const {
    constexpr int kSteps = 100;
    double atA = valueAt(a), atB = valueAt(b);
    // Places on neither side count as lying on one of them.
    if (std::abs(atA) <= m_task.nothing) return {a};
    if (std::abs(atB) <= m_task.nothing) return {b};
    const double most = std::max(std::abs(atA), std::abs(atB));
    double from = 0, to = 1, share = 0, value = atA;
    int moved = 0;  // the end that the last step moved: 1 for a, -1 for b
    UvPoint at = a;
    for (int step = 0; step < kSteps && to - from > 1e-13 && std::abs(value) > 1e-14 * most; ++step) {
        // The secant, with the value of an end that stays halved; where that is slow, the middle.
        share = step % 4 == 3 ? 0.5 * (from + to) : from + (to - from) * atA / (atA - atB);
        for (int k = 0; k < 2; ++k) at[k] = a[k] + share * (b[k] - a[k]);
        value = valueAt(at);
        if ((value > 0) == (atA > 0)) {
            from = share, atA = value;
            if (moved == 1) atB *= 0.5;
            moved = 1;
        } else {
            to = share, atB = value;
            if (moved == -1) atA *= 0.5;
            moved = -1;
        }
    }
    return {at, std::abs(value) > 1e-3 * most + m_task.nothing};
}

/// Where the function leaps across a knot, a line ends on it: at the place that the values on the line's side tell.
bool SignNet::findEnd(const Crossing& leap, const UvPoint& beside, UvPoint& end) const {
    const int k = leap.direction, j = 1 - k;
    const double width = m_domain.to[k] - m_domain.from[k], step = m_cuts[j][1] - m_cuts[j][0];
    const auto above = std::lower_bound(m_cuts[k].begin(), m_cuts[k].end(), leap.at[k] - 1e-9 * width);
    if (above == m_cuts[k].end() || std::abs(*above - leap.at[k]) > 1e-9 * width || beside[k] == *above)
        return false;
    const auto placeAt = [&](double along) {
        UvPoint place;
        place[k] = *above + (beside[k] < *above ? -1e-9 : 1e-9) * width;
        place[j] = std::clamp(along, m_domain.from[j], m_domain.to[j]);
        return place;
    };
    const UvPoint foot = placeAt(beside[j]);
    const bool isPositive = valueAt(foot) > 0;
    for (double by = step / (4 * m_step); by <= step; by *= 2)
        for (const double way : {by, -by}) {
            const UvPoint next = placeAt(beside[j] + way);
            if ((valueAt(next) > 0) == isPositive) continue;
            const Passage passage = passageBetween(foot, next);
            end = passage.at, end[k] = *above;
            return !passage.leaps;
        }
    return false;
}

std::vector<std::vector<UvPoint>> SignNet::chains() const {
    std::vector<std::vector<UvPoint>> chains;
    std::vector<bool> isUsed(m_crossings.size());
    const auto isNear = [&](const UvPoint& a, const UvPoint& b) {
        for (int k = 0; k < 2; ++k)
            if (std::abs(a[k] - b[k]) > 1e-11 * (m_domain.to[k] - m_domain.from[k])) return false;
        return true;
    };
    const auto follow = [&](int first) {
        if (isUsed[first] || m_crossings[first].leaps) return;
        std::vector<UvPoint> chain;
        const auto add = [&](const UvPoint& at) {
            if (chain.empty() || !isNear(chain.back(), at)) chain.push_back(at);
        };
        const auto addEnd = [&](int leap, const UvPoint& beside) {
            UvPoint end;
            if (leap >= 0 && m_crossings[leap].leaps && findEnd(m_crossings[leap], beside, end)) add(end);
        };
        addEnd(m_crossings[first].last, m_crossings[first].at);
        int i = first;
        for (; i >= 0 && !m_crossings[i].leaps && !isUsed[i]; i = m_crossings[i].next)
            isUsed[i] = true, add(m_crossings[i].at);
        addEnd(i, chain.back());
        const bool isClosed = i == first && i >= 0;
        if (isClosed && !isNear(chain.back(), chain.front())) chain.push_back(chain.front());
        if (isClosed) chain.back() = chain.front();
        // What remains of a line around one place is rounding.
        if (chain.size() > (isClosed ? 3 : 1)) chains.push_back(std::move(chain));
    };
    for (size_t i = 0; i < m_crossings.size(); ++i) {
        const int last = m_crossings[i].last;
        if (last < 0 || m_crossings[last].leaps) follow(static_cast<int>(i));
    }
    for (size_t i = 0; i < m_crossings.size(); ++i) follow(static_cast<int>(i));
    return chains;
}

}  // namespace nurbs
