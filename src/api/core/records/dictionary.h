// Where wrappers are filed: each universe has a table of the wrappers that stand for its records, so that all wrappers
// of a record are found when it is deleted. Wrappers that stand for nothing are in one list for the whole process.
#pragma once
#include <functional>
#include <memory>

#include "vorel/VoHashKey.h"

class VoHashable;
class VoList;

/// Called for each wrapper of a walk; an answer other than 0 ends the walk and becomes its result. `func` may
/// invalidate or delete the wrapper it gets, no other.
class VoDictionaryIterator {
 public:
    virtual ~VoDictionaryIterator() = default;
    virtual int func(VoHashable* wrapper) = 0;
};

class VoDictionary {
 public:
    static constexpr int kFirstSize = 256;

    explicit VoDictionary(int buckets = kFirstSize);
    /// The wrappers live on, invalid.
    ~VoDictionary();
    VoDictionary(const VoDictionary&) = delete;
    VoDictionary& operator=(const VoDictionary&) = delete;

    /// That of the current universe, made when it is first asked for. Null without a universe.
    static VoDictionary* current();

    /// Files a wrapper that is invalid. An empty key leaves it as it is.
    void insertAs(VoHashable* wrapper, const VoHashKey& key);
    /// Makes a wrapper of this dictionary invalid.
    void remove(VoHashable* wrapper);
    /// Takes over the wrappers of another dictionary, whose records move to this one's universe. `keyFor` says under which keys.
    void moveAll(VoDictionary& other, const std::function<VoHashKey(const VoHashKey&)>& keyFor);

    int applyToAll(const VoHashKey& key, VoDictionaryIterator& iterator);
    int applyToValid(VoDictionaryIterator& iterator);

    // ---- The wrappers that are invalid, of whatever universe they were

    static void insertInvalid(VoHashable* wrapper);
    static void removeInvalid(VoHashable* wrapper);
    static int applyToInvalid(VoDictionaryIterator& iterator);
    /// Deletes them, but for those that are lent. All must have been made with `new`, and nobody may use one afterwards.
    static void collect();
    /// From now on, or no longer: whoever has lent one deletes it himself. See lent.h.
    static void setLent(VoHashable* wrapper, bool on);

    int size() const { return m_size; }
    int count() const { return m_count; }
    /// Prints the sizes of the table and its buckets to the standard error stream.
    void dumpHashTable() const;

 private:
    class Walk;

    VoList& bucketOf(const VoHashKey& key);
    /// Brings the number of buckets in line with that of the wrappers, one step at a time.
    void fit();
    /// Without memory for the new buckets everything stays as it was.
    void changeSize(int buckets);

    std::unique_ptr<VoList[]> m_buckets;
    int m_size = 0;
    int m_count = 0;
    int m_walks = 0;  ///< while there are any, the buckets stay in place
    const int m_firstSize;
};
