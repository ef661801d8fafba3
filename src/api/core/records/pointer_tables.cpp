/*
 * Keeps values by pointer or by object. VoPtrTable hashes addresses into chains with the newest
 * link in front; setSize and take move the links whenever the number of buckets changes, and after
 * clear the next insert makes new buckets. VoObjectTable has no buckets of its own: each value is
 * an Entry filed in the wrappers' dictionary under the object's key, while m_entries holds the
 * entries for the table to delete.
 */
#include <algorithm>
#include <new>
#include <utility>

#include "api/core/guards.h"
#include "api/core/records/dictionary.h"
#include "api/core/records/hashing.h"
#include "vorel/VoObjectTable.h"
#include "vorel/VoPtrTable.h"

struct VoPtrTable::Link {
    Link* next;
    void* key;
    void* value;
};

VoPtrTableIterator::~VoPtrTableIterator() = default;

namespace {

// Hashes the address itself, not what it points to. The size must be at least 1, which the
// constructor and setMinSize see to.
int bucketOf(const void* key, int size) {
    return static_cast<int>(hashBytes(&key, sizeof key) % static_cast<unsigned>(size));
}

template <class Link>
Link* reversed(Link* chain) {
    Link* result = nullptr;
    while (chain) {
        // Each link is turned to point at the part already reversed: a, b, c becomes c, b, a.
        Link* next = std::exchange(chain->next, result);
        result = std::exchange(chain, next);
    }
    return result;
}

}  // namespace

VoPtrTable::VoPtrTable(int minSize) : m_minSize(std::max(minSize, 1)) {
    setSize(m_minSize);
}
VoPtrTable::~VoPtrTable() {
    clear();
}

VoStatusCode VoPtrTable::setMinSize(int buckets) {
    // The buckets stay as they are; the new minimum counts from the next setSize on.
    m_minSize = std::max(buckets, kFirstSize);
    return kSuccess;
}

VoStatusCode VoPtrTable::setSize(int buckets) {
    const int size = std::max(buckets, m_minSize);
    if (size == m_size) return kSuccess;
    Link** fresh = new (std::nothrow) Link*[size]();
    if (!fresh) return kNotCreated;
    Link** old = std::exchange(m_buckets, fresh);
    // m_size is exchanged before take runs, so links are hashed for the new size while the loop
    // runs over the old count. For a table without buckets that count is 0.
    take(old, std::exchange(m_size, size));
    delete[] old;
    return kSuccess;
}

/// Moves links into this table's buckets. Of the values of a key, the newest stays the first.
void VoPtrTable::take(Link** buckets, int count) {
    for (int i = 0; i < count; ++i) {
        // Links are pushed to the front, which alone would turn their order round. Values 3, 2, 1
        // of a key are first reversed to 1, 2, 3 and end as 3, 2, 1 again.
        for (Link* link = reversed(std::exchange(buckets[i], nullptr)); link;) {
            Link*& bucket = m_buckets[bucketOf(link->key, m_size)];
            Link* next = std::exchange(link->next, bucket);
            bucket = std::exchange(link, next);
        }
    }
}

// A key may be inserted repeatedly; find then gives the newest value. With 16 buckets the 13th
// link doubles them.
VoStatusCode VoPtrTable::insert(void* key, void* value) {
    if (!m_buckets && setSize(m_minSize) != kSuccess) return kNotCreated;
    Link*& bucket = m_buckets[bucketOf(key, m_size)];
    Link* link = new (std::nothrow) Link{bucket, key, value};
    if (!link) return kFailure;
    // Must come before setSize, which frees the array that `bucket` refers into.
    bucket = link;
    // Without memory for more buckets the table goes on with those it has.
    if (++m_used > 3LL * m_size / 4) setSize(2 * m_size);
    return kSuccess;
}

/// Where the first link of the key hangs; null when there is none.
VoPtrTable::Link** VoPtrTable::findLink(const void* key) const {
    if (!m_buckets) return nullptr;
    // Points at the bucket or at the `next` of the link before, so that remove can unlink either
    // with one assignment.
    Link** link = &m_buckets[bucketOf(key, m_size)];
    while (*link && (*link)->key != key) link = &(*link)->next;
    return *link ? link : nullptr;
}

VoStatusCode VoPtrTable::find(const void* key) const {
    return findLink(key) ? kSuccess : kNotFound;
}
VoStatusCode VoPtrTable::find(const void* key, void*& value) const {
    Link** link = findLink(key);
    if (!link) return kNotFound;
    value = (*link)->value;
    return kSuccess;
}

// Takes out only the newest value of the key, and an older one comes to light. With 32 buckets and
// a minimum of 16, going down to 7 links halves the table.
VoStatusCode VoPtrTable::remove(const void* key) {
    Link** link = findLink(key);
    if (!link) return kNotFound;
    delete std::exchange(*link, (*link)->next);
    if (--m_used < m_size / 4 && m_size / 2 >= m_minSize) setSize(m_size / 2);
    return kSuccess;
}

