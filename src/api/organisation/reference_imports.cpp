/*
 * Serves the universe-level calls on referenced files: import, alternatives, removal, packing and
 * the paths that scenes store. Work is handed to the REF_ functions, and their results become
 * wrappers, status codes or C strings. Both path functions return text held in a static string, so
 * a caller must copy it before calling the same function again.
 */
#include "api/organisation/references.h"
#include "files/native/entry.h"
#include "files/native/packet_file.h"
#include "references/packing.h"
#include "system/user_messages.h"
#include "universe/universe.h"
#include "vorel/VoReferenceFile.h"
#include "vorel/VoReferenceFileSet.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUniverseExt.h"

using qxDMD::RefUniverse;

VoReferenceFile* VoUniverse::importReferenceFile(const char* fileName) {
    if (!fileName || !VO_getUniverse()) return nullptr;
    int32_t status = hpfGood;
    qxDMD::RefFile* const file = qxDMD::REF_import(fileName, &status);
    // A null file has two meanings, told apart by status: a read error is reported as such, while
    // hpfGood means that nothing failed and the file was simply there before.
    if (!file && status != hpfGood) hpf_reportUnread(fileName, status);
    if (!file && status == hpfGood) api_prompt_printf("\"%s\" is shown already.", fileName);
    return api::wrapped<VoFriend::constructReferenceFile>(file);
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

VoStatusCode VoUniverse::packReference(const char* folder) {
    if (!folder || !isInitialized() || !VO_getUniverse()) return kFailure;
    // A result that counts as true means failure here, hence the reversed order.
    return qxDMD::REF_pack(folder) ? kFailure : kSuccess;
}

const char* VoUniverseExt::getReferencePaths() {
    static std::string paths;
    paths = qxDMD::REF_paths();
    return paths.c_str();
}

const char* VoUniverseExt::updateReferencePaths(const char* fileName, const char* const* identifiers,
                                                const char* const* paths, int count) {
    if (!fileName || (count > 0 && (!identifiers || !paths))) return nullptr;
    std::map<std::string, std::string> wanted;
    // Where an identifier occurs twice, emplace keeps the first path. With a count of zero the map
    // stays empty, and null arrays are fine.
    for (int i = 0; i < count; ++i)
        if (identifiers[i] && paths[i]) wanted.emplace(identifiers[i], paths[i]);
    static std::string changed;
    changed.clear();
    return qxDMD::REF_store_with_paths(fileName, wanted, changed) ? nullptr : changed.c_str();
}
