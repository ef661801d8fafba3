/*
 * Carries out the copying, comparing, clamping and printing of the option values that the header
 * declares. A copy between symbols first asks `sameKind`, which yields null for a locked receiver
 * or a source of another type, and then changes nothing. Numbers go through `clamped` on their way
 * into a symbol, so the range has to be in place before the value. Clones start as a bare symbol
 * of the same class that `copyOf` fills, range first. Of the setters here only
 * `TuiStringSymbol::update` calls `valueChanged`.
 */
#include "options/values.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/report.h"

// ---- Numbers

template <class Number>
TuiNumberSymbol<Number>::TuiNumberSymbol(const char* name, Number value, Number minimum, Number maximum)
    : TuiNumberSymbol(name, value) {
    // Written as a negation so that a NaN limit, which makes the comparison false, also leaves the
    // symbol without a range. Equal limits such as 5 and 5 give none either, and the value stays
    // as passed.
    if (!(std::max(minimum, kLowest) < std::min(maximum, kHighest))) return;
    m_minimum = std::max(minimum, kLowest);
    m_maximum = std::min(maximum, kHighest);
    m_hasRange = true;
    // With limits 1 and 10, a value of 0 becomes 1 in both members.
    m_value = m_saved = clamped(value);
}

/// With an inverted range the maximum wins; a NaN stays one.
template <class Number>
Number TuiNumberSymbol<Number>::clamped(Number value) const {
    if (!m_hasRange) return value;
    if (value > m_maximum) return m_maximum;
    return value < m_minimum ? m_minimum : value;
}

template <class Number>
const TuiNumberSymbol<Number>* TuiNumberSymbol<Number>::sameKind(const TuiSymbol* other) const {
    // The type test is what permits the cast below. The lock that counts is the receiver's, so a
    // locked source can still be copied from.
    if (!other || other == this || isLocked() || other->type() != type()) return nullptr;
    return static_cast<const TuiNumberSymbol*>(other);
}

template <class Number>
int TuiNumberSymbol<Number>::compare(const TuiSymbol& other) const {
    if (other.type() != type()) return 1;
    const Number theirs = static_cast<const TuiNumberSymbol&>(other).m_value;
    // Positive when the other number is the larger: 3 compared with 5 gives 1. A NaN on either
    // side gives 0.
    return theirs > m_value ? 1 : theirs < m_value ? -1 : 0;
}

// The receiver keeps its own range: 50 assigned to a symbol limited to 0..10 arrives as 10.
template <class Number>
void TuiNumberSymbol<Number>::assign(const TuiSymbol* other) {
    copyValue(other);
    copySavedValue(other);
}

template <class Number>
void TuiNumberSymbol<Number>::copyValue(const TuiSymbol* other) {
    if (auto* source = sameKind(other)) m_value = clamped(source->m_value);
}

template <class Number>
void TuiNumberSymbol<Number>::copySavedValue(const TuiSymbol* other) {
    if (auto* source = sameKind(other)) m_saved = clamped(source->m_saved);
}

template <class Number>
void TuiNumberSymbol<Number>::copyRange(const TuiSymbol* other) {
    auto* source = sameKind(other);
    // A source without a range doesn't remove the receiver's.
    if (source && source->m_hasRange) setRange(source->m_minimum, source->m_maximum);
}

template <class Number>
void TuiNumberSymbol<Number>::takeLinkedValue(const TuiSymbol& source) {
    // The range must come first. If this symbol has 0..10 and the source has 0..100 with value 50,
    // the result is 50; in the other order the value would be cut to 10 before the limits widen.
    copyRange(&source);
    copyValue(&source);
}

template <class Number>
int TuiNumberSymbol<Number>::set(Number value) {
    if (!isLocked()) m_value = clamped(value);
    return 0;
}

template <class Number>
int TuiNumberSymbol<Number>::setValueAndSaved(Number value) {
    if (!isLocked()) m_value = m_saved = clamped(value);
    return 0;
}

