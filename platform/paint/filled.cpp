#include "paint/filled.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"

namespace {

constexpr int kSide = PaintPicture::kTileSide;
constexpr int kLevels = 4;  ///< at which each row of pixels is looked at

/// Adds the part of each pixel that lies between two places of a row.
void cover(std::vector<float>& row, double from, double to) {
    from = std::clamp(from, 0.0, double(row.size()));
    to = std::clamp(to, 0.0, double(row.size()));
    for (auto x = size_t(from); x < row.size() && double(x) < to; ++x)
        row[x] += float(std::min(to, double(x) + 1) - std::max(from, double(x))) / kLevels;
}

/// How much of each pixel of a row lies inside.
void coverRow(const std::vector<PaintLine>& lines, int y, std::vector<float>& row,
              std::vector<double>& crossings) {
    std::ranges::fill(row, 0.0F);
    for (int level = 0; level < kLevels; ++level) {
        const double at = y + (level + 0.5) / kLevels;
        crossings.clear();
        for (const auto& [a, b] : lines)
            if ((a[1] <= at) != (b[1] <= at))
                crossings.push_back(a[0] + (b[0] - a[0]) * (at - a[1]) / (b[1] - a[1]));
        std::ranges::sort(crossings);
        for (size_t i = 0; i + 1 < crossings.size(); i += 2) cover(row, crossings[i], crossings[i + 1]);
    }
}

}  // namespace

PaintPicture PNT_fill(int width, int height, const std::vector<PaintLine>& lines,
                      const std::function<PaintPixel(double, double)>& colorAt) {
    PaintPicture picture(width, height);
    if (picture.isEmpty()) return picture;
    const auto across = size_t(picture.tilesAcross());
    qxUtil::parallelFor(picture.tiles().size() / across, 1, [&](size_t band) {
        const int bottom = int(band) * kSide, top = std::min(bottom + kSide, height);
        std::vector<PaintLine> here;
        std::ranges::copy_if(lines, std::back_inserter(here), [&](const PaintLine& line) {
            const double low = std::min(line.from[1], line.to[1]), high = std::max(line.from[1], line.to[1]);
            return low <= top && high >= bottom;
        });
        if (here.empty()) return;
        std::vector<std::shared_ptr<PaintPicture::TilePixels>> tiles(across);
        std::vector<float> row(size_t(width), 0.0F);
        std::vector<double> crossings;
        for (int y = bottom; y < top; ++y) {
            coverRow(here, y, row, crossings);
            for (size_t x = 0; x < row.size(); ++x) {
                if (!(row[x] > 0)) continue;
                auto& tile = tiles[x / kSide];
                if (!tile) tile = std::make_shared<PaintPicture::TilePixels>();
                PaintPixel pixel = colorAt(double(x) + 0.5, y + 0.5);
                pixel[3] = uint8_t(std::lround(float(pixel[3]) * std::min(row[x], 1.0F)));
                (*tile)[size_t(y - bottom) * kSide + x % kSide] = pixel;
            }
        }
        for (size_t i = 0; i < across; ++i)
            if (tiles[i]) picture.setTile(band * across + i, {{}, std::move(tiles[i])});
    });
    return picture;
}
