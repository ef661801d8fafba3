// What a retrieve takes along, and how the reader of each file format behaves. VoUniverse::retrieveOptions fills the
// record with the current settings; change fields and set it back. VoRetrieveOptions.def lists the fields.
#pragma once

struct VoRetrieveOptions {
#define OPTION(type, name, value) type name = value;
#define SETTING OPTION
#include "vorel/VoRetrieveOptions.def"
#undef SETTING
#undef OPTION
};
