// An arrow that starts at a construction point, and leads to another one or in a direction. It goes when its point does.
#pragma once
#include "vorel/VoConstructionEntity.h"

class VoPoint;

class VOREL_API VoConstructionVector : public VoConstructionEntity {
 public:
    /// Stands for nothing yet.
    VoConstructionVector();
    ~VoConstructionVector() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // kAlreadyCreated for a wrapper that stands for a vector, kInvalidArgument where it would have no length.

    VoStatusCode create(const VoPoint* origin, const VoPoint* end);
    /// As long as the direction, which turns with the node that the origin lies on.
    VoStatusCode create(const VoPoint* origin, double x, double y, double z);

    VoPoint* origin() const;
    /// Null where a direction leads it.
    VoPoint* end() const;

    // kFailure for a vector that has an end.

    /// 1 long, as it leads now.
    VoStatusCode vector(double& x, double& y, double& z) const;
    /// It keeps its length.
    VoStatusCode setVector(double x, double y, double z);
};
