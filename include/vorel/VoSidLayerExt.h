// What programs with windows to paint in add to canvases. The library has no such windows: nothing here does anything.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

/// Keeps a copy of its name.
class VOREL_API VoNamedLayerExt {
 public:
    VoNamedLayerExt(const VoNamedLayerExt& other);
    VoNamedLayerExt& operator=(const VoNamedLayerExt& other);
    ~VoNamedLayerExt();
    const char* name() const { return m_name; }

 protected:
    VoNamedLayerExt(const char* name, const char* nameForNull);

 private:
    char* m_name;
};

class VoImageLayerExt : public VoNamedLayerExt {
 public:
    explicit VoImageLayerExt(const char* name) : VoNamedLayerExt(name, "No-layer-name") {}
};
class VoGlobalSelectionLayerExt : public VoNamedLayerExt {
 public:
    explicit VoGlobalSelectionLayerExt(const char* name) : VoNamedLayerExt(name, "No-selection-layer-name") {}
};
class VoStencilLayerExt {};

class VOREL_API VoSidLayerExt {
 public:
    // kFailure
    static VoStatusCode addImageLayer(VoImageLayerExt* layer, bool on);
    static VoStatusCode importToGlobalSelectionLayer(VoGlobalSelectionLayerExt* layer, bool on);
    static VoStatusCode setBackgroundColour(float red, float green, float blue, float opacity);
    static VoStatusCode initializeImagePlane(unsigned short width, unsigned short height, bool& done);
    // -1
    static int imagePlaneWidth();
    static int imagePlaneHeight();
};
