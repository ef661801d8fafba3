// A spline as plain arrays, apart from the kernel's own.
#pragma once
#include <memory>

#include "vorel/VoZQExt.h"

class VOREL_API VoZQExt::VoCompactSpline {
 public:
    VoCompactSpline();
    /// A copy of the spline.
    explicit VoCompactSpline(const VoSpline* spline);
    /// Takes the implementation over.
    explicit VoCompactSpline(VoCompactSplineImpl* implementation);
    VoCompactSpline(VoCompactSpline&& other) noexcept;
    ~VoCompactSpline();

    /// Makes room; all numbers are 0.
    void initialize(int degree, int spans, int dimension, int form, bool rational);

    int deg() const;
    int dim() const;
    int dimh()
        const;  ///< doubles for each control vertex: one more than dim() for the weight of a rational spline
    int form() const;
    int span() const;
    bool rat() const;
    int getNumCVs() const;
    int getNumKnots() const;
    void getDomain(double& start, double& end) const;
    /// Of the control vertices; false without any.
    bool getBoundingBox(double* min, double* max) const;

    double& knot(int i);
    double* CV(int i);

    /// The arrays as a new spline, which its wrapper owns. Null when the numbers make none.
    VoSpline* toZQ() const;

 private:
    std::unique_ptr<VoCompactSplineImpl> m_impl;
};
