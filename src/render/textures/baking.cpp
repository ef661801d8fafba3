/*
 * Paints a shader's solid textures onto the ground of one object, writes them as images and maps
 * file textures in their place. AR_bake_solid_textures() goes through the shader's parameters and
 * has a Painting sample each solid one; pixels that lie nowhere are then filled from coloured ones
 * close by. The shader is changed only after every image has been written, so a failed write
 * leaves its mappings alone.
 */
#include "render/textures/baking.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/os/tasks.h"
#include "render/textures/ground.h"
#include "render/textures/hardware.h"
#include "render/textures/pictures.h"
#include "scene/node.h"
#include "shading/parameters.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"

namespace {

/// What a texture shows on the ground, the highest row first. Nothing for pixels that lie nowhere.
class Painting {
 public:
    // Map and ground are kept as references and have to outlive the painting.
    Painting(const AR_PreparedMap& map, bool isNumber, const AR_Ground& ground, int size, bool smooth)
        : m_map(map), m_isNumber(isNumber), m_ground(ground), m_size(size), m_smooth(smooth) {}

    std::vector<uint32_t> paint() {
        m_pixels.assign(size_t(m_size) * size_t(m_size), kNothing);
        // Each task writes to its own row alone, so no lock is needed. Image rows count from the
        // top but the ground's from the bottom: with a size of 256, image row 0 is ground row 255.
        qxUtil::parallelFor(size_t(m_size), 1, [&](size_t row) {
            for (int column = 0; column < m_size; ++column)
                m_pixels[row * size_t(m_size) + size_t(column)] = pixelAt(column, m_size - 1 - int(row));
        });
        // Reads across rows, so it has to wait until all of them are painted.
        spread();
        return std::move(m_pixels);
    }

 private:
    static constexpr uint32_t kNothing = 0;  // pixels have a fourth byte that isn't 0

    uint32_t pixelAt(int column, int row) const {
        static constexpr double kWhole[][2] = {{0, 0}};
        static constexpr double kQuarters[][2] = {{-0.25, -0.25}, {0.25, -0.25}, {-0.25, 0.25}, {0.25, 0.25}};
        const std::span<const double[2]> places =
            m_smooth ? std::span(kQuarters) : std::span<const double[2]>(kWhole);
        AR_Rgba sum{};
        const auto pixels = static_cast<float>(m_size);
        for (const auto& [right, up] : places) {
            AR_Spot spot;
            // If even one of the four places lies nowhere, the whole pixel counts as empty and is
            // left to spread().
            if (!m_ground.spotOf(column, row, right, up, spot)) return kNothing;
            spot.direction = spot.normal;
            if (m_smooth) spot.size /= 2;
            // Each of the four samples covers half a pixel in both directions, in step with the
            // halved size above.
            const float width = (m_smooth ? 0.5F : 1) / pixels;
            const AR_Rgba color = m_map.at((float(column) + 0.5F + float(right)) / pixels,
                                           (float(row) + 0.5F + float(up)) / pixels, width, width, spot);
            for (size_t i = 0; i < 4; ++i) sum[i] += color[i] / float(places.size());
        }
        // Images without alpha have their brightness for it, and that is all that counts of a number.
        if (m_isNumber) sum = AR_grey(sum[3]);
        constexpr uint32_t kOpaque = 0xFF000000;
        // The full fourth byte also keeps a black pixel from being taken for kNothing.
        return AR_pixel_of(sum) | kOpaque;
    }

