// How wrappers are filed, found and turned invalid.
#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "../wrappers.h"
#include "api/core/records/hashing.h"
#include "scene/edits.h"

namespace {

// Files wrappers in the dictionary of the current universe, then re-files, moves, invalidates and
// deletes them and compares what lookups and counts give. Visits is the probe: handed to
// applyToAll or applyToValid, it notes each wrapper it is shown, runs an optional action on it and
// can end the walk by returning 7. A new universe becomes the current one and validity depends on
// which is current, so tests that make a second one set the fixture's own again.
struct Visits : VoDictionaryIterator {
    int func(VoHashable* wrapper) override {
        seen.push_back(wrapper);
        if (then) then(wrapper);
        // The wrapper is already in seen, so the size is at least 1 and the default stopAt of 0
        // never ends a walk.
        return static_cast<int>(seen.size()) == stopAt ? 7 : 0;
    }
    std::vector<VoHashable*> seen;
    void (*then)(VoHashable*) = nullptr;
    int stopAt = 0;
};

TEST(Hashing, IsTheComplementOfTheStandardChecksum) {
    EXPECT_EQ(~hashBytes("123456789", 9), 0xCBF43926u);
    EXPECT_EQ(~hashBytes("The quick brown fox jumps over the lazy dog", 43), 0x414FA339u);
    // With no bytes the starting value of all ones is left, whose complement is 0, the CRC-32 of
    // nothing.
    EXPECT_EQ(hashBytes("", 0), 0xFFFFFFFFu);
    // Hashing three words must give the same as hashing their 24 bytes in memory. The samples set
    // bits at both ends of a word and leave some words zero.
    for (const auto& words :
         {std::array<uint64_t, 3>{1, 0, 0}, {1ull << 63, 0, ~0ull}, {0, 0x123456789ABCDEF, 7}})
        EXPECT_EQ(hashWords(words[0], words[1], words[2]), hashBytes(words.data(), 24));
}

TEST_F(Wrappers, KeysAreEqualInAllThreeWords) {
    int a, b;
    EXPECT_FALSE(VoHashKey());
    // A number alone makes a key, even when both pointers are null.
    EXPECT_TRUE(VoHashKey(nullptr, nullptr, 1));
    EXPECT_EQ(VoHashKey(&a, &b, -1), VoHashKey(&a, &b, -1));
    EXPECT_EQ(VoHashKey(&a, &b, -1).getNum(), -1);
    // Each of these differs from the key in exactly one word, so a comparison that left out that
    // word would be caught.
    for (const VoHashKey& other : {VoHashKey(&b, &b, -1), VoHashKey(&a, &a, -1), VoHashKey(&a, &b, 1)})
        EXPECT_FALSE(other == VoHashKey(&a, &b, -1));

    Thing indexed;
    EXPECT_EQ(indexed.setData(nullptr, nullptr, 1), 1);
    EXPECT_TRUE(indexed.isValid());
}

TEST_F(Wrappers, AreValidWhileTheirUniverseIsCurrent) {
    int record;
    Thing thing(&record), twin(&record), nothing, another;
    EXPECT_TRUE(VoIsValid(&thing));
    EXPECT_FALSE(VoIsValid(&nothing));
    EXPECT_FALSE(VoIsValid(nullptr));
    EXPECT_TRUE(VoAreEqual(&thing, &twin));
    // Equality goes by the record: two wrappers of one record are equal, and so are two that have
    // none.
    EXPECT_TRUE(VoAreEqual(&nothing, &another));
    EXPECT_FALSE(VoAreEqual(&thing, &nothing));
    EXPECT_FALSE(VoAreEqual(&thing, nullptr));

    // Becomes current at once, which turns thing invalid without touching it and makes setData
    // file nothing in here.
    VO_Universe* second = VO_createUniverse_nostage();
    EXPECT_FALSE(thing.isValid());
    EXPECT_EQ(nothing.setData(&record), 1);
    EXPECT_TRUE(nothing.isValid());
    VO_setUniverse(universe);
    EXPECT_TRUE(thing.isValid());
    EXPECT_FALSE(nothing.isValid());
    VO_freeUniverse(&second, true);
    // Freeing its universe takes the key away as well, whereas a mere change of universe left
    // thing its record to return to.
    EXPECT_FALSE(nothing.key());
}

TEST(WrappersWithoutUniverse, StandForNothing) {
    VO_Universe* before = VO_getUniverse();
    VO_setUniverse(nullptr);
    int record;
    Thing thing(&record);
    EXPECT_FALSE(VoIsValid(&thing));
    // Answers 0 and not 1, since there is no current universe to file in. Deleting still succeeds.
    EXPECT_EQ(thing.setData(&record), 0);
    EXPECT_EQ(thing.deleteObject(), kSuccess);
    VO_setUniverse(before);
}

TEST_F(Wrappers, OfADeletedRecordTurnInvalidInEveryUniverse) {
    int record, other;
    Thing first(&record), second(&record), stays(&other);
    VO_Universe* elsewhere = VO_createUniverse_nostage();
    Thing third(&record);
    // The other universe is current here, yet wrappers filed in the first are reached too. Those
    // are checked only after switching back, because they would count as invalid until then
    // anyway.
    VoFriend::invalidateAll(VoHashKey(&record));
    EXPECT_FALSE(third.key());
    VO_freeUniverse(&elsewhere, true);
    VO_setUniverse(universe);
    EXPECT_FALSE(first.isValid());
    EXPECT_FALSE(second.isValid());
    EXPECT_TRUE(stays.isValid());
}

TEST_F(Wrappers, OutliveTheirUniverse) {
    int record;
    Thing thing(&record), invalid;
    for (const bool sendEvents : {true, false}) {
        VO_Universe* other = VO_createUniverse_nostage();
        // Files thing anew in the universe just made, so that freeing this one is what invalidates
        // it.
        ASSERT_EQ(thing.setData(&record), 1);
        VO_freeUniverse(&other, sendEvents);
        VO_setUniverse(universe);
        EXPECT_FALSE(thing.isValid());
        EXPECT_EQ(thing.setData(&record), 1);
        EXPECT_TRUE(thing.isValid());
    }
}

TEST_F(Wrappers, AreVisitedOnceEachWhileTheyGo) {
    // Enough for the table to shrink under the walk's feet, if it could.
    std::vector<int> records(5000);
    // The dictionary hands out pointers to wrappers, so each one is allocated on its own and keeps
    // its address while the vector grows.
    std::vector<std::unique_ptr<Thing>> things;
    for (int& record : records) things.push_back(std::make_unique<Thing>(&record));
    // Record 0 ends up with 1001 wrappers and the other 4999 records with one each, which explains
    // the counts below.
    for (int i = 0; i < 1000; ++i) things.push_back(std::make_unique<Thing>(&records[0]));
    VoDictionary& dictionary = *VoDictionary::current();
    EXPECT_EQ(dictionary.count(), 6000);

    Visits stopped;
    stopped.stopAt = 3;
    // A nonzero result of func ends the walk and comes back as the answer, here after 3 of 1001
    // wrappers.
    EXPECT_EQ(dictionary.applyToAll(VoHashKey(&records[0]), stopped), 7);
    EXPECT_EQ(stopped.seen.size(), 3u);

    Visits ofOne, ofAll;
    // Takes the visited wrapper out of the dictionary during the walk, which must still meet each
    // of the rest.
    ofOne.then = ofAll.then = [](VoHashable* wrapper) { static_cast<Thing*>(wrapper)->invalidate(); };
    EXPECT_EQ(dictionary.applyToAll(VoHashKey(&records[0]), ofOne), 0);
    EXPECT_EQ(ofOne.seen.size(), 1001u);
    EXPECT_EQ(dictionary.applyToValid(ofAll), 0);
    EXPECT_EQ(ofAll.seen.size(), 4999u);
    EXPECT_EQ(dictionary.count(), 0);
}

TEST_F(Wrappers, AreFoundWhateverTheTableWentThrough) {
    // Random filing, re-filing and deletion, against plain bookkeeping.
    std::mt19937 random(4);
    std::vector<int> records(300);
    struct Filed {
        std::unique_ptr<Thing> thing;
        int record;
    };
    std::vector<Filed> filed;
    size_t most = 0;
    for (int step = 0; step < 60000; ++step) {
        // Steps 0 to 9999 grow the table, 10000 to 19999 shrink it, and so on. While growing, 7
        // rolls in 10 add a wrapper, otherwise 2 do. Of the remaining steps, three in four delete
        // and one re-files.
        const bool growing = step / 10000 % 2 == 0;
        const int record = static_cast<int>(random() % records.size());
        if (filed.empty() || random() % 10 < (growing ? 7u : 2u)) {
            filed.push_back({std::make_unique<Thing>(&records[record]), record});
        } else {
            Filed& any = filed[random() % filed.size()];
            if (random() % 4) {
                // Trades places with the last entry, so that pop_back destroys the chosen wrapper
                // and no others have to shift.
                std::swap(any, filed.back());
                filed.pop_back();
            } else {
                any.thing->setData(&records[record]);
                any.record = record;
            }
        }
        most = std::max(most, filed.size());
        if (step % 500) continue;
        Visits visits;
        VoDictionary::current()->applyToAll(VoHashKey(&records[record]), visits);
        const auto expected = std::ranges::count(filed, record, &Filed::record);
        ASSERT_EQ(visits.seen.size(), static_cast<size_t>(expected)) << "step " << step;
        ASSERT_EQ(VoDictionary::current()->count(), static_cast<int>(filed.size()));
    }
    // Shows that the table really filled up, without which the comparisons would prove little.
    EXPECT_GT(most, 2000u);
}

TEST_F(Wrappers, MoveWithTheirRecords) {
    int record;
    std::vector<std::unique_ptr<Thing>> things;
    for (int i = 0; i < 200; ++i) things.push_back(std::make_unique<Thing>(&record));
    VO_Universe* target = VO_createUniverse_nostage();
    Thing there(&record);
    // The identity returns what it is given, so the 200 wrappers keep their record and join the
    // one already there under the same key.
    target->wrappers->moveAll(*universe->wrappers, std::identity());
    EXPECT_EQ(universe->wrappers->count(), 0);
    EXPECT_EQ(target->wrappers->count(), 201);
    for (const auto& thing : things) EXPECT_TRUE(thing->isValid());
    VO_freeUniverse(&target, true);
    VO_setUniverse(universe);
}

TEST_F(Wrappers, AreCastByTheirType) {
    Thing thing;
    // Set by hand, because the casts go by this field and not by the C++ class.
    thing.m_type = kLayerType;
    EXPECT_EQ(thing.asCurvePtr(), nullptr);
    EXPECT_EQ(thing.asPickablePtr(), nullptr);
}

}  // namespace
