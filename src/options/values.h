// The kinds of option symbols that hold a value: numbers with an optional range, texts, triples and arrays.
//
// `set` and its kin respect the lock: on a locked symbol they change nothing and answer 0, as they do on success.
// `setValue` is the plain assignment: it ignores the lock. Both keep a number inside its range; neither announces
// anything (see TuiSymbol::valueChanged).
#pragma once
#include <array>
#include <limits>
#include <string_view>
#include <vector>

#include "options/symbol.h"

/// What integer and float symbols share. A range whose minimum is not below its maximum is none.
template <class Number>
class TuiNumberSymbol : public TuiSymbol {
 public:
    // Clamps because `valueRef` can put a number outside the range. Neither this nor `revert` asks
    // about the lock.
    int commit() override { return m_saved = clamped(m_value), 0; }
    // The saved number may lie outside a range set after it was stored: saved 50 with limits 0..10
    // comes back as 10, while m_saved keeps the 50.
    int revert() override { return m_value = clamped(m_saved), 0; }
    bool hasRange() const override { return m_hasRange; }
    int compare(const TuiSymbol& other) const override;
    void assign(const TuiSymbol* other) override;
    void copyValue(const TuiSymbol* other) override;
    void copySavedValue(const TuiSymbol* other) override;
    void copyRange(const TuiSymbol* other) override;

    Number value() const { return m_value; }
    Number savedValue() const { return m_saved; }
    // Writing through this reference passes by both the lock and the range.
    Number& valueRef() { return m_value; }

    void setValue(Number value) { m_value = clamped(value); }
    int set(Number value);
    int setValueAndSaved(Number value);
    /// Clamps the current value; the saved one only when it is next written.
    void setRange(Number minimum, Number maximum);

 protected:
    // Floating-point limits are those of float, although the number is a double, so that
    // `minimum()` and `maximum()` can return them as float. It has to be `lowest()`, since `min()`
    // is the smallest positive number for such types.
    static constexpr Number kLowest = std::is_integral_v<Number>
                                          ? std::numeric_limits<Number>::lowest()
                                          : Number(std::numeric_limits<float>::lowest());
    static constexpr Number kHighest = std::is_integral_v<Number> ? std::numeric_limits<Number>::max()
                                                                  : Number(std::numeric_limits<float>::max());

    // Sets no range, so the value is stored as it is.
    TuiNumberSymbol(const char* name, Number value) : TuiSymbol(name), m_value(value), m_saved(value) {}
    TuiNumberSymbol(const char* name, Number value, Number minimum, Number maximum);

    // Copies the range as well as the value, but leaves the saved number as it was.
    void takeLinkedValue(const TuiSymbol& source) override;
    Number clamped(Number value) const;
    const TuiNumberSymbol* sameKind(const TuiSymbol* other) const;

    Number m_value;
    Number m_saved;
    // Without a range these defaults are what the `minimum()` and `maximum()` of the derived
    // classes report; whether `clamped` applies them depends on m_hasRange alone.
    Number m_minimum = kLowest;
    Number m_maximum = kHighest;
    bool m_hasRange = false;
};

// Keeps including files from instantiating the class themselves; the definitions come from
// values.cpp.
extern template class TuiNumberSymbol<int>;
extern template class TuiNumberSymbol<double>;

class TuiIntegerSymbol : public TuiNumberSymbol<int> {
 public:
    explicit TuiIntegerSymbol(const char* name, int value = 0) : TuiNumberSymbol(name, value) {}
    // One number after the name is a value, two are a range. The value starts from 0 and is moved
    // into the range: limits 5 and 10 give 5, limits -3 and 3 give 0.
    TuiIntegerSymbol(const char* name, int minimum, int maximum)
        : TuiNumberSymbol(name, 0, minimum, maximum) {}
    // Delegates to the constructor without a table and lists the symbol only afterwards, when its
    // value and range are set. The derived classes repeat this pattern so that their own virtual
    // functions are in place by then.
    template <class... Args>
    TuiIntegerSymbol(TuiSymbolTable* table, Args... args) : TuiIntegerSymbol(args...) {
        listIn(table);
    }

    int type() const override { return TUI_INTEGER; }
    std::unique_ptr<TuiSymbol> clone() const override;
    bool isModified() const override { return m_value != m_saved; }
    void print() const override;

    int minimum() const { return m_minimum; }
    int maximum() const { return m_maximum; }
    // The pointer must not be null; unlike the getters of texts, triples and arrays, this one
    // doesn't test it.
    int get(int* value) const { return *value = m_value, 0; }
    bool equals(int value) const { return m_value == value; }
    bool differs(int value) const { return m_value != value; }
};

