// Numbers in text files of other programs: as short as the value allows.
#pragma once

constexpr int kLongestNumber = 40;  ///< characters

/// Writes at most `digits` decimals (1 to 15), or a power of ten for the very small and the very large, and answers the end.
/// There is always a point. The exponent's letter is D, or E. The number has to be finite.
char* DT_formatNumber(char* out, double value, int digits, char exponent = 'D');

/// The shortest decimal that the number can have been: 0.1F is nearly 0.1, and was meant so.
double GM_float_to_double_round(float value);
