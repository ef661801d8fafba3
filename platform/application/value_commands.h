// Commands that only give a record another value, and tell: from a function, without a class of their own.
//
// One that sets the value, given the old one and the new one:
//
//     void setType(const uint32_t& type, Dag_node* node);
//     using TypeCommand = qxHearthBase::SetCommand<setType>;
//     runCommand<TypeCommand>(node, node->type, type);
//
// One that puts a value in the place of another, which it leaves in its argument: for large ones, and for those that have one owner.
//
//     void exchangeColour(std::unique_ptr<DagColourInfo>& other, Dag_node* node);
//     using ColourCommand = qxHearthBase::ExchangeCommand<exchangeColour>;
//     runCommand<ColourCommand>(node, std::move(colour));
//
// Fields with a list have `change` (application/change.h).
#pragma once
#include <tuple>
#include <type_traits>
#include <utility>

#include "application/undo.h"

namespace qxHearthBase {

template <class Value>
concept NamesRecords = std::is_pointer_v<Value> || requires(const Value& value) {
    eachRecord(value, [](auto*) {});
};

template <auto exchange>
class ExchangeCommand;

template <class Value, class... Records, void (*exchange)(Value&, Records*...)>
class ExchangeCommand<exchange> final : public ModelCommand<ExchangeCommand<exchange>> {
    static_assert(!NamesRecords<Value>, "records have to be touched: SetCommand does it");

 public:
    ExchangeCommand(qxUndo::Group* group, Records*... records, Value value)
        : ModelCommand<ExchangeCommand>(group), m_records({this, records}...), m_other(std::move(value)) {}
    bool apply() override {
        std::apply([this](const auto&... records) { exchange(m_other, records...); }, m_records);
        return true;
    }
    bool undo() override { return apply(); }

 private:
    std::tuple<Touched<Records>...> m_records;
    Value m_other;  ///< the new one before the change, the old one after it
};

template <auto set>
class SetCommand;

template <class Value, class... Records, void (*set)(const Value&, Records*...)>
class SetCommand<set> final : public ModelCommand<SetCommand<set>> {
 public:
    SetCommand(qxUndo::Group* group, Records*... records, Value from, Value to)
        : ModelCommand<SetCommand>(group),
          m_records({this, records}...),
          m_from(this, std::move(from)),
          m_to(this, std::move(to)) {}
    bool apply() override { return put(*m_to); }
    bool undo() override { return put(*m_from); }

 private:
    /// A value that names no records.
    struct Plain {
        Plain(const qxUndo::Command*, Value given) : value(std::move(given)) {}
        const Value& operator*() const { return value; }
        Value value;
    };
    using Kept = std::conditional_t<NamesRecords<Value>, TouchedAll<Value>, Plain>;

    bool put(const Value& value) {
        std::apply([&](const auto&... records) { set(value, records...); }, m_records);
        return true;
    }

    std::tuple<Touched<Records>...> m_records;
    Kept m_from, m_to;
};

}  // namespace qxHearthBase
