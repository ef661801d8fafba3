#include "files/translation/kinds.h"

#include <algorithm>
#include <cctype>
#include <fstream>

namespace {

/// Records of 80 columns, each with its section's letter in column 73: the start comes first.
bool isIges(const std::string& text) {
    constexpr size_t kLetter = 72, kColumns = 80;
    if (text.size() <= kColumns + kLetter + 2) return false;
    size_t next = kColumns;
    while (next < kColumns + 2 && (text[next] == '\r' || text[next] == '\n')) ++next;
    return text[kLetter] == 'S' && std::string("STG").find(text[next + kLetter]) != std::string::npos;
}

bool isStlText(const std::string& text) {
    const size_t facet = text.find("facet normal"), colour = text.find("color");
    return text.starts_with("solid") && facet != std::string::npos && facet < colour;
}

}  // namespace

ForeignFile foreignFileKind(const std::string& fileName) {
    std::ifstream file(fileName, std::ios::binary);
    std::string text(512, 0);
    file.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<size_t>(file.gcount()));
    if (text.empty()) return ForeignFile::Unknown;
    if (isIges(text)) return ForeignFile::Iges;
    if (isStlText(text)) return ForeignFile::StlText;

    std::string suffix = fileName.substr(std::min(fileName.rfind('.'), fileName.size()));
    std::ranges::transform(suffix, suffix.begin(),
                           [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    if (suffix == ".dxf") return ForeignFile::Dxf;
    return suffix == ".plz" ? ForeignFile::Plz : ForeignFile::Unknown;
}
