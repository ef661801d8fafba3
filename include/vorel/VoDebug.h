// Looking into the library while it works.
#pragma once
#include "vorel/VoPrint.h"
#include "vorel/VoStatusCode.h"

class VoIterator;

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

    /// Takes the place of the function set before. Null, as at the start, drops the messages, but for
    /// what went wrong with files: that goes to the standard error stream.
    static VoStatusCode setErrorReportingFunction(ErrorReportingFunction function);

    // ---- The wrappers that the program holds: those of the current scene whose object is there, and all that are invalid. The
    // iterator may delete the wrapper it gets, and no other. `result` is what it answered last.

    static VoStatusCode applyIteratorToValid(VoIterator* iterator, int& result);
    static VoStatusCode applyIteratorToInvalid(VoIterator* iterator, int& result);
    /// An answer other than 0 ends it before the invalid ones.
    static VoStatusCode applyIteratorToAll(VoIterator* iterator, int& result);

    /// Deletes the invalid ones. The program mustn't use any of them again, nor have one that it didn't get from the library or
    /// make with `new`.
    static VoStatusCode cleanUpUniverse();

    /// A line for each wrapper: its address, its type, and its object's name.
    static VoStatusCode outputWrapperUsage(VoOutputType where);

    /// A place to stop at with a debugger.
    static void checkpoint();
};
