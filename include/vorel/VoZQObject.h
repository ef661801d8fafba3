// Any kernel object, to hand on.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoZQObject final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoZQObject(VoZQObjectImpl* implementation);
    /// Show what another wrapper stands for, as long as that is there.
    explicit VoZQObject(const VoZQCurve& curve);
    explicit VoZQObject(const VoSpline& spline);
    explicit VoZQObject(const VoZQSurface& surface);
    explicit VoZQObject(const VoFace& face);
    explicit VoZQObject(const VoZQShell& shell);
    ~VoZQObject() override;
    VoZQObject* copyWrapper() const override;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoZQObject& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoZQObjectImpl> m_impl;
};
