// Shapes that a command reads and changes in place. They stand in one field, which knows whose each of them is, how it was before and how
// the last run left it:
//
//     Changed<Reshaped<zq_spline>> changed;
//     io("changed", changed);
//
//     auto& its = changed.of(curve);
//     const zq_spline* before = its.takeOver();  // without what the last run did
//     its.put(bent(*before));
//
// What is no input any more gets its shape back before the next run, and all do when the command is undone. What users have changed
// themselves since stays, as far as the two can be told apart.
#pragma once
#include <algorithm>
#include <deque>
#include <vector>

#include "commands/inputs.h"
#include "commands/new_parameters.h"
#include "commands/own_shape.h"

/// One shape that is replaced as a whole. Where somebody else has changed it since the last run, it is changed from there.
template <class Shape, class Whose = Dag_node*>
struct Reshaped {
    Whose whose{};
    OwnShape<Shape> before, after;

    /// Null where there is no such shape any more.
    const Shape* takeOver();
    void put(ZqOwned<Shape> made);
    void restore();
    bool isChanged() const { return static_cast<bool>(after); }
    void follow(const NewParameters& now) {
        if constexpr (!std::same_as<Whose, MO_Curve_on_Surface*>)  // those are the surface's
            before = now.shape(before), after = now.shape(after);
    }

    bool operator==(const Reshaped&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("before", before);
        io("after", after);
    }
};

/// `How` is `Reshaped`, or has the same members: kinds that cut off ends or put points in can tell their own work from that of others.
template <class How>
class Changed {
 public:
    using Whose = decltype(How::whose);

    /// A command that changes one thing in several ways tells them apart by the number.
    How& of(const Whose& whose, int32_t number = 0) {
        const auto its = std::ranges::find_if(m_all, [&](const Entry& entry) {
            return entry.number == number && CommandThing(entry.how.whose) == CommandThing(whose);
        });
        How& how = its == m_all.end() ? m_all.emplace_back(Entry{number, {}}).how : its->how;
        how.whose = whose;
        return how;
    }
    /// Null where the last run hasn't changed it.
    const How* find(const Whose& whose, int32_t number = 0) const {
        for (const Entry& entry : m_all)
            if (entry.number == number && CommandThing(entry.how.whose) == CommandThing(whose))
                return &entry.how;
        return nullptr;
    }

    // ---- For the list of fields

    template <class Stays>
    void giveBackUnless(Stays stays) {
        for (Entry& entry : m_all)
            if (!stays(CommandThing(entry.how.whose)) && command_fields::isInScene(entry.how.whose))
                entry.how.restore();
        std::erase_if(m_all, [&](const Entry& entry) { return !stays(CommandThing(entry.how.whose)); });
    }
    template <class Visit>
    void eachChanged(Visit visit) const {
        for (const Entry& entry : m_all)
            if (entry.how.isChanged()) visit(entry.how.whose);
    }
    void forget(const void* record) {
        std::erase_if(m_all,
                      [=](const Entry& entry) { return command_fields::names(entry.how.whose, record); });
    }
    void putNode(const Dag_node* node, Dag_node* replacement) {
        for (Entry& entry : m_all) command_fields::putNode(entry.how.whose, node, replacement);
    }
    bool followParameters(const Dag_node* node, const NewParameters& now) {
        bool isAny = false;
        for (Entry& entry : m_all)
            if (command_fields::nodeOf(entry.how.whose) == node) entry.how.follow(now), isAny = true;
        return isAny;
    }
    bool operator==(const Changed&) const = default;
    template <class Io>
    requires std::derived_from<Io, ioContext>
    void fields(Io& io) {
        std::vector<Entry> all(m_all.begin(), m_all.end());
        io(all);
        m_all.assign(all.begin(), all.end());
    }

 private:
    struct Entry {
        int32_t number = 0;
        How how;
        bool operator==(const Entry&) const = default;
        template <class Io>
        void fields(Io& io) {
            Input<Whose> whose = how.whose;  // which files know how to pass
            io(number, whose, how);
            how.whose = whose;
        }
    };
    std::deque<Entry> m_all;  ///< each stays where `of` has found it
};

template <class How>
inline constexpr bool command_fields::isChanged<Changed<How>> = true;
