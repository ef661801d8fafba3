// What spot lights see of the scene, for the shadows that they cast.
#pragma once
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

struct AR_Body;
struct AR_LightInfo;

struct AR_ShadowPicture {
    int side = 0;  ///< pixels each way
    /// How far from the light the nearest thing lies, row by row; a billion where there is none.
    std::vector<float> depths;
};
using AR_Shadows = std::unordered_map<const AR_LightInfo*, std::shared_ptr<const AR_ShadowPicture>>;

/// Of the current scene's lights that cast shadows. All objects are lit by the same ones: make them once.
AR_Shadows AR_shadows_of(std::span<const AR_Body> bodies);
