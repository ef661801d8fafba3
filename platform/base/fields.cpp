/*
 * Appends single values to a text for `printFields`, whose templates first widen numbers to one of
 * three types.
 */
#include "base/fields.h"

#include <charconv>

namespace qx::field_detail {

namespace {

template <class Number>
void printNumber(std::string& to, Number value) {
    // Room enough for `to_chars`: a double takes up to 24 characters, as -2.2250738585072014e-308
    // does, a 64-bit integer 20.
    char digits[32];  // the shortest that reads back as the same number
    to.append(digits, std::to_chars(std::begin(digits), std::end(digits), value).ptr);
}

}  // namespace

void printPlain(std::string& to, bool value) {
    to += value ? "true" : "false";
}
void printPlain(std::string& to, int64_t value) {
    printNumber(to, value);
}
void printPlain(std::string& to, uint64_t value) {
    printNumber(to, value);
}
void printPlain(std::string& to, double value) {
    printNumber(to, value);
}
void printPlain(std::string& to, const std::string& value) {
    to += '"' + value + '"';
}

}  // namespace qx::field_detail
