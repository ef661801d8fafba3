// Fields of other items, as expressions name them: "curve1:X_Translate", "curve1.u3:X_Position", or from where the expression
// itself is: ".:Y_Scale" its own item, "..:Y_Scale" the one above, "\:Y_Scale" the topmost.
#pragma once
#include <string>

#include "animation/items.h"

struct AN_Param {
    static constexpr int kAbsolute = -1;
    static constexpr int kTopmost = -2;

    AI_Item item;  ///< where a relative one starts from
    int32_t field = 0;
    int level = kAbsolute;  ///< or how many levels above the item
};

/// The numbers that programs get for texts that name nothing.
enum class AN_ParamStatus : uint32_t {
    Found = 0,
    NoItem = 2,
    ShaderName = 3,
    NoVertex = 4,
    NoField = 5,
    NoContext = 6,
};

/// `context` is the item that the text belongs to.
AN_ParamStatus AN_param_from_string(const std::string& text, const AI_Item& context, AN_Param& param);
/// The item that it stands for now.
AI_Item AN_param_resolve(const AN_Param& param);
/// 0 where there is no such item any more.
double AN_param_get_value(const AN_Param& param);

/// Relative ones as they were written, or all by their names.
std::string AN_param_text(const AN_Param& param, bool relative);
