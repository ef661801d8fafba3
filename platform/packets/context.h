// What reading and writing packets have in common: how it went, and what an object is that packets refer to.
#pragma once
#include "packets/values.h"

class ioPacketRegistry;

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
