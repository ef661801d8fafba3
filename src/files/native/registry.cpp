#include "files/native/registry.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "packets/registry.h"

namespace {

constinit const hpfPacketKind* lastKind = nullptr;

class ReadPacketWithFunction final : public ioPacketType {
 public:
    ReadPacketWithFunction(const char* name, hpfReadInterface* interface, hpfPacketKind::Reader reader)
        : ioPacketType(name), m_interface(interface), m_reader(reader) {}
    void read(ioClientReadContext&) override { m_reader(*m_interface); }

 private:
    hpfReadInterface* m_interface;
    hpfPacketKind::Reader m_reader;
};

}  // namespace

hpfPacketKind::hpfPacketKind(const char* kindName, Reader reader, bool (*isOn)())
    : name(kindName), m_reader(reader), m_isOn(isOn), m_next(std::exchange(lastKind, this)) {
    for (const hpfPacketKind* other = m_next; other; other = other->m_next)
        if (std::strcmp(name, other->name) == 0) hpfStopForSecond(name);
}

void hpfStopForSecond(const char* what) {
    std::fprintf(stderr, "Two rows of the native file claim %s.\n", what);
    std::abort();
}

class hpfPacketRegistry final : public ioPacketRegistry {
 public:
    explicit hpfPacketRegistry(hpfReadInterface* interface)
        : ioPacketRegistry(interface != nullptr), m_interface(interface) {}

    /// In the order of their names, whatever order the rooms were linked in.
    void registerAllTypes() override {
        qxZQ::registerPackets(*this, m_interface ? &m_interface->zq : nullptr);
        std::vector<const hpfPacketKind*> kinds;
        for (const hpfPacketKind* kind = lastKind; kind; kind = kind->m_next)
            if (!kind->m_isOn || kind->m_isOn()) kinds.push_back(kind);
        std::ranges::sort(kinds,
                          [](const auto* a, const auto* b) { return std::strcmp(a->name, b->name) < 0; });
        for (const hpfPacketKind* kind : kinds)
            supportedType(std::make_unique<ReadPacketWithFunction>(kind->name, m_interface, kind->m_reader));
    }

 private:
    hpfReadInterface* m_interface;
};

std::unique_ptr<ioPacketRegistry> makePacketRegistry(hpfReadInterface* interface) {
    return std::make_unique<hpfPacketRegistry>(interface);
}
