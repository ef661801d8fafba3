// Tells files of other programs by what they begin with and by their names.
#pragma once
#include <string>

enum class ForeignFile { Unknown, Iges, Dxf, Plz, StlText };

ForeignFile foreignFileKind(const std::string& fileName);
