// Which packets a native file can hold. Each kind is one row: a static object beside the code that knows the packet.
//
//     const hpfPacketKind sets("qx.ht.setList", [](hpfReadInterface& read) { ... });
//     const hpfRecordKind<ViewBookMark> bookmarks("qx.ht.viewBookMark");  // a record with `fields`
//     ...
//     bookmarks.write(out, *bookmark);
//
// Packets without a row are passed over.
#pragma once
#include <memory>

#include "files/native/interfaces.h"

class hpfPacketKind {
 public:
    using Reader = void (*)(hpfReadInterface&);

    /// With a switch, the kind is known only to reads for which it answers true.
    hpfPacketKind(const char* name, Reader reader, bool (*isOn)() = nullptr);
    hpfPacketKind(const hpfPacketKind&) = delete;
    hpfPacketKind& operator=(const hpfPacketKind&) = delete;

    const char* const name;

 private:
    friend class hpfPacketRegistry;
    const Reader m_reader;
    bool (*const m_isOn)();
    const hpfPacketKind* const m_next;
};

/// Each packet is one record, made with `new`. Who takes it frees it with `delete`.
template <class Record>
class hpfRecordKind : public hpfPacketKind {
 public:
    explicit hpfRecordKind(const char* name)
        : hpfPacketKind(name, [](hpfReadInterface& read) { read.io.readRecord<Record>(); }) {}
    void write(hpfWriteInterface& out, const Record& record) const { out.io.writeRecord(name, record); }
};

/// Two rows that claim the same packet, hanger or node would read each other's data: the program doesn't start.
[[noreturn]] void hpfStopForSecond(const char* what);

/// For one read, or with null for one write. It has to outlive the context.
std::unique_ptr<ioPacketRegistry> makePacketRegistry(hpfReadInterface* interface);
