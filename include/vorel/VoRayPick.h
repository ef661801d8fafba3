#pragma once
#include "vorel/VoPickBase.h"

/// What a ray meets from its origin on, and where: an object that it goes through comes several times, in the order of the ray.
/// Surfaces and meshes only.
class VOREL_API VoRayPick : public VoPickBase {
 public:
    VoRayPick(const double origin[3], const double direction[3]);

    struct Hit {
        VoObject* object = nullptr;
        double point[3] = {};
    };
    class VOREL_API HitIterator : public VoPickBase::HitIterator {
     public:
        /// Without an object behind the last one.
        Hit getHit() const;

     private:
        friend class VoRayPick;
        using VoPickBase::HitIterator::HitIterator;
    };
    HitIterator iterator() const;
};
