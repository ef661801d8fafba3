// Stands for an editor of the program: a window in which users change one thing. The library has none of its own, and only keeps what
// the program gave it.
#pragma once
#include <string>

#include "vorel/export.h"

class VOREL_API VoEditorAccessor {
 public:
    explicit VoEditorAccessor(void* editor = nullptr) : m_editor(editor) {}
    void* editor() const { return m_editor; }

    /// The file in which an editor of this name keeps its options: "Shade Editor" has "ShadeEditor_api.options". Empty for null.
    static std::string optionsFileName(const char* editorName);

 private:
    void* m_editor;
};
