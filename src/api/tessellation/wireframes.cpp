/*
 * Answers each request for wireframes with a failure or a null pointer and stores nothing. The
 * arguments are not read, so counts and arrays that a caller passes in keep the values they had.
 */
#include "vorel/VoWireframeTessellator.h"

VoStatusCode VoWireframeTessellator::add(const VoDagNode*) {
    return kFailure;
}
VoStatusCode VoWireframeTessellator::tessellate() {
    return kFailure;
}
const float* VoWireframeTessellator::getTessellation(const VoDagNode*) const {
    return nullptr;
}
VoStatusCode VoWireframeTessellator::getTessellationCopy(const VoDagNode*, int*, float*,
                                                         const float* const) const {
    return kFailure;
}
VoStatusCode VoWireframeTessellator::getTessellationRef(const VoDagNode*, int*, float**) const {
    return kFailure;
}
VoStatusCode VoWireframeTessellator::getTessellationStats(const VoDagNode*, int&, int&) const {
    return kFailure;
}
