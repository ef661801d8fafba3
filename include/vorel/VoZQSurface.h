// A kernel surface.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoZQSurface final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoZQSurface(VoZQSurfaceImpl* implementation);
    ~VoZQSurface() override;
    VoZQSurface* copyWrapper() const override;

    int formu() const;  ///< 0 open, 1 closed, 2 periodic
    int formv() const;
    /// u min, v min, u max, v max. 0, or -1 when there are none.
    int domain(double* domain) const;
    /// The same number each time for the same surface, counted from 1.
    int ID() const;
    /// Finds out the surface's forms and poles again when its geometry has other forms than the compact one says.
    void checkForm(const VoCompactSurface* compact);

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoZQSurface& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoZQSurfaceImpl> m_impl;
};
