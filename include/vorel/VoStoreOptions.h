// How the writer of each file format behaves. VoUniverse::storeOptions fills the record with the current settings; change
// fields and set it back. Texts belong to the library. VoStoreOptions.def lists the fields.
#pragma once

struct VoStoreOptions {
#define OPTION(type, name, value) type name = value;
#define SETTING OPTION
#include "vorel/VoStoreOptions.def"
#undef SETTING
#undef OPTION
};
