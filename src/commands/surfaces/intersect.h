// The curves in which two surfaces meet, on one of them or both.
#pragma once
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "commands/group_moves.h"
#include "commands/hand.h"
#include "commands/looks_back.h"
#include "commands/meant_hidden.h"
#include "commands/surfaces/enclosing_sheets.h"
#include "commands/surfaces/flush_choice.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/tool_stages.h"
#include "commands/trim/uncut_faces.h"

/// Each may be a group, a patchwork or a subdivision body: then it is all surfaces of that.
struct Intersect final : LedByGroups<WithHand<CommandOf<Intersect>>>,
                         DrawsFromSources,
                         CountsStages,
                         MeansHidden,
                         LooksBack {
    static constexpr int kNumber = 2;
    /// Both bodies are cut as users mean it, but together with others that these meet they don't close: see `MO_look_at_what_is_left`.
    static constexpr int kLeftOpen = 2;

    Input<Dag_node*> first;  ///< none where there is a plane
    Input<Dag_node*> target;
    std::vector<Output<MO_Curve_on_Surface*>> onTarget;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst;
    DrawnSources cutTarget, cutFirst;                ///< the other's surfaces
    std::vector<int32_t> targetCounts, firstCounts;  ///< so many of them come from each of these
    bool isOnBoth = false;
    double tolerance = 0.01;
    /// Which side of each counts as the one behind it, for a surface that doesn't close: the same one, however its normals turn.
    bool isFirstTurned = false, isTargetTurned = false;
    EnclosingSheets firstSheets, targetSheets;
    std::optional<Input<VO_Displayable*>> plane;  ///< without end
    ToolStages toolStages;
    UncutFaces uncutTarget, uncutFirst;
    FlushChoice flushChoice;
    bool isToLookAt = false;  ///< it has run, and nobody knows yet what is left

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("target", target);
        io("onTarget", onTarget);
        io("onFirst", onFirst);
        io("isOnBoth", isOnBoth);
        io("tolerance", tolerance, FitTolerance);
        io("isFirstTurned", isFirstTurned, SideOf(first), NotCopied, Since(2));
        io("isTargetTurned", isTargetTurned, SideOf(target), NotCopied, Since(2));
        io("plane", plane, Since(2));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), NotCopied, Since(3));
        io("targetCounts", targetCounts, NotCopied, Since(4));
        io("firstCounts", firstCounts, NotCopied, Since(4));
        io("firstSheets", firstSheets, NotCopied, Since(5));
        io("targetSheets", targetSheets, NotCopied, Since(5));
        io("cutTarget", cutTarget, NotCopied, Since(5));
        io("cutFirst", cutFirst, NotCopied, Since(5));
        io("toolStages", toolStages, NotCopied, Since(6));
        io("uncutTarget", uncutTarget, NotCopied, Since(7));
        io("uncutFirst", uncutFirst, NotCopied, Since(7));
        io("flushChoice", flushChoice, NotCopied, Since(8));
        io("moves", groupMoves, NotCopied, Since(9));
    }
    void read(ioReadContext& io) override;
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    bool goAlong(const qxLinear::AffineMatrix& move) override;
    int run() override;
    void lookBack() override;
    SourceOfCurve sourcesOfCurves() const override;
    /// A sheet or plane, which encloses nothing, goes through all that these two surfaces are parts of.
    bool doesPartBoth(const Dag_node* surface, const Dag_node* other) const;
    /// Nothing of the face is seen, as it lies beyond such a sheet.
    bool isBeyondSheet(const Dag_node* face) const;
    /// What users have cut off both along its lines. Whoever draws others on them says when: along these, users cut off more.
    void learn();
    /// Users have hidden the face, as all of it lies where they have cut off its body.
    bool isHiddenThere(const Dag_node* face) const;
    /// Nothing is left of two bodies that only touch: what they have in common is meant, or one that the other covers is cut.
    bool isMeantHidden() const override;
    /// They have cut one of two bodies all along the other one. Or something was left open, and may be closed by now.
    bool isToldMore() const override;
    /// The other side of a sheet or plane counts as the one behind it. Those of a group tell that together.
    bool turnSheet();
    /// A plane takes the place of a surface, and a surface that of the plane.
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* node, const NewParameters& now) override;
    void forget(const void* record) override;
    std::vector<int32_t*> stagesCounted(const Dag_node* surface) override {
        return toolStages.counted(surface);
    }

 private:
    struct Run;
    void followMoves();
};
extern template class CommandOf<Intersect>;
