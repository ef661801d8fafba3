// Two curves, or the boundaries of two surfaces, that meet: in position, tangent and curvature, whichever of them gives way.
#pragma once
#include <array>
#include <optional>

#include "commands/command.h"
#include "commands/editors/align.h"
#include "commands/group_moves.h"
#include "commands/moved_results.h"
#include "geometry/boundary_alignment.h"
#include "shapes/blends/align.h"
#include "shapes/joints/joined_rows.h"

/// What is asked of one of the two.
struct AlignPartner {
    enum class At : int32_t { Start, End, Inside };
    At at = At::Start;  ///< where a curve meets the other one
    double share = 0;   ///< of its parameters, when that is inside
    std::array<double, 2> tangents = {
        1, 1};  ///< how much longer the legs become, at the boundary's start and end
    std::array<double, 2> bulges = {0, 0};  ///< so many tangents are added to the second derivatives
    int32_t reach = 0;                      ///< so many rows behind the joint's go along
    double fade = 3;                        ///< how soon that ends: see `BoundaryReach`
    int32_t knots = 0;                      ///< that a curve gets where the other one meets it

    bool operator==(const AlignPartner&) const = default;
};
template <class Io>
void fields(Io& io, AlignPartner& partner) {
    io("at", partner.at, Range(AlignPartner::At::Start, AlignPartner::At::Inside));
    io("share", partner.share, Range(0., 1.));
    io("tangents", partner.tangents);
    io("bulges", partner.bulges);
    io("reach", partner.reach, Range(0, 1000));
    io("fade", partner.fade, Range(0.01, 100.));
    io("knots", partner.knots, Range(0, 31));
}

/// A surface that gives way. What users have done to legs that the joint leads isn't lost in it.
struct PairedSurface : Reshaped<zq_surface> {
    KeptPulls pulls;
    /// With its curvature half way to the other one's, until users pull its own legs
    OwnShape<zq_surface> bent;

    void restore() { Reshaped::restore(), pulls = {}, bent = {}; }
    void follow(const NewParameters& now) {
        Reshaped::follow(now), bent = now.shape(bent);
        pulls.follow([&](const OwnShape<zq_surface>& shape) { return now.shape(shape); });
    }
    bool operator==(const PairedSurface&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("before", before);
        io("after", after);
        io("pulls", pulls, Since(2));
        io("bent", bent, Since(3));
    }
};

struct AlignPair final : CommandOf<AlignPair>, ChangesResults, KeepsRows {
    static constexpr int kNumber = 6;
    enum Status : int {
        /// They meet, but tangents or curvature only as nearly as can be, or one has gone past the rest of its shape and runs back
        /// to it, or an elder joint of its surface can't be had with this one.
        NotSmooth = 1,
        FirstCannotMove = 0x100000,  ///< it would have to, and is no curve of its own
        SecondCannotMove = 0x200000,
        CurvesApart = 0x20000  ///< two curves on surfaces have to lie on one
    };

    Input<MoContact> first, second;
    std::optional<Input<VO_Displayable*>> picked;  ///< leads the way in place of the direction

    // Which of them gives way: `MO_AlignOption`
    int32_t position = ALIGN_FIRST, tangent = ALIGN_FIRST, curvature = ALIGN_FIRST;
    double blend = 0.5;  ///< the first one's share of the place where both meet
    std::vector<AlignPartner> partners = std::vector<AlignPartner>(2);
    bool keepsDirection = false;     ///< boundaries move only along it
    bool followsProjection = false;  ///< it is that of the projection that drew one of them
    qxLinear::Vector direction{0, 0, 1};
    GroupMoves groupMoves;  ///< it goes along where both are moved as one
    Tolerances tolerances = MO_align_tolerances();
    bool rebuildsFirst = false;  ///< before, to this
    AlignStructure structure;

