// A block of values that a program's command stores with the scene: characters, whole numbers or doubles, and a number by which
// the program tells its blocks apart.
#pragma once
#include <variant>
#include <vector>

#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoData {
 public:
    enum Type : int { kEmpty = 0, kCharacters = 1, kIntegers = 2, kDoubles = 3 };

    // Each copies the values. kInvalidArgument, and no change, for null and for a count below 1.
    VoStatusCode create(int id, const char* values, int count);
    VoStatusCode create(int id, const int* values, int count);
    VoStatusCode create(int id, const double* values, int count);

    bool isValid() const { return type() != kEmpty; }
    Type type() const { return static_cast<Type>(m_values.index()); }
    int id() const { return m_id; }
    int count() const;

    // The values, null when they are of another type. The block keeps them.
    const char* asCharPtr() const;
    const int* asIntPtr() const;
    const double* asDoublePtr() const;

 private:
    template <class Value>
    VoStatusCode take(int id, const Value* values, int count);

    std::variant<std::monostate, std::vector<char>, std::vector<int>, std::vector<double>> m_values;
    int m_id = 0;
};
