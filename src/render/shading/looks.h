// What the surface of an object looks like under its shaders, in its lights and surroundings: all prepared once, so that any number of
// threads can ask for the colour of a point.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "render/lights/lamps.h"
#include "render/lights/shadows.h"
#include "render/shading/surroundings.h"

struct AR_ObjectInfo;

struct AR_ShadedPoint {
    qxLinear::Point point{};              ///< in the world
    qxLinear::Vector normal{};            ///< of length 1, on the side that is seen
    qxLinear::Vector eye{};               ///< the way to the eye, of length 1
    double distance = 0;                  ///< to the eye
    float u = 0, v = 0;                   ///< of the surface, from 0 to 1
    float uWidth = 0, vWidth = 0;         ///< what of them the sample covers
    qxLinear::Vector alongU{}, alongV{};  ///< how the point moves with u and v
    double size = 0;                      ///< the length that the sample covers
    double curvatures[2] = {};            ///< of the surface, the smaller one first
    std::array<float, 2> toEven{};        ///< from u and v to those that grow evenly along the surface
};

using AR_Lamps = std::vector<std::shared_ptr<const AR_Lamp>>;
/// Those that are linked to the object, if one of them is on. Else all of the scene that don't shine on others alone.
AR_Lamps AR_lamps_for(const AR_ObjectInfo& object, const AR_EnvironmentInfo* environment,
                      const AR_Shadows& shadows = {});

class AR_Look {
 public:
    /// The surroundings and the lamps have to stay as long. Shaders can glow and be hidden themselves: pictures that the glow is laid
    /// over don't have them.
    AR_Look(const AR_ObjectInfo& object, const AR_Lamps& lamps, const AR_Surroundings& surroundings,
            bool hidesGlowSources = false);
    ~AR_Look();

    /// The alpha is how much of what lies behind is covered.
    AR_Rgba at(const AR_ShadedPoint& point, const AR_Rgba& behind = {}) const;

 private:
    class Layer;
    std::vector<std::unique_ptr<const Layer>> m_layers;  ///< from the lowest one up
    const AR_Surroundings& m_surroundings;
    bool m_isBare;  ///< without a shader
};
