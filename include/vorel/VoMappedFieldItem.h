// An item of the list of parameters that can have a texture. See VoShader::mappedFields.
#pragma once
#include "vorel/VoLinkItem.h"

class VOREL_API VoMappedFieldItem : public VoLinkItem {
 public:
    /// The name by which textures are added and removed, such as "color".
    const char* field() const { return m_field; }
    /// Null at the ends of the list.
    VoMappedFieldItem* nextField() const { return static_cast<VoMappedFieldItem*>(next()); }
    VoMappedFieldItem* prevField() const { return static_cast<VoMappedFieldItem*>(prev()); }

 protected:
    explicit VoMappedFieldItem(const char* field) : m_field(field) {}

 private:
    friend class VoFriend;
    const char* m_field;  ///< a literal of the library
};
