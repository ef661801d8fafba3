// Texts on canvases: kept, edited and stored. The library has no fonts, so they aren't painted.
#pragma once
#include <array>
#include <cstdint>
#include <string>

#include "base/fields.h"

struct SID_Text {
    std::string text;                 ///< UTF-8; lines end with a line feed
    float x = 0, y = 0;               ///< in pixels of the canvas
    std::array<uint32_t, 4> layer{};  ///< the identifier of the layer that it lies on
    // For programs that paint it
    std::string font = {}, style = {};
    std::array<int32_t, 6> numbers{};
    std::array<bool, 2> marks{};
};

template <class Io>
void fields(Io& io, SID_Text& t) {
    io("text", t.text);
    io("x", t.x);
    io("y", t.y);
    io("layer", t.layer);
    io("font", t.font);
    io("style", t.style);
    io("numbers", t.numbers);
    io("marks", t.marks);
}

/// The caret is the number of the character left of it, from 0; -1 stands before the first one.
inline constexpr int32_t SID_TEXT_END = -2;  ///< wherever the end is

enum SID_Key : uint32_t { SID_BACKSPACE = 8, SID_DELETE = 127 };
/// Takes away the character left of the caret, or adds one behind it; the caret follows. The delete key counts where `deletes` says so.
void SID_type(SID_Text& text, uint32_t key, int32_t& caret, bool deletes = true);
