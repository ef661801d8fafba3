// Brings the scene, or one thing in it, into the state of a frame. VoPlayFrame shows one frame after the other, and faster.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoAnimatable;
class VoCurve;
class VoSurface;

class VOREL_API VoViewFrame {
 public:
    /// What takes part beside the thing itself.
    enum Options : int {
        kAlone = 0,
        kAbove = 1,  ///< the groups around it
        kBelow = 2,
        kAboveAndBelow = 3,
    };

    static VoStatusCode viewFrame(double frame);
    /// kFailure for an invalid wrapper, kInvalidArgument for options that there aren't.
    static VoStatusCode viewFrame(const VoAnimatable* object, double frame, Options options);
    /// The control vertices of a curve or surface.
    static VoStatusCode viewFrame(const VoCurve* curve, double frame, Options options);
    static VoStatusCode viewFrame(const VoSurface* surface, double frame, Options options);
};
