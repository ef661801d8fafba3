#pragma once
#include "vorel/VoPickBase.h"

/// What reaches into a box along the axes of the world, each object once.
class VOREL_API VoBoxPick : public VoPickBase {
 public:
    /// Any two opposite corners.
    VoBoxPick(const double corner[3], const double opposite[3]);

    class VOREL_API HitIterator : public VoPickBase::HitIterator {
     public:
        /// Null behind the last one.
        VoObject* getHit() const;

     private:
        friend class VoBoxPick;
        using VoPickBase::HitIterator::HitIterator;
    };
    HitIterator iterator() const;
};
