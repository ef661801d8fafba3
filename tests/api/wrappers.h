// Wrappers for tests: of the plainest class, and universes for them to live in.
#pragma once
#include <gmock/gmock.h>

#include <memory>

#include "api/core/friend.h"
#include "api/core/records/dictionary.h"
#include "universe/stages.h"
#include "universe/universe.h"

class Thing : public VoObject {
 public:
    Thing() = default;
    explicit Thing(const void* record) : VoObject(VoHashKey(record)) {}
    VoObjectType type() const override { return m_type; }

    using VoHashable::getNext;
    using VoHashable::invalidate;
    using VoHashable::isValid;
    using VoHashable::key;
    using VoHashable::setData;

    // Public and not const, so that a test can make the same object answer type() differently.
    VoObjectType m_type = kDagNodeType;
};

class Wrappers : public testing::Test {
 protected:
    // m_before is declared ahead of universe, so the current universe is read before the new one
    // is created. Swapping the two members would swap the calls.
    Wrappers() : m_before(VO_getUniverse()), universe(VO_createUniverse_nostage()) {
        VoFriend::initMessages();
    }
    ~Wrappers() override {
        VoFriend::finiMessages();
        VO_freeUniverse(&universe, true);
        // The remembered pointer may be stale by now, so it is looked up in the list before it is
        // made current again.
        VO_setUniverse(VO_isListed(m_before) ? m_before : VO_getFirstUniverse());  // tests delete stages
    }

 private:
    VO_Universe* m_before;

 protected:
    VO_Universe* universe;
};
