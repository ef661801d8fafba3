/*
 * Ties symbols of different tables together by name, or copies values between them once. The table
 * functions walk one table, look up each symbol's namesake in the other, and leave the lasting
 * connection to `TuiSymbol::link`, which gives the calling symbol the value of its argument. The
 * side on which `link` is called therefore decides whose value survives. `TuiSymbolLink` stores
 * such a connection as a small nested table, which `resolve` later turns into a real link.
 */
#include "options/joins.h"

#include "options/references.h"
#include "options/values.h"

namespace {

// The type name that marks a nested table as a recorded link: `create` writes it and `isLink`
// tests for it.
constexpr const char* kLinkType = "symbol.join";

// Matches by name alone, whatever the kind. An unnamed symbol has no namesake.
TuiSymbol* namesake(const TuiSymbolTable& table, const TuiSymbol& symbol) {
    return symbol.name() ? table.findSymbol(symbol.name()) : nullptr;
}

/// What listeners do to the table meanwhile ends no walk badly: every step looks at the list anew.
template <class Use>
void forEach(const TuiSymbolTable& table, Use use) {
    table.forEachSymbol([&](TuiSymbol* symbol) { return use(symbol), 0; });
}

}  // namespace

void TuiJoinSymbolTable(TuiSymbolTable* a, TuiSymbolTable* b, bool addMissing) {
    if (!a || !b || a == b) return;
    forEach(*a, [=](TuiSymbol* symbol) {
        TuiSymbol* other = namesake(*b, *symbol);
        if (!other) {
            if (addMissing) b->addSymbolIfAbsent(symbol->linkedClone().release(), true);
            return;
        }
        // The same symbol may stand in both tables, and a pair already linked needs no second
        // announcement.
        if (other == symbol || symbol->isLinkedTo(*other)) return;
        // Must be measured before `link`, which makes both equal. If `a` holds 3 and `b` holds 5,
        // both end at 5 and the change is announced; if both held 5, they are linked without an
        // announcement here.
        const bool differed = symbol->compare(*other) != 0;
        symbol->link(*other);
        if (differed) other->valueChanged(false, false);
    });
}

void TuiDisjoinSymbolTable(TuiSymbolTable* a, TuiSymbolTable* b) {
    if (!a || !b) return;
    // Cuts direct links alone; two namesakes may stay connected through a third symbol. A plain
    // loop will do, as unlinking calls no listeners.
    for (TuiSymbol* symbol : a->symbols())
        if (TuiSymbol* other = namesake(*b, *symbol)) symbol->unlink(*other);
}

// Drops every link of each symbol, including those to symbols outside any table it was joined
// with.
void TuiDisjoinSymbolTable(TuiSymbolTable* a) {
    if (!a) return;
    for (TuiSymbol* symbol : a->symbols()) symbol->unlinkAll();
}

void TuiUpdateSymbolTable(const TuiSymbolTable* source, TuiSymbolTable* destination) {
    if (!source || !destination) return;
    forEach(*destination, [=](TuiSymbol* symbol) {
        TuiSymbol* newer = namesake(*source, *symbol);
        if (!newer || symbol->compare(*newer) == 0) return;
        symbol->assign(newer);
        symbol->valueChanged(true, false);
    });
}

// Unlike `TuiUpdateSymbolTable`, this does not compare first: with `notify`, symbols whose value
// stayed the same are announced too.
void TuiSymbolTable::copyValuesInto(TuiSymbolTable& other, bool notify) const {
    forEach(other, [=, this](TuiSymbol* symbol) {
        TuiSymbol* source = namesake(*this, *symbol);
        if (!source) return;
        symbol->assign(source);
        if (notify) symbol->valueChanged(false, false);
    });
}

// The incoming symbol's value wins over a standing one. The answer is this table's own symbol, or
// null when the table refuses the copy, which is then destroyed. `symbol` must not be null.
TuiSymbol* TuiSymbolTable::joinSymbol(TuiSymbol* symbol) {
    if (TuiSymbol* standing = namesake(*this, *symbol)) {
        standing->link(*symbol);
        return standing;
    }
    std::unique_ptr<TuiSymbol> copy = symbol->linkedClone();
    return addSymbol(copy.get(), true) ? copy.release() : nullptr;
}

std::vector<std::unique_ptr<TuiSymbol>> TuiSymbolTable::linkedClones() const {
    std::vector<std::unique_ptr<TuiSymbol>> clones;
    for (TuiSymbol* symbol : m_symbols) clones.push_back(symbol->linkedClone());
    return clones;
}

// Nested tables are copied by recursion, so symbols are linked at every depth. The tables
// themselves are not tied: a symbol added to one later does not appear in the other.
TuiTableReference TuiSymbolTable::linkedCopy() const {
    TuiTableReference copy = new TuiSymbolTable(m_name.c_str(), m_typeCode, m_typeName.c_str(), m_enabled);
    for (auto& clone : linkedClones()) copy->addSymbol(clone.release(), true);
    for (auto& table : m_symTables) copy->addSymTable(table->linkedCopy());
    return copy;
}

// ---- Recorded links

TuiSymbolLink TuiSymbolLink::create(const char* name, const char* source, const char* target) {
    TuiSymbolLink link(new TuiSymbolTable(name, 0, kLinkType));
    link.m_table->addSymbol(new TuiStringSymbol("source", source), true);
    link.m_table->addSymbol(new TuiStringSymbol("target", target), true);
    link.m_table->addSymbol(new TuiSymbolRefSymbol("targetSym"), true);
    return link;
}

bool TuiSymbolLink::isLink() const {
    return m_table && m_table->typeName() == kLinkType;
}

const char* TuiSymbolLink::text(const char* symbol) const {
    const char* text = nullptr;
    if (m_table) m_table->getString(symbol, &text);
    return text;
}

// Null also after the target has been deleted, since the reference symbol clears itself then.
TuiSymbol* TuiSymbolLink::targetSymbol() const {
    TuiSymbol* symbol = m_table ? m_table->findSymbol("targetSym", TUI_SYMBOL_REF) : nullptr;
    return symbol ? static_cast<TuiSymbolRefSymbol*>(symbol)->symbol() : nullptr;
}

void TuiSymbolLink::setTargetSymbol(TuiSymbol* target) {
    if (TuiSymbol* symbol = m_table ? m_table->findSymbol("targetSym", TUI_SYMBOL_REF) : nullptr)
        static_cast<TuiSymbolRefSymbol*>(symbol)->set(target);
}

void TuiSymbolLink::resolve(const TuiSymbolTable& scope) const {
    TuiSymbol* followed = targetSymbol();
    TuiSymbol* follower = source() ? scope.findSymbol(source()) : nullptr;
    // The follower takes the target's value. While either end is missing nothing happens, so the
    // call can be repeated once both exist.
    if (followed && follower && !follower->isLinkedTo(*followed)) follower->link(*followed);
}
