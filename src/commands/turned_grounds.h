// For commands that stand on several surfaces, each of which can be turned round by itself: what they make there stays on its side. Where
// there is one surface, `SideOf` does it.
#pragma once
#include <algorithm>
#include <vector>

#include "commands/command.h"

/// Those whose normals have pointed to the other side when a command came to stand on them.
struct TurnedGrounds {
    std::vector<Dag_node*> nodes;

    bool has(const Dag_node* node) const { return std::ranges::find(nodes, node) != nodes.end(); }
    void set(Dag_node* node, bool isTurned) {
        std::erase(nodes, node);
        if (isTurned) nodes.push_back(node);
    }
    bool follow(Dag_node* node, const NewParameters& now) {
        if (now.turnsNormal()) set(node, !has(node));
        return now.turnsNormal();
    }
    /// An edge on another surface takes the place of one.
    void follow(const CommandThing& edge, const CommandThing& other) {
        if (edge.contact && other.contact && edge.node != other.node)
            set(other.node, has(edge.node) != command_fields::showOtherSides(*edge.contact, *other.contact));
    }
    void forget(const void* record) {
        std::erase_if(nodes, [=](const Dag_node* node) { return node == record; });
    }

    bool operator==(const TurnedGrounds&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("nodes", nodes);
    }
};

/// `struct Draft final : OnSeveralGrounds<CommandOf<Draft>>`. The kind lists the grounds among its fields.
template <class Base>
struct OnSeveralGrounds : Base {
    TurnedGrounds turnedGrounds;

    bool replace(const CommandThing& input, const CommandThing& replacement) override {
        if (!Base::replace(input, replacement)) return false;
        turnedGrounds.follow(input, replacement);
        return true;
    }
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override {
        return turnedGrounds.follow(node, parameters);
    }
    void forget(const void* record) override {
        Base::forget(record);
        turnedGrounds.forget(record);
    }
};
