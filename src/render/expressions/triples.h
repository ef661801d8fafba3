// Nodes that yield more than a number: triples and colours, elements of lists, places in the world.
#pragma once
#include "base/linear/matrix.h"
#include "render/expressions/node.h"

/// Three numbers: a triple, or a colour.
struct AR_TripleNode final : RR_ExpNode {
    explicit AR_TripleNode(AR_ExpType type, int32_t line = 0) : RR_ExpNode(type, 3, line) {}
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_TripleNode>(type, line); }
};

/// What stands in a list at a number, counted from 0: "heights[ 2 ]". Its type is known when it is evaluated. Lists in lists take
/// such a node each.
struct AR_ElementNode final : RR_ExpNode {
    explicit AR_ElementNode(int32_t line = 0) : RR_ExpNode(AR_EXP_TYPE_ARRAY, 2, line) {}
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    AR_ExpType argumentType(size_t place) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_ElementNode>(line); }
};

/// A point of the model that is being described, in the world: "current_position ( ( 0, 0, 1 ) )".
struct AR_PositionNode final : RR_ExpNode {
    explicit AR_PositionNode(int32_t line = 0) : RR_ExpNode(AR_EXP_TYPE_TRIPLE, 1, line) {}
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    AR_ExpType argumentType(size_t) const override { return AR_EXP_TYPE_TRIPLE; }
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_PositionNode>(line); }
};

/// While it lives, `current_position` goes by this matrix. Without one, points are in the world already.
class AR_ModelPlace {
 public:
    explicit AR_ModelPlace(const qxLinear::AffineMatrix& toWorld);
    ~AR_ModelPlace();
    AR_ModelPlace(const AR_ModelPlace&) = delete;
    AR_ModelPlace& operator=(const AR_ModelPlace&) = delete;

 private:
    const qxLinear::AffineMatrix m_before;
};
