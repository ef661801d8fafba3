// What a wrapper stands for: a record of the library, a second record where one isn't enough, and an index.
#pragma once
#include "vorel/export.h"

class VOREL_API VoHashKey {
 public:
    /// The empty key: that of a wrapper which stands for nothing.
    VoHashKey() = default;
    explicit VoHashKey(const void* record, int index = 0) : VoHashKey(record, nullptr, index) {}
    VoHashKey(const void* record, const void* second, int index = 0)
        : m_record(record), m_second(second), m_index(index) {}

    bool operator==(const VoHashKey& other) const {
        return m_record == other.m_record && m_second == other.m_second && m_index == other.m_index;
    }
    bool operator!=(const VoHashKey& other) const { return !(*this == other); }
    /// 1 for a key that isn't empty.
    operator int() const { return m_record || m_second || m_index; }

    void* getPtr1() const { return const_cast<void*>(m_record); }
    void* getPtr2() const { return const_cast<void*>(m_second); }
    int getNum() const { return static_cast<int>(m_index); }

    /// The bucket of the key among `buckets` of them.
    unsigned hash(int buckets) const;
    /// Prints the key to the standard error stream.
    void output() const;

 private:
    const void* m_record = nullptr;
    const void* m_second = nullptr;
    long long m_index = 0;
};
