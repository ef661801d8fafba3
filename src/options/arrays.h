// Plain arrays of option symbols, ended by a null and owning them, and the one array that every lookup by name
// consults before its table. The typed setters treat a symbol as the named kind and answer -1 for another.
#pragma once
#include <string_view>

class TuiSymbol;
class TuiSymbolTable;

/// While an array is installed, its symbols shadow those of the same name in every table. Answers the previous one.
TuiSymbol** setCurrentSymbolArray(TuiSymbol** array);
TuiSymbol* findInCurrentArray(std::string_view name);

/// 1 when `b` has a symbol of the same name for each of `a`, in order; further ones of `b` don't count.
int symbolArraysMatch(TuiSymbol* const* a, TuiSymbol* const* b);
/// Both act on every text symbol of that name and answer the last result, -1 when there is none.
int getStringInArray(TuiSymbol* const* array, const char* name, const char** text);
int setStringInArray(TuiSymbol* const* array, const char* name, const char* text);
/// Deletes the symbols and the array, which came from MA_malloc.
void freeSymbolArray(TuiSymbol** array);

int setBoolValue(TuiSymbol* symbol, bool value);
int setIntegerValue(TuiSymbol* symbol, int value);
int setFloatValue(TuiSymbol* symbol, float value);
int setDoubleValue(TuiSymbol* symbol, double value);
int setStringValue(TuiSymbol* symbol, const char* text);
int setTripleValue(TuiSymbol* symbol, const float* values);
int setDoubleArrayValue(TuiSymbol* symbol, const double* values, unsigned count);
