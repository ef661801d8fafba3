// A path through space: a curve of the scene that something runs along, evenly, from frame 0 to 100. A warp changes when.
//
//     VoMotionAction path;
//     path.create(&track);
//     const VoTripleComponent xyz[] = {kTripleX, kTripleY, kTripleZ};
//     for (int field = 0; field < 3; ++field) VoChannel().create(train, field, &path, xyz[field]);
#pragma once
#include "vorel/VoAction.h"

class VoCurveNode;

class VOREL_API VoMotionAction : public VoAction {
 public:
    /// Stands for nothing yet.
    VoMotionAction();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// kFailure for a curve that is animated itself, or lies in something that is.
    VoStatusCode create(const VoCurveNode* curve);
    /// A new wrapper; null when the curve is gone.
    VoCurveNode* motionCurve() const;
};
