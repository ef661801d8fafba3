// The scene that a program works on, and the start of the library.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoPtrTable;

class VOREL_API VoUniverse {
 public:
    /// Comes before everything else: until then wrappers stand for nothing and operations fail. The arguments have no
    /// effect. kAlreadyCreated when the library has been started.
    static VoStatusCode initialize(int coordinateSystem = 0, bool flag = false);
    static bool isInitialized();

    /// Belongs to the library: the curves in space that it has made of trim edges.
    static VoPtrTable* trimCurveTable;
};
