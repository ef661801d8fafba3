// Any kernel object, to hand on.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoZQObject final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoZQObject(VoZQObjectImpl* implementation);
    ~VoZQObject() override;
    VoZQObject* copyWrapper() const override;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoZQObject& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoZQObjectImpl> m_impl;
};
