// Reads packets, and trusts none of them.
#pragma once
#include <cstring>
#include <functional>

#include "packets/context.h"

class ioBufferedStreamInput;
class ioClientReadContext;
class ioPacketType;

class ioReadContext final : public ioContext {
 public:
    static constexpr bool isReading = true;

    ioReadContext(ioBufferedStreamInput& stream, ioPacketRegistry* registry);
    /// Frees what `keepUsedObjects` didn't release.
    ~ioReadContext() override;
    int getStatus() const override;

    /// Hands each packet to the type of its name, up to the end of the packets or the first failure.
    void readFile(ioClientReadContext* client = nullptr);
    /// To be called after a good read: what the packets defined, and something refers to, now belongs to the caller. Others are
    /// freed, unless their type says that they are as they should be. Without this call the context frees each object that was
    /// defined with a way to free it.
    void keepUsedObjects();

    /// The open packet as a record with `fields`, made with `new` and defined as the packet's object.
    template <class Record>
    Record* readRecord() {
        auto* record = new Record();
        defineReference<discardWithDelete<Record>>(record);
        walkRecord(*this, *record);
        return record;
    }

    // Reading past what a packet, sub-packet or chunk holds is no error: fields keep the value they have (but
    // pointers are null), `get...` answers 0. An item of another kind than asked for is one.
    template <class... Fields>
    requires(!io_detail::startsWithName<Fields&...>) void operator()(Fields&... fields) {
        (io_detail::walk(*this, fields), ...);
    }
    /// Numbers are brought into the field's range. What is no number leaves the field as it was.
    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& field, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>)
            io_detail::walkField(*this, field, qx::Field(name, abouts...));
    }

    /// Passes over the rest of the chunk. False when the writer knew no further one.
    bool nextChunk();
    bool chunk() { return nextChunk(); }
    bool chunkPresent() const;
    void startSubPacket();
    void endSubPacket();
    void invalidPacket() override;
    /// Ends the read as one of a damaged file: for values that no writer can have meant.
    void rejectPacket() {
        fail(ioUnreadable);
        invalidPacket();
    }

#define IO_READ(Name, type)                               \
    type get##Name() {                                    \
        type number{};                                    \
        value(number);                                    \
        return number;                                    \
    }                                                     \
    bool read##Name(type& number) {                       \
        return value(number);                             \
    }                                                     \
    bool read##Name##Array(type* numbers, size_t count) { \
        return array(numbers, count);                     \
    }
    IO_VALUES(IO_READ)
