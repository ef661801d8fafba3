// A free-form piece. Knots and control vertices are as in VoCurve.
#pragma once
#include "vorel/VoAttributes.h"
#include "vorel/VoCurveFormType.h"

class VOREL_API VoCurveAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    int degree() const;
    // -1 when there are none
    int numberOfSpans() const;
    int numberOfKnots() const;
    int numberOfCVs() const;
    curveFormType form() const;
    /// Arrays have room for as many values as there are. kInvalidArgument for null, here and below.
    VoStatusCode knotVector(double knots[]) const;
    /// Each vertex has the multiplicity 1.
    VoStatusCode CVsUnaffectedPosition(double CVs[][4], int multiplicity[]) const;

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
