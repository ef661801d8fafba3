// Another way to hold a switch shader: see VoSwitchShaderExt. A copy stands for the same one. Once that is deleted, all
// answers are null and false.
#pragma once
#include <memory>

#include "vorel/VoSwitchShader.h"

class VOREL_API VoSwitchShaderPtr {
 public:
    VoSwitchShaderPtr(const VoSwitchShaderPtr& other);
    VoSwitchShaderPtr& operator=(const VoSwitchShaderPtr& other);
    ~VoSwitchShaderPtr();

    const char* getName() const;
    /// As VoSwitchShader::addShader, but false also for a switch shader without members.
    bool addShader(const VoShader* shader);
    VoShader* getActiveShader() const;
    VoShader* getFirstInactiveShader() const;
    VoShader* getNextInactiveShader(const VoShader* shader) const;
    /// Without `reorder` its position among the members stays the same.
    void setActiveShader(const VoShader* shader, bool reorder);
    const unsigned int* getShaderUuid() const;

 private:
    friend class VoFriend;
    friend class VoSwitchShaderExt;
    explicit VoSwitchShaderPtr(VoSwitchShader* shader);  ///< takes the wrapper over
    std::unique_ptr<VoSwitchShader> m_shader;
};