    /// Pixels that lie nowhere get the nearest colour: blurred reads reach them.
    void spread() {
        // Stands for a way not found yet. Its squares add up to 2^29, which an int still holds.
        // Real offsets have to stay below it, as they do for images up to 16384 pixels wide.
        constexpr int kFar = 1 << 14;
        struct Way {
            int x = kFar, y = kFar;
            int length() const { return x * x + y * y; }
        };
        const auto size = size_t(m_size);
        std::vector<Way> ways(m_pixels.size());
        for (size_t i = 0; i < ways.size(); ++i)
            if (m_pixels[i] != kNothing) ways[i] = {0, 0};
        // Each pixel learns from its neighbours where the nearest colour is: from those before it, then from those behind.
        const auto learn = [&](size_t row, size_t column, int x, int y) {
            // A step of -1 from 0 wraps round to a huge number, so the one comparison with `size`
            // catches both borders.
            const size_t otherRow = row + size_t(y), otherColumn = column + size_t(x);
            if (otherRow >= size || otherColumn >= size) return;
            const Way& other = ways[otherRow * size + otherColumn];
            if (other.x >= kFar) return;
            const Way longer{other.x + x, other.y + y};
            Way& own = ways[row * size + column];
            if (longer.length() < own.length()) own = longer;
        };
        for (size_t row = 0; row < size; ++row) {
            for (size_t column = 0; column < size; ++column)
                for (const auto& [x, y] : {std::pair(-1, 0), {-1, -1}, {0, -1}, {1, -1}})
                    learn(row, column, x, y);
            // Colours to the right in the same row are reached only by this sweep back.
            for (size_t column = size; column-- > 0;) learn(row, column, 1, 0);
        }
        for (size_t row = size; row-- > 0;) {
            for (size_t column = size; column-- > 0;)
                for (const auto& [x, y] : {std::pair(1, 0), {1, 1}, {0, 1}, {-1, 1}})
                    learn(row, column, x, y);
            for (size_t column = 0; column < size; ++column) learn(row, column, -1, 0);
        }
        for (size_t row = 0; row < size; ++row)
            for (size_t column = 0; column < size; ++column) {
                const Way& way = ways[row * size + column];
                // A way ends at a pixel that was painted itself and is never overwritten here, so
                // the copies can be made in place and in any order. If nothing was painted, all
                // ways stay unknown and the image stays empty.
                if (way.length() > 0 && way.x < kFar)
                    m_pixels[row * size + column] =
                        m_pixels[(row + size_t(way.y)) * size + column + size_t(way.x)];
            }
    }

    const AR_PreparedMap& m_map;
    bool m_isNumber;
    const AR_Ground& m_ground;
    int m_size;
    bool m_smooth;
    std::vector<uint32_t> m_pixels;
};

bool isSolid(const AR_TextureType* map) {
    const AR_TextureInfo* texture = map ? map->texture.get() : nullptr;
    return texture && texture->active && texture->kind().form == AR_TextureForm::Solid;
}

}  // namespace

bool AR_bake_solid_textures(AR_ShaderInfo* shader, Dag_node* node, int resolution, bool smooth,
                            const char* fileName) {
    const std::unique_ptr<const AR_Ground> ground = AR_ground(node, resolution);
    if (!ground || !shader->entry) return false;
    struct Image {
        const char* keyword;
        std::string path;
    };
    std::vector<Image> images;
    for (const AR_Parameter& parameter : Ir_parameters(shader->entry, true)) {
        // Also skips parameters without a map, which makes the dereference below possible.
        if (!isSolid(parameter.map())) continue;
        const AR_PreparedMap map(*parameter.map());
        // A parameter of one number is painted as grey from the alpha.
        const std::vector<uint32_t> pixels =
            Painting(map, parameter.type->numbers == 1, *ground, resolution, smooth).paint();
        images.push_back({parameter.about.name, localPath(fileName) + '_' + parameter.about.name});
        if (!writeImageFile(images.back().path, resolution, resolution,
                            reinterpret_cast<const unsigned char*>(pixels.data()), true))
            return false;
    }
    for (const Image& image : images) {
        AR_picture_written(image.path);
        auto* texture = Ir_CreateTexture("file");
        texture->uWrap = texture->vWrap = false;
        texture->blurMultiplier = 0.2F;  // its pixels are blurred already
        auto& file = *texture->data.as<AR_FileTexture>();
        file.image = image.path;
        file.objectImages.put(node->name, image.path);
        Ir_map_texture(shader->entry, image.keyword, texture);
    }
    // Also reached if the shader has no solid textures; nothing was changed then.
    return true;
}
