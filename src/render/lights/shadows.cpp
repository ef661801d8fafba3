/*
 * Draws the bodies, as triangles, into a square picture of distances for each light whose look
 * asks for shadows and whose lamp has a view. `AR_shadows_of` prepares each such lamp, takes its
 * view and gives it a `DepthPicture` of its own. `AR_see` turns a body into points and triangles
 * as that view sees them, and the private `draw` keeps the least distance at each pixel. The
 * finished picture is moved into the map under the light's address, so look it up with the same
 * light object.
 */
#include "render/lights/shadows.h"

#include <algorithm>
#include <cmath>

#include "render/lights/lamps.h"
#include "render/meshes/bodies.h"
#include "render/meshes/seen.h"
#include "shading/lights.h"
#include "shading/shader_entries.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// A picture of distances. A pixel's middle lies where its number says, the outermost ones on the picture's edge.
class DepthPicture {
 public:
    DepthPicture(const AR_View& view, int side) : m_view(view) {
        picture.side = side;
        picture.depths.assign(size_t(side) * size_t(side), float(view.farClip));
    }

    void draw(const AR_Body& body) {
        // What is seen from one side alone casts shadows from both.
        AR_Body whole = body;
        whole.sides = nullptr;
        AR_see(whole, m_view, m_seen);
        for (const qxGeom::Triangle& t : m_seen.triangles) {
            const auto at = [&](size_t i) { return Vector(m_seen.points[size_t(t[i])].data()); };
            draw({at(0), at(1), at(2)});
        }
    }

    AR_ShadowPicture picture;

 private:
    struct Stretch {
        int first, last;
    };
    // The pixels whose middles lie within the triangle's extent one way. With a side of 5, a
    // corner on the axis falls on pixel 2. The uneven clamps give a triangle beside the picture an
    // empty stretch: extents from -6 to -3 become first 0 and last -1. Corners need a negative z,
    // since it divides them.
    Stretch stretchOf(const std::array<Vector, 3>& corners, int way) const {
        const auto pixelOf = [&](const Vector& p) {
            return (p[way] / -p[2] / m_view.reach[way] + 1) / 2 * (picture.side - 1);
        };
        const auto [least, most] =
            std::minmax({pixelOf(corners[0]), pixelOf(corners[1]), pixelOf(corners[2])});
        return {int(std::ceil(std::clamp(least, 0.0, double(picture.side)))),
                int(std::floor(std::clamp(most, -1.0, picture.side - 1.0)))};
    }

    /// Rays through the pixels' middles: on which side of its three edges they pass tells which of them meet the triangle.
    void draw(const std::array<Vector, 3>& corners) {
        const std::array<Vector, 3> sides{cross(corners[0], corners[1]), cross(corners[1], corners[2]),
                                          cross(corners[2], corners[0])};
        const Vector up = cross(corners[1] - corners[0], corners[2] - corners[0]);
        // The sign tells which way round the triangle runs as the light sees it; multiplying by
        // `side` lets one test serve both ways.
        const double height = dot(up, corners[0]), side = height < 0 ? -1 : 1;
        if (height == 0) return;  // seen from its edge
        const Stretch rows = stretchOf(corners, 1), columns = stretchOf(corners, 0);
        for (int row = rows.first; row <= rows.last; ++row)
            for (int column = columns.first; column <= columns.last; ++column) {
                const auto placeOf = [&](int pixel, int way) {
                    return (2.0 * pixel / (picture.side - 1) - 1) * m_view.reach[way];
                };
                const Vector ray(placeOf(column, 0), placeOf(row, 1), -1);
                if (std::ranges::any_of(sides, [&](const Vector& s) { return side * dot(s, ray) < 0; }))
                    continue;
                float& nearest = picture.depths[size_t(row) * size_t(picture.side) + size_t(column)];
                // Stretches the ray to the triangle's plane, then takes its length, because
                // `SpotLamp` compares distances from the lamp and not depths along its axis. For a
                // plane 10 ahead and the ray (0.5, 0, -1) that is 10 * 1.118 = 11.18.
                const auto depth = static_cast<float>(height / dot(up, ray) * ray.length());
                if (depth < nearest) nearest = depth;
            }
    }

    const AR_View m_view;
    AR_Seen m_seen;
};

}  // namespace

AR_Shadows AR_shadows_of(std::span<const AR_Body> bodies) {
    AR_Shadows shadows;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) {
        const AR_LightInfo* light = each.light();
        if (!light || !light->look || !light->look->shadows) continue;
        const std::unique_ptr<const AR_Lamp> lamp = AR_prepare(*light, nullptr);
        const std::optional<AR_View> view = lamp ? lamp->view() : std::nullopt;
        if (!view) continue;
        // Pixels are placed by dividing by side - 1, so a side of 1 wouldn't do.
        DepthPicture depths(*view, std::clamp(light->look->spot.resolution, 2, 4096));
        for (const AR_Body& body : bodies) depths.draw(body);
        shadows[light] = std::make_shared<AR_ShadowPicture>(std::move(depths.picture));
    }
    return shadows;
}
