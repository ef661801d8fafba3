#include "api/organisation/references.h"
#include "universe/universe.h"
#include "vorel/VoReferenceFile.h"
#include "vorel/VoReferenceFileSet.h"
#include "vorel/VoUniverse.h"

using qxDMD::RefUniverse;

VoReferenceFile* VoUniverse::importReferenceFile(const char* fileName) {
    if (!fileName || !VO_getUniverse()) return nullptr;
    return api::wrapped<VoFriend::constructReferenceFile>(qxDMD::REF_import(fileName));
}

VoReferenceFileSet* VoUniverse::createReferenceAlternative(const char* name) {
    const RefUniverse* universe = RefUniverse::current();
    if (!universe || universe->filesets.empty()) return nullptr;
    return VoFriend::constructReferenceFileSet(qxDMD::REF_new_alternative(name ? name : ""));
}

VoStatusCode VoUniverse::removeReferenceFile(VoReferenceFile* file) {
    auto* const record = recordOf<qxDMD::RefFile>(file);
    if (!record || !record->fileset || record->original) return kFailure;
    qxDMD::REF_remove_file(*record);
    return kSuccess;
}