#undef IO_READ
    /// Never null; good until the next text is read.
    const char* getString();
    bool readString(std::string& string) {
        return text(string);
    }
    /// The count of what follows, written with 32 or 64 bits. A count that the rest of the packet has no room for,
    /// at `bytesEach`, makes the packet unreadable and is answered as 0.
    size_t getCount(size_t bytesEach = 2);

    /// Fills the field at once or when the object is defined, with null until then. The field has to stay where
    /// it is: a local variable is filled at once or not at all. Texts are copied into tracked memory. Reports of
    /// unresolved pointers carry the `field` number.
    template <class T>
    bool readReference(T*& slot, int field = 0) {
        return readSlot(&slot, &io_detail::typeMark<std::remove_cv_t<T>>, field);
    }
    /// The object, when it is defined already.
    template <class T = void>
    T* getReference() {
        return getReferenceDefinition<T>(readReferenceId());
    }
    /// The object, when it is defined already, for an owner who will free it. There is only one.
    template <class T>
    T* takeReference() {
        return takeReferenceDefinition<T>(readReferenceId());
    }

    /// The object, when it is defined already, for those who add to it or point to it and leave it to its owner: without
    /// one it is freed, whoever looked at it.
    template <class T>
    T* lookAtReference() {
        return lookAtReferenceDefinition<T>(readReferenceId());
    }

    /// 0 for null.
    uint32_t readReferenceId();
    template <class T>
    T* lookAtReferenceDefinition(uint32_t id) const {
        return static_cast<T*>(look(id, &io_detail::typeMark<T>));
    }
    template <class T = void>
    T* getReferenceDefinition(uint32_t id) {
        return static_cast<T*>(find(id, &io_detail::typeMark<T>));
    }
    template <class T>
    T* takeReferenceDefinition(uint32_t id) {
        return static_cast<T*>(take(id, &io_detail::typeMark<T>));
    }
    /// Makes an object what references with this number mean, and fills the fields that wait for it.
    template <class T>
    void defineReferenceId(uint32_t id, T* object) {
        define(id, object, &io_detail::made<T>);
    }
    /// The same for a part of another object: nobody can take it.
    template <class T>
    void definePartReferenceId(uint32_t id, T* part) {
        define(id, part, &io_detail::madeOwned<T>);
    }
    /// Tells that the number was made use of: its object doesn't count as unreferenced.
    void releaseReferenceId(uint32_t id);
    /// The number that references to the open packet carry, 0 when there are none.
    uint32_t getPacketReference() const;

    /// Makes an object what references to the open packet mean.
    template <class T>
    void defineReference(T* object) {
        define(getPacketReference(), object, &io_detail::made<T>);
    }
    /// The same, with the function that frees the object when the read comes to nothing:
    /// `io.defineReference<qx::freeRecord<Cluster>>(cluster)`.
    template <auto discard, class T>
    void defineReference(T* object) {
        define(getPacketReference(), object, &io_detail::madeToDiscard<T, discard>);
    }
    /// To be called before a defined object is freed. Its own fields stop waiting too.
    void forgetReference(const void* object);

    /// Calls the function for each field of the type's objects that still waits for its object.
    void reportUnresolvedPtrs(const ioPacketType& type,
                              const std::function<void(void* object, int field)>& function) const;

    // What `fields` arrives at. False when there was nothing to read.
    template <ioValue T>
    bool value(T& number) {
        if constexpr (!std::same_as<T, bool>) {
            if (static_cast<size_t>(m_stop - m_at) > sizeof(T) && *m_at == static_cast<char>(ioItemOf<T>())) {
                std::memcpy(&number, m_at + 1, sizeof(T));
                m_at += 1 + sizeof(T);
                return true;
            }
        }
        return getValue(ioItemOf<T>(), &number, sizeof(T));
    }
    template <ioValue T>
    bool array(T* numbers, size_t count) {
        size_t stored = 0;
        return startArray(ioItemOf<T>(), sizeof(T), stored) && sameCount(stored, count) &&
               getArray(numbers, count, ioItemOf<T>(), sizeof(T));
    }
    template <ioValue T>
    void values(std::vector<T>& numbers) {
        size_t count = 0;
        if (!startArray(ioItemOf<T>(), sizeof(T), count)) return;
        numbers.resize(count);
        getArray(numbers.data(), count, ioItemOf<T>(), sizeof(T));
    }
    template <io_detail::Row T>
    void rows(std::vector<T>& rows) {
        using Value = io_detail::RowValue<T>;
        constexpr size_t width = sizeof(T) / sizeof(Value);
        size_t count = 0;
        if (!startArray(ioItemOf<Value>(), sizeof(Value), count) || !sameCount(count % width, 0)) return;
        rows.resize(count / width);
        getArray(rows.data(), count, ioItemOf<Value>(), sizeof(Value));
    }
    template <class T>
    void items(std::vector<T>& items) {
        if (!itemPresent()) return;
        const size_t count = getCount(io_detail::leastSize<T>);
        items.clear();
        items.resize(count);  // at once: references wait at the address of their field
        for (T& item : items) io_detail::walk(*this, item);
    }
    bool text(std::string& text);
    bool text(char*& text);
    template <class T>
    void reference(T*& slot) {
        readReference(slot);
    }
    template <class T>
    void owned(std::unique_ptr<T>& record) {
        if (!itemPresent()) return;
        const uint32_t id = readReferenceId();
        record.reset(id ? new T() : nullptr);
        if (!record) return;
        define(id, record.get(), &io_detail::madeOwned<T>);
        io_detail::walk(*this, *record);
    }

 private:
    struct Impl;

    template <class T>
    static void discardWithDelete(T* object) {
        delete object;
    }

    bool itemPresent();
    bool getValue(ioItem item, void* number, size_t size);
    bool startArray(ioItem item, size_t size, size_t& count);
    bool sameCount(size_t stored, size_t wanted);
    bool getArray(void* values, size_t count, ioItem item, size_t size);
    bool readSlot(void* slot, const char* type, int field);
    void* find(uint32_t id, const char* type);
    void* look(uint32_t id, const char* type) const;
    void* take(uint32_t id, const char* type);
    void define(uint32_t id, void* object, const io_detail::Making* making);

    const char* m_at = nullptr;    // the next item of the open packet ...
    const char* m_stop = nullptr;  // ... and how far it can be read without a further look
    std::unique_ptr<Impl> m_impl;
};

/// Readers that share a context, each with state of its own, derive from this. One of them is told of each packet.
class ioClientReadContext {
 public:
    explicit ioClientReadContext(ioReadContext& context) : io(context) {}
    virtual ~ioClientReadContext() = default;
    virtual void prePacketRead() {}
    virtual void postPacketRead() {}

    ioReadContext& io;
};
/// The registry has to outlive the context.
std::unique_ptr<ioReadContext> ioReadContextAlloc(ioBufferedStreamInput& stream,
                                                  ioPacketRegistry* registry = nullptr);
