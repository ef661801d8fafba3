// A kernel curve: splines joined end to start, in space or (dimension 2) in the parameters of a surface.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoZQCurve final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoZQCurve(VoZQCurveImpl* implementation);
    /// A curve of one spline, which it takes over. The spline's wrapper goes on showing it.
    explicit VoZQCurve(VoSpline* spline);
    ~VoZQCurve() override;
    VoZQCurve* copyWrapper() const override;

    int dim() const;
    int form() const;  ///< 0 open, 1 closed, 2 periodic; -1 without splines
    int nbs() const;   ///< how many splines
    /// First and last parameter. 0, or -1 for a curve without splines.
    int domain(double* domain) const;
    /// The same number each time for the same curve, counted from 1.
    int ID() const;

    /// The whole curve as one spline over the same parameters. Null for a curve without splines.
    VoSpline* toSingleSpline() const;
    /// Moves the ends of the splines of a curve in a surface's parameters back into them, where they lie outside.
    void snapToSurfaceDomain(const VoZQSurface* surface);
    /// Appends a spline to a curve; with a null curve, makes one of it. The spline's wrapper is used up: it is deleted and
    /// the pointer cleared.
    static void MergeSplineToCurve(VoZQCurve*& curve, VoSpline** spline);

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoZQCurve& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoZQCurveImpl> m_impl;
};