// Takes the limits as they come, without the constructor's test and clipping, so equal limits pin
// the value to that number.
template <class Number>
void TuiNumberSymbol<Number>::setRange(Number minimum, Number maximum) {
    if (isLocked()) return;
    m_minimum = minimum;
    m_maximum = maximum;
    // `clamped` ignores the limits until this is set, so it has to precede the call.
    m_hasRange = true;
    m_value = clamped(m_value);
}

// The member templates are defined in this source file, so a further number type needs its own
// instantiation here to link.
template class TuiNumberSymbol<int>;
template class TuiNumberSymbol<double>;

namespace {

/// A copy that also takes what `assign` leaves to the receiver: its own range.
template <class Symbol>
std::unique_ptr<TuiSymbol> copyOf(const TuiSymbol& source, std::unique_ptr<Symbol> copy) {
    // Before `assign`, so that both values are clamped to the copied limits. A saved 50 that a
    // later `setRange` left outside 0..10 becomes 10 in the copy.
    copy->copyRange(&source);
    copy->assign(&source);
    return copy;
}

}  // namespace

std::unique_ptr<TuiSymbol> TuiIntegerSymbol::clone() const {
    return copyOf(*this, std::make_unique<TuiIntegerSymbol>(name()));
}

void TuiIntegerSymbol::print() const {
    rptError("\n %s %d %d \n", name(), m_value, m_saved);
}

// Without this override the clone of a bool would be an integer symbol and print as a number.
std::unique_ptr<TuiSymbol> TuiBoolSymbol::clone() const {
    return copyOf(*this, std::make_unique<TuiBoolSymbol>(name()));
}

void TuiBoolSymbol::print() const {
    auto text = [](int value) { return value ? "true" : "false"; };
    rptError("\n %s %s %s \n", name(), text(m_value), text(m_saved));
}

std::unique_ptr<TuiSymbol> TuiFloatSymbol::clone() const {
    // The units go in through the constructor because `assign` doesn't copy them; the 0.0 is
    // overwritten.
    return copyOf(*this, std::make_unique<TuiFloatSymbol>(name(), 0.0, m_units));
}

bool TuiFloatSymbol::isModified() const {
    constexpr double kSameValue = 1e-9;  // what a number loses on its way through a dialog
    // The tolerance is absolute: 1 and 1.0000000001 count as equal, but near 1e8 neighbouring
    // doubles are already about 1.5e-8 apart. `compare` is exact.
    return std::abs(m_value - m_saved) > kSameValue;
}

void TuiFloatSymbol::print() const {
    rptError("\n %s %f %f \n", name(), m_value, m_saved);
}

std::unique_ptr<TuiSymbol> TuiDoubleSymbol::clone() const {
    return copyOf(*this, std::make_unique<TuiDoubleSymbol>(name(), 0.0, unitsKind()));
}

// ---- Texts

std::unique_ptr<TuiSymbol> TuiStringSymbol::clone() const {
    return copyOf(*this, std::make_unique<TuiStringSymbol>(name()));
}

