/*
 * Implements symbols whose value is a pointer to a symbol or table, or a callable action. The two
 * pointer kinds route construction, cloning and assignment through `set`, which keeps the
 * connection to the target's `deleted` signal in step with the pointer. The action kind stores one
 * callable form, into which `set` wraps plain actions.
 */
#include "options/references.h"

#include "options/table.h"

// ---- Symbols

void TuiSymbolRefSymbol::set(TuiSymbol* symbol) {
    // The old connection goes first, so that setting the same symbol again does not leave two.
    if (m_symbol) m_symbol->deleted.disconnectInstance(this);
    // A symbol already being destroyed is taken as null, so that no pointer to it is kept.
    if (symbol && symbol->isGoing()) symbol = nullptr;
    m_symbol = symbol;
    if (symbol) symbol->deleted.connect(&m_client, this, &TuiSymbolRefSymbol::symbolDeleted);
}

std::unique_ptr<TuiSymbol> TuiSymbolRefSymbol::clone() const {
    return std::make_unique<TuiSymbolRefSymbol>(name(), m_symbol);
}

// Compares identity, not content: references to two different symbols that both hold 5 count as
// different.
int TuiSymbolRefSymbol::compare(const TuiSymbol& other) const {
    return other.type() != type() || static_cast<const TuiSymbolRefSymbol&>(other).m_symbol != m_symbol;
}

void TuiSymbolRefSymbol::assign(const TuiSymbol* other) {
    if (other && other != this && other->type() == type())
        set(static_cast<const TuiSymbolRefSymbol*>(other)->m_symbol);
}

// ---- Tables

void TuiTableRefSymbol::set(TuiSymbolTable* table) {
    if (m_symbolTable) m_symbolTable->deleted.disconnectInstance(this);
    if (table && table->isGoing()) table = nullptr;
    m_symbolTable = table;
    if (table) table->deleted.connect(&m_client, this, &TuiTableRefSymbol::tableDeleted);
}

std::unique_ptr<TuiSymbol> TuiTableRefSymbol::clone() const {
    return std::make_unique<TuiTableRefSymbol>(name(), m_symbolTable);
}

int TuiTableRefSymbol::compare(const TuiSymbol& other) const {
    return other.type() != type() ||
           static_cast<const TuiTableRefSymbol&>(other).m_symbolTable != m_symbolTable;
}

void TuiTableRefSymbol::assign(const TuiSymbol* other) {
    if (other && other != this && other->type() == type())
        set(static_cast<const TuiTableRefSymbol*>(other)->m_symbolTable);
}

// ---- Actions

std::unique_ptr<TuiSymbol> TuiFunctionSymbol::clone() const {
    auto copy = std::make_unique<TuiFunctionSymbol>(name());
    // Goes through `assign` because the constructor takes a plain action, which could not carry
    // over a callable with arguments and a result.
    copy->assign(this);
    return copy;
}

void TuiFunctionSymbol::assign(const TuiSymbol* other) {
    if (!other || other == this || other->type() != type()) return;
    auto* source = static_cast<const TuiFunctionSymbol*>(other);
    // An empty source empties this symbol too, whereas `set` ignores an empty action.
    m_callable = source->m_callable;
    m_arguments = source->m_arguments;
}

void TuiFunctionSymbol::set(const std::function<void()>& action) {
    if (!action) return;
    // The wrapper ignores its arguments and answers the integer 0.
    m_callable = [action](const Arguments&) -> TuiSymbolValue { return action(), 0; };
}

std::function<void()> TuiFunctionSymbol::get() const {
    if (!m_callable) return {};
    // Reads the callable and arguments when run, so a later `set` changes what it does, and after
    // `clear` it throws `std::bad_function_call`.
    return [this] { invoke(m_arguments); };
}

void TuiFunctionSymbol::call() const {
    // The test makes an empty symbol do nothing, where `invoke` would throw. The action's answer
    // is dropped.
    if (m_callable) invoke(m_arguments);
}

void TuiFunctionSymbol::clear() {
    m_callable = nullptr;
    m_arguments.clear();
}
