#include "nurbs/triangles/cells.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/finite.h"
#include "nurbs/triangles/measured_cell.h"

namespace nurbs {

LatticeAxis::LatticeAxis(double from, double to, const std::vector<double>& creases,
                         const std::vector<int>& cells, int halvings)
    : m_start{0}, m_at{from}, m_halvings(halvings) {
    constexpr int64_t kMostSteps = 1 << 30;
    const int64_t all = std::accumulate(cells.begin(), cells.end(), int64_t{0});
    while (m_halvings > 0 && all << m_halvings > kMostSteps) --m_halvings;
    for (size_t i = 0; i < cells.size(); ++i) {
        m_start.push_back(m_start.back() + (cells[i] << m_halvings));
        m_at.push_back(i < creases.size() ? creases[i] : to);
    }
}

void Outline::index(const Rectangle& r) {
    if (m_sides.empty()) return;
    const int rows = static_cast<int>(std::min<size_t>(m_sides.size(), 2048));
    m_low = r.v0, m_scale = rows / (r.v1 - r.v0);
    const auto rowOf = [&](double y) { return qx::wholeWithin((y - m_low) * m_scale, 0, rows - 1); };
    m_rowStart.assign(rows + 1, 0);
    const auto forRows = [&](auto visit) {
        for (size_t i = 0; i < m_sides.size(); ++i) {
            const auto [low, high] = std::minmax(m_sides[i].from[1], m_sides[i].to[1]);
            for (int row = rowOf(low); row <= rowOf(high); ++row) visit(row, static_cast<int>(i));
        }
    };
    forRows([&](int row, int) { ++m_rowStart[row + 1]; });
    for (int row = 0; row < rows; ++row) m_rowStart[row + 1] += m_rowStart[row];
    m_rows.resize(m_rowStart[rows]);
    std::vector<int> next(m_rowStart);
    forRows([&](int row, int side) { m_rows[next[row]++] = side; });
}

bool Outline::contains(double u, double v) const {
    if (m_rowStart.empty()) return true;
    const int row =
        std::clamp(static_cast<int>((v - m_low) * m_scale), 0, static_cast<int>(m_rowStart.size()) - 2);
    bool inside = false;
    for (int i = m_rowStart[row]; i < m_rowStart[row + 1]; ++i) {
        const Side& s = m_sides[m_rows[i]];
        if ((s.from[1] > v) == (s.to[1] > v)) continue;
        inside ^= u < s.from[0] + (v - s.from[1]) / (s.to[1] - s.from[1]) * (s.to[0] - s.from[0]);
    }
    return inside;
}

namespace {

/// The number of first cells whose halvings come nearest to what most of the surface needs: one of the small odd ones,
/// and every other number is one of them doubled. `wanted` is the logarithm of the cells' number that each sample asks
/// for, `weight` how many cells depend on it.
int firstCells(const std::vector<float>& wanted, const std::vector<float>& weight, int least) {
    int best = least;
    float lowest = HUGE_VALF;
    for (const int odd : {1, 3, 5, 7, 9, 11, 13, 15}) {
        int count = odd;
        while (count < least) count *= 2;
        const float log = std::log2(static_cast<float>(count));
        float cost = 0;
        for (size_t i = 0; i < wanted.size(); ++i) {
            const int halvings = std::max(0, static_cast<int>(wanted[i] - log + 0.9999f));
            cost += weight[i] * static_cast<float>(count * (1 << std::min(halvings, 20)));
        }
        if (cost < lowest * 0.999f) lowest = cost, best = count;
    }
    return best;
}

/// A section's share of the cells that all of it has at least.
int cellsOfSection(int least, double share) {
    return std::max(1, int(std::ceil(least * share - 1e-9)));
}

/// First cells of every section between creases.
std::vector<int> sectionsOf(const Bending& b, bool alongU, double from, double to,
                            const std::vector<double>& creases, int least, bool isExact) {
    const std::vector<double>&at = alongU ? b.u : b.v, &across = alongU ? b.v : b.u;
    const double length = to - from, breadth = across.back() - across.front();
    std::vector<int> counts;
    for (size_t section = 0; section <= creases.size(); ++section) {
        const double start = section ? creases[section - 1] : from;
        const double end = section < creases.size() ? creases[section] : to;
        const int own = cellsOfSection(least, (end - start) / length);
        if (isExact) {
            counts.push_back(own);
            continue;
        }
        // A few hundred samples tell as much as all of them.
        const size_t stepAlong = 1 + at.size() / (16 * (creases.size() + 1)),
                     stepAcross = 1 + across.size() / 16;
        std::vector<float> wanted, weight;
        for (size_t i = 0; i < at.size(); i += stepAlong) {
            if (at[i] < start || at[i] > end) continue;
            for (size_t j = 0; j < across.size(); j += stepAcross) {
                const Bending::Sample& s = alongU ? b.at(int(i), int(j)) : b.at(int(j), int(i));
                if (s.isTight) continue;
                const double lengths[] = {b.lengthOf(s, 1, 0), b.lengthOf(s, 0, 1)};
                const double bend = std::max<double>(std::abs(alongU ? s.a : s.c), lengths[!alongU]);
                const double other = std::max<double>(std::abs(alongU ? s.c : s.a), lengths[alongU]);
                // Both legs share how long the diagonal may be, and how far off where the surface bends the same way across.
                const bool isShared = s.a * s.c > 0 || bend == lengths[!alongU];
                const double share = isShared ? std::min(0.5, other * breadth * breadth) : 0;
                const double cells = (end - start) * std::sqrt(bend / (1 - share));
                wanted.push_back(float(std::log2(std::max(cells, 1.0))));
                weight.push_back(float(1 + breadth * std::sqrt(2 * std::abs(alongU ? s.c : s.a))));
            }
        }
        counts.push_back(firstCells(wanted, weight, own));
    }
    return counts;
}

class Divider {
 public:
    Divider(const Bending& bending, const Outline& outline, double chord, bool keepsCrossings, Cells& out)
        : m_bending(bending),
          m_outline(outline),
          m_chord(chord),
          m_keepsCrossings(keepsCrossings),
          m_out(out) {}

