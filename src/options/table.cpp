/*
 * Keeps option symbols in a list, in the order they were added, and in a map that finds one symbol
 * per name. addSymbol enters a symbol in both and connects to its signals; forget takes it out
 * again, whether it is removed on request or deleted elsewhere. The typed setters and getters look
 * a symbol up, check its kind and hand the value over. Nested tables are held by counted
 * references, and path lookups, copies and purges go down through them. Changes are announced
 * through the changed signal once they are made, so listeners see the new state.
 */
#include "options/table.h"

#include <algorithm>
#include <cstring>

#include "options/arrays.h"
#include "options/joins.h"
#include "options/references.h"
#include "options/values.h"

using Event = TuiSymbolTableEvent;

namespace {

// A std::string must not be built from a null pointer, so null becomes an empty text.
std::string textOf(const char* text) {
    return text ? text : "";
}

/// Window titles keep their state in tables that are otherwise closed.
bool isTitleState(std::string_view name) {
    return name.starts_with("UI_TITLE_STATE_");
}

}  // namespace

TuiSymbolTable::TuiSymbolTable(const char* name, unsigned typeCode, const char* typeName, bool enabled)
    : m_name(textOf(name)), m_typeName(textOf(typeName)), m_typeCode(typeCode), m_enabled(enabled) {}

TuiSymbolTable::~TuiSymbolTable() {
    // Closing the table first keeps removeAllSymbols from sending an event about a table that is
    // going. The nested tables are still there when deleted is sent; their references go with the
    // members afterwards.
    m_isGoing = m_closed = true;
    removeAllSymbols();
    deleted.send(this);
}

void TuiSymbolTable::setEnabled(bool enabled) {
    m_enabled = enabled;
    // Sent even when the value stays the same.
    changed.send({.kind = Event::kEnabledChanged, .table = this});
}

bool TuiSymbolTable::isEmpty() const {
    if (!m_symbolsByName.empty()) return false;
    // Nested tables without symbols at any depth don't count as content.
    return std::all_of(m_symTables.begin(), m_symTables.end(), [](auto& table) { return table->isEmpty(); });
}

// ---- Symbols

int TuiSymbolTable::addSymbol(TuiSymbol* symbol, bool owned) {
    // This comes before m_table is set, so a refused symbol is unchanged and still belongs to the
    // caller.
    if (m_closed && !isTitleState(symbol->nameView())) return 0;
    if (owned) symbol->m_table = this;
    // emplace leaves an existing entry alone, so the name keeps finding the earlier symbol. The
    // key is a copy of the name as it is now; a later setName doesn't move the entry.
    const bool isFirst = m_symbolsByName.emplace(symbol->nameView(), symbol).second;
    if (!isFirst && std::ranges::count(m_symbols, symbol)) return 1;  // it is listed, and deleted, once
    m_symbols.push_back(symbol);
    watch(symbol);
    changed.send({.kind = Event::kSymbolAdded, .symbol = symbol});
    return 1;
}

// The caller gives the symbol away in any case: when this returns it is either owned here or
// deleted.
void TuiSymbolTable::addSymbolIfAbsent(TuiSymbol* symbol, bool force) {
    if (!force && m_symbolsByName.contains(symbol->nameView()))
        delete symbol;
    else if (!addSymbol(symbol, true))
        delete symbol;
}

int TuiSymbolTable::addOwned(std::unique_ptr<TuiSymbol> symbol) {
    // Ownership is released only after the table has taken the symbol. If the table is closed, the
    // unique_ptr deletes it and the setter that made it answers -1.
    if (!addSymbol(symbol.get(), true)) return -1;
    symbol.release();
    return 0;
}

// Both connections carry this table's address, so they have to be undone and made anew when a
// symbol changes tables, as swap does.
void TuiSymbolTable::watch(TuiSymbol* symbol) {
    symbol->deleted.connect(&m_client, this, &TuiSymbolTable::onSymbolDeleted);
    symbol->modified.connect(&m_client, this, &TuiSymbolTable::onSymbolModified);
}

void TuiSymbolTable::unwatch(TuiSymbol* symbol) {
    symbol->deleted.disconnectInstance(this);
    symbol->modified.disconnectInstance(this);
}

