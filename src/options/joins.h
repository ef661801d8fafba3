// Keeping the symbols of whole tables in step: joins by name, one-time updates, and the small nested tables that record
// that a symbol of their parent follows another one.
#pragma once
#include "options/table.h"

/// Links every symbol of `a` to its namesake in `b`, whose value wins. With `addMissing`, `b` gains linked copies of
/// the symbols it lacks.
void TuiJoinSymbolTable(TuiSymbolTable* a, TuiSymbolTable* b, bool addMissing);
void TuiDisjoinSymbolTable(TuiSymbolTable* a, TuiSymbolTable* b);
void TuiDisjoinSymbolTable(TuiSymbolTable* a);

/// Copies the values that differ from the source's symbols to their namesakes and announces each. Makes no links.
void TuiUpdateSymbolTable(const TuiSymbolTable* source, TuiSymbolTable* destination);

/// A nested table that says: the parent's symbol `source` follows the symbol `target`.
class TuiSymbolLink {
 public:
    TuiSymbolLink() = default;
    explicit TuiSymbolLink(TuiTableReference table) : m_table(std::move(table)) {}
    static TuiSymbolLink create(const char* name, const char* source, const char* target);

    bool isLink() const;
    const char* source() const { return text("source"); }
    const char* target() const { return text("target"); }
    TuiSymbol* targetSymbol() const;
    void setTargetSymbol(TuiSymbol* symbol);
    /// Makes the link that is recorded; `scope` is the table that holds this one.
    void resolve(const TuiSymbolTable& scope) const;

    const TuiTableReference& table() const { return m_table; }

 private:
    const char* text(const char* symbol) const;
    TuiTableReference m_table;
};
