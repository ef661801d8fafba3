/*
 * Covers a symbol's naming, its linked clones and the word of its changes; on deletion the links
 * and the table pointer go before the listeners hear.
 */
#include "options/symbol.h"

#include <utility>

#include "options/table.h"

TuiSymbol::~TuiSymbol() {
    s_renamed -= m_isRenamed;
    m_isGoing = true;
    unlinkAll();
    m_table = nullptr;
    deleted.send(this);
}

void TuiSymbol::setName(const char* name) {
    if (!name) return;
    // The first name doesn't count, and a symbol counts once however often it is renamed.
    if (m_name && !std::exchange(m_isRenamed, true)) ++s_renamed;
    m_name = name;
}

void TuiSymbol::listIn(TuiSymbolTable* table) {
    if (table) table->addSymbol(this, false);
}

std::unique_ptr<TuiSymbol> TuiSymbol::linkedClone() {
    std::unique_ptr<TuiSymbol> copy = clone();
    copy->link(*this);
    return copy;
}

void TuiSymbol::valueChanged(bool flag, bool localOnly) {
    if (isLocked()) return;
    if (localOnly)
        modified.send(this, flag);
    else
        propagate(flag, true);
}
