// A closed ring of edges around a face or a hole in it.
#pragma once
#include "vorel/VoZQWrapper.h"

class VOREL_API VoZQExt::VoBoundary final : public VoWrapper {
 public:
    /// Takes the implementation over.
    explicit VoBoundary(VoBoundaryImpl* implementation);
    ~VoBoundary() override;
    VoBoundary* copyWrapper() const override;

    /// As they were when the wrapper was made. Edges without a curve in space, on either side, don't count.
    int nTEdges() const;
    VoTEdge* tedgeAtIndex(size_t index) const;
    bool hasTE0() const;
    /// Makes the edge the first one.
    void setTE0(VoTEdge* edge);
    /// Notes on every edge whether its curve runs without turning back. 0, or -1 for an error.
    int set_bnd_mono(int* error);
    /// Moves the curves in the surface's parameters.
    void translateTEdges(double* vector);
    /// Adds an edge between two others, or at the end when both are null. It takes both curves over; they and the twin may
    /// be null.
    VoTEdge* addTEdge(VoTEdge* next, VoTEdge* prev, VoZQCurve* edge, double tolerance3d, int reversed,
                      int continuity, int monotone, VoZQCurve* parameterEdge, double tolerance2d,
                      VoTEdge* twin);

    /// By the address of the kernel object, for sets and maps.
    bool operator<(const VoBoundary& other) const;

 private:
    friend struct VoZQExt::Kernel;
    std::unique_ptr<VoBoundaryImpl> m_impl;
};
