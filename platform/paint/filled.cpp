#include "paint/filled.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "paint/layers.h"

namespace {

constexpr int kLevels = 4;  ///< at which each row of pixels is looked at

/// The pixels that a side of the picture shares with the lines.
struct Side {
    Side(const std::vector<PaintLine>& lines, int axis, int size) {
        double low = size, high = 0;
        for (const PaintLine& line : lines)
            for (const qxLinear::Point2& end : {line.from, line.to})
                low = std::min(low, end[axis]), high = std::max(high, end[axis]);
        from = static_cast<int>(std::clamp<double>(std::floor(low), 0, size));
        to = static_cast<int>(std::clamp<double>(std::ceil(high), 0, size));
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

/// How much of each pixel of a row lies inside. The row begins at `left`.
void coverRow(const std::vector<PaintLine>& lines, int y, int left, std::vector<float>& row,
              std::vector<double>& crossings) {
    std::ranges::fill(row, 0.0F);
    for (int level = 0; level < kLevels; ++level) {
        const double at = y + (level + 0.5) / kLevels;
        crossings.clear();
        for (const auto& [a, b] : lines)
            if ((a[1] <= at) != (b[1] <= at))
                crossings.push_back(a[0] + (b[0] - a[0]) * (at - a[1]) / (b[1] - a[1]) - left);
        std::ranges::sort(crossings);
        for (size_t i = 0; i + 1 < crossings.size(); i += 2) cover(row, crossings[i], crossings[i + 1]);
    }
}

}  // namespace

void PNT_fill(PaintPicture& picture, const std::vector<PaintLine>& lines,
              const std::function<PaintPixel(double, double)>& colorAt) {
    constexpr int kSide = PaintPicture::kTileSide;
    const Side across(lines, 0, picture.width()), up(lines, 1, picture.height());
    if (across.from >= across.to || up.from >= up.to) return;
    const int firstBand = up.from / kSide, lastBand = (up.to - 1) / kSide;
    // Threads have tiles of their own.
    qxUtil::parallelFor(static_cast<size_t>(lastBand - firstBand + 1), 1, [&](size_t i) {
        const int start = (firstBand + static_cast<int>(i)) * kSide;
        const int bottom = std::max(start, up.from), top = std::min(start + kSide, up.to);
        std::vector<PaintLine> here;
        std::ranges::copy_if(lines, std::back_inserter(here), [&](const PaintLine& line) {
            return std::min(line.from[1], line.to[1]) <= top && std::max(line.from[1], line.to[1]) >= bottom;
        });
        std::vector<float> row(static_cast<size_t>(across.to - across.from));
        std::vector<double> crossings;
        for (int y = bottom; y < top; ++y) {
            coverRow(here, y, across.from, row, crossings);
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
