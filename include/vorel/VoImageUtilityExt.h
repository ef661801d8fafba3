// What can be done with the pixels of a picture.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoImageUtilityExt {
 public:
    /// Null: the library has no windows.
    static unsigned char* CurrentWindowGrab(int width, int height);
    /// Pixels have four bytes. `scaled` is new, for the caller to free with `operator delete`. kFailure, with nothing changed,
    /// for a factor that is no positive number or makes the picture too large (2^28 pixels).
    static VoStatusCode ScaleImage(void*& data, int width, int height, void*& scaled, int& scaledWidth,
                                   int& scaledHeight, float scale);
};
