// Keeps a tolerance for wireframes. It makes none: every other operation answers kFailure or null and leaves its arguments
// as they are. What can be had are triangles, from VoSurfaceTessellator.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoDagNode;

class VOREL_API VoWireframeTessellator {
 public:
    double getTolerance() const { return m_tolerance; }
    void setTolerance(double tolerance) { m_tolerance = tolerance; }

    VoStatusCode add(const VoDagNode* node);
    VoStatusCode tessellate();
    const float* getTessellation(const VoDagNode* node) const;
    VoStatusCode getTessellationCopy(const VoDagNode* node, int* count, float* points,
                                     const float* const matrix) const;
    VoStatusCode getTessellationRef(const VoDagNode* node, int* count, float** points) const;
    VoStatusCode getTessellationStats(const VoDagNode* node, int& lines, int& points) const;

 private:
    double m_tolerance = 0.01;
};
