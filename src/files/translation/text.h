// Texts that files of other programs begin with.
#pragma once
#include <functional>
#include <string>
#include <string_view>

/// Calls the function for one line after the other. Words are broken only where they are too long for any line. A line of the
/// text that doesn't fit runs on into the next one. False when the most lines there may be are reached; below 0 there is no
/// limit, and with 0 nothing happens.
bool DT_formatText(std::string_view text, int width, int mostLines,
                   const std::function<void(std::string_view line)>& use);

std::string DT_productVersionString();  ///< "Product V1.0"
// The local time as "Wed Dec 23 06:47:05 2026", and the date as day, month and year, which has two digits or four.
std::string DT_timeString();
std::string DT_dateStamp(bool withCentury);
