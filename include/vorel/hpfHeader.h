// Single entries in the header of a stored scene, read and rewritten without a look at the scene itself.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "vorel/export.h"

enum HeaderUpdateResult {
    kHeaderInfoDone = 0,
    kHeaderInfoRefused = 2,  ///< no such file, not a ".wire" file, or an entry that can't be rewritten
    kHeaderInfoFailed = 3    ///< reading or writing failed; the stored file is as it was
};

/// Fills in the value of each key. Keys that the file doesn't have keep the value they came with.
VOREL_API HeaderUpdateResult hpf_ReadHeaderInfo(const char* fileName,
                                                std::vector<std::pair<const char*, std::string>>& pairs);

/// Rewrites entries; the three keys below are the ones that can be. The file is replaced as a whole.
VOREL_API HeaderUpdateResult
hpf_UpdateHeaderInfo(const char* fileName, const std::vector<std::pair<const char*, const char*>>& pairs);

VOREL_API const char* hpfHeader_getAuthorTag();
VOREL_API const char* hpfHeader_getUsdFilenameTag();
VOREL_API const char* hpfHeader_getUsdUuidTag();
