// Vertices that the soft modification tool has moved, as history: until somebody else changes one of the bodies, the tool can go on with
// them.
#pragma once
#include <array>
#include <memory>
#include <vector>

#include "bodies/soft_modification.h"
#include "commands/command.h"

/// What the tool keeps for itself between two uses.
struct SoftModSettings {
    int32_t first = 0;
    std::array<double, 3> distances = {};
    bool firstSwitch = false;
    double share = 0;
    std::array<int32_t, 3> choices = {};
    std::array<bool, 2> switches = {};
    double strength = 0;
    qxLinear::Vector direction, side, up;
    std::array<int32_t, 2> lastChoices = {};
    std::array<bool, 2> lastSwitches = {};
    double limit = -1;
};
template <class Io>
void fields(Io& io, SoftModSettings& s) {
    io("first", s.first);
    io("distances", s.distances);
    io("firstSwitch", s.firstSwitch);
    io("share", s.share);
    io("choices", s.choices);
    io("switches", s.switches);
    io("strength", s.strength);
    io("direction", s.direction);
    io("side", s.side);
    io("up", s.up);
    io("lastChoices", s.lastChoices);
    io("lastSwitches", s.lastSwitches);
    io("limit", s.limit);
}

struct SoftModification final : CommandOf<SoftModification> {
    static constexpr int kNumber = 101;

    SoftModification() = default;
    /// Hears when it gets other objects.
    explicit SoftModification(std::shared_ptr<qxDMD::SoftMod::Description> description);

    std::shared_ptr<qxDMD::SoftMod::Description> description;  ///< may be null
    SoftModSettings settings;

    template <class Io>
    void fields(Io& io) {
        io("description", description, ByHand);
        io("settings", settings);
    }

    int run() override { return 0; }
    int undo() override { return 0; }  // it has made nothing
    void declare() override;
    void onDagModified(Dag_node* node) override;
    /// That is the tool, unless there are other vertices now.
    void onGeometryModified(Dag_node* node) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    void write(ioWriteContext& io) const override;
    void read(ioReadContext& io) override;
    void forget(const void* record) override;

    bool holds(const Dag_node* node) const {
        return description && description->targets.contains(const_cast<Dag_node*>(node));
    }
    /// One of these, or a corner of them, is moved by it.
    bool ownsElement(const qxDMD::CageParts& parts) const;
    /// It goes, and the user hears why.
    void endBecauseOf(const Dag_node* node);

 private:
    qxRTB::SignalClient m_client;
};
extern template class CommandOf<SoftModification>;