    void run() {
        const int columns = m_out.u.size() / m_out.u.first(), rows = m_out.v.size() / m_out.v.first();
        m_most = std::max<size_t>(4'000'000, 2 * size_t(columns) * rows);
        const auto& sides = m_outline.sides();
        for (size_t i = 0; i < sides.size(); ++i) m_near.push_back(static_cast<int>(i));
        const int a = m_out.u.first(), b = m_out.v.first();
        const size_t all = m_near.size();
        const double v0 = m_out.v.at(0), v1 = m_out.v.at(m_out.v.size());
        for (int i = 0; i < columns; ++i) {
            // Looking at every side for every cell would take longer than all else.
            const double u0 = m_out.u.at(i * a), u1 = m_out.u.at((i + 1) * a);
            m_near.resize(all);
            keepNear({u0, v0, u1, v1}, 0, all);
            const size_t end = m_near.size();
            if (all > 0 && end == all && !m_outline.contains(0.5 * (u0 + u1), 0.5 * (v0 + v1))) continue;
            for (int j = 0; j < rows; ++j)
                divide({i * a, j * b, (i + 1) * a, (j + 1) * b, false}, m_bending.wholeU(),
                       m_bending.wholeV(), all, end);
        }
    }

 private:
    /// `from` and `to` bound the outline's sides, in `m_near`, that came near the cell that held this one.
    void divide(Cell cell, Bending::Span iu, Bending::Span iv, size_t from, size_t to) {
        if (m_out.areTooMany) return;
        const double u0 = m_out.u.at(cell.x0), u1 = m_out.u.at(cell.x1), v0 = m_out.v.at(cell.y0),
                     v1 = m_out.v.at(cell.y1);
        const size_t kept = m_near.size();
        if (from < to) {
            keepNear({u0, v0, u1, v1}, from, to);
            if (m_near.size() == kept && !m_outline.contains(0.5 * (u0 + u1), 0.5 * (v0 + v1))) return;
        }
        iu = Bending::narrow(m_bending.u, iu, u0, u1);
        iv = Bending::narrow(m_bending.v, iv, v0, v1);
        bool splitU;
        if (fits(cell, u1 - u0, v1 - v0, iu, iv, splitU)) {
            if (m_near.size() == kept)
                m_out.cells.push_back(cell);
            else
                keepCrossings(cell, kept);
            m_out.areTooMany = m_out.cells.size() > m_most;
        } else {
            Cell one = cell, two = cell;
            if (splitU)
                one.x1 = two.x0 = (cell.x0 + cell.x1) / 2;
            else
                one.y1 = two.y0 = (cell.y0 + cell.y1) / 2;
            const size_t end = m_near.size();
            divide(one, iu, iv, kept, end);
            divide(two, iu, iv, kept, end);
        }
        m_near.resize(kept);
    }

