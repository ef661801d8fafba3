// Pictures of any size, in tiles. Plain ones take no room, and copies share theirs until one of them is painted on.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

/// The four bytes of a pixel, in the order in which they lie in memory: red, green, blue, opacity.
using PaintPixel = std::array<uint8_t, 4>;

class PaintPicture {
 public:
    static constexpr int kTileSide = 128;
    using TilePixels = std::array<PaintPixel, size_t{kTileSide} * kTileSide>;
    struct Tile {
        PaintPixel plain{};  ///< of all pixels, where there are no others
        std::shared_ptr<const TilePixels>
            pixels;  ///< by rows; what lies beyond the picture's edge doesn't count
    };

    /// Pictures have up to 2^28 pixels, which are a gigabyte.
    static constexpr bool isSize(int64_t width, int64_t height) {
        return width > 0 && height > 0 && width <= (1 << 28) / height;
    }

    /// Empty where the size is none.
    explicit PaintPicture(int width = 0, int height = 0, PaintPixel plain = {});
    /// Copies them: rows of `width` pixels.
    PaintPicture(int width, int height, const void* pixels);

    int width() const { return m_width; }
    int height() const { return m_height; }
    bool isEmpty() const { return m_tiles.empty(); }

    /// Transparent beyond the edges.
    PaintPixel pixel(int x, int y) const;
    void setPixel(int x, int y, PaintPixel value);
    /// All of it, by rows. There has to be room.
    void copyTo(void* pixels) const;

    // ---- The tiles, by rows. Those of an edge reach beyond it.

    int tilesAcross() const { return (m_width + kTileSide - 1) / kTileSide; }
    const std::vector<Tile>& tiles() const { return m_tiles; }
    void setTile(size_t index, Tile tile) { m_tiles[index] = std::move(tile); }

 private:
    size_t tileAt(int x, int y) const;
    int m_width = 0, m_height = 0;
    std::vector<Tile> m_tiles;
};
