// Files of scanned points become clouds.
#pragma once
#include <string>

/// Range images, IGES files, files of scanners, and texts with three numbers to a line. Of each `step` points the first is read. False,
/// with nothing changed, when the file holds no points that can be read; users are told when there is none.
bool CD_import_cloud_file(const std::string& path, int step);
/// The same for files of records without a header, which can't be told from others: whoever has one has to know. See readers.h
bool CD_import_cloud_records(const std::string& path, int step);
