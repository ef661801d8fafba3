// The patch that closes the corner where three or four fillets or other blends meet, which then end there.
#pragma once
#include <array>
#include <span>
#include <utility>
#include <vector>

#include "commands/command.h"
#include "commands/construction/shortened_surface.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "shapes/fillets/corner.h"

/// The corner takes over there.
void endAt(SurfaceEnd& end, CornerCut cut);

/// Places that a corner takes over, right beside its cuts.
class TakenPlaces {
 public:
    /// None where the surface ends there.
    void add(Dag_node* node, const zq_surface& surface, const CornerCut& cut);
    /// Some of them are still there, though surfaces end along these curves.
    bool areLeft(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;

 private:
    std::vector<std::pair<Dag_node*, std::array<double, 2>>> m_places;
};

/// Fillets whose walls others have trimmed end a little before their corner. By this share of their length they may grow up to there.
inline constexpr double kCornerGrowth = 1. / 3;
struct CornerOfBlends : ClosedCorner {
    std::vector<bool> grows;  ///< of each blend: it ends before its cut
};
/// Also where blends have to grow for that. The base may be null.
CornerOfBlends MO_close_corner(std::span<const zq_surface* const> blends, const zq_surface* base,
                               const CornerOptions& options);

struct CornerBlend final : CommandOf<CornerBlend> {
    static constexpr int kNumber = 88;
    /// What becomes of the blends behind their ends. Those that are trimmed already are never shortened, but trimmed; so is one that stands
    /// in two places of the corner.
    enum class Trim : int32_t { None, Curves, Surfaces, Shorten };
    enum Status : int { WrongCount = 2, NoCorner = 3, NoPatch = 4, NotSmooth = 5, NotTrimmed = 6 };

    std::vector<Input<DagNodeInstance>> blends;
    /// One with three blends: where two of them cross it is the fourth side.
    std::vector<Input<DagNodeInstance>> base;
    int32_t continuity = 1;  ///< 0 to 2
    bool meetsBase = true;   ///< with that continuity; else the patch only ends there
    double setback = 0;      ///< how far the two end before they cross; 0 as the patch needs it
    bool planarRows = false;
    Trim trim = Trim::None;
    EndTrim baseTrim = EndTrim::None;
    Tolerances tolerances;

    Output<Dag_node*> patch;
    std::vector<Output<MO_Curve_on_Surface*>> cuts, baseCuts;
    Changed<ShortenedSurface> shortened;

    template <class Io>
    void fields(Io& io) {
        io("blends", blends);
        io("base", base);
        io("continuity", continuity, Range(0, 2));
        io("meetsBase", meetsBase);
        io("setback", setback, AtLeast(0));
        io("planarRows", planarRows);
        io("trim", trim, Range(Trim::None, Trim::Shorten));
        io("baseTrim", baseTrim, Range(EndTrim::None, EndTrim::Surfaces));
        io("tolerance", tolerances.gap, FitTolerance);
        io("tolerances", tolerances);
        io("patch", patch);
        io("cuts", cuts);
        io("baseCuts", baseCuts);
        io("shortened", shortened);
    }
    int run() override;
    /// Else it would shorten them again with the next change of another corner at their other ends.
    int undo() override;

 private:
    bool shortens(size_t blend) const;
    bool standsOnce(size_t blend) const;
};
extern template class CommandOf<CornerBlend>;
void readFormerList(ioReadContext& io, CornerBlend& blend);
void readSecondList(ioReadContext& io, CornerBlend& blend);
