// Which reader gets the packets of which name.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/signals.h"

class ioClientReadContext;
namespace io_detail {
class References;
}

/// The packets of one name.
class ioPacketType {
 public:
    explicit ioPacketType(std::string name) : m_name(std::move(name)) {}
    virtual ~ioPacketType() = default;
    ioPacketType(const ioPacketType&) = delete;
    ioPacketType& operator=(const ioPacketType&) = delete;

    const char* getName() const { return m_name.c_str(); }
    int getNumUsages() const { return m_usages; }
    /// Whether the last read left objects of these packets that nothing referred to ...
    bool isUnreferenced() const { return m_unreferenced; }
    /// ... or fields that still wait for their object.
    bool isUnresolved() const { return m_unresolved; }

    virtual void read(ioClientReadContext& client) = 0;
    /// Called after the read for each object that nothing referred to. True when that is as it should be.
    virtual bool memoryNotReferenced(void* /*object*/) { return false; }
    /// Called after the read for each field whose object never came. True when that is as it should be.
    virtual bool hasUnresolvedPointer(void* /*object*/, int /*field*/) { return false; }

 private:
    friend class ioReadContext;
    friend class ioWriteContext;
    friend class io_detail::References;
    std::string m_name;
    int m_usages = 0;
    bool m_unreferenced = false;
    bool m_unresolved = false;
};

using ioReadCallback = std::function<void(ioClientReadContext&)>;

class ioSimplePacketType : public ioPacketType {
 public:
    ioSimplePacketType(std::string name, ioReadCallback callback)
        : ioPacketType(std::move(name)), m_callback(std::move(callback)) {}
    void read(ioClientReadContext& client) override { m_callback(client); }

 private:
    ioReadCallback m_callback;
};

/// A reading function, and the interface it is called with.
template <class Interface>
struct ioGlobalReadArgCallback {
    void operator()(ioClientReadContext&) const { function(*interface); }
    void (*function)(Interface&);
    Interface* interface;
};

/// An interface, and the member function that reads.
template <class Interface>
struct ioMemberReadCallback {
    void operator()(ioClientReadContext&) const { (interface->*member)(); }
    Interface* interface;
    void (Interface::*member)();
};

/// The types of one read or write. It has to outlive the context it is associated with.
class ioPacketRegistry {
 public:
    explicit ioPacketRegistry(bool reading) : m_reading(reading) {}
    virtual ~ioPacketRegistry() = default;
    ioPacketRegistry(const ioPacketRegistry&) = delete;
    ioPacketRegistry& operator=(const ioPacketRegistry&) = delete;

    bool isReading() const { return m_reading; }

    /// Called once, before the first packet.
    virtual void registerAllTypes() {}

    /// The last type of a name is the one that reads.
    void supportedType(std::unique_ptr<ioPacketType> type);
    /// In the order of registration; null behind the last.
    ioPacketType* lookup(int index) const;
    ioPacketType* find(std::string_view name) const;

 private:
    bool m_reading;
    std::vector<std::unique_ptr<ioPacketType>> m_types;
    std::unordered_map<std::string_view, ioPacketType*> m_byName;
};

class ioSimplePacketRegistry : public ioPacketRegistry {
 public:
    using ioPacketRegistry::ioPacketRegistry;

    /// Sent before the first packet: the time to add the types.
    qxRTB::SignalArg<ioSimplePacketRegistry&> registration;
    void registerAllTypes() override { registration.send(*this); }

    void add(std::string name, ioReadCallback callback) {
        supportedType(std::make_unique<ioSimplePacketType>(std::move(name), std::move(callback)));
    }
    /// Declares a name that is only written.
    void add(std::string name) {
        add(std::move(name), [](ioClientReadContext&) {});
    }
};
