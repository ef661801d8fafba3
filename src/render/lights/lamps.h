// Lights as they shine. `AR_prepare` makes a copy that holds all it takes to tell what arrives at a place. Nothing of it changes
// any more, so that any number of threads can ask at once, whatever becomes of the light.
#pragma once
#include <array>
#include <functional>
#include <memory>
#include <optional>

#include "base/linear/points.h"

struct AR_EnvironmentInfo;
struct AR_LightInfo;
struct AR_ShadowPicture;
struct AR_View;

/// What is lit, in the world.
struct AR_LitPlace {
    qxLinear::Point point{};
    qxLinear::Vector normal{};  ///< of length 1, or 0 for what faces every light
    qxLinear::Vector eye{};     ///< the way to the eye, of length 1; highlights of long lights go by it
    double translucence = 0;    ///< how deep light goes in; if it does, that from behind counts as well
};

/// What arrives there of one light.
struct AR_Shine {
    enum class Kind : uint8_t {
        None,
        Ambient,  ///< the same from everywhere
        Behind,   ///< it comes from behind a translucent surface
        Direct
    };
    Kind kind = Kind::None;
    bool hasHighlight = false;
    std::array<float, 3> color{};  ///< 255 for a white light of intensity 1
    float diffuse = 0;             ///< the share of it that a dull surface gets, by how it is turned
    float cosine = 0;              ///< between the normal and the way to the light
    qxLinear::Vector way{};  ///< to the light, or to the place on it that is reflected; of length 1, or 0

    explicit operator bool() const { return kind != Kind::None; }
};

/// For surfaces that show nothing but shadows.
struct AR_Caught {
    std::array<float, 3> whole{};  ///< the lamp's light, wherever the place lies; 0 for lamps without shadows
    std::array<float, 3> left{};   ///< what of it isn't shadowed there
};

/// Light, or a particle, that leaves a light somewhere.
struct AR_Beam {
    qxLinear::Point from{};
    qxLinear::Vector way{};  ///< of length 1, but for lights whose map of speeds says otherwise
    float strength = 1;
    float u = 0, v = 0;  ///< where it is on maps of what the light gives off
};
/// Numbers from 0 up to 1, each as likely as another.
using AR_Random = std::function<double()>;

class AR_Lamp {
 public:
    virtual ~AR_Lamp() = default;
    virtual AR_Shine shine(const AR_LitPlace& place) const = 0;
    virtual AR_Caught caught(const AR_LitPlace&) const { return {}; }
    /// As a camera in the light's place would look. Nothing for lights that shine all around, or from all over an area.
    virtual std::optional<AR_View> view() const;
    /// Evenly spread over the light.
    virtual AR_Beam beam(const AR_Random& random) const = 0;
};

/// Null for a light that is switched off or hidden. Shadows are what `AR_shadows_of` has for it (`shadows.h`).
std::unique_ptr<const AR_Lamp> AR_prepare(const AR_LightInfo& light, const AR_EnvironmentInfo* environment,
                                          std::shared_ptr<const AR_ShadowPicture> shadows = nullptr);
/// For lights that push what they reach, also when they are switched off. Null for hidden ones.
std::unique_ptr<const AR_Lamp> AR_prepare_force(const AR_LightInfo& light,
                                                const AR_EnvironmentInfo* environment,
                                                std::shared_ptr<const AR_ShadowPicture> shadows = nullptr);

/// What lights give off, by the maps of their emission: how much, how fast, and how long hair is.
class AR_Emitter {
 public:
    explicit AR_Emitter(const AR_LightInfo& light);
    ~AR_Emitter();
    /// Nothing where the map lets it stay away, and of a light that is switched off.
    std::optional<AR_Beam> draw(const AR_Random& random) const;

 private:
    struct Maps;
    std::unique_ptr<const AR_Lamp> m_lamp;
    std::unique_ptr<const Maps> m_maps;
};
