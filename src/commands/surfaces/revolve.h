// Curves that turn about an axis, and the surfaces that they leave behind.
#pragma once
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/group_moves.h"
#include "shapes/sweeps/revolve.h"

/// What a profile leaves behind.
struct TurnedPieces {
    std::vector<Output<Dag_node*>> surfaces;
    Output<Dag_node*> group;  ///< of several

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces);
        io("group", group);
    }
    bool operator==(const TurnedPieces&) const = default;
};

struct ProfileToTurn : TurnedPieces {
    Input<MoContact> curve;

    ProfileToTurn() = default;
    ProfileToTurn(MoContact c) : curve(std::move(c)) {}
    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        TurnedPieces::fields(io);
    }
    bool operator==(const ProfileToTurn&) const = default;
};

struct Revolve final : LedByGroups<CommandOf<Revolve>>, RevolveSweep {
    static constexpr int kNumber = 12;

    std::vector<ProfileToTurn> profiles;
    /// Two give the axis. Five make the profile, see MO_revolve_profile_arc.
    std::vector<Input<qx::Reference<qxDMD::Point>>> points;
    TurnedPieces ofPoints;                                                 ///< of that profile
    double arcFrom = -std::numbers::pi / 4, arcTo = std::numbers::pi / 4;  ///< the part of that profile
    double point[3] = {0, 0, 0};                                           ///< on the axis
    double direction[3] = {0, 0, 1};
    /// A construction vector that leads the axis in their place: in its direction, through its line next to the first profile's middle.
    std::optional<Input<VO_Displayable*>> vector;
    /// Point and direction move with it: they are meant in the space that it was drawn in.
    std::optional<Input<Dag_node*>> axisNode;
    /// That space was a mirror image of the world in the last run: 1 for no, -1 for yes, 0 for not known. Where the axis was picked, what
    /// it lies on was one in the first run.
    int32_t axisSense = 0;
    int32_t pieces = 1;  ///< for each profile
    /// Of each but the last, which takes the rest; so there may be fewer. 0: equal ones
    double pieceAngle = 0;
    double tolerance = 0.001;
    Output<Dag_node*> group;  ///< of several profiles' surfaces, or their groups

    template <class Io>
    void fields(Io& io) {
        io("profiles", profiles, MayGo);
        io("points", points);
        io("ofPoints", ofPoints);
        io("arcFrom", arcFrom);
        io("arcTo", arcTo);
        io("point", point);
        io("direction", direction);
        io("axisNode", axisNode);
        io("from", from);
        io("to", to);
        io("pitch", pitch);
        io("degree", degree, Range(1, 7));
        io("sections", sections, Range(0, 10000));
        io("pieces", pieces, Range(1, 100));
        io("tolerance", tolerance, AtLeast(0));
        io("pieceAngle", pieceAngle, AtLeast(0));
        io("group", group);
        io("groupMoves", groupMoves, NotCopied);
        io("vector", vector, NotCopied);
        io("axisSense", axisSense, NotCopied, Range(-1, 1), Since(2));
        io("hasSeam", hasSeam, Since(3));
    }
    /// The pieces of the first profile, then those of the next.
    std::vector<Dag_node*> surfaces() const;

    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    bool goAlong(const qxLinear::AffineMatrix&) override { return followGroups(); }
    void read(ioReadContext& io) override;
    int run() override;
    /// An axis that moves with a node there moves with the profiles here, and is as far from their pivot.
    bool copySettings(const BaseCommand& from) override;

 private:
    bool followGroups();
    void followAxisNode();
    void turnBack();
    void followPickedAxis();
    void followVector();
    bool isArc() const { return profiles.empty() && points.size() == 5; }
    RevolveAxis axis() const;
    /// The angles where pieces begin and end.
    std::vector<double> cuts() const;
    /// False where a piece can't be made: it stays as it was.
    bool turn(const zq_spline* profile, const RevolveAxis& about, TurnedPieces& its);
    void takeOut(const std::vector<Dag_node*>& pieces);
    bool isAxisPicked() const { return vector || points.size() == 2; }
    /// Null for one that can't be turned.
    ZqOwned<zq_surface> turn(const zq_spline& profile, const RevolveAxis& about, double start,
                             double end) const;

    /// -1: the picked axis has become a mirror image, and the profiles turn about it the other way round.
    int32_t m_sense = 1;
};
extern template class CommandOf<Revolve>;
void readFormerList(ioReadContext& io, Revolve& revolve);
