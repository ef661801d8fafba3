// A command that keeps objects and blocks of data, and stores them. A base for kinds that need nothing else.
#pragma once
#include <memory>
#include <vector>

#include "vorel/VoData.h"
#include "vorel/VoObject.h"
#include "vorel/VoUserCommand.h"

class VOREL_API VoUserCommandGeneric : public VoUserCommand {
 public:
    VoUserCommandGeneric(int objectCount, int dataCount);
    ~VoUserCommandGeneric() override;

    /// 0 when it has room for objects.
    int isValid() override;
    int execute() override;
    int declareReferences() override;
    int instanceDag(VoDagNode* node, VoDagNode* instance) override;
    int debug(const char* prefix) override;
    int storeWire(VoOutput* output) override;
    int retrieveWire(VoInput* input) override;

 protected:
    std::vector<std::unique_ptr<VoObject>> m_objects;
    std::vector<VoData> m_data;
};
