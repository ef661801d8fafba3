// What goes along when another thing takes the place of an input: see `SideOf` and `OfThisOne`.
#pragma once
#include <algorithm>
#include <concepts>
#include <span>
#include <utility>
#include <vector>

#include "commands/following.h"
#include "commands/input_walks.h"

namespace command_fields {

/// Both lie on surfaces, whose normals point to different sides there.
bool showOtherSides(const MoContact& a, const MoContact& b);
bool showOtherSides(const DagNodeInstance& a, const DagNodeInstance& b);
template <class Thing>
bool showOtherSides(const Thing&, const Thing&) {
    return false;
}

template <class T>
inline constexpr bool isSurfaceInput =
    std::same_as<T, Input<Dag_node*>> || std::same_as<T, Input<DagNodeInstance>>;

/// What a member of a list is about: the node that it is, or the first one that its record names.
template <class Member>
DagNodeInstance subjectOf(Member& member) {
    DagNodeInstance subject;
    if constexpr (isSurfaceInput<Member>)
        subject = namedBy(member);
    else if constexpr (!isThing<Member> && qx::Described<Member>)
        qx::eachField(member, [&]<class T>(T& field, const qx::Field&) {
            if constexpr (isSurfaceInput<T>)
                if (!subject.node()) subject = namedBy(field);
        });
    return subject;
}

/// Of a record that is copied for another subject, what it says of that stays.
struct ForgetThings {
    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&...) {
        if constexpr (qx::isByHand<Abouts...>)
            field = T();
        else if constexpr (!isSurfaceInput<T>)
            if (holdsThings<T>()) field = T();
    }
};

/// Another thing takes an input's place, wherever that is one. What is said of its side is still about that side.
class Replacing {
 public:
    Replacing(const CommandThing& input, const CommandThing& replacement)
        : m_input(input), m_replacement(replacement) {}
    /// The surface goes, and these lie where it did. Only lists have room for them.
    Replacing(const CommandThing& surface, std::span<Dag_node* const> heirs)
        : m_input(surface), m_replacement(surface), m_heirs(heirs) {}
    bool isDone = false;

    template <class Record>
    void record(Record& record) {
        const bool outerIsHere = std::exchange(m_isHere, false);
        std::vector<const void*> turned;  // fields whose first input shows its other side now
        qx::eachField(record, [&](auto& field, const qx::Field&) {
            const First outer = std::exchange(m_first, {});
            each(field);
            if (m_first.isTurned) turned.push_back(&field);
            if (outer.isPast) m_first = outer;
        });
        std::swap(turned, m_turned);
        if (m_isHere || !m_turned.empty()) qx::walkFields(*this, record);
        std::swap(turned, m_turned);
        m_isHere = outerIsHere;
    }
    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&... abouts) {
        if constexpr ((std::same_as<Abouts, OfThisOneType> || ...)) {
            if (m_isHere) field = T();
        } else {
            (follow(field, abouts), ...);
        }
    }

 private:
    /// Of the inputs in a field
    struct First {
        bool isPast = false, isTurned = false;
    };

    template <class T, class About>
    void follow(T& field, const About& about) {
        constexpr NewParameters kTurned{.before = {1, 0, 0, 1}};
        if constexpr (std::same_as<About, SideOf>)
            if (std::ranges::find(m_turned, about.inputs) != m_turned.end()) about.follow(kTurned, field);
    }
    /// Each heir has a record of its own, with results that are made anew.
    template <class List>
    void handOn(List& list) {
        const auto placeOf = [&](const Dag_node* node) {
            return std::ranges::find_if(list, [=](auto& its) { return subjectOf(its).node() == node; });
        };
        const auto former = placeOf(m_input.node);
        if (former == list.end()) return;
        const bool isFirst = former == list.begin();
        List now;
        for (Dag_node* heir : m_heirs) {
            if (placeOf(heir) != list.end()) continue;
            auto its = *former;
            if constexpr (!isThing<typename List::value_type>) {
                ForgetThings forget;
                qx::walkFields(forget, its);
            }
            DagNodeInstance place = subjectOf(its);
            const CommandThing before = place;
            place.replaceNode(m_input.node, heir);
            const CommandThing after = place;
            Replacing one(before, after);
            one.each(its);
            if (isFirst && now.empty()) m_first = one.m_first;
            now.push_back(std::move(its));
        }
        list.insert(list.erase(former), now.begin(), now.end());
        isDone = true;
    }
    template <class T>
    void each(T& field) {
        if constexpr (isInput<T>) {
            const bool isFirst = !std::exchange(m_first.isPast, true);
            if (!m_heirs.empty() || !(CommandThing(namedBy(field)) == m_input)) return;
            const T former = field;
            if (!takeInto(field, m_replacement)) return;
            isDone = true;
            if (m_replacement.isSameInput) return;
            m_isHere = true;
            if (isFirst) m_first.isTurned = showOtherSides(namedBy(former), namedBy(field));
        } else if constexpr (!isThing<T> && mayHoldThings<T>()) {
            if (!holdsThings<T>()) return;
            if constexpr (requires { field.begin(); }) {
                if (!m_heirs.empty()) handOn(field);
                for (auto& inner : field) each(inner);
            } else if constexpr (requires { typename T::value_type; })
                field ? each(*field) : void();
            else
                record(field);
        }
    }
    const CommandThing &m_input, &m_replacement;
    std::span<Dag_node* const> m_heirs;
    bool m_isHere = false;  ///< in the record that is gone through
    First m_first;
    std::vector<const void*> m_turned;
};

}  // namespace command_fields