    // Each run starts from the shapes as they were. Who has gone on from what one has left gives them what these had by then.
    std::array<double, 4> appliedTangents = {1, 1, 1, 1}, appliedBulges = {0, 0, 0, 0};
    std::array<double, 4> formerTangents = {1, 1, 1, 1}, formerBulges = {0, 0, 0, 0};
    Changed<Reshaped<zq_spline>> curves;
    Changed<PairedSurface> surfaces;
    Changed<Reshaped<zq_spline, MO_Curve_on_Surface*>> onSurfaces;
    /// Whose legs users have pulled last. Where both would give way, these stay, and the other one follows.
    std::array<int32_t, 2> leading = {ALIGN_NONE, ALIGN_NONE};  ///< in tangents and curvature

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("picked", picked, MayGo);
        io("position", position, Range(int32_t(ALIGN_NONE), int32_t(ALIGN_MOVE_BOTH)));
        io("tangent", tangent, Range(int32_t(ALIGN_NONE), int32_t(ALIGN_JOINT)));
        io("curvature", curvature, Range(int32_t(ALIGN_NONE), int32_t(ALIGN_JOINT)));
        io("blend", blend, Range(0., 1.));
        io("partners", partners);
        io("keepsDirection", keepsDirection);
        io("followsProjection", followsProjection);
        io("direction", direction);
        io("appliedTangents", appliedTangents, NotCopied);
        io("appliedBulges", appliedBulges, NotCopied);
        io("rebuildsFirst", rebuildsFirst);
        io("structure", structure);
        io("formerTangents", formerTangents, NotCopied, Since(2));
        io("formerBulges", formerBulges, NotCopied, Since(2));
        io("curves", curves, Since(2));
        io("surfaces", surfaces, Since(2));
        io("onSurfaces", onSurfaces, Since(2));
        io("tolerances", tolerances, Since(3));
        io("groupMoves", groupMoves, NotCopied, Since(4));
        io("leading", leading, Range(int32_t(ALIGN_NONE), int32_t(ALIGN_SECOND)), NotCopied, Since(5));
    }
    int run() override;
    int undo() override;
    /// Edges are read, and whole surfaces change: each run gives back what doesn't give way any more.
    bool hasFormer() const override { return false; }
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    /// Where the two meet is their own.
    bool copySettings(const BaseCommand& from) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    bool beginAgain(const Dag_node* result) override;
    std::vector<JoinedRows> rowsKept(const Dag_node* node) const override;
    std::vector<JointTask> jointsKept(const Dag_node* node, const zq_surface& inWorld) const override;
    JointDeviation tolerancesKept() const override { return tolerances.joint(); }
    const zq_surface* surfaceLeft(const Dag_node* node) const override {
        const auto* const its = surfaces.find(const_cast<Dag_node*>(node));
        return its ? its->after.get() : nullptr;
    }

 private:
    bool moves(int partner) const;
    bool changes(int partner) const;
    bool areOnOneSurface() const;
    bool isOneShape() const;
    int positionAsked() const;
    bool goesAsWhole() const { return positionAsked() >= ALIGN_MOVE_FIRST; }
    int unlessLed(int option, int both, JointOrder order) const;
    bool givesWayAlone(int partner) const;
    int tangentAsked() const { return unlessLed(tangent, ALIGN_NEIGHBOURS, JointOrder::Tangent); }
    int curvatureAsked() const { return unlessLed(curvature, ALIGN_BOTH, JointOrder::Curvature); }
    JointOrder orderAsked() const;
    template <class Visit>
    void eachMoving(Visit visit);
    std::optional<JoinedRows> rowsOf(int partner) const;
    int rowsLed() const;
    template <class Its>
    TakenEdits takeOver(Its& its, std::array<bool, 2> isIts, std::array<int, 2>& pulled);
    int join();
    int joinCurves();
    int joinOnSurface();
    int joinBoundaries();
    bool leaveElderJoints(Dag_node* node, const zq_surface& before);
    bool stretch(MoContact (&contacts)[2], JointOrder order);
    BoundaryAlignment bend(MoContact (&contacts)[2], const JointManner& manner, const BoundaryLimits& limits);
    int bringTogether(zq_spline& a, zq_spline& b);
    void findDirection();
    void rebuildFirst();
};
extern template class CommandOf<AlignPair>;
