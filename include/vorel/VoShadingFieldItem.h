// An item of the list of parameters that a shader, texture or environment has. See VoShader::fields.
#pragma once
#include "vorel/VoLinkItem.h"
#include "vorel/VoShadingFields.h"

class VOREL_API VoShadingFieldItem : public VoLinkItem {
 public:
    VoShadingFields field() const { return m_field; }
    /// Null at the ends of the list.
    VoShadingFieldItem* nextField() const { return static_cast<VoShadingFieldItem*>(next()); }
    VoShadingFieldItem* prevField() const { return static_cast<VoShadingFieldItem*>(prev()); }

 protected:
    explicit VoShadingFieldItem(VoShadingFields field) : m_field(field) {}

 private:
    friend class VoFriend;
    VoShadingFields m_field;
};
