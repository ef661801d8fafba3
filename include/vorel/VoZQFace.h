// A trimmed face: a surface, an outer boundary, and the boundaries of its holes.
#pragma once
#include "vorel/VoZQWrapper.h"

class VoSurfaceNode;

class VOREL_API VoZQExt::VoFace final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoFace(VoFaceImpl* implementation);
    ~VoFace() override;
    VoFace* copyWrapper() const override;

    // As they were when the wrapper was made: the faces from this one on round its shell, and the boundaries, the outer one
    // first
    int nFaces() const;
    VoFace* faceAtIndex(size_t index) const;
    int nLoops() const;
    VoBoundary* loopAtIndex(size_t index) const;

    bool hasSurface() const;
    VoZQSurface* srf() const;  ///< null without one
    bool hasOb() const;
    /// Makes the boundary the outer one.
    void setOb(VoBoundary* boundary);
    int flipnorm() const;
    int ftype() const;

    /// Adds a boundary between two others, or at the end when both are null.
    VoBoundary* addBoundary(VoBoundary* next, VoBoundary* prev, int type);
    /// Takes the face out of its shell. This wrapper owns it from then on.
    void delink();

    /// False where the face is its whole surface: it has no boundary, or one that runs along the sides of the surface's
    /// parameters within the tolerance.
    bool needToTrimSurface(double tolerance) const;
    /// New nodes of the scene, with a copy of the face or of its whole surface. Null without a surface or a scene. The last argument
    /// has no effect.
    VoSurfaceNode* createSurfaceNode(const char* name, bool keep = true) const;
    VoSurfaceNode* createSurfaceSurfaceNode(const char* name) const;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoFace& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoFaceImpl> m_impl;
};
