// What the examples do when an operation doesn't answer kSuccess: say why, and end.
#pragma once
#include <vorel/VoStatusHandler.h>

#include <cstdio>
#include <cstdlib>

/// Every operation answers a status. Many errors also have a number and a text, which the status handler keeps: it is cleared
/// here after each success, so what it has is about this one.
inline void check(VoStatusCode status, const char* what) {
    if (status != kSuccess) {
        std::fprintf(stderr, "%s: status %d", what, status);
        if (const int error = VoStatusHandler::statusErrorNumber())
            std::fprintf(stderr, ", error %d: %s", error, VoStatusHandler::statusErrorString());
        std::fputc('\n', stderr);
        std::exit(1);
    }
    VoStatusHandler::clear();
}
