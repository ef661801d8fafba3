// What a program's command has stored with the scene, when that is read again.
#pragma once
#include "vorel/export.h"

class VoData;
class VoObject;

class VOREL_API VoInput {
 public:
    virtual ~VoInput();
    /// The next object, in the order in which they were declared: a new wrapper, for the caller to delete. Null behind the last
    /// one, and for an object that the file doesn't have.
    virtual VoObject* resolveObject();
    // Blocks, by their place or by their type and number: new ones, for the caller to delete. Null when there is none.
    virtual VoData* resolveData(int index);
    virtual VoData* resolveData(int type, int id);
};
