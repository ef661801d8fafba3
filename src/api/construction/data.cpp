#include "vorel/VoData.h"

#include "vorel/VoInput.h"
#include "vorel/VoOutput.h"

template <class Value>
VoStatusCode VoData::take(int id, const Value* values, int count) {
    if (!values || count < 1) return kInvalidArgument;
    m_values = std::vector<Value>(values, values + count);
    m_id = id;
    return kSuccess;
}
VoStatusCode VoData::create(int id, const char* values, int count) {
    return take(id, values, count);
}
VoStatusCode VoData::create(int id, const int* values, int count) {
    return take(id, values, count);
}
VoStatusCode VoData::create(int id, const double* values, int count) {
    return take(id, values, count);
}

int VoData::count() const {
    return std::visit(
        [](const auto& values) {
            if constexpr (requires { values.size(); })
                return static_cast<int>(values.size());
            else
                return 0;
        },
        m_values);
}

namespace {

template <class Value, class Values>
const Value* valuesIn(const Values& values) {
    const auto* known = std::get_if<std::vector<Value>>(&values);
    return known ? known->data() : nullptr;
}

}  // namespace

const char* VoData::asCharPtr() const {
    return valuesIn<char>(m_values);
}
const int* VoData::asIntPtr() const {
    return valuesIn<int>(m_values);
}
const double* VoData::asDoublePtr() const {
    return valuesIn<double>(m_values);
}

// ---- The ways into files and out of them, for programs to call: program_data.cpp has what the library hands over

VoOutput::~VoOutput() = default;
VoStatusCode VoOutput::declareObject(const VoObject*) {
    return kFailure;
}
VoStatusCode VoOutput::declareData(const VoData*) {
    return kFailure;
}

VoInput::~VoInput() = default;
VoObject* VoInput::resolveObject() {
    return nullptr;
}
VoData* VoInput::resolveData(int) {
    return nullptr;
}
VoData* VoInput::resolveData(int, int) {
    return nullptr;
}
