// Textures as they are rendered. `AR_prepare` makes a copy that holds all it takes to answer: tables, places, pictures. Nothing
// of it changes any more, so that any number of threads can ask at once, whatever becomes of the texture.
//
// Whoever asks tells how much of the surface, of space or of the surroundings a sample covers. No texture knows of a camera: what
// it takes of one stands in the spot.
#pragma once
#include <memory>
#include <string_view>

#include "base/linear/points.h"
#include "render/textures/colors.h"

struct AR_TextureInfo;
struct AR_TextureType;

/// What textures go by that don't lie on the surface's parameters. What isn't known stays as it is.
struct AR_Spot {
    qxLinear::Point point{};       ///< in the world
    qxLinear::Vector normal{};     ///< of length 1
    qxLinear::Vector direction{};  ///< in which one looks at surroundings: at a surface, the mirrored ray's
    double size = 0;               ///< the length that the sample covers in space
    double angle = 0;              ///< what it covers of the surroundings, in radians
    double facing = 1;             ///< the cosine between the normal and the way to the eye
    double curvatures[2] = {};     ///< of the surface, the smaller one first
    qxLinear::Vector eye{1, 1,
                         1};  ///< where one looks from: seen from the world's origin, its direction counts
    std::array<float, 2> toEven{};  ///< from the surface's parameters to those that grow evenly along it
};

class AR_PreparedTexture {
 public:
    virtual ~AR_PreparedTexture() = default;
    /// The colour at a place of the surface. The widths are how much of its parameters the sample covers. `under` is what lies
    /// below: it shows where the texture has nothing, or lets it through. Parameters are the surface's own, from 0 to 1: textures
    /// with `chordLength` go by `toEven`.
    virtual AR_Rgba at(float u, float v, float uWidth, float vWidth, const AR_Spot& spot,
                       AR_Rgba under = {}) const = 0;
};

/// Null for a texture that is switched off: the value that it stands in for counts. With an object's name, file textures have
/// the image that is meant for that object.
std::shared_ptr<const AR_PreparedTexture> AR_prepare(const AR_TextureInfo& texture,
                                                     std::string_view object = {});

/// What a surface has for its parameters where a "Projection" texture lays them: u and v in the place of red and green. Null for
/// textures of other kinds.
std::shared_ptr<const AR_PreparedTexture> AR_prepare_parameters(const AR_TextureInfo& projection);

/// A value of a shader, a light or a texture, and the texture that stands in for it. A number is the colour's alpha.
struct AR_PreparedMap {
    AR_PreparedMap() = default;
    explicit AR_PreparedMap(const AR_TextureType& map, std::string_view object = {});

    AR_Rgba at(float u, float v, float uWidth, float vWidth, const AR_Spot& spot) const {
        return texture ? texture->at(u, v, uWidth, vWidth, spot, value) : value;
    }

    AR_Rgba value{};
    std::shared_ptr<const AR_PreparedTexture> texture;  ///< null for a plain value
};
