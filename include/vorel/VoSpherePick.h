#pragma once
#include "vorel/VoPickBase.h"

/// What reaches into a sphere, with the point that is nearest to its centre.
class VOREL_API VoSpherePick : public VoPickBase {
 public:
    VoSpherePick(const double centre[3], double radius);

    struct Hit {
        VoObject* object = nullptr;
        double point[3] = {};
        double distance = 0;  ///< from the centre
    };
    class VOREL_API HitIterator : public VoPickBase::HitIterator {
     public:
        /// Without an object behind the last one.
        Hit getHit() const;

     private:
        friend class VoSpherePick;
        using VoPickBase::HitIterator::HitIterator;
    };
    HitIterator iterator() const;
};
