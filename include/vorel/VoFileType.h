// The kinds of files that scenes are read from and written to.
#pragma once

enum VoFileType : int {
    kUnknownFile = 0,
    kNativeFile = 1,
    kIgesFile = 2,
    kDxfFile = 7,
    kPlzFile = 8,
    kStlFile = 13,
};
