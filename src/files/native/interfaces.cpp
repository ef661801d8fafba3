/*
 * Sets up and tears down what the packets of one file share; a read gets its scene at once and
 * owns it until it is handed over complete.
 */
#include "files/native/interfaces.h"

#include "universe/universe.h"

hpfReadInterface::hpfReadInterface(ioReadContext& context, hearthPacketFile& packetFile, std::string name,
                                   std::function<void()> afterPacket)
    : ioClientReadContext(context),
      file(packetFile),
      fileName(std::move(name)),
      zq(context),
      m_afterPacket(std::move(afterPacket)),
      m_universe(VO_allocUniverse()) {}

hpfReadInterface::~hpfReadInterface() {
    // By hand, because members are destroyed only after this body, when the scene would be gone.
    m_companions.clear();
    VO_freeUniverse(&m_universe, false);
}

VO_Universe* hpfReadInterface::takeUniverse() {
    // The exchange leaves null behind, so the scene has one owner and a second call gets null.
    return m_finished ? std::exchange(m_universe, nullptr) : nullptr;
}

hpfWriteInterface::hpfWriteInterface(ioWriteContext& context, hearthPacketFile& packetFile,
                                     const hpfStoreOptions& store, std::function<void()> afterPacket)
    : ioClientWriteContext(context),
      file(packetFile),
      options(store),
      zq(context),
      m_afterPacket(std::move(afterPacket)) {}

hpfWriteInterface::~hpfWriteInterface() = default;
