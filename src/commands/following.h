// What goes along when a curve or surface that a command reads is turned round, or gets other parameters. Contacts do so by themselves:
// they run on the way they did. Numbers that a kind keeps say in the list of fields what they are seen from:
//
//     io("isFlipped", isFlipped, SideOf(surface));
//     io("place", place, PlaceOn(curve));
//
// Of several inputs it is the first.
#pragma once
#include <algorithm>
#include <array>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/linear.h"
#include "commands/input_walks.h"
#include "commands/new_parameters.h"

namespace command_fields {

/// Stands behind a field, and names the one with the input.
struct Behind {
    template <class Inputs>
    explicit Behind(const Inputs& field) : inputs(&field) {}
    void addTo(qx::Field&) const {}
    const void* inputs;
};

}  // namespace command_fields

/// Which side of the surface, as a switch, a distance or a direction of its own: it stays there when the normals turn. `counts`: a switch
/// of the record that tells whether it goes by them at all.
struct SideOf : command_fields::Behind {
    template <class Inputs>
    explicit SideOf(const Inputs& field, const bool* counts = nullptr) : Behind(field), counts(counts) {}
    void follow(const NewParameters& now, bool& isOther) const { isOther ^= turns(now); }
    template <class T>
    void follow(const NewParameters& now, T& value) const {
        if (turns(now)) value = -value;
    }

 private:
    bool turns(const NewParameters& now) const { return now.turnsNormal() && (!counts || *counts); }
    const bool* counts;
};

/// A parameter of the curve as its node has it, or u and v of the surface.
struct PlaceOn : command_fields::Behind {
    using Behind::Behind;
    void follow(const NewParameters& now, double& t) const { t = now.place(t)[0]; }
    void follow(const NewParameters& now, std::array<double, 2>& uv) const { uv = now.place(uv[0], uv[1]); }
};

namespace command_fields {

template <class Field>
bool firstReads(Field& field, const Dag_node* node) {
    bool isFirst = true, reads = false;
    auto look = [&]<class T>(const T& thing) {
        if constexpr (isInput<T>)
            if (std::exchange(isFirst, false)) reads = nodeOf(thing.value) == node;
    };
    eachThing(field, look);
    return reads;
}

/// Goes through a record's list, and through those of the records in it.
class Follow {
 public:
    Follow(const Dag_node* node, const NewParameters& now) : m_node(node), m_now(now) {}

    bool hasChanged = false;

    template <class Record>
    void record(Record& record) {
        std::vector<const void*> changed;  // fields whose first input is the node
        qx::eachField(record, [&](auto& field, const qx::Field&) {
            if (firstReads(field, m_node)) changed.push_back(&field);
        });
        std::swap(changed, m_changed);
        qx::walkFields(*this, record);
        std::swap(changed, m_changed);
    }

    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>) {
            (follow(field, abouts), ...);
            each(field);
        }
    }

 private:
    template <class T, class About>
    void follow(T& field, const About& about) {
        if constexpr (std::derived_from<About, Behind>)
            if (std::ranges::find(m_changed, about.inputs) != m_changed.end())
                about.follow(m_now, field), hasChanged = true;
    }
    template <class T>
    void each(T& field) {
        if constexpr (std::same_as<T, Input<MoContact>>) {
            const bool isIt = field->isFreeCurve() && field->contact().curveNumber == 1;
            if (isIt && field->node() == m_node && m_now.isReversed(false))
                field.value.reverse(), hasChanged = true;
        } else if constexpr (requires { field.followParameters(m_node, m_now); }) {
            hasChanged |= field.followParameters(m_node, m_now);
        } else if constexpr (!isThing<T> && mayHoldThings<T>()) {
            if (!holdsThings<T>()) return;
            if constexpr (requires { field.begin(); }) {
                for (auto& inner : field) each(inner);
            } else if constexpr (requires { typename T::value_type; }) {
                if (field) each(*field);
            } else {
                record(field);
            }
        }
    }

    const Dag_node* m_node;
    const NewParameters& m_now;
    std::vector<const void*> m_changed;
};

}  // namespace command_fields
