// Data that a program attaches to objects of its own choice: a map from one pointer to another. A key may have several
// values; the newest is found and removed first.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

/// Called for each entry of a table.
class VOREL_API VoPtrTableIterator {
 public:
    virtual ~VoPtrTableIterator();
    virtual void func(void* key, void* value) = 0;
};

class VOREL_API VoPtrTable {
 public:
    static constexpr int kFirstSize = 256;

    /// The table never has fewer buckets than given here.
    explicit VoPtrTable(int minSize = kFirstSize);
    ~VoPtrTable();
    VoPtrTable(const VoPtrTable&) = delete;
    VoPtrTable& operator=(const VoPtrTable&) = delete;

    /// How many entries there are.
    int used() const { return m_used; }
    /// How many buckets. The table grows and shrinks by itself; setSize makes room in advance.
    int size() const { return m_size; }
    /// kNotCreated when there is no memory, as for the other operations that make room.
    VoStatusCode setSize(int buckets);
    /// At least 256. Counts when the table next changes its size.
    VoStatusCode setMinSize(int buckets);

    VoStatusCode insert(void* key, void* value);
    /// kNotFound when the key has no value.
    VoStatusCode find(const void* key) const;
    VoStatusCode find(const void* key, void*& value) const;
    VoStatusCode remove(const void* key);
    void clear();

    /// Takes the entries out of another table. Null is ignored, here and below.
    VoStatusCode merge(VoPtrTable* other);
    /// Copies the entries of another table; without `allowDuplicates` only those whose key isn't here yet.
    VoStatusCode add(const VoPtrTable* other, bool allowDuplicates);
    /// The iterator leaves the table as it is.
    VoStatusCode walkTable(VoPtrTableIterator* iterator) const;

 private:
    struct Link;
    Link** findLink(const void* key) const;
    void take(Link** buckets, int count);

    Link** m_buckets = nullptr;
    int m_size = 0;
    int m_used = 0;
    int m_minSize;
};
