#include "vorel/VoEditorAccessor.h"

#include <cctype>

std::string VoEditorAccessor::optionsFileName(const char* editorName) {
    if (!editorName) return {};
    std::string name = editorName;
    std::erase_if(name, [](unsigned char letter) { return std::isspace(letter); });
    return name + "_api.options";
}
