// In a small cell both skins are nearly flat, and tilted alike against the surface: without the slope that they share, their heights fall
// into two groups. So it doesn't matter that points next to each other may lie farther apart than the metal is thick.
#include "shapes/scans/scan_skins.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>

#include "base/os/tasks.h"
#include "nurbs/evaluate/places.h"

using qxLinear::Vector;

namespace {

enum class Skin : char { None, Upper, Lower };

/// Seen from above the surface.
struct FlatPoint {
    double x, y, height;
    size_t number;
    Skin skin = Skin::None;
    int64_t cell = 0;
};
using Cell = std::span<FlatPoint>;

struct Group {
    double count = 0, x = 0, y = 0, height = 0;  ///< means
};

Group meansOf(Cell cell, Skin skin) {
    Group group;
    for (const FlatPoint& p : cell)
        if (p.skin == skin) ++group.count, group.x += p.x, group.y += p.y, group.height += p.height;
    if (group.count > 0) group.x /= group.count, group.y /= group.count, group.height /= group.count;
    return group;
}

/// Two planes with one slope.
struct Planes {
    std::array<Group, 2> groups;
    double slopeX = 0, slopeY = 0;

    explicit Planes(Cell cell) : groups{meansOf(cell, Skin::Upper), meansOf(cell, Skin::Lower)} {
        double xx = 0, xy = 0, yy = 0, xh = 0, yh = 0;
        for (const FlatPoint& p : cell) {
            if (p.skin == Skin::None) continue;
            const Group& its = groups[p.skin == Skin::Lower];
            const double x = p.x - its.x, y = p.y - its.y, height = p.height - its.height;
            xx += x * x, xy += x * y, yy += y * y, xh += x * height, yh += y * height;
        }
        const double area = xx * yy - xy * xy;
        constexpr double kLine = 1e-6;
        if (!(area > kLine * xx * yy)) return;
        slopeX = (yy * xh - xy * yh) / area, slopeY = (xx * yh - xy * xh) / area;
    }
    double level(const FlatPoint& p) const { return p.height - slopeX * p.x - slopeY * p.y; }
    double levelOf(int group) const {
        return groups[group].height - slopeX * groups[group].x - slopeY * groups[group].y;
    }
};

/// Whether points of both lie between each other. On either side of a step they don't.
bool areMixed(Cell cell) {
    constexpr size_t kAsked = 64;
    constexpr double kLeast = 0.25;
    const size_t step = cell.size() / kAsked + 1;
    int asked = 0, mixed = 0;
    for (size_t i = 0; i < cell.size(); i += step) {
        if (cell[i].skin == Skin::None) continue;
        double least2 = HUGE_VAL;
        Skin nearest = Skin::None;
        for (size_t j = 0; j < cell.size(); ++j) {
            if (i == j || cell[j].skin == Skin::None) continue;
            const double away2 = std::pow(cell[i].x - cell[j].x, 2) + std::pow(cell[i].y - cell[j].y, 2);
            if (away2 < least2) least2 = away2, nearest = cell[j].skin;
        }
        ++asked, mixed += nearest != cell[i].skin;
    }
    return mixed >= kLeast * asked;
}

/// Marks both skins, and answers how far they are apart. 0 where there is one, with whatever noise. At the border of the second one a cell
/// may have few of its points, all on one side: there the slope `beside` it tells them from a surface that leans.
double findSkins(Cell cell, const Planes* beside = nullptr) {
    constexpr size_t kFewest = 12;
    constexpr int kRounds = 8;
    constexpr double kFewPoints = 0.15;  // of all: strays
    constexpr double kApart = 5;         // deviations: halves of one that has noise are less than 4 apart
    if (cell.size() < kFewest) return 0;
    for (FlatPoint& p : cell) p.skin = Skin::Upper;
    double middle = 0;
    for (int round = 0; round < kRounds; ++round) {
        Planes planes(cell);
        if (beside && round == 0) planes.slopeX = beside->slopeX, planes.slopeY = beside->slopeY;
        middle = planes.groups[1].count > 0 ? (planes.levelOf(0) + planes.levelOf(1)) / 2 : planes.levelOf(0);
        bool hasChanged = false;
        for (FlatPoint& p : cell) {
            const Skin now = planes.level(p) >= middle ? Skin::Upper : Skin::Lower;
            hasChanged |= std::exchange(p.skin, now) != now;
        }
        if (!hasChanged) break;
    }
    const Planes planes(cell);
    const double count = double(cell.size());
    const double fewer = std::min(planes.groups[0].count, planes.groups[1].count);
    if (fewer < (beside ? 1 : kFewPoints * count)) return 0;
    double squares = 0;
    for (const FlatPoint& p : cell)
        squares += std::pow(planes.level(p) - planes.levelOf(p.skin == Skin::Lower), 2);
    constexpr double kFitted = 4;  // two levels and a slope
    const double apart = planes.levelOf(0) - planes.levelOf(1);
    const bool areTwo = apart > kApart * std::sqrt(squares / (count - kFitted)) && (beside || areMixed(cell));
    return areTwo ? apart : 0;
}

/// Those over the surface itself. What lies beside it has no height.
std::vector<FlatPoint> flattened(const zq_surface& surface, const std::vector<ScanPoint>& points) {
    const auto at = [&](double u, double v) {
        return nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), u),
                              std::lerp(surface.v.start(), surface.v.end(), v));
    };
    constexpr int kSteps = 8;
    double lengths[2] = {0, 0};
    for (int i = 0; i < kSteps; ++i) {
        const double from = double(i) / kSteps, to = double(i + 1) / kSteps;
        lengths[0] += distance(at(from, 0.5), at(to, 0.5)),
            lengths[1] += distance(at(0.5, from), at(0.5, to));
    }
    std::vector<FlatPoint> flat(points.size());
    qxUtil::parallelFor(points.size(), 1000, [&](size_t i) {
        const ScanPoint& p = points[i];
        const Vector away = p.at - nurbs::pointAt(surface, p.u, p.v);
        const double height = dot(away, nurbs::normalAt(surface, p.u, p.v));
        constexpr double kUpright = 0.99;
        const bool isOver = std::abs(height) >= kUpright * away.length();
        flat[i] = {lengths[0] * (p.u - surface.u.start()) / (surface.u.end() - surface.u.start()),
                   lengths[1] * (p.v - surface.v.start()) / (surface.v.end() - surface.v.start()),
                   isOver ? height : NAN, i};
    });
    std::erase_if(flat, [](const FlatPoint& p) { return !std::isfinite(p.height + p.x + p.y); });
    return flat;
}

