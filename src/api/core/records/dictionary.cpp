/*
 * Files wrappers by key in one hash table per universe, and keeps invalid ones in a list for the
 * whole process. setData takes a wrapper from where it was filed and files it anew; invalidate
 * leads to remove, which puts it among the invalid ones. The link to the next wrapper is in the
 * wrapper itself, so it can be in one list at a time and each move unlinks it before appending.
 * Walks over a table are counted in m_walks, and fit leaves the buckets alone until the last walk
 * ends.
 */
#include "api/core/records/dictionary.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <new>
#include <utility>
#include <vector>

#include "api/core/friend.h"
#include "api/core/guards.h"
#include "api/core/records/hashing.h"
#include "files/scenes/merge.h"
#include "universe/universe.h"
#include "vorel/VoHashable.h"
#include "vorel/VoList.h"

// ---- Keys

unsigned VoHashKey::hash(int buckets) const {
    const auto word = [](const void* pointer) { return reinterpret_cast<uint64_t>(pointer); };
    const uint32_t hash = hashWords(word(m_record), word(m_second), static_cast<uint64_t>(m_index));
    return buckets > 0 ? hash % static_cast<unsigned>(buckets) : 0;
}

void VoHashKey::output() const {
    std::fprintf(stderr, "Key: %p, %p, %lld.\n", m_record, m_second, m_index);
}

// ---- Lists of wrappers

namespace {

VoHashable* firstOf(const VoList& list) {
    return static_cast<VoHashable*>(list.first());
}

VoHashable* nextOf(const VoHashable* wrapper) {
    return static_cast<VoHashable*>(wrapper->next());
}

/// Until `visit` answers something else than 0. The wrapper it gets may go.
template <class Visit>
int walk(const VoList& list, Visit visit) {
    for (VoHashable* wrapper = firstOf(list); wrapper;) {
        // Read first, because `visit` may delete the wrapper or put it in another list, which
        // changes its link.
        VoHashable* next = nextOf(wrapper);
        if (const int result = visit(wrapper)) return result;
        wrapper = next;
    }
    return 0;
}

/// Never deleted: static wrappers of the program come back to it when the process ends.
VoList& invalidWrappers() {
    static VoList& list = *new VoList;
    return list;
}

}  // namespace

void VoDictionary::insertInvalid(VoHashable* wrapper) {
    invalidWrappers().append(wrapper);
}
void VoDictionary::removeInvalid(VoHashable* wrapper) {
    invalidWrappers().remove(wrapper);
}
int VoDictionary::applyToInvalid(VoDictionaryIterator& iterator) {
    return walk(invalidWrappers(), [&](VoHashable* wrapper) { return iterator.func(wrapper); });
}

static std::vector<VoHashable*> lentWrappers;  // the latest mostly come back first

// With A lent and invalid, B lent but filed and C merely invalid, A is taken out and put back, B
// isn't in the list anyway, and C is deleted. The deleting loop ends because ~VoHashable unlinks
// each wrapper.
void VoDictionary::collect() {
    std::vector<VoHashable*> staying = lentWrappers;
    std::erase_if(staying, [](const VoHashable* wrapper) { return wrapper->m_dictionary; });
    for (VoHashable* wrapper : staying) removeInvalid(wrapper);
    while (VoHashable* wrapper = firstOf(invalidWrappers())) delete wrapper;
    for (VoHashable* wrapper : staying) insertInvalid(wrapper);
}
void VoDictionary::setLent(VoHashable* wrapper, bool on) {
    if (on) return lentWrappers.push_back(wrapper);
    const auto last = std::find(lentWrappers.rbegin(), lentWrappers.rend(), wrapper);
    // A reverse iterator's base() lies one element further on, hence the step: with C found in A,
    // B, C, last.base() is the end and std::next(last).base() is C.
    if (last != lentWrappers.rend()) lentWrappers.erase(std::next(last).base());
}

// ---- The table

namespace {

// It grows when three of eight buckets are taken, so that most hold a single record, and halves when seven of eight
// are free.
constexpr int kLargestSize = 1 << 21;

}  // namespace

// Holds off fit while it lives. Walks may be nested; when the last one ends, its destructor makes
// up for one step of resizing.
class VoDictionary::Walk {
 public:
    explicit Walk(VoDictionary& dictionary) : m_dictionary(dictionary) { ++dictionary.m_walks; }
    ~Walk() {
        --m_dictionary.m_walks;
        m_dictionary.fit();
    }

 private:
    VoDictionary& m_dictionary;
};

VoDictionary::VoDictionary(int buckets)
    : m_buckets(new VoList[buckets]), m_size(buckets), m_firstSize(buckets) {}

VoDictionary::~VoDictionary() {
    // Keeps fit from halving the table as it empties, which could move wrappers into buckets that
    // the loop has passed.
    ++m_walks;
    for (int i = 0; i < m_size; ++i)
        while (VoHashable* wrapper = firstOf(m_buckets[i])) remove(wrapper);
}

VoDictionary* VoDictionary::current() {
    VO_Universe* universe = VO_getUniverse();
    if (!universe) return nullptr;
    if (!universe->wrappers) universe->wrappers = std::make_shared<VoDictionary>();
    return universe->wrappers.get();
}

VoList& VoDictionary::bucketOf(const VoHashKey& key) {
    return m_buckets[key.hash(m_size)];
}

