// The options that belong to no single command: one table for the process, read and set by name from everywhere.
#pragma once

class TuiBoolSymbol;
class TuiFloatSymbol;
class TuiIntegerSymbol;
class TuiSymbol;
class TuiSymbolTable;
class TuiTripleSymbol;

/// The table "GlobalSymbols". Every function below works on it.
TuiSymbolTable& tuiGlobalSymbols();
/// A second, unnamed table of texts.
TuiSymbolTable& tuiAuxSymbols();
/// Options that no interface lists.
TuiSymbolTable& hiddenSymbolTable();

TuiSymbol* tuiFindGlobalSymbol(const char* name);
/// The table owns the symbol from then on; 0 when it is closed, and the caller keeps it.
int tuiAddGlobalSymbol(TuiSymbol* symbol);
void tuiSetGlobalSymbolsClosed(int closed);
void tuiSetSymbolLocked(const char* name, bool locked);
/// For any symbol; every word but 0 locks it.
int tuiSetSymbolLockWord(TuiSymbol* symbol, int word);

// ---- What the interface's get and set by name stand on. 1 for success. The first argument is not used. Setting a
// name that is absent creates the symbol; a name that holds another kind, and a closed table, are failures.

int tuiGetDouble(void*, const char* name, double* value);
int tuiGetFloat(void*, const char* name, float* value);
int tuiGetInteger(void*, const char* name, int* value);
int tuiGetString(void*, const char* name, const char** text);
int tuiSetDouble(void*, const char* name, double value);
int tuiSetFloat(void*, const char* name, float value);
int tuiSetInteger(void*, const char* name, int value);
int tuiSetBool(void*, const char* name, bool value);
int tuiSetString(void*, const char* name, const char* text);
int tuiSetTriple(void*, const char* name, const float* values);
int tuiSetDoubleArray(void*, const char* name, const double* values, unsigned count);

// ---- Values with a default for a name that is absent or holds another kind

int tuiGetIntegerValue(const char* name);               ///< 0
int tuiIntegerOption(const char* name);                 ///< -1
void tuiGetBool(void*, const char* name, bool* value);  ///< false
float tuiFloatValue(const char* name);                  ///< 0
const char* tuiStringOption(const char* name);          ///< ""
void tuiSetStringOption(const char* name, const char* text);
int tuiSetIntegerOption(const char* name, int value);

double tuiDoubleArrayElement(const char* name, int index);  ///< 0
bool tuiSetDoubleArrayElement(const char* name, int index, double value);
void tuiGetDoubleArray(const char* name, const double** values, unsigned* count);

/// The symbol's own value, to be read and written in place; null when there is none.
int* tuiIntegerRef(const char* name);
float* tuiTripleRef(const char* name);
/// A buffer that the next call writes again; it keeps the last triple found.
const float* tuiTripleValue(const char* name);

/// Between a symbol and its global namesake, value and saved value; silent.
int tuiLoadSymbol(TuiSymbol* symbol);
int tuiSaveSymbol(TuiSymbol* symbol);

int tuiAuxSetString(const char* name, const char* text);
int tuiAuxGetString(const char* name, const char** text);

/// A number remembered for a symbol's name; 0 when none is.
unsigned tuiSymbolNumber(const TuiSymbol* symbol);
void tuiSetSymbolNumber(const TuiSymbol* symbol, unsigned number);

// ---- Options with a default on first use. They set and commit a standing symbol, create a missing one, announce
// nothing, and answer null when the name holds another kind.

TuiSymbol* tuiDefineFloat(const char* name, double value);
TuiSymbol* tuiDefineInteger(const char* name, int value);
TuiSymbol* tuiDefineString(const char* name, const char* text);
TuiSymbol* tuiDefineTriple(const char* name, const float* values);
TuiSymbol* tuiDefineDoubleArray(const char* name, const double* values, unsigned count);

/// The named symbol, created with the kind's default when there is none of that kind.
TuiBoolSymbol* tuiGlobalBoolSymbol(const char* name);
TuiFloatSymbol* tuiGlobalFloatSymbol(const char* name);
TuiIntegerSymbol* tuiGlobalIntegerSymbol(const char* name);
TuiTripleSymbol* tuiGlobalTripleSymbol(const char* name);

// ---- The hidden table

TuiSymbol* findHiddenSymbol(const char* name);
int hiddenIntegerOption(const char* name);  ///< -1
bool setHiddenIntegerOption(const char* name, int value);
