// The product and its version, as stored files and reports name them. Readable as soon as the library is
// loaded.
#pragma once
#include "vorel/export.h"

extern VOREL_API const char* const product_name;
extern VOREL_API const char* const version_no;
/// The version with its build in brackets.
extern VOREL_API const char* const version_str;
/// The build alone.
extern VOREL_API const char* const cutIdentifier;
/// Who counts as the author of what the library writes by itself.
extern VOREL_API const char* const username;
