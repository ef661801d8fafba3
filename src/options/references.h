// Option symbols that refer to something: another symbol, a table, or an action. A reference to a symbol or a table
// that is deleted becomes null.
#pragma once
#include <array>
#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "options/symbol.h"

class TuiSymbolRefSymbol : public TuiSymbol {
 public:
    explicit TuiSymbolRefSymbol(const char* name, TuiSymbol* symbol = nullptr) : TuiSymbol(name) {
        set(symbol);
    }
    ~TuiSymbolRefSymbol() override { set(nullptr); }  // it may refer to itself

    int type() const override { return TUI_SYMBOL_REF; }
    std::unique_ptr<TuiSymbol> clone() const override;
    int compare(const TuiSymbol& other) const override;
    void assign(const TuiSymbol* other) override;

    TuiSymbol* symbol() const { return m_symbol; }
    void set(TuiSymbol* symbol);

 protected:
    void takeLinkedValue(const TuiSymbol& source) override { assign(&source); }

 private:
    void symbolDeleted(TuiSymbol* symbol) {
        if (symbol == m_symbol) m_symbol = nullptr;
    }
    TuiSymbol* m_symbol = nullptr;
};

class TuiTableRefSymbol : public TuiSymbol {
 public:
    explicit TuiTableRefSymbol(const char* name, TuiSymbolTable* table = nullptr) : TuiSymbol(name) {
        set(table);
    }

    int type() const override { return TUI_TABLE_REF; }
    std::unique_ptr<TuiSymbol> clone() const override;
    int compare(const TuiSymbol& other) const override;
    void assign(const TuiSymbol* other) override;

    TuiSymbolTable* symbolTable() const { return m_symbolTable; }
    void set(TuiSymbolTable* table);

 protected:
    void takeLinkedValue(const TuiSymbol& source) override { assign(&source); }

 private:
    void tableDeleted(TuiSymbolTable* table) {
        if (table == m_symbolTable) m_symbolTable = nullptr;
    }
    TuiSymbolTable* m_symbolTable = nullptr;
};

/// What an action takes and answers. Pointers are not owned.
using TuiSymbolValue = std::variant<int, float, double, bool, const char*, std::string, const double*,
                                    std::array<double, 3>, TuiSymbolTable*>;

/// An action that is stored, found, copied and run by name like any option.
class TuiFunctionSymbol : public TuiSymbol {
 public:
    using Arguments = std::vector<TuiSymbolValue>;
    using Callable = std::function<TuiSymbolValue(const Arguments&)>;

    explicit TuiFunctionSymbol(const char* name, const std::function<void()>& action = {}) : TuiSymbol(name) {
        set(action);
    }

    int type() const override { return TUI_FUNCTION; }
    std::unique_ptr<TuiSymbol> clone() const override;
    int compare(const TuiSymbol&) const override { return 0; }
    void assign(const TuiSymbol* other) override;

    /// An empty action leaves the stored one; `clear` drops it.
    void set(const std::function<void()>& action);
    void setCallable(Callable callable) { m_callable = std::move(callable); }
    /// Runs the stored action; refers to this symbol, which must outlive it.
    std::function<void()> get() const;
    bool isSet() const { return bool(m_callable); }
    void call() const;
    /// Throws std::bad_function_call when nothing is stored.
    TuiSymbolValue invoke(const Arguments& arguments) const { return m_callable(arguments); }
    void clear();

 protected:
    void takeLinkedValue(const TuiSymbol& source) override { assign(&source); }
    bool locksAgainstLinks() const override { return false; }

 private:
    Arguments m_arguments;
    Callable m_callable;
};
