// Wrappers made from records: which class, and what it remembers.
#include "api/core/classes.h"
#include "api/core/friend.h"
#include "scene/node.h"

namespace {

template <class Wrapper, class... Remembered>
Wrapper* make(const VoHashKey& key, Remembered... remembered) {
    if constexpr (Complete<Wrapper>) return VoFriend::construct<Wrapper>(key, remembered...);
    return nullptr;
}

/// A wrapper as one of its bases.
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

enum Need { Optional, Needed };

}  // namespace

#define WRAPPER(name, types, Record)                                 \
    Vo##name* VoFriend::construct##name(Record* record) {            \
        return record ? make<Vo##name>(VoHashKey(record)) : nullptr; \
    }
#define PART(name, types, Record, Parent, need)                           \
    Vo##name* VoFriend::construct##name(Record* record, Parent* parent) { \
        if (!record || (need == Needed && !parent)) return nullptr;       \
        return make<Vo##name>(VoHashKey(record), parent);                 \
    }
#include "api/core/wrappers.def"
