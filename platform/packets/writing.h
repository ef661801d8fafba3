// Writes packets.
#pragma once
#include <cstring>

#include "packets/context.h"

class ioBufferedStreamOutput;
class ioClientWriteContext;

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
class ioClientWriteContext {
 public:
    explicit ioClientWriteContext(ioWriteContext& context) : io(context) {}
    virtual ~ioClientWriteContext() = default;
    virtual void prePacketWrite() {}
    virtual void postPacketWrite() {}

    ioWriteContext& io;
};
/// The registry has to outlive the context. There is one way of writing, whatever the method number.
std::unique_ptr<ioWriteContext> ioWriteContextAlloc(ioBufferedStreamOutput& stream, int method,
                                                    ioPacketRegistry* registry = nullptr);
