// One kernel spline.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoSpline final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoSpline(VoSplineImpl* implementation);
    ~VoSpline() override;
    VoSpline* copyWrapper() const override;

    int dim() const;
    int m() const;     ///< degree
    int n() const;     ///< spans
    int form() const;  ///< 0 open, 1 closed, 2 periodic
    /// Writes the form down; the spline itself stays as it is.
    void setform(int form);
    /// It isn't joined to others in a curve.
    bool isSingle() const;
    /// First and last parameter. 0, or -1 when there are none.
    int domain(double* domain) const;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoSpline& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoSplineImpl> m_impl;
};