namespace {

/// From both ends at once.
template <class List>
typename List::iterator placeIn(List& symbols, const TuiSymbol* symbol) {
    // The order is first, last, second, second to last and so on, which finds a symbol near either
    // end in a few steps. With three entries it looks at 0, 2 and 1; then back meets front and the
    // loop stops.
    for (auto front = symbols.begin(), back = symbols.end(); front != back; ++front) {
        if (*front == symbol) return front;
        if (--back == front) break;
        if (*back == symbol) return back;
    }
    return symbols.end();
}

}  // namespace

/// Takes the symbol out of the list and the names. Its name finds the next one that is called so.
void TuiSymbolTable::forget(TuiSymbol* symbol) {
    unwatch(symbol);
    if (const auto place = placeIn(m_symbols, symbol); place != m_symbols.end()) m_symbols.erase(place);
    // A listener may delete a symbol that removeAllSymbols has yet to reach. Without this the loop
    // there would use a dangling pointer.
    if (!m_leaving.empty()) std::erase(m_leaving, symbol);
    if (symbol->m_isRenamed)  // it may stand under earlier names
        std::erase_if(m_symbolsByName, [=](auto& entry) { return entry.second == symbol; });
    const auto entry = m_symbolsByName.find(symbol->nameView());
    // When the name finds another symbol, that entry stays as it is.
    if (entry == m_symbolsByName.end() || entry->second != symbol) return;
    // With a name for each of the others, none has this one.
    const bool isTheOnlyOne = !TuiSymbol::s_renamed && m_symbols.size() + 1 == m_symbolsByName.size();
    // The count saves a search through the whole list. Five symbols under five names leave four in
    // the list, and 4 + 1 == 5, so no namesake is left. Five symbols under four names give 4 + 1
    // != 4, so the list is searched and the earliest namesake takes over the name.
    const auto next = isTheOnlyOne ? m_symbols.end()
                                   : std::ranges::find(m_symbols, symbol->nameView(), &TuiSymbol::nameView);
    if (next == m_symbols.end())
        m_symbolsByName.erase(entry);
    else
        entry->second = *next;
}

void TuiSymbolTable::onSymbolDeleted(TuiSymbol* symbol) {
    forget(symbol);
    // The symbol is already in its base destructor here. Listeners may compare the pointer or read
    // the name, but must not call virtual methods such as type().
    if (!m_closed) changed.send({.kind = Event::kSymbolRemoved, .symbol = symbol});
}

int TuiSymbolTable::removeSymbol(const std::string& name) {
    // The map is asked directly, not findSymbol, so a symbol of the current array is never the one
    // removed.
    const auto entry = m_symbolsByName.find(name);
    if (m_closed || entry == m_symbolsByName.end()) return 0;
    TuiSymbol* symbol = entry->second;
    const bool isOwned =
        symbol->m_table == this;  // another's owner may delete it when it hears of the removal
    // forget also disconnects the table, so the delete below doesn't lead to onSymbolDeleted and a
    // second event.
    forget(symbol);
    changed.send({.kind = Event::kSymbolRemoved, .symbol = symbol});
    if (isOwned) delete symbol;
    return 1;
}

int TuiSymbolTable::removeSymbol(TuiSymbol* symbol) {
    if (m_closed || placeIn(m_symbols, symbol) == m_symbols.end()) return 0;
    forget(symbol);
    // From here the caller owns the symbol, and listeners already see it without a table.
    if (symbol->m_table == this) symbol->m_table = nullptr;
    changed.send({.kind = Event::kSymbolRemoved, .symbol = symbol});
    return 1;
}

bool TuiSymbolTable::removeAllSymbols() {
    // The order is reversed because the loop takes from the back, so the symbol listed first goes
    // first. A listener may call this method again while the loop runs: the new entries go in
    // front, the inner call empties the whole of m_leaving, and the outer loop then ends.
    m_leaving.insert(m_leaving.begin(), m_symbols.rbegin(), m_symbols.rend());
    // List and map are emptied before the first delete, so that a listener doesn't come upon
    // symbols through them that are about to go.
    m_symbols.clear();
    m_symbolsByName.clear();
    while (!m_leaving.empty()) {  // who hears that one goes may delete others
        TuiSymbol* const symbol = m_leaving.back();
        m_leaving.pop_back();
        // Otherwise each delete would come back through onSymbolDeleted and be announced singly;
        // one event at the end stands for all.
        unwatch(symbol);
        // Symbols that are merely listed here live on with their owner.
        if (symbol->m_table == this) delete symbol;
    }
    if (!m_closed) changed.send({.kind = Event::kSymbolsCleared});
    return true;
}

