// Reading a scene file into the current universe, whatever kind of file it is, and how far a read has come.
#pragma once
#include <cstdint>
#include <string>

/// True when the file was read. What the options say of new stages and kept data holds. Files that don't lie on a local
/// disk are read through a copy; files of the old format through the converter.
bool readSceneFileDriver(const char* fileName);
/// The name of the last file that was read; empty before there is one.
const std::string& lastRetrievedFileName();

/// The folder of the program that converts scene files of the old format. Null: the environment variable
/// LEGACY_WIRE_CONVERTER_LOCATION says.
void setLegacyTranslatorPath(const char* folder);

// ---- Progress, in percent, told to whoever has joined the list

using RetrieveProgressFunction = void (*)(int percent);
void addRetrieveProgressCallback(RetrieveProgressFunction function);
void removeRetrieveProgressCallback(RetrieveProgressFunction function);

void setRetrieveProgressTotal(int64_t total);
void advanceRetrieveProgress(int64_t count);
void resetRetrieveProgress();
int retrieveProgressPercent();
