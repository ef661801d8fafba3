// Lines for whoever started the program, and questions to its user.
#pragma once
#include <cstdarg>

#include "vorel/export.h"

/// All but the standard error stream are the standard output here.
enum VoOutputType : int {
    kStandardOutput = 0,
    kStandardError = 1,
    kPromptLine = 2,
    kErrorWindow = 3,
    kPromptHistory = 4,
};

/// As printf does. Other types print nothing.
[[gnu::format(printf, 2, 3)]] VOREL_API void VoPrintf(VoOutputType where, const char* format, ...);
[[gnu::format(printf, 2, 0)]] VOREL_API void VoVprintf(VoOutputType where, const char* format,
                                                       va_list arguments);

/// To several at once: bit 0 stands for kStandardOutput, and so on. Each stream gets the text once.
[[gnu::format(printf, 2, 3)]] VOREL_API void VoPrintf(unsigned outputMask, const char* format, ...);
[[gnu::format(printf, 2, 0)]] VOREL_API void VoVprintf(unsigned outputMask, const char* format,
                                                       va_list arguments);

// There are no windows here, so nobody is asked and `answer` stays as it is.

enum VoConfirmType : int {};
enum VoAnswerType : int {};

/// Always 1.
VOREL_API int VoConfirmBox(int x, int y, int buttons, int* answer, const char* title, const char* text, ...);
/// Always 0.
VOREL_API int VoPromptBox(VoConfirmType type, const char* text, VoAnswerType* answer, short x, short y);
