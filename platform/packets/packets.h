// Packets: named records of typed values that refer to each other, in one stream. A record's fields are
// listed once, for reading and for writing. Most lists serve other things as well, and give each field a name and more
// (base/fields.h). What only files know may do without:
//
//     struct Wheel {
//         double radius = 0.3;
//         std::string name;
//         std::vector<qxLinear::Point> profile;
//         Wheel* next = nullptr;  // another packet's record: filled in when that one comes
//         int bolts = 5;
//     };
//
//     template <class Io>
//     void fields(Io& io, Wheel& wheel) {  // or a member, `template <class Io> void fields(Io& io)`
//         io(wheel.radius, wheel.name, wheel.profile, wheel.next);
//         io.chunk();  // added later: a field that a file doesn't have keeps the value it has
//         io(wheel.bolts);
//     }
//
//     out->writeRecord("car.wheel", wheel);
//
//     registry.add("car.wheel", [&](ioClientReadContext& client) {
//         wheels.push_back(client.io.readRecord<Wheel>());
//     });
//     in->readFile();
//     if (in->isGood()) in->keepObjects();  // otherwise they go with the context
//
// What a field becomes follows from its type: numbers and enumerations a value; `std::string` and `char*`
// (tracked memory) a text; vectors, arrays and points one block of numbers; a pointer a reference; a
// `std::unique_ptr` or a record inside the record a sub-packet. `Io::isReading` tells the two ways apart.
//
// Fields are only ever added behind a new `io.chunk()`. Readers pass over chunks, items and packets that
// they don't know.
//
// Files can't be trusted. A count is read with `getCount`, which answers no more than the packet can hold; an
// object that its field's owner will delete is fetched with `takeReference`, which gives it to one owner only.
#pragma once
#include <cstring>
#include <functional>

#include "packets/values.h"

class ioBufferedStreamInput;
class ioBufferedStreamOutput;
class ioClientReadContext;
class ioClientWriteContext;
class ioPacketRegistry;
class ioPacketType;

enum ioStatus : int {
    ioGood = 0,
    ioMisuse = 1,  ///< values written outside a packet, or nested too deeply
    ioFailed = 2,  ///< the stream didn't open, or reading or writing failed
    ioUnreadable = 4,
    ioNoRoom = 5,
    ioHalted = 6,
    ioMismatch = 7  ///< of a checksum
};

/// For fields that point to a base class of what the packets define:
/// `template <> struct ioBaseOf<Circle> { using type = Shape; };`
template <class T>
struct ioBaseOf {
    using type = void;
};

namespace io_detail {

/// Its address stands for the type.
template <class T>
[[gnu::visibility("hidden")]] inline constexpr char typeMark = 0;

/// What an object is, and what else it may be taken for.
struct Kind {
    const char* mark;
    const Kind* base;
    void* (*toBase)(void*);
};
template <class T>
struct KindOf {
    using Base = typename ioBaseOf<T>::type;
    static void* toBase(void* object) { return static_cast<Base*>(static_cast<T*>(object)); }
    static constexpr const Kind* base() {
        if constexpr (std::is_void_v<Base>)
            return nullptr;
        else
            return &KindOf<Base>::kind;
    }
    static const Kind kind;
};
template <class T>
inline constexpr Kind KindOf<T>::kind{&typeMark<T>, KindOf<T>::base(), KindOf<T>::toBase};

/// An object's type, how it is freed when the read comes to nothing (null: not at all), and whether it has an
/// owner from the start.
struct Making {
    const Kind* kind;
    void (*discard)(void*) = nullptr;
    bool owned = false;
};
template <class T>
inline constexpr Making made{&KindOf<T>::kind};
template <class T>
inline constexpr Making madeOwned{&KindOf<T>::kind, nullptr, true};
template <class T, auto discard>
inline constexpr Making madeToDiscard{&KindOf<T>::kind,
                                      [](void* object) { discard(static_cast<T*>(object)); }};

}  // namespace io_detail

class ioContext {
 public:
    virtual ~ioContext() = default;
    ioContext(const ioContext&) = delete;
    ioContext& operator=(const ioContext&) = delete;

    /// The first thing that went wrong, in the packets or in their stream.
    virtual int getStatus() const = 0;
    bool isGood() const { return getStatus() == ioGood; }

    /// The registry has to outlive the context.
    void associateRegistry(ioPacketRegistry* registry) { m_registry = registry; }
    ioPacketRegistry* registry() const { return m_registry; }

    /// Drops the open packet: nothing more of it is read, nothing of it is written, nothing refers to it.
    virtual void invalidPacket() = 0;
    /// Ends the whole read or write behind the open packet.
    void halt() { fail(ioHalted); }

    /// Opens the chunk of fields that came `Since` that version.
    template <class Io>
    static void enterVersion(Io& io, int version) {
        if (version < io.m_version) io.fail(ioMisuse);  // newer fields stand behind older ones
        for (; io.m_version < version; ++io.m_version) io.chunk();
    }
    /// Goes through a record's list, which counts versions of its own.
    template <class Io, class Record>
    static void walkRecord(Io& io, Record& record) {
        const int outer = std::exchange(io.m_version, 1);
        qx::walkFields(io, record);
        io.m_version = outer;
    }

 protected:
    explicit ioContext(ioPacketRegistry* registry) : m_registry(registry) {}
    void fail(ioStatus status) {
        if (m_status == ioGood) m_status = status;
    }

    ioPacketRegistry* m_registry;
    ioStatus m_status = ioGood;
    int m_version = 1;
};

