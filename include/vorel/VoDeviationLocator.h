// How far a place on one curve is from another curve.
#pragma once
#include "vorel/VoLocator.h"

class VOREL_API VoDeviationLocator : public VoLocator {
 public:
    /// Stands for nothing yet.
    VoDeviationLocator();
    ~VoDeviationLocator() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Parameters beyond the ends of the first curve mean the nearer one. kNotAttached for curves without a node, kFailure for
    /// those of a single vertex.
    VoStatusCode create(const VoCurve* first, const VoCurve* target, double t);
    VoStatusCode create(const VoCurveOnSurface* first, const VoCurveOnSurface* target, double t);
    VoStatusCode create(const VoCurveOnSurface* first, const VoCurve* target, double t);

    /// Each a VoCurveNode or a VoCurveOnSurface.
    VoStatusCode attachedTo(VoObject*& first, VoObject*& target) const;
    VoStatusCode deviation(double& distance) const;
    /// From the first curve to the target.
    VoStatusCode deviationComponents(double& x, double& y, double& z) const;
    VoStatusCode parameter(double& t) const;
    VoStatusCode setParameter(double t);
    VoStatusCode parameterTargetCurve(double& t) const;

    VoStatusCode offset(double& x, double& y, double& z) const;  ///< of the label
    VoStatusCode setOffset(double x, double y, double z);
    VoStatusCode length(double& length) const;  ///< of the leader
    VoStatusCode setLength(double length);
    VoStatusCode leftJustify(bool& on) const;
    VoStatusCode setLeftJustify(bool on);
};
