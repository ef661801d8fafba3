// A table of option symbols, found by name and listed in the order they were added, with nested tables. Tables are
// counted: create them on the heap and hold them through qx::Reference.
#pragma once
#include <deque>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/counting.h"
#include "options/symbol.h"

class TuiSymbolTable;
using TuiTableReference = qx::Reference<TuiSymbolTable>;

/// What happened to a table. Fields that don't apply are null or -1.
struct TuiSymbolTableEvent {
    enum Kind : unsigned {
        kChanged,
        kUpdated,
        kSymbolAdded,
        kSymbolRemoved,
        kSymbolsCleared,
        kSymTableAdded,
        kSymTableInserted,
        kSymTableRemoved,
        kSymTablesCleared,
        kSwapped,
        kEnabledChanged,
        kSymTableMoved,
    };
    Kind kind;
    TuiSymbol* symbol = nullptr;
    TuiSymbolTable* table = nullptr;
    int oldIndex = -1;
    int newIndex = -1;
};

class TuiSymbolTable : public qx::ReferenceCount {
 public:
    explicit TuiSymbolTable(const char* name = nullptr, unsigned typeCode = 0, const char* typeName = nullptr,
                            bool enabled = true);
    ~TuiSymbolTable() override;

    const std::string& name() const { return m_name; }
    const std::string& typeName() const { return m_typeName; }
    void setTypeName(const std::string& typeName) { m_typeName = typeName; }
    unsigned typeCode() const { return m_typeCode; }
    void setTypeCode(unsigned typeCode) { m_typeCode = typeCode; }
    bool enabled() const { return m_enabled; }
    void setEnabled(bool enabled);
    bool isEmpty() const;
    bool isEnabledAndNotEmpty() const { return m_enabled && !isEmpty(); }

    /// A closed table takes no symbols but window-title states and lets none go.
    bool isClosed() const { return m_closed; }
    void setClosed(bool closed) { m_closed = closed; }
    /// True while the table is being deleted: nobody who comes now will hear of it.
    bool isGoing() const { return m_isGoing; }

    // ---- Symbols

    static constexpr unsigned kAnyType = 0xFFFFFFFF;

    /// An owned symbol is deleted with the table; another one leaves the table when its owner deletes it. A second
    /// symbol of a name is listed, while the name keeps finding the first. 0 when the table is closed: the caller
    /// keeps the symbol.
    int addSymbol(TuiSymbol* symbol, bool owned);
    /// Adds the symbol as owned; without `force`, one whose name is taken is deleted instead.
    void addSymbolIfAbsent(TuiSymbol* symbol, bool force);
    /// By name an owned symbol is deleted; by pointer it passes back to the caller. 1 when there was one.
    int removeSymbol(const std::string& name);
    int removeSymbol(TuiSymbol* symbol);
    bool removeAllSymbols();

    TuiSymbol* findSymbol(std::string_view name, unsigned typeId = kAnyType) const;
    /// Through nested tables: the last element names the symbol.
    TuiSymbol* findSymbol(const std::vector<std::string>& path) const;
    TuiSymbol* symbolAt(int i) const { return *placeOf(m_symbols, i); }
    unsigned numSymbols() const { return unsigned(m_symbolsByName.size()); }
    const std::deque<TuiSymbol*>& symbols() const { return m_symbols; }
    /// The first non-zero answer ends the walk and is returned.
    int forEachSymbol(const std::function<int(TuiSymbol*)>& visit) const;
    bool anySymbol_if(const std::function<bool(TuiSymbol*)>& predicate) const;

    // ---- Typed access by name. Setters create a symbol that is missing and pass the change on to linked symbols.
    // They answer 0, or -1 when the name holds another kind or the table is closed; getters also -1 when it is absent.

    int setBool(const char* name, bool value);
    int setInteger(const char* name, int value);
    int setFloat(const char* name, float value) { return setDouble(name, value); }
    int setDouble(const char* name, double value);
    int setString(const char* name, const char* text);
    int setTriple(const char* name, const float* values);
    int setTripleFromDoubles(const char* name, const double* values);
    int setTableRef(const char* name, TuiSymbolTable* table);
    int setFunction(const char* name, std::function<void()> action);

    int getBool(const char* name, bool* value) const;
    int getInteger(const char* name, int* value) const;
    int getFloat(const char* name, float* value) const;
    int getDouble(const char* name, double* value) const;
    int getString(const char* name, const char** text) const;
    int getTriple(const char* name, float* values) const;
    int getTripleAsDoubles(const char* name, double* values) const;

