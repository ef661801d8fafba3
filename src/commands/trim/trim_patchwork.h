// A patchwork that is trimmed as a whole is trimmed anew when the curves move, also from one patch to the next.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/trim/patchwork_trims.h"

/// There is one for each stage. The surfaces follow their own curves by themselves (trim_surface.h); this command sees to the joints.
struct TrimPatchwork final : CommandOf<TrimPatchwork> {
    static constexpr int kNumber = 92;

    Input<Dag_node*> whole;
    std::vector<Input<MO_Curve_on_Surface*>> curves;  ///< that the stage is cut along
    PatchworkPicks picks;
    TrimSide side = TrimSide::Keep;
    int32_t stage = 0;  ///< 0 until a run has made it

    template <class Io>
    void fields(Io& io) {
        io("patchwork", whole);
        io("curves", curves);
        io("picks", picks);
        io("side", side);
        io("stage", stage);
    }

    int validate() const override;
    int run() override;
    int undo() override { return 0; }  // the surfaces aren't its own
    bool onCosDeleted(MO_Curve_on_Surface* curve) override;
    void forget(const void* record) override;

 private:
    void movePicksOntoPatches();
    void findCurves();
    uint64_t surroundings() const;
    uint64_t m_madeIn = 0;
};

/// Trims the patchwork, and sees to it from then on. Null, with nothing changed, where it can't be trimmed so.
MO_Command* MO_msf_trim_command_create(Dag_node* whole, TrimSide side, PatchworkPicks picks);
/// Of the node's last stages, from this one on.
void MO_msf_trim_cmd_end(const Dag_node* whole, int stage);
