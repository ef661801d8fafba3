/*
 * Prints formatted text to stdout and stderr. A single destination becomes a mask of one bit, and
 * the mask's VoVprintf does the printing. The boxes ask nothing and return fixed answers.
 */
#include <cstdio>

#include "vorel/VoPrint.h"

void VoVprintf(VoOutputType where, const char* format, va_list arguments) {
    // Other values are dropped, as shifting by a negative or too large number is undefined.
    if (where >= kStandardOutput && where <= kPromptHistory) VoVprintf(1U << where, format, arguments);
}
void VoPrintf(VoOutputType where, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    VoVprintf(where, format, arguments);
    va_end(arguments);
}

void VoVprintf(unsigned outputMask, const char* format, va_list arguments) {
    constexpr unsigned kError = 1U << kStandardError;
    // All bits up to kPromptHistory except the error one. They share stdout, so a mask with
    // several of them still prints the text there once.
    constexpr unsigned kOutput = ((2U << kPromptHistory) - 1) & ~kError;
    if (!format) return;
    const auto print = [&](FILE* stream) {
        va_list own;  // each use takes the arguments up
        va_copy(own, arguments);
        std::vfprintf(stream, format, own);
        va_end(own);
    };
    if (outputMask & kOutput) print(stdout);
    if (outputMask & kError) print(stderr);
}
void VoPrintf(unsigned outputMask, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    VoVprintf(outputMask, format, arguments);
    va_end(arguments);
}

int VoConfirmBox(int, int, int, int*, const char*, const char*, ...) {
    return 1;
}
int VoPromptBox(VoConfirmType, const char*, VoAnswerType*, short, short) {
    return 0;
}
