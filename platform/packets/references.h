// Who refers to whom in a stream that is being read: objects under their numbers, and the fields that wait for
// objects yet to come.
#pragma once
#include <cstdint>
#include <functional>
#include <vector>

#include "packets/context.h"
#include "packets/table.h"

class ioPacketType;

namespace io_detail {

class References {
 public:
    References() = default;
    /// Discards what nobody kept.
    ~References();
    References(const References&) = delete;
    References& operator=(const References&) = delete;

    // What a packet defines and reads counts from the start, but earlier fields get to see it only when the
    // packet turned out well. Otherwise its objects are discarded.
    void openPacket(uint32_t number, ioPacketType* type);
    void closePacket(bool good);

    void define(uint32_t number, void* object, const Making* making);
    /// The object as the wanted type; null when it isn't there or is something else.
    void* find(uint32_t number, const char* mark);
    /// The same, without counting as a use.
    void* look(uint32_t number, const char* mark) const;
    /// Finds it, and nobody else may take it.
    void* take(uint32_t number, const char* mark);
    void markUsed(uint32_t number);
    /// Fills the pointer, now or later. With `passing`, later is too late.
    void fill(void* slot, uint32_t number, const char* mark, int field, bool passing);
    void forget(const void* object);

    /// Discards what has no owner and nobody referred to, and keeps the rest.
    void keepUsed();
    /// Whether a field was to point at something of another type.
    bool mistaken() const { return m_mistaken; }

    /// Asks the types about objects without references and references without objects.
    void report();
    void forUnresolved(const ioPacketType& type, const std::function<void(void*, int)>& function) const;

 private:
    static constexpr int32_t kNone = -1;

    struct Definition {
        void* object = nullptr;
        const Making* making = nullptr;
        ioPacketType* type = nullptr;
        int32_t firstWaiting = kNone;  // for this object
        int32_t firstField = kNone;    // of this object that waits for others
        bool used = false;
        bool owned = false;  // by someone who frees it
    };
    struct Waiting {
        void* slot = nullptr;  // null when its object was forgotten
        const char* mark = nullptr;
        ioPacketType* type = nullptr;
        uint32_t number = 0;
        uint32_t owner = 0;
        int field = 0;
        int32_t nextWaiting = kNone;
        int32_t nextField = kNone;
        int32_t previousField = kNone;
    };

    void discard(Definition& definition);
    void assign(const Waiting& waiting, Definition& definition);
    void wait(const Waiting& waiting);
    void leaveOwner(int32_t index);
    void resolve(uint64_t key);

    Table<Definition> m_definitions;
    Table<uint64_t> m_keys;  // by object, once somebody forgets one
    bool m_knowsKeys = false;
    uint64_t m_unnumbered = uint64_t{1} << 32;  // keys of objects that nothing refers to

    std::vector<Waiting> m_waiting;
    std::vector<int32_t> m_free;

    uint32_t m_packet = 0;
    ioPacketType* m_type = nullptr;
    std::vector<uint64_t> m_definedHere;
    std::vector<uint32_t> m_takenHere;
    std::vector<Waiting> m_readHere;
    bool m_kept = false;
    bool m_mistaken = false;
};

}  // namespace io_detail