    /// Appends the sides that cross the cell or come so near that triangles between them would be slivers.
    void keepNear(const Rectangle& r, size_t from, size_t to) {
        constexpr double kMargin = 0.3;
        const double cu = 0.5 * (r.u0 + r.u1), cv = 0.5 * (r.v0 + r.v1);
        const double hu = (0.5 + kMargin) * (r.u1 - r.u0), hv = (0.5 + kMargin) * (r.v1 - r.v0);
        for (size_t i = from; i < to; ++i) {
            const Outline::Side& s = m_outline.sides()[m_near[i]];
            const double mu = 0.5 * (s.from[0] + s.to[0]) - cu, mv = 0.5 * (s.from[1] + s.to[1]) - cv;
            const double eu = 0.5 * (s.to[0] - s.from[0]), ev = 0.5 * (s.to[1] - s.from[1]);
            if (std::abs(mu) > hu + std::abs(eu) || std::abs(mv) > hv + std::abs(ev)) continue;
            if (std::abs(mu * ev - mv * eu) > hu * std::abs(ev) + hv * std::abs(eu)) continue;
            m_near.push_back(m_near[i]);
        }
    }

    /// The cell's corners where creases meet, or on the first lattice, but for those so near the outline that triangles between them would
    /// be slivers. Without its corners a crease would end before the next one.
    void keepCrossings(const Cell& cell, size_t near) {
        constexpr double kApart = 0.1, kCreasesApart = 1e-3;  // of the cell
        const double width = m_out.u.at(cell.x1) - m_out.u.at(cell.x0),
                     height = m_out.v.at(cell.y1) - m_out.v.at(cell.y0);
        const auto isApart = [&](double u, double v, const Outline::Side& side, double least) {
            const double x = (side.from[0] - u) / width, y = (side.from[1] - v) / height;
            const double dx = (side.to[0] - side.from[0]) / width, dy = (side.to[1] - side.from[1]) / height;
            const double length2 = dx * dx + dy * dy;
            const double f = length2 > 0 ? std::clamp(-(x * dx + y * dy) / length2, 0.0, 1.0) : 0;
            return std::hypot(x + f * dx, y + f * dy) > least;
        };
        for (const int x : {cell.x0, cell.x1})
            for (const int y : {cell.y0, cell.y1}) {
                if (x % m_out.u.first() || y % m_out.v.first()) continue;
                const bool isOnCreases = m_out.u.isOnCrease(x) && m_out.v.isOnCrease(y);
                if (!isOnCreases && !m_keepsCrossings) continue;
                const double u = m_out.u.at(x), v = m_out.v.at(y);
                const bool isClear = std::all_of(m_near.begin() + near, m_near.end(), [&](int side) {
                    return isApart(u, v, m_outline.sides()[side], isOnCreases ? kCreasesApart : kApart);
                });
                if (isClear && m_outline.contains(u, v)) m_out.crossings.push_back({u, v});
            }
    }

