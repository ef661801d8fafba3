// Option symbols: named, typed option values. Each holds a current and a saved value, so that a tool can show a change
// live and keep it (commit) or throw it away (revert) later. Linked symbols always hold the same value.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/signals.h"

class TuiSymbolTable;

/// What a symbol holds, as files and callers know it.
enum TuiType : int {
    TUI_INTEGER = 1,  ///< booleans too
    TUI_FLOAT = 2,    ///< doubles too
    TUI_STRING = 3,
    TUI_TRIPLE = 4,
    TUI_DOUBLE_ARRAY = 5,
    TUI_FUNCTION = 300,
    TUI_TABLE_REF = 301,
    TUI_SYMBOL_REF = 302,
};

/// In which of the user's units a number is shown.
enum TuiUnits : unsigned { TUI_NO_UNITS = 0, TUI_LINEAR = 1, TUI_ANGULAR = 2 };

class TuiSymbol {
 public:
    TuiSymbol(const TuiSymbol&) = delete;
    TuiSymbol& operator=(const TuiSymbol&) = delete;
    virtual ~TuiSymbol();

    virtual int type() const = 0;
    /// An unlinked copy of the same kind, with value, saved value and range, in no table.
    virtual std::unique_ptr<TuiSymbol> clone() const = 0;
    std::unique_ptr<TuiSymbol> linkedClone();

    /// Value to saved value and back. Both answer 0, or -1 for a kind without a saved value. They work on locked symbols.
    virtual int commit() { return -1; }
    virtual int revert() { return -1; }
    virtual bool isModified() const { return false; }
    virtual bool hasRange() const { return false; }
    /// 0 when the other symbol holds the same value.
    virtual int compare(const TuiSymbol& other) const = 0;
    virtual void print() const {}

    /// Copies from a symbol of the same kind; a locked symbol keeps what it has. They announce nothing.
    virtual void assign(const TuiSymbol* other) {}
    virtual void copyValue(const TuiSymbol* other) {}
    virtual void copySavedValue(const TuiSymbol* other) {}
    virtual void copyRange(const TuiSymbol* other) {}

    /// Null for a symbol without a name.
    const char* name() const { return m_name ? m_name->c_str() : nullptr; }
    /// The same for comparisons: empty without a name.
    std::string_view nameView() const { return m_name ? std::string_view(*m_name) : std::string_view(); }
    void setName(const char* name);

    /// The table that owns the symbol; null for one that is only listed in tables.
    TuiSymbolTable* table() const { return m_table; }

    /// True while the symbol tells of its deletion: nobody who comes now will hear of it.
    bool isGoing() const { return m_isGoing; }

    bool isLocked() const { return m_locked != 0; }
    int setLocked(int locked) { return std::exchange(m_locked, locked); }

    /// Commands leave symbols with this flag out when they are asked which options were modified.
    static constexpr unsigned kNotAnOption = 0x1;
    void setFlags(unsigned mask) { m_flags |= mask; }
    bool testFlags(unsigned mask) const { return (m_flags & mask) != 0; }

    /// Call it after changing the value. With `localOnly` this symbol's listeners hear of it; without, the value goes
    /// to every linked symbol and their listeners do. A locked symbol stays silent. The flag is passed on unchanged.
    void valueChanged(bool flag, bool localOnly);

    /// Takes the other symbol's value, saved value and range, and keeps the two equal from then on.
    void link(TuiSymbol& other);
    void unlink(TuiSymbol& other);
    void unlinkAll();
    bool isLinkedTo(const TuiSymbol& other) const;     ///< directly
    bool isConnectedTo(const TuiSymbol& other) const;  ///< through any number of links
    /// Writes this symbol's value into every symbol that links lead to, once each. What a listener changes on the way
    /// is passed on as well when the listener has returned, so that all agree in the end.
    void propagate(bool flag, bool emit);

    qxRTB::Signal<TuiSymbol*, bool> modified;
    qxRTB::Signal<TuiSymbol*> deleted;

 protected:
    explicit TuiSymbol(const char* name) { setName(name); }

    /// Lists the symbol in a table that doesn't own it. Constructors call it last.
    void listIn(TuiSymbolTable* table);

    /// The current value of a linked symbol arrives.
    virtual void takeLinkedValue(const TuiSymbol& source) = 0;
    virtual bool locksAgainstLinks() const { return true; }

    qxRTB::SignalClient m_client;

 private:
    friend class TuiSymbolTable;
    struct Connections;
    struct Wave;
    class Waves;

    void takeWave(const Wave& wave);

    std::optional<std::string> m_name;
    std::shared_ptr<Connections> m_connections;
    TuiSymbolTable* m_table = nullptr;
    int m_locked = 0;
    unsigned m_flags = 0;
    bool m_isRenamed = false;
    static inline constinit int s_renamed = 0;  ///< how many there are
    bool m_isGoing = false;
};