TuiSymbol* TuiSymbolTable::findSymbol(std::string_view name, unsigned typeId) const {
    if (TuiSymbol* shadowing = findInCurrentArray(name)) return shadowing;
    const auto entry = m_symbolsByName.find(name);
    if (entry == m_symbolsByName.end()) return nullptr;
    // The type is compared with the one symbol that holds the name. If it differs the answer is
    // null, even when a later namesake would fit.
    return typeId == kAnyType || unsigned(entry->second->type()) == typeId ? entry->second : nullptr;
}

TuiSymbol* TuiSymbolTable::findSymbol(const std::vector<std::string>& path) const {
    if (path.empty()) return nullptr;
    if (path.size() == 1) return findSymbol(path.back());
    // All but the last element name tables: {"a", "b", "c"} looks for symbol c in table b, which
    // is nested in a.
    const TuiTableReference table = findSymTable(std::vector(path.begin(), path.end() - 1));
    return table ? table->findSymbol(path.back()) : nullptr;
}

int TuiSymbolTable::forEachSymbol(const std::function<int(TuiSymbol*)>& visit) const {
    // The size is read anew at each step, so a visitor may add symbols and they are visited too.
    // Iterators into the deque would not survive that.
    for (size_t i = 0; i < m_symbols.size(); ++i)
        if (const int result = visit(m_symbols[i])) return result;
    return 0;
}

bool TuiSymbolTable::anySymbol_if(const std::function<bool(TuiSymbol*)>& predicate) const {
    // True becomes 1, which ends the walk at the first match.
    return forEachSymbol([&](TuiSymbol* symbol) { return int(predicate(symbol)); });
}

