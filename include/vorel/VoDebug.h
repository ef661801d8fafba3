// Looking into the library while it works.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoDebug {
 public:
    /// Gets the library's messages to the user: the format, and behind it the address of the list of arguments.
    ///
    ///     void print(const char* format, ...) {
    ///         va_list own;
    ///         va_start(own, format);
    ///         std::vprintf(format, *va_arg(own, va_list*));
    ///         va_end(own);
    ///     }
    using ErrorReportingFunction = void (*)(const char* format, ...);

    /// Takes the place of the function set before. Null, as at the start, drops the messages.
    static VoStatusCode setErrorReportingFunction(ErrorReportingFunction function);
};