struct CellGrid {
    int64_t columns = 1;
    std::vector<Cell> cells;  ///< those with points, row by row

    std::vector<size_t> beside(size_t number) const {
        const auto placeOf = [](const Cell& cell) { return cell[0].cell; };
        const int64_t column = placeOf(cells[number]) % columns, row = placeOf(cells[number]) / columns;
        std::vector<size_t> all;
        for (int64_t y = row - 1; y <= row + 1; ++y)
            for (int64_t x = std::max<int64_t>(column - 1, 0); x <= std::min(column + 1, columns - 1); ++x) {
                const int64_t place = y * columns + x;
                const auto its = std::ranges::lower_bound(cells, place, {}, placeOf);
                if (its != cells.end() && placeOf(*its) == place && its != cells.begin() + ptrdiff_t(number))
                    all.push_back(size_t(its - cells.begin()));
            }
        return all;
    }
};

/// So many in each that two skins show, also along the edges.
CellGrid cellsOf(std::vector<FlatPoint>& points) {
    constexpr double kInCell = 32;
    double width = 0, height = 0;
    for (const FlatPoint& p : points) width = std::max(width, p.x), height = std::max(height, p.y);
    const double side = std::sqrt(kInCell * width * height / double(points.size()));
    if (!(side > 0)) return {};
    const auto columns = int64_t(std::ceil(width / side)), rows = int64_t(std::ceil(height / side));
    const auto cellAt = [](double share, int64_t count) {
        return std::min(int64_t(share * double(count)), count - 1);
    };
    for (FlatPoint& p : points) p.cell = cellAt(p.y / height, rows) * columns + cellAt(p.x / width, columns);
    std::ranges::sort(points, {}, &FlatPoint::cell);
    CellGrid grid{columns, {}};
    for (size_t first = 0, last = 0; first < points.size(); first = last) {
        while (last < points.size() && points[last].cell == points[first].cell) ++last;
        grid.cells.emplace_back(&points[first], last - first);
    }
    return grid;
}

/// Marks both skins where there are two, and answers in which cells these surely are. Around them cells with a few points of the second one
/// are marked as well.
std::vector<char> markSkins(const CellGrid& grid) {
    const std::vector<Cell>& cells = grid.cells;
    std::vector<double> apart(cells.size());
    qxUtil::parallelFor(cells.size(), 50, [&](size_t i) { apart[i] = findSkins(cells[i]); });
    const auto areAlike = [](double a, double b) {
        constexpr double kAlike = 0.7;
        return std::min(a, b) > kAlike * std::max(a, b);
    };
    // The noise of a few cells falls into two groups, too, but not side by side and as far apart.
    std::vector<char> areTwo(cells.size());
    for (size_t i = 0; i < cells.size(); ++i) {
        if (!(apart[i] > 0)) continue;
        constexpr size_t kEnough = 2;
        const std::vector<size_t> beside = grid.beside(i);
        const size_t alike =
            std::ranges::count_if(beside, [&](size_t other) { return areAlike(apart[i], apart[other]); });
        areTwo[i] = alike >= std::min(kEnough, beside.size());
    }
    const std::vector<Planes> planes(cells.begin(), cells.end());
    qxUtil::parallelFor(cells.size(), 50, [&](size_t i) {
        const auto goesOnFrom = [&](size_t other) {
            return areTwo[other] && areAlike(findSkins(cells[i], &planes[other]), apart[other]);
        };
        if (!areTwo[i] && std::ranges::none_of(grid.beside(i), goesOnFrom))
            for (FlatPoint& p : cells[i]) p.skin = Skin::None;
    });
    return areTwo;
}

}  // namespace

void keepNearestSkin(const zq_surface& surface, std::vector<ScanPoint>& points) {
    std::vector<FlatPoint> flat = flattened(surface, points);
    const CellGrid grid = cellsOf(flat);
    const std::vector<char> areTwo = markSkins(grid);
    if (std::ranges::count(areTwo, true) == 0) return;
    // Where the surface lies between both, or crosses them, each cell for itself might choose another one.
    double upper = 0, lower = 0;
    for (size_t i = 0; i < areTwo.size(); ++i)
        if (areTwo[i])
            upper += std::abs(meansOf(grid.cells[i], Skin::Upper).height),
                lower += std::abs(meansOf(grid.cells[i], Skin::Lower).height);
    const Skin farther = upper <= lower ? Skin::Lower : Skin::Upper;
    std::vector<char> isFarther(points.size());
    for (const FlatPoint& p : flat) isFarther[p.number] = p.skin == farther;
    std::erase_if(points, [&](const ScanPoint& p) { return isFarther[&p - points.data()] != 0; });
}
