#include "commands/fillets/surface_fillet.h"

#include <algorithm>

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/evaluate/evaluate.h"

namespace {

const CommandRow free(FilletSrf::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<FilletSrf>);
const CommandRow led(SymmetricFillet::kNumber, kMakesSurfaces | kDrawsOnSurfaces,
                     makeCommand<SymmetricFillet>);

std::vector<ZqOwned<zq_surface>> surfacesOf(std::vector<SurfaceFillet>& fillets,
                                            const FilletSettings& settings) {
    std::vector<ZqOwned<zq_surface>> surfaces;
    for (SurfaceFillet& fillet : fillets) {
        surfaces.push_back(settings.clipped(std::move(fillet.surface)));
        settings.raiseDegrees(*surfaces.back());
    }
    return surfaces;
}

SurfaceEnds endsOn(const PickedSide& side, std::vector<SurfaceFillet>& fillets, int which, EndTrim trim) {
    FilletEnds ends;
    for (SurfaceFillet& fillet : fillets) {
        for (FilletContact& contact : fillet.contacts[which]) {
            const int face = contact.face;
            ends.add(side.nodeOf(face), *side.faces()[face].face, std::move(contact), *fillet.surface, which);
        }
        for (const FilletContact& point : fillet.points[which])
            ends.addGone(side.nodeOf(point.face), *side.faces()[point.face].face);
    }
    return ends.take(trim);
}

}  // namespace

const char* FilletSrf::message(int status) {
    switch (status) {
        case 0:
            return nullptr;
        case FirstSideParts:
            return "Error building fillet surface: the first surface set is no longer valid.";
        case SecondSideParts:
            return "Error building fillet surface: the second surface set is no longer valid.";
        case IsNotSmooth:
            return "Fillet surface built, but continuity was not achieved.";
        default:
            return "Error building fillet surface.";
    }
}

int FilletSrf::validate() const {
    if (first.empty()) return -5;
    return second.empty() ? -6 : CommandOf::validate();
}

std::vector<SurfaceFillet> FilletSrf::build(const PickedSide& a, const PickedSide& b) {
    FilletOptions options = settings.options(meetsChangeOfCurvature);
    if (const zq_spline* values = isVariable ? law.buildSpline(false) : nullptr) {
        // The law gives sizes, the engine wants shares of one.
        const double size = options.width > 0 ? options.width : options.radius;
        options.law = [=](double share) {
            double value = size;
            zq_eval_bs_0(std::clamp(share, values->start(), values->end()), values, &value);
            return value / size;
        };
    }
    return MS_fillet_sides(a.faces(), b.faces(), options);
}

int FilletSrf::run() {
    const PickedSide a(first, onFirst, isFirstFlipped), b(second, onSecond, isSecondFlipped);
    if (!a.isUsable()) return FirstSideParts;
    if (!b.isUsable()) return SecondSideParts;
    std::vector<SurfaceFillet> fillets = build(a, b);
    if (fillets.empty()) return HasNoRoom;

    int status = 0;
    const double gap = settings.options().gap;
    for (const SurfaceFillet& fillet : fillets)
        if (fillet.deviation > 2 * gap) status = IsNotSmooth;
    // With room for a part of the way there is no telling what the sides should lose.
    const bool isWhole = std::ranges::all_of(fillets, &SurfaceFillet::isWhole);
    if (!isWhole) status = HasNoRoom;
    const EndTrim trim = isWhole ? settings.trim : std::min(settings.trim, EndTrim::Curves);
    SurfaceEnds firstEnds = endsOn(a, fillets, 0, trim), secondEnds = endsOn(b, fillets, 1, trim);
    showAll(surfaces, surfacesOf(fillets, settings), "Fillet");
    gather(group, {surfaces.begin(), surfaces.end()}, "Fillet");
    showEnds(onFirst, std::move(firstEnds), trim);
    showEnds(onSecond, std::move(secondEnds), trim);
    return status;
}

int SymmetricFillet::validate() const {
    return contacts.empty() || second.empty() ? -IsEmpty : CommandOf::validate();
}

int SymmetricFillet::run() {
    const MoMultiContact chain(contacts);
    if (!chain.isComplete() || !chain.isContinuous() || chain.anyFreeCurve()) return HasNoLine;
    const PickedSide side(second, onSecond, isSecondFlipped);
    if (!side.isUsable()) return SideParts;
    std::vector<SurfaceFillet> fillets = MS_fillet_from_line(
        chainAsNeighbour({chain.begin(), chain.end()}), isFirstFlipped, side.faces(), settings.options());
    if (fillets.empty()) return HasNoRoom;
    SurfaceEnds ends = endsOn(side, fillets, 1, settings.trim);
    showAll(surfaces, surfacesOf(fillets, settings), "fillet");
    gather(group, {surfaces.begin(), surfaces.end()}, "fillet");
    showEnds(onSecond, std::move(ends), settings.trim);
    return 0;
}