void VoPtrTable::clear() {
    for (int i = 0; i < m_size; ++i)
        while (Link* link = m_buckets[i]) delete std::exchange(m_buckets[i], link->next);
    delete[] std::exchange(m_buckets, nullptr);
    m_size = m_used = 0;
}

// The other table ends up without links, and its values come before those that this table has for
// the same key.
VoStatusCode VoPtrTable::merge(VoPtrTable* other) {
    if (!other || other == this || !other->m_buckets) return kSuccess;
    if (!m_buckets) {
        std::swap(m_buckets, other->m_buckets);
        std::swap(m_size, other->m_size);
        std::swap(m_used, other->m_used);
        return kSuccess;
    }
    take(other->m_buckets, other->m_size);
    m_used += std::exchange(other->m_used, 0);
    // The final size is worked out first, so links are moved only once more: for 30 links, 16
    // buckets become 64, as 32 would allow just 24.
    int size = m_size;
    while (3LL * size / 4 < m_used) size *= 2;
    return setSize(size);
}

VoStatusCode VoPtrTable::add(const VoPtrTable* other, bool allowDuplicates) {
    struct Adder final : VoPtrTableIterator {
        Adder(VoPtrTable& t, bool a) : table(t), allowDuplicates(a) {}
        void func(void* key, void* value) override {
            // Without duplicates the first value visited for a key wins, which is the newest one
            // in the other table.
            if (allowDuplicates || table.find(key) != kSuccess) table.insert(key, value);
        }
        VoPtrTable& table;
        bool allowDuplicates;
    } adder(*this, allowDuplicates);
    return other && other != this ? other->walkTable(&adder) : kSuccess;
}

VoStatusCode VoPtrTable::walkTable(VoPtrTableIterator* iterator) const {
    for (int i = 0; iterator && i < m_size; ++i) {
        for (const Link* link = m_buckets[i]; link;) {
            const Link* next = link->next;
            iterator->func(link->key, link->value);
            link = next;
        }
    }
    return kSuccess;
}

// ---- By object

/// A value, filed as wrappers are: it ends with its object, and follows it where that goes.
class VoObjectTable::Entry final : public VoHashable {
 public:
    Entry(VoObjectTable& t, const VoHashKey& key, void* v) : value(v), table(t) {
        // Files the entry under the object's key, so that it is found, moved and made invalid
        // along with the object's wrappers.
        setData(key);
        table.m_entries.insert(this);
    }
    // Keeps m_entries right whoever deletes the entry; the loop in ~VoObjectTable also ends
    // because of it.
    ~Entry() override { table.m_entries.erase(this); }

    /// The newest one of an object; null where there is none.
    static Entry* find(const VoObjectTable& table, const VoObject* object) {
        struct Search final : VoDictionaryIterator {
            explicit Search(const VoObjectTable& t) : table(t) {}
            int func(VoHashable* filed) override {
                // Several tables can have entries under one key, hence the comparison. The walk
                // goes in the order of filing, so the last match is the newest.
                if (auto* entry = dynamic_cast<Entry*>(filed); entry && &entry->table == &table)
                    newest = entry;
                return 0;
            }
            const VoObjectTable& table;
            Entry* newest = nullptr;
        } search(table);
        VoFriend::applyToAll(VoFriend::getHashKey(object), search);
        return search.newest;
    }

    void* const value;
    VoObjectTable& table;
};

VoObjectTable::VoObjectTable() = default;
VoObjectTable::~VoObjectTable() {
    while (!m_entries.empty()) delete *m_entries.begin();
}

VoStatusCode VoObjectTable::insert(const VoObject* object, void* value) {
    if (!VoIsValid(object)) return kInvalidWrapper;
    // The constructor puts the entry into m_entries, which is why the pointer isn't kept here.
    // Older entries of the object stay, hidden behind this one.
    new Entry(*this, VoFriend::getHashKey(object), value);
    return kSuccess;
}
VoStatusCode VoObjectTable::find(const VoObject* object) const {
    void* value;
    return find(object, value);
}
VoStatusCode VoObjectTable::find(const VoObject* object, void*& value) const {
    if (!VoIsValid(object)) return kInvalidWrapper;
    const Entry* entry = Entry::find(*this, object);
    if (!entry) return kNotFound;
    value = entry->value;
    return kSuccess;
}
VoStatusCode VoObjectTable::remove(const VoObject* object) {
    if (!VoIsValid(object)) return kInvalidWrapper;
    const Entry* entry = Entry::find(*this, object);
    if (!entry) return kNotFound;
    // Also takes the entry out of the dictionary and m_entries; an older value of the object is
    // found next.
    delete entry;
    return kSuccess;
}
