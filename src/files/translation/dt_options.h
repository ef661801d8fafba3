// The settings of all readers and writers: one record for the process. Most are option symbols too, named "mo_" and the
// field's name, so that preference files keep them.
#pragma once
#include <string>

#include "vorel/VoRetrieveOptions.h"
#include "vorel/VoStoreOptions.h"

/// What programs don't set for IGES files. Empty texts are left to the writer.
struct IgesStoreSettings {
    bool parametricSplines = false;  ///< pieces of polynomials in place of B-splines
    bool rebuild = false;            ///< curves and surfaces with weights or high degrees become cubics ...
    float rebuildTolerance = 0.01F;  ///< ... within that
    bool levelsFromSets = false;     ///< those called "LEVEL" and a number, not the layers
    std::string extension;
    std::string comment, author, organisation, sender, receiver;
};

struct DataTransfer_opt {
    VoRetrieveOptions retrieve;
    VoStoreOptions store;
    IgesStoreSettings iges;
};
/// Owns the texts in it: change them with the setters.
extern DataTransfer_opt dt_options;

/// False, and nothing changes, for a record with a factor below 0.
bool setRetrieveSettings(const VoRetrieveOptions& options);
bool setStoreSettings(const VoStoreOptions& options);

/// While it is on, polylines come in as scan data. Translators of such files switch it on; each retrieve of a scene file
/// begins with it off.
void DT_setImportFlag(bool on);
bool DT_getImportFlag();

/// Gives every option symbol the value of its setting.
void publishDataTransferOptions();
