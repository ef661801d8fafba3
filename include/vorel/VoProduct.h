// What the program runs on, as its "About" window shows it.
#pragma once
#include "vorel/export.h"

class VOREL_API VoProduct {
 public:
    static const char* productName();
    static const char* versionNumber();
    /// The version with its build in brackets.
    static const char* productVersion();
};
