/*
 * Holds the named layers' base class, which owns a private copy of its name, and the layer calls
 * of VoSidLayerExt, which answer kFailure, or -1 for a size.
 */
#include <cstdlib>
#include <cstring>
#include <utility>

#include "vorel/VoSidLayerExt.h"

VoNamedLayerExt::VoNamedLayerExt(const char* name, const char* nameForNull)
    : m_name(strdup(name ? name : nameForNull)) {}
VoNamedLayerExt::VoNamedLayerExt(const VoNamedLayerExt& other) : m_name(strdup(other.m_name)) {}
VoNamedLayerExt& VoNamedLayerExt::operator=(const VoNamedLayerExt& other) {
    // The new copy is made before the old name is freed.
    if (this != &other) std::free(std::exchange(m_name, strdup(other.m_name)));
    return *this;
}
VoNamedLayerExt::~VoNamedLayerExt() {
    std::free(m_name);
}

VoStatusCode VoSidLayerExt::addImageLayer(VoImageLayerExt*, bool) {
    return kFailure;
}
VoStatusCode VoSidLayerExt::importToGlobalSelectionLayer(VoGlobalSelectionLayerExt*, bool) {
    return kFailure;
}
VoStatusCode VoSidLayerExt::setBackgroundColour(float, float, float, float) {
    return kFailure;
}
VoStatusCode VoSidLayerExt::initializeImagePlane(unsigned short, unsigned short, bool&) {
    return kFailure;
}
int VoSidLayerExt::imagePlaneWidth() {
    return -1;
}
int VoSidLayerExt::imagePlaneHeight() {
    return -1;
}
