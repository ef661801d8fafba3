// A control vertex of a kernel spline.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoCNode final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoCNode(VoCNodeImpl* implementation);
    ~VoCNode() override;
    VoCNode* copyWrapper() const override;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoCNode& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoCNodeImpl> m_impl;
};