    /// What a cell may still be made of. `splitU` tells which way to halve it when that is nothing.
    struct Verdict {
        const Bending& bending;
        double du, dv;
        double bowU,
            bowV;  ///< how far lines of constant v and u may turn sideways; on an open border no further than the chord
        double leastBow;  ///< no cell is so narrow that less than this would matter
        bool rising = true, falling = true, splitU = false;
        bool isTight = false;  ///< samples alone don't tell
        double risingWorst = 0, fallingWorst = 0;

        bool accepts(const Bending::Sample& s) {
            isTight = isTight || s.isTight;
            const double known = s.isTight ? 0 : 1;
            const double A = known * s.a * du * du, B = known * s.b * du * dv, C = known * s.c * dv * dv,
                         det = A * C - B * B;
            double a = std::abs(A), b = std::abs(B), c = std::abs(C);
            double up = std::abs(A + C + 2 * B), down = std::abs(A + C - 2 * B);
            // Both legs and the shorter diagonal make an acute triangle whose middle lies further off.
            const bool middleFits = det <= 0 || b >= std::min(a, c) || A * C * std::min(up, down) <= det;
            if (bending.perLongest2 > 0) {
                a = std::max(a, bending.lengthOf(s, du, 0)), c = std::max(c, bending.lengthOf(s, 0, dv));
                up = std::max(up, bending.lengthOf(s, du, dv));
                down = std::max(down, bending.lengthOf(s, du, -dv));
            }
            risingWorst = std::max(risingWorst, up), fallingWorst = std::max(fallingWorst, down);
            rising = rising && up <= 1, falling = falling && down <= 1;
            // Sides that bow by half the cell's breadth would fold its triangles.
            const double sideU = known * s.bowU * du * du, sideV = known * s.bowV * dv * dv;
            if (sideU > std::min(bowU, std::max(2 * s.speedV * dv, leastBow)) ||
                sideV > std::min(bowV, std::max(2 * s.speedU * du, leastBow))) {
                splitU = sideU * s.speedU * du > sideV * s.speedV * dv;
                return false;
            }
            if (std::max(a, c) <= 1 && (rising || falling) && middleFits) return true;
            splitU = b > std::max(a, c) ? s.speedU * du > s.speedV * dv : a > c;
            return false;
        }
    };

    /// Whether two triangles are enough for the cell. Otherwise tells which way to halve it.
    bool fits(Cell& cell, double du, double dv, Bending::Span iu, Bending::Span iv, bool& splitU) const {
        const double border = m_outline.sides().empty() ? 8 * m_chord : HUGE_VAL;
        // Beyond a crease cells may be much finer: their corners would fold a coarse one that bows there.
        const auto mostBow = [&](const LatticeAxis& axis, int from, int to) {
            if (axis.isOnCrease(from) || axis.isOnCrease(to)) return 8 * m_chord;
            return from == 0 || to == axis.size() ? border : HUGE_VAL;
        };
        Verdict verdict{
            m_bending,     du, dv, mostBow(m_out.v, cell.y0, cell.y1), mostBow(m_out.u, cell.x0, cell.x1),
            0.01 * m_chord};
        bool good = true;
        for (int j = iv.from; j <= iv.to && good; ++j)
            for (int i = iu.from; i <= iu.to && good; ++i) good = verdict.accepts(m_bending.at(i, j));
        if (good && verdict.isTight) {
            const double u0 = m_out.u.at(cell.x0), v0 = m_out.v.at(cell.y0);
            const MeasuredCell measured =
                measureCell(m_bending.surface, {u0, v0, u0 + du, v0 + dv}, iu.to - iu.from, iv.to - iv.from,
                            m_bending.chord, m_bending.turn);
            verdict.rising = verdict.rising && measured.rising;
            verdict.falling = verdict.falling && measured.falling;
            verdict.splitU = measured.splitU;
            good = verdict.rising || verdict.falling;
        }
        if (!good) {
            const bool canU = cell.x1 - cell.x0 > 1, canV = cell.y1 - cell.y0 > 1;
            splitU = canU && (verdict.splitU || !canV);
            const bool isAsAsked = verdict.splitU ? canU : canV;
            if (isAsAsked || ((canU || canV) && isBent(splitU, du, dv, iu, iv))) return false;
        }
        cell.rising = verdict.rising && (!verdict.falling || verdict.risingWorst <= verdict.fallingWorst);
        return true;
    }