int tuiCompareSymbolNames(const TuiSymbol* a, const TuiSymbol* b) {
    const int order = a->nameView().compare(b->nameView());
    // compare promises no more than a sign, so the result is brought to exactly -1, 0 or 1.
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

// ---- Typed access

template <class Symbol, class Value>
int TuiSymbolTable::setValue(const char* name, TuiType type, Value value) {
    TuiSymbol* symbol = findSymbol(textOf(name));
    // A new symbol already holds the value and is announced as added, not as modified.
    if (!symbol) return addOwned(std::make_unique<Symbol>(name, value));
    if (symbol->type() != type) return -1;
    const int result = static_cast<Symbol*>(symbol)->set(value);
    // An answer of -1 means that nothing is to be announced; otherwise the value goes on to the
    // linked symbols.
    if (result != -1) symbol->valueChanged(false, false);
    return result;
}

int TuiSymbolTable::setBool(const char* name, bool value) {
    // Booleans and integers share TUI_INTEGER, so setValue couldn't tell them apart and would cast
    // a plain integer symbol to TuiBoolSymbol. An existing symbol therefore keeps its kind and is
    // set as an integer; just a missing one is made as a boolean.
    if (findSymbol(textOf(name))) return setInteger(name, value);
    return setValue<TuiBoolSymbol>(name, TUI_INTEGER, value);
}
int TuiSymbolTable::setInteger(const char* name, int value) {
    return setValue<TuiIntegerSymbol>(name, TUI_INTEGER, value);
}
int TuiSymbolTable::setDouble(const char* name, double value) {
    return setValue<TuiFloatSymbol>(name, TUI_FLOAT, value);
}
int TuiSymbolTable::setString(const char* name, const char* text) {
    return setValue<TuiStringSymbol>(name, TUI_STRING, text);
}
int TuiSymbolTable::setTriple(const char* name, const float* values) {
    return setValue<TuiTripleSymbol>(name, TUI_TRIPLE, values);
}

int TuiSymbolTable::setTripleFromDoubles(const char* name, const double* values) {
    if (!values) return setTriple(name, nullptr);
    // Triples are set in single precision: 0.1 arrives as about 0.100000001.
    const float single[3] = {float(values[0]), float(values[1]), float(values[2])};
    return setTriple(name, single);
}

int TuiSymbolTable::setTableRef(const char* name, TuiSymbolTable* table) {
    TuiSymbol* symbol = findSymbol(textOf(name));
    if (!symbol) return addOwned(std::make_unique<TuiTableRefSymbol>(name, table));
    if (symbol->type() != TUI_TABLE_REF) return -1;
    auto* reference = static_cast<TuiTableRefSymbol*>(symbol);
    // Setting the same table again changes nothing, so the listeners aren't told.
    if (reference->symbolTable() == table) return 0;
    reference->set(table);
    reference->valueChanged(false, true);
    return 0;
}

int TuiSymbolTable::setFunction(const char* name, std::function<void()> action) {
    TuiSymbol* symbol = findSymbol(textOf(name));
    if (!symbol) return addOwned(std::make_unique<TuiFunctionSymbol>(name, action));
    if (symbol->type() != TUI_FUNCTION) return -1;
    auto* function = static_cast<TuiFunctionSymbol*>(symbol);
    // std::function objects can't be compared, so setting an existing symbol is announced even if
    // the action is the same.
    function->clear();
    function->set(action);
    function->valueChanged(false, false);
    return 0;
}

template <class Symbol>
const Symbol* TuiSymbolTable::symbolOf(const char* name, TuiType type) const {
    // For the getters a null name is an absent symbol, whereas the setters look it up as an empty
    // text.
    return static_cast<const Symbol*>(name ? findSymbol(name, unsigned(type)) : nullptr);
}

int TuiSymbolTable::getBool(const char* name, bool* value) const {
    // The type alone doesn't tell a boolean from an integer, so the class is checked too. After
    // setInteger("x", 1) getBool answers -1 for x, while boolValue gives true.
    auto* symbol = dynamic_cast<const TuiBoolSymbol*>(symbolOf<TuiIntegerSymbol>(name, TUI_INTEGER));
    if (!symbol || !value) return -1;
    *value = symbol->value() != 0;
    return 0;
}
int TuiSymbolTable::getInteger(const char* name, int* value) const {
    auto* symbol = symbolOf<TuiIntegerSymbol>(name, TUI_INTEGER);
    return symbol && value ? symbol->get(value) : -1;
}
int TuiSymbolTable::getFloat(const char* name, float* value) const {
    auto* symbol = symbolOf<TuiFloatSymbol>(name, TUI_FLOAT);
    return symbol && value ? symbol->get(value) : -1;
}
int TuiSymbolTable::getDouble(const char* name, double* value) const {
    auto* symbol = symbolOf<TuiFloatSymbol>(name, TUI_FLOAT);
    return symbol && value ? symbol->get(value) : -1;
}
int TuiSymbolTable::getString(const char* name, const char** text) const {
    auto* symbol = symbolOf<TuiStringSymbol>(name, TUI_STRING);
    return symbol ? symbol->get(text) : -1;
}
int TuiSymbolTable::getTriple(const char* name, float* values) const {
    auto* symbol = symbolOf<TuiTripleSymbol>(name, TUI_TRIPLE);
    return symbol ? symbol->get(values) : -1;
}
int TuiSymbolTable::getTripleAsDoubles(const char* name, double* values) const {
    auto* symbol = symbolOf<TuiTripleSymbol>(name, TUI_TRIPLE);
    return symbol ? symbol->get(values) : -1;
}

int TuiSymbolTable::intValue(const char* name) const {
    auto* symbol = symbolOf<TuiIntegerSymbol>(name, TUI_INTEGER);
    return symbol ? symbol->value() : 0;
}
float TuiSymbolTable::floatValue(const char* name) const {
    auto* symbol = symbolOf<TuiFloatSymbol>(name, TUI_FLOAT);
    return symbol ? float(symbol->value()) : 0;
}
std::string_view TuiSymbolTable::stringView(const char* name) const {
    auto* symbol = symbolOf<TuiStringSymbol>(name, TUI_STRING);
    return symbol ? symbol->textView() : std::string_view();
}
std::function<void()> TuiSymbolTable::functionValue(const char* name) const {
    auto* symbol = symbolOf<TuiFunctionSymbol>(name, TUI_FUNCTION);
    return symbol ? symbol->get() : nullptr;
}

int TuiSymbolTable::commitSymbol(const char* name) {
    TuiSymbol* symbol = findSymbol(textOf(name));
    // -1 stands for a missing symbol as well as for a kind without a saved value.
    return symbol ? symbol->commit() : -1;
}
int TuiSymbolTable::revertSymbol(const char* name) {
    TuiSymbol* symbol = findSymbol(textOf(name));
    return symbol ? symbol->revert() : -1;
}

// ---- Nested tables

int TuiSymbolTable::positionOf(const TuiSymbolTable* table) const {
    // Compares addresses, not names. A table that is nested twice is found at its first place.
    for (size_t i = 0; i < m_symTables.size(); ++i)
        if (m_symTables[i].get() == table) return int(i);
    return -1;
}

void TuiSymbolTable::addSymTable(TuiTableReference table) {
    if (m_closed || !table) return;
    m_symTables.push_back(table);
    changed.send({.kind = Event::kSymTableAdded, .table = table.get()});
}

void TuiSymbolTable::insertSymTable(TuiTableReference table, int position) {
    if (!table) return;
    // Among four tables, -3 becomes 0 and 9 becomes 4, the end. The event carries the corrected
    // position.
    position = std::clamp(position, 0, int(m_symTables.size()));
    m_symTables.insert(m_symTables.begin() + position, table);
    changed.send({.kind = Event::kSymTableInserted, .table = table.get(), .newIndex = position});
}

/// After an anchor that is not here the table goes to the end.
void TuiSymbolTable::insertSymTableAfter(TuiTableReference table, const TuiSymbolTable* anchor) {
    const int position = positionOf(anchor);
    insertSymTable(std::move(table), position < 0 ? int(m_symTables.size()) : position + 1);
}

void TuiSymbolTable::moveSymTable(const TuiSymbolTable* table, int position) {
    const int from = positionOf(table);
    if (from < 0) return;
    // At least one table is here, since from was found, so the upper bound can't fall below 0,
    // which std::clamp requires.
    position = std::clamp(position, 0, int(m_symTables.size()) - 1);
    const auto first = m_symTables.begin();
    // The position is the index after the move. In A B C D, moving A to 2 rotates the first three
    // to B C A D; moving D to 1 rotates the last three to A D B C. Tables outside that range stay
    // where they are.
    if (from < position)
        std::rotate(first + from, first + from + 1, first + position + 1);
    else
        std::rotate(first + position, first + from, first + from + 1);
    changed.send({.kind = Event::kSymTableMoved,
                  .table = m_symTables[position].get(),
                  .oldIndex = from,
                  .newIndex = position});
}

void TuiSymbolTable::removeSymTableAt(int position) {
    if (m_closed) return;
    // A position outside the list throws std::out_of_range.
    const auto place = placeOf(m_symTables, position);
    // This reference keeps the table alive until the listeners have heard of its removal, even if
    // the list held the last one.
    const TuiTableReference table = *place;
    m_symTables.erase(place);
    changed.send({.kind = Event::kSymTableRemoved, .table = table.get(), .oldIndex = position});
}

void TuiSymbolTable::removeSymTable(const TuiTableReference& table) {
    const int position = table ? positionOf(table.get()) : -1;
    if (position >= 0) removeSymTableAt(position);
}

void TuiSymbolTable::removeSymTables_if(const std::function<bool(const TuiTableReference&)>& predicate) {
    if (m_closed) return;
    std::vector<TuiTableReference> chosen;
    // The walk uses a copy because the predicate may change the list. Removal waits until all have
    // been asked; a table that a listener has taken out in the meantime is no longer found and is
    // passed over.
    for (auto& table : std::vector(m_symTables))
        if (predicate(table)) chosen.push_back(table);
    for (auto& table : chosen) removeSymTable(table);
}

void TuiSymbolTable::removeAllSymTables() {
    if (m_closed) return;
    m_symTables.clear();
    changed.send({.kind = Event::kSymTablesCleared});
}

void TuiSymbolTable::purgeSymTables() {
    if (m_closed) return;
    // The copy holds a reference to each table, so they last through the loop whatever listeners
    // remove. This table's own symbols stay.
    for (auto& table : std::vector(m_symTables)) {
        table->removeAllSymbols();
        table->purgeSymTables();
    }
    removeAllSymTables();
}

TuiTableReference TuiSymbolTable::findSymTable(const std::string& name) const {
    // Looks at direct children only and answers with the first of that name.
    for (auto& table : m_symTables)
        if (table->name() == name) return table;
    return {};
}

TuiTableReference TuiSymbolTable::findSymTable(const std::vector<std::string>& path) const {
    TuiTableReference found;
    for (auto& name : path) {
        // The first name is looked up here, each later one in the table found before it. One
        // missing step ends the search, and an empty path finds nothing.
        found = found ? found->findSymTable(name) : findSymTable(name);
        if (!found) return {};
    }
    return found;
}

bool TuiSymbolTable::anySymTable_if(const std::function<bool(TuiSymbolTable*)>& predicate) const {
    // Walks over a copy, so the predicate may add or remove tables.
    for (auto& table : std::vector(m_symTables))
        if (predicate(table.get())) return true;
    return false;
}

// ---- The table as a whole

TuiTableReference TuiSymbolTable::copyFlat() const {
    TuiTableReference copy = new TuiSymbolTable(m_name.c_str(), m_typeCode, m_typeName.c_str(), m_enabled);
    // The new table is open even when this one is closed, so it accepts the clones and owns them.
    // They aren't linked to the originals.
    for (TuiSymbol* symbol : m_symbols) copy->addSymbol(symbol->clone().release(), true);
    return copy;
}

TuiTableReference TuiSymbolTable::copy() const {
    return copy_if([](const TuiTableReference&) { return true; });
}

TuiTableReference TuiSymbolTable::copy_if(
    const std::function<bool(const TuiTableReference&)>& predicate) const {
    TuiTableReference result = copyFlat();
    for (auto& table : std::vector(m_symTables)) {
        // A refused table is left out with all that is nested in it. The table on which the copy
        // was called is not asked about.
        if (!predicate(table)) continue;
        const TuiTableReference nested = table->copy_if(predicate);
        result->addSymTable(nested);
        const TuiSymbolLink link(nested);
        // The nested copy is added first and then resolved against the new table, not against the
        // one being copied.
        if (link.isLink()) link.resolve(*result);
    }
    return result;
}

void TuiSymbolTable::swap(TuiSymbolTable& other) {
    if (&other == this) return;
    const std::deque<TuiSymbol*> mine = m_symbols, theirs = other.m_symbols;
    // The symbols' signals lead to the table that listed them. They must be cut before the lists
    // change hands and are connected to the new table in adopt.
    for (TuiSymbol* symbol : mine) unwatch(symbol);
    for (TuiSymbol* symbol : theirs) other.unwatch(symbol);

    std::swap(m_name, other.m_name);
    std::swap(m_typeName, other.m_typeName);
    std::swap(m_typeCode, other.m_typeCode);
    std::swap(m_enabled, other.m_enabled);
    std::swap(m_symbolsByName, other.m_symbolsByName);
    std::swap(m_symbols, other.m_symbols);
    std::swap(m_symTables, other.m_symTables);

    auto adopt = [](TuiSymbolTable& table, const TuiSymbolTable& previous) {
        for (TuiSymbol* symbol : table.m_symbols) {
            // removeAllSymbols deletes a symbol only if m_table is the table itself, so the owner
            // has to follow the list.
            if (symbol->m_table == &previous) symbol->m_table = &table;
            table.watch(symbol);
        }
    };
    adopt(*this, other);
    adopt(other, *this);

    // Listeners of both tables get the same event: its table is the one on which swap was called.
    const Event event{.kind = Event::kSwapped, .table = this};
    changed.send(event);
    other.changed.send(event);
}

void TuiSymbolTable::clear() {
    if (m_closed) return;
    // The empty table gets this one's name, type and enabled state, so these survive the swap. The
    // old contents last until the reference goes at the end, after the listeners have heard; what
    // they hear is kSwapped, not kSymbolsCleared.
    const TuiTableReference empty =
        new TuiSymbolTable(m_name.c_str(), m_typeCode, m_typeName.c_str(), m_enabled);
    swap(*empty);
}

void TuiSymbolTable::blockModificationSignals(bool block) {
    auto apply = [block](qxRTB::SignalBase& signal) { block ? signal.block() : signal.unblock(); };
    // The symbols' deleted signals stay open, since the table must still hear when one goes.
    // Symbols added between blocking and unblocking get just the second call.
    for (TuiSymbol* symbol : m_symbols) apply(symbol->modified);
    apply(symbolModified);
    apply(changed);
    for (auto& table : m_symTables) table->blockModificationSignals(block);
}
