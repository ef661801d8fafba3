// What tools that make surfaces from curves tell their users: numbered texts, and the last one of the process.
//
// Engines hand their message on with their result, as they run on several cores. The tool that called them makes it the last one,
// prints it and clears it.
#pragma once
#include <cstdint>

struct ConstructionMessage {
    enum Kind : uint32_t { None, Warning, Error };
    Kind kind = None;
    uint32_t number = 0;
};
/// Empty for numbers without a text. Some have slots for others.
const char* MO_construction_text(uint32_t number);

void status_clear();
void status_set_warning(uint32_t number);
void status_set_message(uint32_t number);  ///< an error: nothing was made
ConstructionMessage status_get();

using ConstructionPrinter = void (*)(const char* format, ...);
/// The last one, with another one's text before it; 0 for none. It isn't cleared.
void status_print(uint32_t before, ConstructionPrinter print);
