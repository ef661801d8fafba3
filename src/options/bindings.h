// Options kept in plain variables, described in a static list: which name, of what kind, in which variable.
#pragma once

class TuiSymbol;
class TuiSymbolTable;

enum TuiBindingKind : unsigned {
    kBindInteger,        ///< int
    kBindIntegerOption,  ///< int; the one kind that `tuiStoreBoundInteger` acts on
    kBindFloat,          ///< float
    kBindColour,         ///< three floats, kept in the integers named with R, G and B at the end
    kBindString,         ///< char* from the runtime allocator, owned by the variable
    kBindTriple,         ///< three floats
    kBindDouble,         ///< double
    kBindDoubleVector,   ///< std::vector<double>
    kBindStringOut,      ///< as kBindString, but never read
};

/// A record without a name ends the list.
struct TuiOptionBinding {
    const char* name;
    TuiBindingKind kind;
    unsigned long extra;  ///< read by nobody
    void* variable;
};

/// From the global options into the variables. Reading creates no symbols.
int tuiReadBindings(const TuiOptionBinding* list);
int tuiReadBinding(const TuiOptionBinding& binding);

/// From the variables into the symbols of a table (null: the global options) that exist. Nothing is announced.
void tuiWriteBindings(const TuiOptionBinding* list, TuiSymbolTable* table);
void tuiWriteBinding(const TuiOptionBinding& binding, TuiSymbolTable& table);
void tuiWriteBindingsInto(TuiSymbol* const* symbols, const TuiOptionBinding* list);

const TuiOptionBinding* tuiFindBinding(const TuiOptionBinding* list, const void* variable);
void tuiWriteBoundVariable(const TuiOptionBinding* list, const void* variable);
/// Also creates the global option when it is missing.
void tuiStoreBoundInteger(const TuiOptionBinding* list, const void* variable);
