// For the tables that deal with every wrapper class, those included that the library doesn't have yet: until its header
// is there, a class is declared by name alone, and no object is of it.
#pragma once
#include "api/core/friend.h"
#include "vorel_classes.h"  // every header of include/vorel/, collected by the build

template <class Class>
concept Complete = requires {
    sizeof(Class);
};

/// Converts a wrapper to a pointer to any of its bases: `return seen(constructFaceNode(node));`
template <class Wrapper>
struct Seen {
    Wrapper* wrapper;

    template <class Base>
    operator Base*() const {
        if constexpr (requires { static_cast<Base*>(wrapper); }) return wrapper;
        return nullptr;
    }
};
template <class Wrapper>
Seen<Wrapper> seen(Wrapper* wrapper) {
    return {wrapper};
}

/// The record behind a wrapper of any class.
template <class Record, class Wrapper>
Record* behind(const Wrapper* wrapper) {
    if constexpr (Complete<Wrapper>) return VoFriend::recordOf<Record>(wrapper);
    return nullptr;
}
