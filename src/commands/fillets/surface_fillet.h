// A fillet between two patchworks of surfaces.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/fillets/picked_side.h"
#include "commands/fillets/reads_whole_posts.h"
#include "commands/fillets/settings.h"
#include "commands/hand.h"
#include "commands/trim/switched_trims.h"
#include "shapes/curves/value_law.h"

struct FilletSrf final : WithHand<CommandOf<FilletSrf>>, ReadsWholePosts, SwitchesTrims {
    static constexpr int kNumber = 40;

    std::vector<Input<Dag_node*>> first, second;
    bool isFirstFlipped = false, isSecondFlipped = false;  ///< it lies on the other side of them
    std::vector<Output<Dag_node*>> surfaces;
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst, onSecond;  ///< where it leaves them
    FilletSettings settings;
    bool isVariable = false;  ///< the radius, or the width, follows the law
    MO_ValueLaw law;
    bool meetsChangeOfCurvature = false;
    uint64_t together = 0;  ///< the same for fillets that were made together; 0 for one alone

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("isFirstFlipped", isFirstFlipped, NotCopied, SideOf(first));
        io("isSecondFlipped", isSecondFlipped, NotCopied, SideOf(second));
        io("surfaces", surfaces);
        io("group", group);
        io("onFirst", onFirst);
        io("onSecond", onSecond);
        io("settings", settings);
        io("isVariable", isVariable);
        io("law", law);
        io("meetsChangeOfCurvature", meetsChangeOfCurvature);
        io("together", together, NotCopied, Since(2));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(3));
    }

    /// What a run answers, beside 0.
    enum Status : int {
        FirstSideParts = 5,
        SecondSideParts = 6,
        IsNotSmooth = 7,
        HasTooManySpans = 8,  ///< more than asked for
        NeedsMoreSpans = 9,   ///< than the tolerances of its day allow
        HasNoRoom = 10,
        IsNotTrimmed = 11,  ///< a side goes on beyond the fillet, whose line doesn't cut it
        HasOpenCorner = 12  ///< round an edge inside a side, its pieces don't meet
    };
    static const char* message(int status);

    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;
    bool isToTrim() const override { return settings.trim == EndTrim::Surfaces; }
    bool takeWall(Dag_node* wall, std::span<Dag_node* const> beside) override;

 private:
    /// Fillets run along the product of both sides' normals: on mirrored ones against the way that the settings count along.
    bool runsBack(const PickedSide& a) const { return a.isMirrored() != areSidesAsSeen(); }
    std::vector<SurfaceFillet> build(const PickedSide& a, const PickedSide& b, bool isClosed);
};
extern template class CommandOf<FilletSrf>;

/// All that were made together with this one take over what it was told, or turn to the other side with it.
void MO_share_fillet_settings(const FilletSrf& from);
void MO_flip_fillets(const FilletSrf& with, bool first, bool second);

/// A fillet that leaves the first side along picked curves, whatever radius that takes.
struct SymmetricFillet final : WithHand<CommandOf<SymmetricFillet>>, ReadsWholePosts, SwitchesTrims {
    static constexpr int kNumber = 66;

    SymmetricFillet() {
        settings.trim = EndTrim::Curves;
        settings.startFlow = settings.endFlow = 0;  // it runs on beyond its line
    }

    std::vector<Input<MoContact>> contacts;
    std::vector<Input<Dag_node*>> second;
    bool isFirstFlipped = false, isSecondFlipped = false;
    std::vector<Output<Dag_node*>> surfaces;
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst, onSecond;
    FilletSettings settings;

    template <class Io>
    void fields(Io& io) {
        io("contacts", contacts);
        io("second", second);
        io("isFirstFlipped", isFirstFlipped, SideOf(contacts));
        io("isSecondFlipped", isSecondFlipped, SideOf(second));
        io("surfaces", surfaces);
        io("group", group);
        io("onSecond", onSecond);
        io("settings", settings);
        io("onFirst", onFirst, Since(2));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(3));
    }

    enum Status : int {
        IsEmpty = 1,
        HasNoLine = 2,
        SideParts = 4,
        IsNotSmooth = 5,
        HasNoRoom = 8,
        IsNotTrimmed = 9,
        HasTooManySpans = 10,
        HasOpenCorner = 11  ///< the second side has an edge inside, and the fillet can't turn there
    };
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;
    bool isToTrim() const override { return settings.trim == EndTrim::Surfaces; }
    bool takeWall(Dag_node* wall, std::span<Dag_node* const> beside) override;
};
extern template class CommandOf<SymmetricFillet>;
