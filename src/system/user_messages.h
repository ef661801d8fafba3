// What the library has to say to the user: prompts, progress, warnings and failures, as printf-style lines. They go to
// the function that the program has set, and nowhere without one.
#pragma once

[[gnu::format(printf, 1, 2)]] void api_prompt_printf(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void api_error_printf(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void api_warning_printf(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void api_status_printf(const char* format,
                                                     ...);  ///< while something is at work
[[gnu::format(printf, 2, 3)]] void api_typed_printf(int kind, const char* format, ...);
/// A text that is ready, percent signs included.
void api_message_puts(const char* text);
/// Whether anybody hears them. What users must know goes to the log otherwise (base/report.h).
bool api_has_listener();

/// Gets the format as it stands, and behind it the address of the list (a va_list*) of what belongs into it.
using api_MessageFunction = void (*)(const char* format, ...);
/// Null switches the messages off.
void api_set_message_function(api_MessageFunction function);
