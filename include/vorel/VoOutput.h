// Where a program's command puts what it keeps, when the scene is stored.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoData;
class VoObject;

class VOREL_API VoOutput {
 public:
    virtual ~VoOutput();
    /// kFailure for what files hold no reference to: VoInput will answer null in its place.
    virtual VoStatusCode declareObject(const VoObject* object);
    /// Copies the block. kInvalidArgument for null, an empty block, and a second one with the same type and number.
    virtual VoStatusCode declareData(const VoData* data);
};
