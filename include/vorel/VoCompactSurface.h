// A surface as plain arrays, apart from the kernel's own.
#pragma once
#include <memory>

#include "vorel/VoZQExt.h"

class VOREL_API VoZQExt::VoCompactSurface {
 public:
    VoCompactSurface();
    /// A copy of the surface.
    explicit VoCompactSurface(const VoZQSurface* surface);
    /// Takes the implementation over.
    explicit VoCompactSurface(VoCompactSurfaceImpl* implementation);
    /// Both have the same arrays from then on.
    VoCompactSurface(const VoCompactSurface& other);
    ~VoCompactSurface();

    /// Makes room; all numbers are 0.
    void initialize(int degreeU, int degreeV, int spansU, int spansV, int dimension, int formU, int formV,
                    bool rational);

    int degu() const;
    int degv() const;
    int dim() const;
    int dimh()
        const;  ///< doubles for each control vertex: one more than dim() for the weight of a rational surface
    int formu() const;
    int formv() const;
    int spanu() const;
    int spanv() const;
    bool rat() const;
    int getNumUCVs() const;
    int getNumVCVs() const;
    int getNumUKnots() const;
    int getNumVKnots() const;
    void getUDomain(double& start, double& end) const;
    void getVDomain(double& start, double& end) const;

    double& knotU(int i);
    double& knotV(int i);
    double* CV(int i, int j);

    /// The arrays as a new surface, which its wrapper owns. Null when the numbers make none.
    VoZQSurface* toZQ() const;

 private:
    std::shared_ptr<VoCompactSurfaceImpl> m_impl;
};
