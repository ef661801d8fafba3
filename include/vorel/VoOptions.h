// The library's options, by their names: tolerances such as "mo_tol_crv_fit", the settings of readers and writers, and whatever
// programs add. Preference files keep them.
//
// Units and tolerances that are set here count as soon as VoUniverseExt::VoUpdateConstructionOptions is called.
//
// Reading answers kFailure when there is no option of that name and kind. Setting makes one that is missing; kFailure when the name
// holds another kind.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

VOREL_API VoStatusCode VoGetDouble(const char* name, double& value);
VOREL_API VoStatusCode VoGetInteger(const char* name, int& value);
/// The option's own text, valid until it is set again.
VOREL_API VoStatusCode VoGetString(const char* name, const char*& text);

VOREL_API VoStatusCode VoSetDouble(const char* name, double value);
VOREL_API VoStatusCode VoSetInteger(const char* name, int value);
VOREL_API VoStatusCode VoSetString(const char* name, const char* text);
