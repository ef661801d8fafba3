// Bytes that programs hang on objects: blind data (HL_BLIND_DATA) and comments (HL_DATA_BLOCK). Whoever has hangers is
// named by the kind number of picked items and its record.
#pragma once
#include "vorel/VoStatusCode.h"

/// Size 0 and null when there are none.
void getHangerData(int itemKind, void* record, int type, int index, long& size, const char*& data);
/// The bytes stay the caller's; a size below 1 removes them. kFailure without a record, kInvalidArgument for more than
/// files can hold (2 GB).
VoStatusCode setHangerData(int itemKind, void* record, int type, int index, long size, const char* data);
/// kFailure when there are none.
VoStatusCode removeHangerData(int itemKind, void* record, int type, int index);

/// What `blindData` and its fellows answer for any wrapper: kInvalidWrapper without a record.
VoStatusCode blindDataOn(int itemKind, void* record, int userType, long& size, const char*& data);
VoStatusCode setBlindDataOn(int itemKind, void* record, int userType, long size, const char* data);
VoStatusCode removeBlindDataOn(int itemKind, void* record, int userType);
