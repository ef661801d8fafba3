// Another way to hold a layered shader: see VoLayeredShaderExt. A copy stands for the same one. Once that is deleted, all
// answers are null and false.
#pragma once
#include <memory>

#include "vorel/VoLayeredShader.h"

class VOREL_API VoLayeredShaderPtr {
 public:
    VoLayeredShaderPtr(const VoLayeredShaderPtr& other);
    VoLayeredShaderPtr& operator=(const VoLayeredShaderPtr& other);
    ~VoLayeredShaderPtr();

    const char* getName() const;
    /// As VoLayeredShader::addShader, but false also for a layered shader without members.
    bool addShader(const VoShader* shader);
    VoShader* getFirstShader() const;
    VoShader* getNextShader(const VoShader* shader) const;

 private:
    friend class VoFriend;
    friend class VoLayeredShaderExt;
    explicit VoLayeredShaderPtr(VoLayeredShader* shader);  ///< takes the wrapper over
    std::unique_ptr<VoLayeredShader> m_shader;
};
