// What a program does with each object of a walk: VoUniverse::applyIteratorToDagNodes and its like call it.
#pragma once
#include "vorel/export.h"

class VoObject;

class VOREL_API VoIterator {
 public:
    virtual ~VoIterator();
    /// An answer other than 0 ends the walk. The wrapper lives until the call returns; copyWrapper makes one to keep.
    /// Deleting the object ends the walk as well.
    virtual int func(VoObject* object) = 0;
};