void VoDictionary::insertAs(VoHashable* wrapper, const VoHashKey& key) {
    if (!key) return;
    removeInvalid(wrapper);
    wrapper->m_key = key;
    wrapper->m_dictionary = this;
    // Appending keeps the wrappers of a key in the order of filing. VoObjectTable needs this to
    // find its newest entry.
    bucketOf(key).append(wrapper);
    ++m_count;
    fit();
}

void VoDictionary::remove(VoHashable* wrapper) {
    // The bucket is worked out from the key, so this must come before the key is cleared.
    bucketOf(wrapper->m_key).remove(wrapper);
    wrapper->m_key = VoHashKey();
    wrapper->m_dictionary = nullptr;
    insertInvalid(wrapper);
    --m_count;
    fit();
}

void VoDictionary::moveAll(VoDictionary& other, const std::function<VoHashKey(const VoHashKey&)>& keyFor) {
    const Walk walk(other);
    for (int i = 0; i < other.m_size; ++i) {
        while (VoHashable* wrapper = firstOf(other.m_buckets[i])) {
            // Asked before remove clears the key. An empty answer leaves the wrapper invalid.
            const VoHashKey key = keyFor(wrapper->m_key);
            other.remove(wrapper);
            insertAs(wrapper, key);
        }
    }
}

// With 256 buckets the limit is 96, so the 97th wrapper doubles them to 512. With a first size of
// 256, 1024 buckets are halved below 128 wrappers, but 512 are not, so a table that has grown
// stays at 512 or more.
void VoDictionary::fit() {
    if (m_walks) return;
    if (m_count > 3LL * m_size / 8 && m_size < kLargestSize)
        changeSize(2 * m_size);
    else if (m_count < m_size / 8 && m_size > 2 * m_firstSize)
        changeSize(m_size / 2);
}

void VoDictionary::changeSize(int buckets) {
    std::unique_ptr<VoList[]> old(new (std::nothrow) VoList[buckets]);
    if (!old) return;
    // bucketOf uses m_buckets and m_size, so both must be the new ones before wrappers are filed
    // again.
    old.swap(m_buckets);
    const int oldSize = std::exchange(m_size, buckets);
    for (int i = 0; i < oldSize; ++i) {
        walk(old[i], [&](VoHashable* wrapper) { return bucketOf(wrapper->m_key).append(wrapper), 0; });
        old[i].clear();
    }
}

int VoDictionary::applyToAll(const VoHashKey& key, VoDictionaryIterator& iterator) {
    if (!m_count) return 0;  // deleting a scene that nobody looks at costs nothing here
    const Walk guard(*this);
    // A bucket can hold other keys too, so each wrapper's key is compared.
    return walk(bucketOf(key),
                [&](VoHashable* wrapper) { return wrapper->m_key == key ? iterator.func(wrapper) : 0; });
}

int VoDictionary::applyToValid(VoDictionaryIterator& iterator) {
    const Walk guard(*this);
    for (int i = 0; i < m_size; ++i) {
        const int result = walk(m_buckets[i], [&](VoHashable* wrapper) { return iterator.func(wrapper); });
        if (result) return result;
    }
    return 0;
}

void VoDictionary::dumpHashTable() const {
    std::fprintf(stderr, "\nfSize = %d\nminSize = %d\ncount = %d\nnumberFloor = %d\nnumberCeiling = %d\n\n",
                 m_size, m_firstSize, m_count, m_size / 8, static_cast<int>(3LL * m_size / 8));
    for (int i = 0; i < m_size; ++i) {
        int items = 0;
        walk(m_buckets[i], [&](VoHashable*) { return ++items, 0; });
        if (items) std::fprintf(stderr, "bucket %d: %d item(s)\n", i, items);
    }
}

/// Records come with their addresses, layers get other numbers.
void VO_mergeWrappers(VO_Merge& merge) {
    if (!merge.source.wrappers) return;
    if (!merge.target.wrappers) merge.target.wrappers = std::make_shared<VoDictionary>();
    merge.target.wrappers->moveAll(*merge.source.wrappers, [&](const VoHashKey& key) {
        if (key.getPtr1() || key.getPtr2()) return key;
        // Taking off the number of layer 0 leaves the layer itself. If layerOf turns 3 into 7, a
        // wrapper filed under the number of layer 3 moves to that of layer 7.
        const int layer = key.getNum() - VoFriend::createLayerIDForSetData(0);
        return VoHashKey(nullptr, VoFriend::createLayerIDForSetData(merge.layerOf(layer)));
    });
}

// ---- Wrappers

// Before there is a universe a wrapper is in no list: programs may hold some that the library doesn't know of yet.
VoHashable::VoHashable() {
    if (VoDictionary::current()) VoDictionary::insertInvalid(this);
}

VoHashable::~VoHashable() {
    // This puts a filed wrapper into the invalid list, so it must come before the removal from
    // there.
    invalidate();
    VoDictionary::removeInvalid(this);
}

bool VoHashable::isValid() const {
    // A wrapper filed in another universe isn't valid now, but keeps its key and is valid again
    // once that universe is current.
    return m_dictionary && m_dictionary == VoDictionary::current();
}

int VoHashable::invalidate() {
    if (m_dictionary) m_dictionary->remove(this);
    return 1;
}

// Answers 0 only without a universe, and then leaves the wrapper as it was. An empty key makes it
// invalid and still answers 1.
int VoHashable::setData(const VoHashKey& key) {
    VoDictionary* dictionary = VoDictionary::current();
    if (!dictionary) return api::noScene(), 0;
    if (m_dictionary == dictionary && m_key == key) return 1;
    invalidate();
    dictionary->insertAs(this, key);
    return 1;
}
