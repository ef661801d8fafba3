// Every class in the table of wrappers is what its row says.
#include "api/core/classes.h"
#include "../wrappers.h"

namespace {

alignas(16) char record[4096];
alignas(16) char parent[4096];

template <class Class>
void expectSeenAsItself(const char* name, Class* wrapper, Class* (VoObject::*cast)()) {
    if constexpr (Complete<Class>) {
        ASSERT_NE(wrapper, nullptr) << name;
        EXPECT_TRUE(VoIsValid(wrapper)) << name;
        EXPECT_EQ((wrapper->*cast)(), wrapper) << name << " has the type " << wrapper->type();
        EXPECT_EQ(VoFriend::getHashKey(wrapper), VoHashKey(record)) << name;
        delete wrapper;
    }
}

TEST_F(Wrappers, AreOfTheClassTheyWereMadeFor) {
#define WRAPPER(name, types, Record)                                                        \
    EXPECT_EQ(VoFriend::construct##name(nullptr), nullptr);                                 \
    expectSeenAsItself(#name, VoFriend::construct##name(reinterpret_cast<Record*>(record)), \
                       &VoObject::as##name##Ptr);
#define PART(name, types, Record, Parent, need)                                                          \
    EXPECT_EQ(VoFriend::construct##name(nullptr, reinterpret_cast<Parent*>(parent)), nullptr);           \
    expectSeenAsItself(                                                                                  \
        #name,                                                                                           \
        VoFriend::construct##name(reinterpret_cast<Record*>(record), reinterpret_cast<Parent*>(parent)), \
        &VoObject::as##name##Ptr);
#include "api/core/wrappers.def"
}

}  // namespace
