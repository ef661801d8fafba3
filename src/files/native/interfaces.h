// What the packets of one native file share while it is read or written: the packet context (`io`), the kernel's
// packets (`zq`), the scene, and what the rooms keep for the time of the file.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "nurbs/packets.h"

class hearthPacketFile;
struct Dag_node;
struct IR_ShaderEntry;
struct VO_Universe;

/// What a retrieve takes along. The record belongs to the process: reads copy it when they begin.
struct hpfRetrieveOptions {
    bool newStage = false;
    bool windows = true;
    bool cameras = true;
    bool lights = true;
    bool shaders = true;
    bool animation = true;
    bool background = true;
    bool renderGlobals = true;
    bool layers = true;
    bool bookmarks = true;
    bool unitsTolerances = true;  ///< the session goes on with those of the file
};
inline constinit hpfRetrieveOptions hpf_retrieveOptions;

/// Objects that rooms keep beside an interface, one of each type.
class hpfCompanions {
 public:
    hpfCompanions() = default;
    ~hpfCompanions() { clear(); }
    hpfCompanions(const hpfCompanions&) = delete;
    hpfCompanions& operator=(const hpfCompanions&) = delete;
    void clear() {
        while (!m_all.empty()) m_all.pop_back();  // a later one may know an earlier one
    }
    template <class Companion, class Interface>
    Companion& get(Interface& interface) {
        const char* const mark = &io_detail::typeMark<Companion>;
        for (const auto& [known, companion] : m_all)
            if (known == mark) return *static_cast<Companion*>(companion.get());
        auto made = std::make_shared<Companion>(interface);
        m_all.emplace_back(mark, made);
        return *made;
    }

 private:
    std::vector<std::pair<const char*, std::shared_ptr<void>>> m_all;
};

class hpfReadInterface final : public ioClientReadContext {
 public:
    /// Without a file name the packets come from elsewhere. The function runs behind each packet.
    hpfReadInterface(ioReadContext& context, hearthPacketFile& file, std::string fileName,
                     std::function<void()> afterPacket = {});
    /// Frees the scene that nobody took.
    ~hpfReadInterface() override;

    hearthPacketFile& file;
    const std::string fileName;
    const hpfRetrieveOptions options = hpf_retrieveOptions;
    qxZQ::ReadInterface zq;
    /// Called for each node once it is complete.
    std::function<void(Dag_node*)> nodeFunction;

    /// The scene being read, which is current meanwhile and stands in no list. Readers put what they made where it
    /// belongs in it at once: from then on the scene frees it, and its packet must not do so too.
    VO_Universe& universe() { return *m_universe; }
    /// Tells that the scene is complete.
    void finishUniverse() { m_finished = true; }
    /// Hands the complete scene over, null when the file had none.
    VO_Universe* takeUniverse();

    /// What a room keeps while this file is read. The first call makes it from this interface; it goes before the
    /// scene does.
    template <class Companion>
    Companion& with() {
        return m_companions.get<Companion>(*this);
    }

    void postPacketRead() override {
        if (m_afterPacket) m_afterPacket();
    }

 private:
    std::function<void()> m_afterPacket;
    VO_Universe* m_universe;
    bool m_finished = false;
    hpfCompanions m_companions;
};

/// What a store does beside writing the scene.
struct hpfStoreOptions {
    bool activeOnly = false;
    const IR_ShaderEntry* entry = nullptr;  ///< the only active object
    bool looksOnly = false;  ///< the active objects are all shaders and environments, whatever is picked
    bool noBake = false;
    int embedding = 0;  ///< of files that the scene refers to
};

class hpfWriteInterface final : public ioClientWriteContext {
 public:
    hpfWriteInterface(ioWriteContext& context, hearthPacketFile& file, const hpfStoreOptions& options,
                      std::function<void()> afterPacket = {});
    ~hpfWriteInterface() override;

    hearthPacketFile& file;
    const hpfStoreOptions options;
    qxZQ::WriteInterface zq;

    /// What a store of the active objects takes along; `hpfStep::ActiveObjects` fills it.
    std::unordered_set<const void*> activeObjects;
    /// Writers ask it for each node, set, command ... that can be left out.
    bool stores(const void* object) const { return !options.activeOnly || activeObjects.contains(object); }

    template <class Companion>
    Companion& with() {
        return m_companions.get<Companion>(*this);
    }

    void postPacketWrite() override {
        if (m_afterPacket) m_afterPacket();
    }

 private:
    std::function<void()> m_afterPacket;
    hpfCompanions m_companions;
};
