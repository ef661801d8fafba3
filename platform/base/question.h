// How a lower room asks an upper one without knowing who answers. Questions are fields of a plain struct in the lower
// room; the answers of all rooms stand side by side in src/answers/:
//
//     struct SceneAsks {                              constinit const SceneAsks sceneAsks = {
//         Question<bool(const Dag_node*)> hasHistory;     .hasHistory = MO_has_history,
//     };                                              };
//     extern const SceneAsks sceneAsks;
//
// A question without an answer doesn't compile, and a struct that is answered twice or never doesn't link.
#pragma once
#include <concepts>
#include <cstddef>
#include <utility>

/// Where there is nothing to answer: nothing, false or null.
struct NoAnswer {};

template <class Signature>
class Question;

template <class Result, class... Arguments>
class Question<Result(Arguments...)> {
 public:
    using Answer = Result (*)(Arguments...);

    /// A function, or a lambda that captures nothing.
    template <std::convertible_to<Answer> Function>
    requires(!std::same_as<Function, std::nullptr_t>) consteval Question(Function function)
        : m_answer(function) {}
    consteval Question(NoAnswer) : m_answer([](Arguments...) -> Result { return Result(); }) {}

    Result operator()(Arguments... arguments) const {
        return m_answer(std::forward<Arguments>(arguments)...);
    }

 private:
    /// Tests answer for rooms that they do without: tests/answered.h.
    template <class>
    friend class Answered;
    mutable Answer m_answer;
};