    /// Whether a cell's error comes from this direction, too. If not, halving it that way would be in vain.
    bool isBent(bool alongU, double du, double dv, Bending::Span iu, Bending::Span iv) const {
        constexpr double kLittle = 0.25;  // of what the limits allow
        const double stepU = alongU ? du : 0, stepV = alongU ? 0 : dv;
        for (int j = iv.from; j <= iv.to; ++j)
            for (int i = iu.from; i <= iu.to; ++i) {
                const Bending::Sample& s = m_bending.at(i, j);
                if (std::max({std::abs(s.a) * stepU * stepU, std::abs(s.c) * stepV * stepV,
                              2 * std::abs(s.b) * du * dv, m_bending.lengthOf(s, stepU, stepV)}) > kLittle)
                    return true;
            }
        return false;
    }

    const Bending& m_bending;
    const Outline& m_outline;
    const double m_chord;
    const bool m_keepsCrossings;
    Cells& m_out;
    size_t m_most = 0;
    std::vector<int> m_near;
};

LatticeAxis axisOf(const Bending& b, bool alongU, double from, double to, const MeshLimits& limits,
                   const std::vector<double>& steps) {
    std::vector<double> within;
    for (const double line : steps)
        if (line > from && line < to) within.push_back(line);
    if (!steps.empty()) return {from, to, within, std::vector<int>(within.size() + 1, 1), limits.maxHalvings};
    const std::vector<double>& creases = alongU ? b.creases.u : b.creases.v;
    const int least = alongU ? limits.minCellsU : limits.minCellsV;
    const bool isExact = (alongU ? limits.stepsU : limits.stepsV) > 0;
    return {from, to, creases, sectionsOf(b, alongU, from, to, creases, least, isExact), limits.maxHalvings};
}

/// Between the ends of the surface, and as far beyond as trims may run where it closes.
std::vector<double> linesAlong(double from, double to, const std::vector<double>& creases, int count,
                               bool isPeriodic) {
    std::vector<double> lines;
    for (size_t section = 0; section <= creases.size(); ++section) {
        const double start = section ? creases[section - 1] : from;
        const double end = section < creases.size() ? creases[section] : to;
        const int own = cellsOfSection(count, (end - start) / (to - from));
        for (int i = 0; i < own; ++i)
            if (section || i || isPeriodic) lines.push_back(start + (end - start) * i / own);
    }
    if (!isPeriodic) return lines;
    const std::vector<double> once = lines;
    lines.clear();
    for (const int turn : {-1, 0, 1})
        for (const double line : once) lines.push_back(line + turn * (to - from));
    return lines;
}

}  // namespace

StepLines::StepLines(const SurfaceView& s, const MeshLimits& limits) {
    constexpr double kMost = 4096;
    const double countU = double(limits.stepsU) * s.spansU, countV = double(limits.stepsV) * s.spansV;
    if (!(countU > 0) || !(countV > 0) || countU > kMost || countV > kMost) return;
    const double *fromU = s.knotsU + s.degreeU - 1, *fromV = s.knotsV + s.degreeV - 1;
    const Rectangle all{fromU[0], fromV[0], fromU[s.spansU], fromV[s.spansV]};
    const Creases creases(s, all);
    u = linesAlong(all.u0, all.u1, creases.u, int(countU), s.periodicU);
    v = linesAlong(all.v0, all.v1, creases.v, int(countV), s.periodicV);
}

Cells::Cells(const Bending& b, const Rectangle& r, const Outline& outline, const MeshLimits& limits,
             const StepLines& steps)
    : u(axisOf(b, true, r.u0, r.u1, limits, steps.u)), v(axisOf(b, false, r.v0, r.v1, limits, steps.v)) {
    Divider(b, outline, limits.chord, !steps.empty(), *this).run();
}

}  // namespace nurbs
