// A VoIterator that also hears which node an object was picked at.
#pragma once
#include "vorel/export.h"

class VoDagNode;
class VoObject;

class VOREL_API VoIteratorWithParent {
 public:
    virtual ~VoIteratorWithParent();
    /// An answer other than 0 ends the walk. Both wrappers live until the call returns. The parent of a node is its group,
    /// and null at the top level.
    virtual int func(VoObject* object, VoDagNode* parent) = 0;
};