class ioWriteContext final : public ioContext {
 public:
    static constexpr bool isReading = false;

    ioWriteContext(ioBufferedStreamOutput& stream, ioPacketRegistry* registry);
    ~ioWriteContext() override;
    int getStatus() const override;

    void startFile(ioClientWriteContext* client = nullptr);
    void endFile();

    /// References to `object` will mean this packet. Packets that are started inside an open one are read
    /// before it.
    void startPacket(const char* name, const void* object);
    void endPacket();
    void invalidPacket() override;

    /// A packet for a record with `fields`.
    template <class Record>
    void writeRecord(const char* name, const Record& record) {
        startPacket(name, &record);
        walkRecord(*this, const_cast<Record&>(record));  // the walk only looks
        endPacket();
    }
    /// A packet for a text that references will mean. Nothing for null.
    void writeCStringPacket(const char* text);

    template <class... Fields>
    requires(!io_detail::startsWithName<Fields...>) void operator()(Fields&&... fields) {
        (io_detail::walk(*this, const_cast<std::remove_cvref_t<Fields>&>(fields)), ...);
    }
    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& field, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>)
            io_detail::walkField(*this, field, qx::Field(name, abouts...));
    }

    /// What follows was added later than what stands before it.
    void startChunk();
    bool chunk() {
        startChunk();
        return true;
    }
    /// Values that belong together. The reader may leave the rest of them unread.
    void startSubPacket();
    void endSubPacket();

#define IO_WRITE(Name, type)                                     \
    void write##Name(type number) {                              \
        value(number);                                           \
    }                                                            \
    void write##Name##Array(const type* numbers, size_t count) { \
        array(numbers, count);                                   \
    }
    IO_VALUES(IO_WRITE)
#undef IO_WRITE
    void writeString(const char* string) {
        text(string);
    }

    /// With `introduce`, the reader will make the object at this place: see `defineReferenceId`.
    void writeReference(const void* object, bool introduce = false);
    void writeNullReference() {
        writeReference(nullptr);
    }
    /// Whether the object's packet was started, or the object was introduced.
    bool isReferenceDefined(const void* object) const;
    /// To be called before a written object is freed while the writing goes on: another may get its address.
    void forgetReference(const void* object);

    // What `fields` arrives at.
    template <ioValue T>
    void value(T number) {
        char* to = room(1 + sizeof(T));
        *to = static_cast<char>(ioItemOf<T>());
        std::memcpy(to + 1, &number, sizeof(T));
    }
    template <ioValue T>
    void array(const T* numbers, size_t count) {
        putArray(ioItemOf<T>(), numbers, count, sizeof(T));
    }
    template <ioValue T>
    void values(const std::vector<T>& numbers) {
        array(numbers.data(), numbers.size());
    }
    template <io_detail::Row T>
    void rows(const std::vector<T>& rows) {
        using Value = io_detail::RowValue<T>;
        array(reinterpret_cast<const Value*>(rows.data()), rows.size() * (sizeof(T) / sizeof(Value)));
    }
    template <class T>
    void items(std::vector<T>& items) {
        value(static_cast<uint64_t>(items.size()));
        for (T& item : items) io_detail::walk(*this, item);
    }
    void text(const char* text);
    void text(const std::string& text);
    void reference(const void* object) {
        writeReference(object);
    }
    template <class T>
    void owned(const std::unique_ptr<T>& record) {
        writeReference(record.get(), true);
        if (record) io_detail::walk(*this, *record);
    }

 private:
    struct Impl;

    char* room(size_t size) {
        if (static_cast<size_t>(m_end - m_at) < size) makeRoom(size);
        m_at += size;
        return m_at - size;
    }
    void makeRoom(size_t size);
    bool reserve(size_t size);
    uint32_t introduce(const void* object);
    void putNumber(uint64_t number);
    void putArray(ioItem item, const void* values, size_t count, size_t size);
    void putText(const char* text, size_t size);

    char* m_at = nullptr;   // where the open packet goes on ...
    char* m_end = nullptr;  // ... and how much room it has
    std::unique_ptr<Impl> m_impl;
};

class ioReadContext final : public ioContext {
 public:
    static constexpr bool isReading = true;

    ioReadContext(ioBufferedStreamInput& stream, ioPacketRegistry* registry);
    /// Frees what `keepObjects` didn't release.
    ~ioReadContext() override;
    int getStatus() const override;

    /// Hands each packet to the type of its name, up to the end of the packets or the first failure.
    void readFile(ioClientReadContext* client = nullptr);
    /// To be called after a good read: what the packets defined now belongs to the caller. Without it, the
    /// context frees each object that was defined with a way to free it.
    void keepObjects();
    /// The same for readers who get hold of their objects by references: others are freed, unless their type says that
    /// they are as they should be.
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

class ioClientWriteContext {
 public:
    explicit ioClientWriteContext(ioWriteContext& context) : io(context) {}
    virtual ~ioClientWriteContext() = default;
    virtual void prePacketWrite() {}
    virtual void postPacketWrite() {}

    ioWriteContext& io;
};

/// The registry has to outlive the context. There is one way of writing, whatever the method number.
std::unique_ptr<ioReadContext> ioReadContextAlloc(ioBufferedStreamInput& stream,
                                                  ioPacketRegistry* registry = nullptr);
std::unique_ptr<ioWriteContext> ioWriteContextAlloc(ioBufferedStreamOutput& stream, int method,
                                                    ioPacketRegistry* registry = nullptr);
