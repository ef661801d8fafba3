/*
 * Computes and writes the nodes for triples, list elements and world positions. Arguments arrive
 * already evaluated, and writing is split by place: 0 stands before the first argument, the
 * argument count after the last. Positions also depend on a matrix shared by the whole process,
 * which a scope object sets and puts back.
 */
#include "render/expressions/triples.h"

#include <cmath>
#include <utility>

#include "render/expressions/sdl_writer.h"
#include "render/expressions/symbols.h"

using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

AffineMatrix& modelToWorld() {
    static AffineMatrix instance;
    return instance;
}

}  // namespace

bool AR_TripleNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    for (size_t i = 0; i < 3; ++i) result[i] = arguments[i][0];
    return true;
}

bool AR_TripleNode::write(IR_SdlWriter& out, size_t place) const {
    if (place == 0) out.write("( ");
    if (place == arguments.size())
        out.write(" )");
    else if (place > 0)
        out.write(", ");
    return true;
}

bool AR_ElementNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    const AR_List& list = *arguments[0].symbol->list();
    const float place = std::trunc(arguments[1][0]);
    // Fractions are dropped, so 2.9 picks element 2 and -0.5 picks element 0. The condition is
    // negated so that NaN fails as well.
    if (!(place >= 0 && place < static_cast<float>(list.size()))) return false;
    result.symbol = list[static_cast<size_t>(place)];
    return true;
}

AR_ExpType AR_ElementNode::argumentType(size_t place) const {
    return place == 0 ? AR_EXP_TYPE_ARRAY : AR_EXP_TYPE_SCALAR;
}

bool AR_ElementNode::write(IR_SdlWriter& out, size_t place) const {
    if (place == 1) out.write("[ ");
    if (place > 0 && place == arguments.size()) out.write(" ]");
    return true;
}

bool AR_PositionNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    const RR_ExpValue& local = arguments[0];
    // Uses the matrix in force at evaluation, not the one from when the node was built.
    const Point point = Point(double{local[0]}, double{local[1]}, double{local[2]}) * modelToWorld();
    for (size_t i = 0; i < 3; ++i) result[i] = static_cast<float>(point[i]);
    return std::isfinite(result[0]) && std::isfinite(result[1]) && std::isfinite(result[2]);
}

bool AR_PositionNode::write(IR_SdlWriter& out, size_t place) const {
    if (place == 0) out.write("current_position (");
    if (place == arguments.size()) out.write(" )");
    return true;
}

AR_ModelPlace::AR_ModelPlace(const AffineMatrix& toWorld)
    : m_before(std::exchange(modelToWorld(), toWorld)) {}

// Restores what the constructor replaced, so places can nest, but they must end in reverse order
// of their creation.
AR_ModelPlace::~AR_ModelPlace() {
    modelToWorld() = m_before;
}
