// Whether scene files still hold what their construction history makes: for those who change commands, or look after many files.
//
// What was found is printed, and stands in a file in the log folder, called after the user and the time. The scene that is
// current stays as it is.
#pragma once
#include "vorel/export.h"

/// Which commands run again.
enum eTestScope : int {
    kAllHistory = 0,
    kOnlySquareHistory = 1,
    kOnlyRailHistory = 2,
};

/// Goes through all native files in a folder, and in those below. True when none of them differs.
VOREL_API bool VoTestSuite_doRegressionTest(const char* directory, const char* logDirectory,
                                            eTestScope scope);

/// Reads a file twice and compares what it holds with what its commands make anew. The counts go up: files checked, files that
/// differ, differences. A file that can't be read counts nowhere and answers false. With `verbose`, a line tells of each shape.
VOREL_API bool VoTestSuite_processFile(const char* file, bool verbose, eTestScope scope, int& checked,
                                       int& failedFiles, int& failures);
