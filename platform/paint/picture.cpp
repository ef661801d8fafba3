#include "paint/picture.h"

#include <algorithm>
#include <cstring>

#include "base/os/tasks.h"

namespace {

constexpr int kSide = PaintPicture::kTileSide;

size_t placeIn(int x, int y) {
    return static_cast<size_t>(y % kSide) * kSide + static_cast<size_t>(x % kSide);
}

/// Calls visit(index, x, y, width, height) for the part of each tile that lies in the picture, on all cores.
template <class Visit>
void forEachTile(const PaintPicture& picture, Visit visit) {
    const auto across = static_cast<size_t>(picture.tilesAcross());
    qxUtil::parallelFor(picture.tiles().size(), 1, [&](size_t i) {
        const int x = static_cast<int>(i % across) * kSide, y = static_cast<int>(i / across) * kSide;
        visit(i, x, y, std::min(kSide, picture.width() - x), std::min(kSide, picture.height() - y));
    });
}

}  // namespace

PaintPicture::PaintPicture(int width, int height, PaintPixel plain) {
    if (!isSize(width, height)) return;
    m_width = width, m_height = height;
    const int down = (height + kSide - 1) / kSide;
    m_tiles.resize(static_cast<size_t>(tilesAcross()) * static_cast<size_t>(down), {plain, nullptr});
}

PaintPicture::PaintPicture(int width, int height, const void* pixels)
    : PaintPicture(pixels ? width : 0, height) {
    const auto* from = static_cast<const std::byte*>(pixels);
    const auto rowOf = [=](int x, int y) {
        return from + (static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)) *
                          sizeof(PaintPixel);
    };
    forEachTile(*this, [&](size_t i, int x, int y, int w, int h) {
        Tile& tile = m_tiles[i];
        std::memcpy(&tile.plain, rowOf(x, y), sizeof tile.plain);
        const size_t size = static_cast<size_t>(w) * sizeof(PaintPixel);
        const std::vector<PaintPixel> plainRow(static_cast<size_t>(w), tile.plain);
        bool isPlain = true;
        for (int row = 0; row < h && isPlain; ++row)
            isPlain = !std::memcmp(rowOf(x, y + row), plainRow.data(), size);
        if (isPlain) return;
        const bool isFull = w == kSide && h == kSide;
        auto copy = isFull ? std::make_shared_for_overwrite<TilePixels>() : std::make_shared<TilePixels>();
        for (int row = 0; row < h; ++row) std::memcpy(&(*copy)[placeIn(0, row)], rowOf(x, y + row), size);
        tile = {{}, std::move(copy)};
    });
}

size_t PaintPicture::tileAt(int x, int y) const {
    return static_cast<size_t>(y / kSide) * static_cast<size_t>(tilesAcross()) +
           static_cast<size_t>(x / kSide);
}

PaintPixel PaintPicture::pixel(int x, int y) const {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height) return {};
    const Tile& tile = m_tiles[tileAt(x, y)];
    return tile.pixels ? (*tile.pixels)[placeIn(x, y)] : tile.plain;
}

void PaintPicture::setPixel(int x, int y, PaintPixel value) {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height || pixel(x, y) == value) return;
    Tile& tile = m_tiles[tileAt(x, y)];
    std::shared_ptr<TilePixels> own;
    if (!tile.pixels) {
        own = std::make_shared<TilePixels>();
        own->fill(tile.plain);
    } else if (tile.pixels.use_count() > 1) {
        own = std::make_shared<TilePixels>(*tile.pixels);
    } else {
        own = std::const_pointer_cast<TilePixels>(tile.pixels);  // nobody else sees it
    }
    (*own)[placeIn(x, y)] = value;
    tile = {{}, std::move(own)};
}

void PaintPicture::copyTo(void* pixels) const {
    auto* const to = static_cast<std::byte*>(pixels);
    forEachTile(*this, [&](size_t i, int x, int y, int w, int h) {
        const Tile& tile = m_tiles[i];
        const std::vector<PaintPixel> plainRow(static_cast<size_t>(w), tile.plain);
        for (int row = 0; row < h; ++row) {
            const size_t at =
                static_cast<size_t>(y + row) * static_cast<size_t>(m_width) + static_cast<size_t>(x);
            const PaintPixel* from = tile.pixels ? &(*tile.pixels)[placeIn(0, row)] : plainRow.data();
            std::memcpy(to + at * sizeof(PaintPixel), from, static_cast<size_t>(w) * sizeof(PaintPixel));
        }
    });
}
