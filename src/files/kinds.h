// What kind of file a name stands for, told by its suffix and by how the file begins. Native scene files have the kinds of
// `hpfFileKind`.
#pragma once
#include <cstdint>

enum FileKind : int32_t {
    kFileUnknown = -3,
    kFileUnreadable = -1,
    kFileFirstLegacy = 0,  ///< scenes of the old format: model, shader, texture, light, environment
    kFileLastLegacy = 4,
    kFileStlText = 706,
    kFileStlBinary = 707,
    kFileFirstVersioned = 880,  ///< older still: text that begins with its version
    kFileLastVersioned = 885,
    kFilePlz = 989,
    kFileDxf = 995,
    kFileIges = 999
};

/// Further numbers stand for formats that only translators know: the tables in the source have them.
int32_t detectFileKind(const char* fileName);

/// The kind of a scene of the old format, or -1.
int32_t legacyWireKind(const char* fileName);
/// What messages call it; empty for another kind.
const char* legacyKindName(int32_t kind);
