// The radius or the diameter of a curve at one of its places.
#pragma once
#include "vorel/VoLocator.h"

class VOREL_API VoRadialLocator : public VoLocator {
 public:
    /// Stands for nothing yet.
    VoRadialLocator();
    ~VoRadialLocator() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Parameters beyond the curve's ends mean the nearer one. kNotAttached for a curve without a node, kFailure where it doesn't
    /// bend.
    VoStatusCode create(const VoCurve* curve, double t);
    VoStatusCode create(const VoCurveOnSurface* curve, double t);
    /// For a circle; when it is one no more, the radius is shown.
    VoStatusCode diameterCreate(const VoCurve* curve, double t);

    /// A VoCurveNode or a VoCurveOnSurface.
    VoObject* attachedTo() const;
    VoStatusCode center(double& x, double& y, double& z) const;
    /// 999999999 for a straight line.
    VoStatusCode radius(double& radius) const;
    VoStatusCode parameter(double& t) const;
    VoStatusCode setParameter(double t);
    VoStatusCode offset(double& offset) const;  ///< of the text from the curve
    VoStatusCode setOffset(double offset);
    VoStatusCode leftJustify(bool& on) const;
    VoStatusCode setLeftJustify(bool on);
};
