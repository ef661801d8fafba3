// Symmetric cages stay symmetric: what happens on one side happens on the other, too.
#pragma once
#include "commands/command.h"
#include "commands/subdiv/cage_command.h"
#include "modelling/cage_symmetry.h"

/// It ends once somebody has built or deleted faces on one side alone.
template <int Number>
struct KeepSymmetry final : CommandOf<KeepSymmetry<Number>>, CagePartsUser {
    static constexpr int kNumber = Number;

    Input<qxDMD::CageParts> parts;  ///< all of the cage, so nothing but the body is named
    std::vector<qxDGA::SymmetryLayer> layers;

    template <class Io>
    void fields(Io& io) {
        io("parts", parts);
        io("layers", layers);
    }
    int validate() const override;
    int run() override;
    qxDMD::CageParts& cageParts() override { return parts.value; }
    bool comesLast() const override { return true; }
    /// Bodies that are split off stay as symmetric as they are in themselves.
    bool follow(const qxDMD::SubdivRemapping& remapping) override;
    void onCageMoved(const Dag_node* body, const qxLinear::AffineMatrix& matrix) override;
    void read(ioReadContext& io) override;

 private:
    /// What is symmetric in a cage. False without anything.
    bool learn(qxDMD::Subdiv::Cage cage);
    void passOn();
    std::vector<Dag_node*> m_splitOff;  ///< since the last run
    qxDMD::Subdiv::Cage m_seen;         ///< as the last run left it
    std::shared_ptr<const qxDGA::CageSymmetry> m_symmetry;
};

using MirrorCage = KeepSymmetry<86>;
using TurnCage = KeepSymmetry<103>;
