// Texts as lines of a certain width.
#pragma once
#include <functional>
#include <string_view>

/// Calls the function for one line after the other. Words are broken only where they are too long for any line. A line of the
/// text that doesn't fit runs on into the next one. False when the most lines there may be are reached; below 0 there is no
/// limit, and with 0 nothing happens.
bool DT_formatText(std::string_view text, int width, int mostLines,
                   const std::function<void(std::string_view line)>& use);
