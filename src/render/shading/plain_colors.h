// What pictures can show of objects in place of their looks: no lights, no layers.
#pragma once
#include "base/linear/points.h"
#include "render/textures/colors.h"

struct AR_ObjectInfo;

/// The way that a surface looks, as red, green and blue for x, y and z. What leads back along an axis counts as much, or is dark.
AR_Rgba AR_normal_color(const qxLinear::Vector& normal, bool countsBackward);
/// That of the topmost shader, whatever textures it has.
AR_Rgba AR_plain_color(const AR_ObjectInfo& object);
