// Calling operations of the interface with nothing for their arguments, and telling whether they say so.
#pragma once
#include <memory>
#include <tuple>

#include "api/core/classes.h"

/// Picks the overload with these arguments.
template <class... Args>
struct Of {
    template <class Class, class Answer>
    constexpr auto operator()(Answer (Class::*operation)(Args...)) const {
        return operation;
    }
    template <class Class, class Answer>
    constexpr auto operator()(Answer (Class::*operation)(Args...) const) const {
        return operation;
    }
    template <class Answer>
    constexpr auto operator()(Answer (*function)(Args...)) const {
        return function;
    }
};
template <class... Args>
constexpr Of<Args...> of;

/// Hands over 0, null, and objects to write to.
template <class... Args, class Function>
auto withNothing(Function function) {
    static std::tuple<std::remove_cvref_t<Args>...> nothing;
    return std::apply([&](auto&... values) { return function(static_cast<Args>(values)...); }, nothing);
}

template <class Wrapper, class Class, class Answer, class... Args>
Answer call(Wrapper& wrapper, Answer (Class::*operation)(Args...)) {
    return withNothing<Args...>(
        [&](Args... args) { return (wrapper.*operation)(static_cast<Args>(args)...); });
}
template <class Wrapper, class Class, class Answer, class... Args>
Answer call(Wrapper& wrapper, Answer (Class::*operation)(Args...) const) {
    return withNothing<Args...>(
        [&](Args... args) { return (wrapper.*operation)(static_cast<Args>(args)...); });
}
/// Static operations get the wrapper first.
template <class Wrapper, class Class, class Answer, class... Args>
Answer call(Wrapper& wrapper, Answer (*function)(Class*, Args...)) {
    return withNothing<Args...>([&](Args... args) { return function(&wrapper, static_cast<Args>(args)...); });
}
template <class Wrapper, class Class, class Answer, class... Args>
Answer call(Wrapper& wrapper, Answer (*function)(Class&, Args...)) {
    return withNothing<Args...>([&](Args... args) { return function(wrapper, static_cast<Args>(args)...); });
}

/// The answers that stand for "there is no such object". New wrappers are deleted.
template <class Answer>
bool saysNo(Answer answer) {
    if constexpr (std::is_same_v<Answer, VoStatusCode>) return answer != kSuccess;
    if constexpr (std::is_same_v<Answer, curveFormType>) return answer == kOpen || answer == kInvalidCurve;
    if constexpr (std::is_same_v<Answer, VoCurveNodeJoinErrors>) return answer != kJoinSuccess;
    if constexpr (std::is_same_v<Answer, int>) return answer <= 0 || answer == kInvalidWrapper;
    if constexpr (std::is_floating_point_v<Answer>) return answer <= 0;
    if constexpr (std::is_pointer_v<Answer>) {
        using Object = std::remove_pointer_t<Answer>;
        if constexpr (std::is_same_v<Object, VoList> || std::is_same_v<Object, VoTessellation>)
            return !std::unique_ptr<Object>(answer);
        if constexpr (Complete<Object>)
            if constexpr (std::is_base_of_v<VoObject, Object>) {
                const bool isNone =
                    !VoIsValid(answer);  // a copy of a wrapper without an object has none either
                delete answer;
                return isNone;
            }
    }
    return !answer;
}
/// An operation that belongs to no object.
template <class Answer, class... Args>
Answer call(Answer (*function)(Args...)) {
    return withNothing<Args...>(function);
}
