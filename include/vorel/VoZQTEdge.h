// A piece of a face's boundary: a curve in the parameters of its surface, and its twin on the face beside it.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoTEdge final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoTEdge(VoTEdgeImpl* implementation);
    ~VoTEdge() override;
    VoTEdge* copyWrapper() const override;

    /// The curve in space runs against the one in the parameters.
    int revedge() const;

    // VoZQCurve::ID and VoZQSurface::ID of what belongs to the edge and to its twin; 0 when it isn't there
    int pedgeID() const;
    int twinPedgeID() const;
    int ownerOwnerSurfaceID() const;
    int twinOwnerOwnerSurfaceID() const;

    /// The curve in the surface's parameters as one spline. Null when there is none.
    VoSpline* pedgeToSingleSpline() const;
    VoSpline* twinPedgeToSingleSpline() const;

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoTEdge& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoTEdgeImpl> m_impl;
};
