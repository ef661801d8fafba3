// What a "Projection" texture does to a surface's parameters, as a picture for users.
#pragma once
#include <memory>

#include "render/textures/prepared.h"

/// The hue tells the way that it moves them, and the brightness how far: black where they stay, full for the whole surface. Null for
/// textures of other kinds.
std::shared_ptr<const AR_PreparedTexture> AR_prepare_projection_moves(const AR_TextureInfo& projection);
