#include "options/symbol.h"

#include "options/table.h"

TuiSymbol::~TuiSymbol() {
    m_isGoing = true;
    unlinkAll();
    m_table = nullptr;
    deleted.send(this);
}

void TuiSymbol::setName(const char* name) {
    if (!name) return;
    m_isRenamed = m_name.has_value();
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
