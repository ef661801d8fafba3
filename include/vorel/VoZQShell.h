// Faces that are joined along their edges.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoZQShell final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoZQShell(VoZQShellImpl* implementation);
    /// An empty shell.
    explicit VoZQShell(int closed);
    ~VoZQShell() override;
    VoZQShell* copyWrapper() const override;

    /// As they were when the wrapper was made.
    int nFaces() const;
    VoFace* faceAtIndex(size_t index) const;
    bool hasFace() const;
    /// Makes the face the first one.
    void setFace(VoFace* face);
    /// A processed shell stays when the wrapper that owns it goes.
    bool isProcessed() const;
    void setIsProcessed();

    /// A copy, owned by the new wrapper.
    VoZQShell* shellCopy() const;
    /// Adds a face between two others, or at the end when both are null.
    VoFace* addFace(VoFace* next, VoFace* prev, VoZQSurface* surface, int flipNormal, int type);

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoZQShell& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoZQShellImpl> m_impl;
};