    /// The value, or false, 0, an empty text or an empty function.
    bool boolValue(const char* name) const { return intValue(name) != 0; }
    int intValue(const char* name) const;
    float floatValue(const char* name) const;
    std::string stringValue(const char* name) const { return std::string(stringView(name)); }
    std::string_view stringView(const char* name) const;
    std::function<void()> functionValue(const char* name) const;

    int commitSymbol(const char* name);
    int revertSymbol(const char* name);

    // ---- Nested tables

    void addSymTable(TuiTableReference table);
    void insertSymTable(TuiTableReference table, int position);
    void insertSymTableAfter(TuiTableReference table, const TuiSymbolTable* anchor);
    void moveSymTable(const TuiSymbolTable* table, int position);
    void removeSymTable(const TuiTableReference& table);
    void removeSymTable(const std::string& name) { removeSymTable(findSymTable(name)); }
    void removeSymTableAt(int position);
    void removeSymTables_if(const std::function<bool(const TuiTableReference&)>& predicate);
    void removeAllSymTables();
    /// Also empties the nested tables themselves, at every depth.
    void purgeSymTables();

    TuiTableReference findSymTable(const std::string& name) const;
    TuiTableReference findSymTable(const std::vector<std::string>& path) const;
    TuiTableReference symTableAt(int i) const { return *placeOf(m_symTables, i); }
    unsigned numSymTables() const { return unsigned(m_symTables.size()); }
    bool hasSymTable(const TuiTableReference& table) const { return positionOf(table.get()) >= 0; }
    bool anySymTable_if(const std::function<bool(TuiSymbolTable*)>& predicate) const;

    // ---- The table as a whole

    TuiTableReference copy() const;
    TuiTableReference copy_if(const std::function<bool(const TuiTableReference&)>& predicate) const;
    TuiTableReference copyFlat() const;
    /// Exchanges everything but the listeners and whether the tables are closed.
    void swap(TuiSymbolTable& other);
    void clear();

    // ---- Keeping symbols of different tables in step (see joins.h for whole tables)

    /// The table's symbol of that name, linked to the given one and holding its value; made when missing.
    TuiSymbol* joinSymbol(TuiSymbol* symbol);
    /// Gives every symbol of the other table the value of its namesake here.
    void copyValuesInto(TuiSymbolTable& other, bool notify) const;
    std::vector<std::unique_ptr<TuiSymbol>> linkedClones() const;
    /// A copy in which every symbol, at every depth, stays linked to the one it was copied from.
    TuiTableReference linkedCopy() const;

    void blockModificationSignals(bool block);
    void emitChanged() { changed.send({TuiSymbolTableEvent::kChanged}); }
    void emitUpdated() { changed.send({TuiSymbolTableEvent::kUpdated}); }

    qxRTB::Signal<TuiSymbol*, bool> symbolModified;  ///< any symbol of the table
    qxRTB::Signal<TuiSymbolTable*> deleted;
    qxRTB::Signal<const TuiSymbolTableEvent&> changed;

 private:
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    template <class List>
    static typename List::const_iterator placeOf(const List& list, int i) {
        if (i < 0 || size_t(i) >= list.size()) throw std::out_of_range("invalid vector subscript");
        return list.begin() + i;
    }

    void onSymbolDeleted(TuiSymbol* symbol);
    void onSymbolModified(TuiSymbol* symbol, bool flag) { symbolModified.send(symbol, flag); }
    int addOwned(std::unique_ptr<TuiSymbol> symbol);
    void watch(TuiSymbol* symbol);
    void unwatch(TuiSymbol* symbol);
    void forget(TuiSymbol* symbol);
    int positionOf(const TuiSymbolTable* table) const;
    template <class Symbol, class Value>
    int setValue(const char* name, TuiType type, Value value);
    template <class Symbol>
    const Symbol* symbolOf(const char* name, TuiType type) const;

    std::string m_name;
    std::string m_typeName;
    unsigned m_typeCode;
    bool m_enabled;
    bool m_closed = false;
    bool m_isGoing = false;
    std::unordered_map<std::string, TuiSymbol*, Hash, std::equal_to<>> m_symbolsByName;
    std::deque<TuiSymbol*> m_symbols;   ///< most come and go at one of the ends
    std::vector<TuiSymbol*> m_leaving;  ///< while all are removed: those that are still there
    std::vector<TuiTableReference> m_symTables;
    qxRTB::SignalClient m_client;
};

/// -1, 0 or 1 by the names' bytes.
int tuiCompareSymbolNames(const TuiSymbol* a, const TuiSymbol* b);