int TuiStringSymbol::compare(const TuiSymbol& other) const {
    if (other.type() != type()) return 1;
    const auto& theirs = static_cast<const TuiStringSymbol&>(other).m_value;
    // Null comes after every text, the empty one included; two nulls are equal.
    if (!m_value || !theirs) return !m_value == !theirs ? 0 : !m_value ? 1 : -1;
    // Only the sign of the library's result is defined, hence the reduction to -1, 0 or 1. A text
    // that sorts before the other gives -1, the opposite sense to numbers.
    const int order = m_value->compare(*theirs);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

void TuiStringSymbol::replace(std::optional<std::string>& held, const char* text) {
    if (!text)
        held.reset();
    else if (held != text)
        held = std::string(text);  // a copy first: the text may be part of what it replaces
}

int TuiStringSymbol::set(const char* text) {
    if (!isLocked()) replace(m_value, text);
    return 0;
}

int TuiStringSymbol::setValueAndSaved(const char* text) {
    if (isLocked()) return 0;
    replace(m_value, text);
    // Taken from m_value because `text` may have pointed into the buffer that was just replaced.
    if (m_saved != m_value) m_saved = m_value;
    return 0;
}

// Hands out a pointer into the symbol, null for a null text, which lasts until a different text is
// stored.
int TuiStringSymbol::get(const char** text) const {
    if (!text) return -1;
    *text = value();
    return 0;
}

void TuiStringSymbol::update(const std::string& text) {
    // Null counts as empty here, so updating a null text with an empty one leaves it null and
    // announces nothing.
    if (textValue() == text) return;
    set(text.c_str());
    valueChanged(false, false);
}

void TuiStringSymbol::print() const {
    // A null pointer must not reach %s.
    auto text = [](const char* value) { return value ? value : "(null)"; };
    rptError("\n %s %s %s \n", name(), text(value()), text(savedValue()));
}

// ---- Triples

std::unique_ptr<TuiSymbol> TuiTripleSymbol::clone() const {
    return copyOf(*this, std::make_unique<TuiTripleSymbol>(name(), m_units));
}

// Answers 0 or 1, equal or different; there is no order to sort by.
int TuiTripleSymbol::compare(const TuiSymbol& other) const {
    return other.type() != type() || static_cast<const TuiTripleSymbol&>(other).m_value != m_value;
}

int TuiTripleSymbol::get(float* values) const {
    if (!values) return -1;
    std::copy(m_value.begin(), m_value.end(), values);
    return 0;
}

int TuiTripleSymbol::get(double* values) const {
    if (!values) return -1;
    std::copy(m_value.begin(), m_value.end(), values);
    return 0;
}

int TuiTripleSymbol::set(const float* values) {
    return values ? store({values[0], values[1], values[2]}) : -1;
}

int TuiTripleSymbol::set(const double* values) {
    // Narrowed to float, so 0.1 read back as a double is about 0.1000000015.
    return values ? store({float(values[0]), float(values[1]), float(values[2])}) : -1;
}

int TuiTripleSymbol::setValueAndSaved(const float* values) {
    return values ? storeBoth({values[0], values[1], values[2]}) : -1;
}

void TuiTripleSymbol::print() const {
    rptError("\n %s", name());
    for (auto& values : {m_value, m_saved}) rptError("\n \t%f %f %f \n", values[0], values[1], values[2]);
}

// ---- Arrays

std::unique_ptr<TuiSymbol> TuiDoubleArraySymbol::clone() const {
    // The null pointer leaves the new array empty until `assign` fills it.
    return copyOf(*this, std::make_unique<TuiDoubleArraySymbol>(name(), nullptr, 0));
}

int TuiDoubleArraySymbol::compare(const TuiSymbol& other) const {
    return other.type() != type() || static_cast<const TuiDoubleArraySymbol&>(other).m_value != m_value;
}

// Lends the symbol's own storage, which the next stored array may replace.
int TuiDoubleArraySymbol::get(const double** values, unsigned* count) const {
    if (!values || !count) return -1;
    *values = m_value.data();
    *count = this->count();
    return 0;
}

int TuiDoubleArraySymbol::set(const double* values, unsigned count) {
    // Two pointers select the vector's range constructor, so the elements are copied before the
    // old ones go. Null is refused even with a count of 0; a non-null pointer with 0 empties the
    // array.
    return values ? store({values, values + count}) : -1;
}

int TuiDoubleArraySymbol::setValueAndSaved(const double* values, unsigned count) {
    return values ? storeBoth({values, values + count}) : -1;
}

void TuiDoubleArraySymbol::print() const {
    rptError("%s\n", name());
}
