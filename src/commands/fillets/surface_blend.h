// Blends between two picked chains of contacts: free ones, and ones led by profiles.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/fillets/settings.h"
#include "commands/picked_lines.h"
#include "commands/plain_surfaces.h"
#include "commands/trim/switched_trims.h"
#include "shapes/fillets/surface_blends.h"

class MoMultiContact;

/// Where a blend has to do without weights and high degrees, it meets its sides anew. False where it can't.
bool MO_make_blend_plain(zq_surface& blend, CommandSurfaces kind, const Joint (&joints)[2],
                         const BlendOptions& options);

/// What both kinds share.
template <class Kind>
struct BlendOf : CommandOf<Kind>, GoesAlongLines, SwitchesTrims {
    std::vector<Input<MoContact>> first, second;
    std::vector<Output<Dag_node*>> surfaces;
    FilletSettings settings;
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst,
        onSecond;              ///< where it leaves surfaces in their middle
    bool isTurned = false;     ///< the first surface's normals were to the other side once
    bool staysInWedge = true;  ///< of the sides' tangent planes; those of older files may leave it

    template <class Io>
    void blendFields(Io& io) {
        io("first", first);
        io("second", second);
        io("surfaces", surfaces);
        io("settings", settings);
    }
    template <class Io>
    void laterFields(Io& io) {
        io("group", group, Since(2));
        io("onFirst", onFirst, Since(2));
        io("onSecond", onSecond, Since(2));
        io("isTurned", isTurned, SideOf(first), NotCopied, Since(3));
        io("staysInWedge", staysInWedge, Since(3));
    }
    enum Status : int {
        HasNoSurface = 1,
        IsNotSmooth = 2,
        IsNotTrimmed = 3,
        MissesProfile = 4,
        HasTooManySpans = 8
    };
    void read(ioReadContext& io) override { staysInWedge = false, CommandOf<Kind>::read(io); }
    int validate() const override;
    void eachLine(const VisitLine& visit) override { visit(LineOf(first)), visit(LineOf(second)); }
    bool makesOneOfEachLine() const override { return true; }
    bool trimsAlongLines() const override { return settings.trim != EndTrim::None; }
    bool isToTrim() const override { return settings.trim == EndTrim::Surfaces; }

 protected:
    int build(const std::vector<const zq_spline*>& profiles);
};

struct FreeformBlend final : BlendOf<FreeformBlend> {
    static constexpr int kNumber = 42;
    static constexpr const char* kName = "Blend";  ///< of its results

    bool movesLines =
        false;  ///< a side that is one line of constant u or v lies at this share of the surface
    double firstLine = 0, secondLine = 0;

    template <class Io>
    void fields(Io& io) {
        blendFields(io);
        io("movesLines", movesLines);
        io("firstLine", firstLine, Range(0., 1.));
        io("secondLine", secondLine, Range(0., 1.));
        laterFields(io);
    }
    int run() override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
};
extern template class CommandOf<FreeformBlend>;

struct ProfileBlend final : BlendOf<ProfileBlend> {
    static constexpr int kNumber = 54;
    static constexpr const char* kName = "ProfileBlend";

    std::vector<Input<MoContact>> profiles;

    template <class Io>
    void fields(Io& io) {
        blendFields(io);
        io("profiles", profiles);
        laterFields(io);
    }
    int validate() const override;
    int run() override;
};
extern template class CommandOf<ProfileBlend>;