// Inherits the integer's `type()`, so bool and integer symbols copy from and compare with each
// other. A 7 copied from an integer stays 7 and prints as true.
class TuiBoolSymbol : public TuiIntegerSymbol {
 public:
    explicit TuiBoolSymbol(const char* name, bool value = false) : TuiIntegerSymbol(name, int(value)) {}
    template <class... Args>
    TuiBoolSymbol(TuiSymbolTable* table, Args... args) : TuiBoolSymbol(args...) {
        listIn(table);
    }

    std::unique_ptr<TuiSymbol> clone() const override;
    void print() const override;
    // Hides the integer version, so a direct call stores 0 or 1; the inherited `set` still takes
    // any integer.
    void setValue(bool value) { TuiIntegerSymbol::setValue(value); }
};

class TuiFloatSymbol : public TuiNumberSymbol<double> {
 public:
    // With two numbers after the name the second is the units, not a limit.
    TuiFloatSymbol(const char* name, double value, unsigned units = TUI_NO_UNITS)
        : TuiNumberSymbol(name, value), m_units(units) {}
    // A range therefore has to be followed by its units. The value starts from 0 and is clamped:
    // limits 1 and 5 give 1.
    TuiFloatSymbol(const char* name, double minimum, double maximum, unsigned units)
        : TuiNumberSymbol(name, 0, minimum, maximum), m_units(units) {}
    TuiFloatSymbol(const char* name, double value, double minimum, double maximum, unsigned units)
        : TuiNumberSymbol(name, value, minimum, maximum), m_units(units) {}
    template <class... Args>
    TuiFloatSymbol(TuiSymbolTable* table, Args... args) : TuiFloatSymbol(args...) {
        listIn(table);
    }

    int type() const override { return TUI_FLOAT; }
    std::unique_ptr<TuiSymbol> clone() const override;
    bool isModified() const override;
    void print() const override;

    // Rounded to float, so a limit such as 0.1 differs slightly from the one `clamped` uses.
    float minimum() const { return float(m_minimum); }
    float maximum() const { return float(m_maximum); }
    int get(double* value) const { return *value = m_value, 0; }
    int get(float* value) const { return *value = float(m_value), 0; }

    unsigned unitsKind() const { return m_units; }
    void setUnitsKind(unsigned units) { m_units = units; }
    bool isLinear() const { return m_units == TUI_LINEAR; }
    bool isAngular() const { return m_units == TUI_ANGULAR; }

 private:
    // Belongs to the symbol and not to its value: `assign` and linking leave it alone, and `clone`
    // passes it on explicitly.
    unsigned m_units;
};

// Shares the type number of TuiFloatSymbol, so the two copy from and compare with each other. It
// overrides `clone` to keep its own class in the copy.
class TuiDoubleSymbol : public TuiFloatSymbol {
 public:
    using TuiFloatSymbol::TuiFloatSymbol;
    std::unique_ptr<TuiSymbol> clone() const override;
};

/// What the kinds without a range share: a value and a saved value that are copied whole.
template <class Value>
class TuiPlainSymbol : public TuiSymbol {
 public:
    // Neither this nor `revert` asks about the lock.
    int commit() override { return m_saved = m_value, 0; }
    int revert() override { return m_value = m_saved, 0; }
    void assign(const TuiSymbol* other) override { copyValue(other), copySavedValue(other); }
    void copyValue(const TuiSymbol* other) override {
        if (auto* source = sameKind(other)) m_value = source->m_value;
    }
    void copySavedValue(const TuiSymbol* other) override {
        if (auto* source = sameKind(other)) m_saved = source->m_saved;
    }

 protected:
    using TuiSymbol::TuiSymbol;

    // The saved value stays, so a linked symbol can differ from its saved state afterwards.
    void takeLinkedValue(const TuiSymbol& source) override { copyValue(&source); }
    // Takes its argument by value to move it in; `storeBoth` needs two copies and so takes a
    // reference.
    int store(Value value) {
        if (!isLocked()) m_value = std::move(value);
        return 0;
    }
    int storeBoth(const Value& value) {
        if (!isLocked()) m_value = m_saved = value;
        return 0;
    }

    // The braces matter for triples, whose floats would otherwise start out indeterminate instead
    // of zero.
    Value m_value{};
    Value m_saved{};

