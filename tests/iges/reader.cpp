#include "reader.h"

/// Open CASCADE keeps some memory to the end of the program. A search for leaks passes it by.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    return "leak:libTKernel";
}
