// A line of constant parameter on a surface, as programs get it when the user picks one.
#pragma once
#include "vorel/VoObject.h"

enum VoSurfaceCurveType : int {
    kCurveAtV = 0,  ///< the parameter is one of v: the line runs along u
    kCurveAtU = 1,  ///< the parameter is one of u: the line runs along v
};

class VOREL_API VoSurfaceCurve : public VoObject {
 public:
    /// Stands for no surface.
    VoSurfaceCurve(double knotValue, VoSurfaceCurveType direction);
    ~VoSurfaceCurve() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// Always kFailure: the lines are there with their surface.
    VoStatusCode create();

    /// The parameter and what it is one of, also when the surface is gone.
    double getKnotValue() const;
    VoSurfaceCurveType getCurveDirection() const;

    /// New wrappers, for the caller to delete. Null when there is none.
    VoSurface* getSurface() const;
    VoSurfaceNode* getSurfaceNode() const;

 private:
    double m_knotValue;
    VoSurfaceCurveType m_direction;
};