 private:
    // The cast relies on each `type()` number standing for one Value type. A new class that reuses
    // a number with another Value would break it.
    const TuiPlainSymbol* sameKind(const TuiSymbol* other) const {
        return other && !isLocked() && other->type() == type() ? static_cast<const TuiPlainSymbol*>(other)
                                                               : nullptr;
    }
};

/// A text; null and empty are different values. Setting the text that is there already leaves it where it is: callers
/// may hold its address.
class TuiStringSymbol : public TuiPlainSymbol<std::optional<std::string>> {
 public:
    // Without a text both values are null, not empty.
    explicit TuiStringSymbol(const char* name, const char* text = nullptr) : TuiPlainSymbol(name) {
        setValueAndSaved(text);
    }
    template <class... Args>
    TuiStringSymbol(TuiSymbolTable* table, Args... args) : TuiStringSymbol(args...) {
        listIn(table);
    }

    int type() const override { return TUI_STRING; }
    std::unique_ptr<TuiSymbol> clone() const override;
    // Going from null to an empty text counts as a modification.
    bool isModified() const override { return m_value != m_saved; }
    int compare(const TuiSymbol& other) const override;
    void print() const override;

    const char* value() const { return m_value ? m_value->c_str() : nullptr; }
    const char* savedValue() const { return m_saved ? m_saved->c_str() : nullptr; }
    int get(const char** text) const;
    // Ignores the lock, but leaves an equal text in place just as `set` does.
    void setValue(const char* text) { replace(m_value, text); }
    int set(const char* text);
    int setValueAndSaved(const char* text);

    // Null and empty can't be told apart here or in `textView`. This returns a copy; the view
    // points into the symbol and must not outlive a change of its text.
    std::string textValue() const { return m_value.value_or(""); }
    std::string_view textView() const { return m_value ? std::string_view(*m_value) : std::string_view(); }
    /// Sets a text that differs and passes it on to linked symbols.
    void update(const std::string& text);

 private:
    static void replace(std::optional<std::string>& held, const char* text);
};

/// Three numbers in single precision: a colour, a direction, a size.
class TuiTripleSymbol : public TuiPlainSymbol<std::array<float, 3>> {
 public:
    explicit TuiTripleSymbol(const char* name, unsigned units = TUI_NO_UNITS)
        : TuiPlainSymbol(name), m_units(units) {}
    // A null pointer leaves both triples at zero.
    TuiTripleSymbol(const char* name, const float* values) : TuiTripleSymbol(name) {
        setValueAndSaved(values);
    }
    template <class... Args>
    TuiTripleSymbol(TuiSymbolTable* table, Args... args) : TuiTripleSymbol(args...) {
        listIn(table);
    }

    int type() const override { return TUI_TRIPLE; }
    std::unique_ptr<TuiSymbol> clone() const override;
    int compare(const TuiSymbol& other) const override;
    void print() const override;

    /// -1 for a null pointer.
    int get(float* values) const;
    int get(double* values) const;
    int set(const float* values);
    int set(const double* values);
    int setValueAndSaved(const float* values);
    // The index must be 0, 1 or 2; it isn't checked.
    float component(int i) const { return m_value[i]; }
    // Gives write access to the three floats without regard to the lock.
    float* valueRef() { return m_value.data(); }

    bool isLinear() const { return m_units == TUI_LINEAR; }
    bool isAngular() const { return m_units == TUI_ANGULAR; }

 private:
    unsigned m_units;
};

class TuiDoubleArraySymbol : public TuiPlainSymbol<std::vector<double>> {
 public:
    // A null pointer leaves both arrays empty, whatever the count.
    TuiDoubleArraySymbol(const char* name, const double* values, unsigned count) : TuiPlainSymbol(name) {
        setValueAndSaved(values, count);
    }
    template <class... Args>
    TuiDoubleArraySymbol(TuiSymbolTable* table, Args... args) : TuiDoubleArraySymbol(args...) {
        listIn(table);
    }

    int type() const override { return TUI_DOUBLE_ARRAY; }
    std::unique_ptr<TuiSymbol> clone() const override;
    int compare(const TuiSymbol& other) const override;
    void print() const override;

    int get(const double** values, unsigned* count) const;
    /// -1 for a null pointer.
    int set(const double* values, unsigned count);
    int setValueAndSaved(const double* values, unsigned count);
    unsigned count() const { return unsigned(m_value.size()); }
    // The index must be below `count()`, here and in `elementRef`.
    double element(unsigned i) const { return m_value[i]; }
    // Writes past the lock. The reference may dangle once another array is stored.
    double& elementRef(unsigned i) { return m_value[i]; }
};
