// The library's options, by their names: tolerances such as "mo_tol_crv_fit", the settings of readers and writers, and whatever
// programs add. Preference files keep them.
//
// Units and tolerances that are set here count as soon as VoUniverseExt::VoUpdateConstructionOptions is called.
//
// IGES files get "mo_iges_author", "mo_iges_organisation", "mo_iges_sender", "mo_iges_receiver" and "mo_iges_comment", which are texts, the
// number "mo_iges_rebuild_tolerance", and with "mo_iges_levels_from_sets" at 1 a level for each set that is called "LEVEL" and a number.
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
