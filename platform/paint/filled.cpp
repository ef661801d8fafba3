#include "paint/filled.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "paint/layers.h"

using qxLinear::Point2;

namespace {

constexpr int kLevels = 4;  ///< at which each row of pixels is looked at

/// The pixels that a side of the picture shares with what lies within a distance of the lines.
struct Side {
    Side(const std::vector<PaintLine>& lines, double distance, int axis, int size) {
        double low = size, high = 0;
        for (const PaintLine& line : lines)
            for (const Point2& end : {line.from, line.to})
                low = std::min(low, end[axis]), high = std::max(high, end[axis]);
        from = static_cast<int>(std::clamp<double>(std::floor(low - distance), 0, size));
        to = static_cast<int>(std::clamp<double>(std::ceil(high + distance), 0, size));
    }
    int from, to;
};

/// Adds the part of each pixel of a row that lies between two places.
void cover(std::vector<float>& row, double from, double to) {
    from = std::clamp(from, 0.0, static_cast<double>(row.size()));
    to = std::clamp(to, 0.0, static_cast<double>(row.size()));
    for (auto i = static_cast<size_t>(from); i < row.size() && static_cast<double>(i) < to; ++i) {
        const auto x = static_cast<double>(i);
        row[i] += static_cast<float>(std::min(to, x + 1) - std::max(from, x)) / kLevels;
    }
}

/// Where a level goes in and out, by turns.
using Crossings = std::vector<double>;
using Cross = std::function<void(const std::vector<PaintLine>&, double level, Crossings&)>;

void addCrossing(const Point2& a, const Point2& b, double level, Crossings& to) {
    if ((a[1] <= level) != (b[1] <= level))
        to.push_back(a[0] + (b[0] - a[0]) * (level - a[1]) / (b[1] - a[1]));
}

void crossAreas(const std::vector<PaintLine>& lines, double level, Crossings& crossings) {
    for (const auto& [a, b] : lines) addCrossing(a, b, level, crossings);
    std::ranges::sort(crossings);
}

/// What lies within a radius of a line has round ends and straight sides.
void crossStroke(const PaintLine& line, double radius, double level, Crossings& crossings) {
    for (const Point2& end : {line.from, line.to}) {
        const double up = level - end[1];
        if (std::abs(up) >= radius) continue;
        const double half = std::sqrt(radius * radius - up * up);
        crossings.insert(crossings.end(), {end[0] - half, end[0] + half});
    }
    const double length = distance(line.from, line.to);
    if (!(length > 0)) return;
    const double x = (line.from[1] - line.to[1]) / length * radius,
                 y = (line.to[0] - line.from[0]) / length * radius;
    for (const int side : {-1, 1})
        addCrossing({line.from[0] + side * x, line.from[1] + side * y},
                    {line.to[0] + side * x, line.to[1] + side * y}, level, crossings);
}

void crossStrokes(const std::vector<PaintLine>& lines, double radius, double level, Crossings& crossings) {
    std::vector<std::pair<double, double>> strokes;
    for (const PaintLine& line : lines) {
        crossings.clear();
        crossStroke(line, radius, level, crossings);
        if (crossings.empty()) continue;
        const auto [from, to] = std::ranges::minmax(crossings);
        strokes.emplace_back(from, to);
    }
    std::ranges::sort(strokes);
    crossings.clear();
    for (const auto& [from, to] : strokes)
        if (crossings.empty() || from > crossings.back())
            crossings.insert(crossings.end(), {from, to});
        else
            crossings.back() = std::max(crossings.back(), to);
}

/// How much of each pixel of a row lies inside. The row begins at `left`.
void coverRow(const std::vector<PaintLine>& lines, const Cross& cross, int y, int left,
              std::vector<float>& row, Crossings& crossings) {
    std::ranges::fill(row, 0.0F);
    for (int level = 0; level < kLevels; ++level) {
        crossings.clear();
        cross(lines, y + (level + 0.5) / kLevels, crossings);
        for (size_t i = 0; i + 1 < crossings.size(); i += 2)
            cover(row, crossings[i] - left, crossings[i + 1] - left);
    }
}

/// What is inside lies within a distance of the lines, or between them.
void paint(PaintPicture& picture, const std::vector<PaintLine>& lines, double distance, const Cross& cross,
           const PaintColors& colorAt) {
    constexpr int kSide = PaintPicture::kTileSide;
    const Side across(lines, distance, 0, picture.width()), up(lines, distance, 1, picture.height());
    if (across.from >= across.to || up.from >= up.to) return;
    const int firstBand = up.from / kSide, lastBand = (up.to - 1) / kSide;
    // Threads have tiles of their own.
    qxUtil::parallelFor(static_cast<size_t>(lastBand - firstBand + 1), 1, [&](size_t i) {
        const int start = (firstBand + static_cast<int>(i)) * kSide;
        const int bottom = std::max(start, up.from), top = std::min(start + kSide, up.to);
        std::vector<PaintLine> here;
        std::ranges::copy_if(lines, std::back_inserter(here), [&](const PaintLine& line) {
            return std::min(line.from[1], line.to[1]) - distance <= top &&
                   std::max(line.from[1], line.to[1]) + distance >= bottom;
        });
        std::vector<float> row(static_cast<size_t>(across.to - across.from));
        Crossings crossings;
        for (int y = bottom; y < top; ++y) {
            coverRow(here, cross, y, across.from, row, crossings);
            for (int x = across.from; x < across.to; ++x) {
                const float covered = row[static_cast<size_t>(x - across.from)];
                if (covered > 0)
                    picture.setPixel(
                        x, y,
                        PNT_over(colorAt(x + 0.5, y + 0.5), picture.pixel(x, y), std::min(covered, 1.0F)));
            }
        }
    });
}

}  // namespace

void PNT_fill(PaintPicture& picture, const std::vector<PaintLine>& lines, const PaintColors& colorAt) {
    paint(picture, lines, 0, crossAreas, colorAt);
}

void PNT_stroke(PaintPicture& picture, const std::vector<PaintLine>& lines, double width,
                const PaintColors& colorAt) {
    if (!(width > 0)) return;
    const double radius = std::max(width, 1.0 / kLevels) / 2;  // or it would lie between the levels
    const auto cross = [=](const std::vector<PaintLine>& near, double level, Crossings& crossings) {
        crossStrokes(near, radius, level, crossings);
    };
    paint(picture, lines, radius, cross, colorAt);
}
