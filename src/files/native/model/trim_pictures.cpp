#include "files/native/model/trim_pictures.h"

#include <algorithm>
#include <map>

#include "commands/trim/drawers.h"
#include "geometry/trims/trim_records.h"
#include "scene/shapes/surface_curves.h"

namespace {

/// Nothing where a command has drawn there that no longer does: the picture tells nobody anything.
std::optional<FiledPicture> filedOf(const TrimPicture& picture,
                                    const std::map<const MO_Command*, MO_Curve_on_Surface*>& drawn) {
    FiledPicture filed;
    for (const CurveAsTrimmed& curve : picture.curves) {
        CurveAsTrimmed& its = filed.curves.emplace_back(curve).curve;
        if (curve.alike || !curve.drawing.drawer) continue;
        const auto alike = drawn.find(curve.drawing.drawer);
        if (alike == drawn.end()) return std::nullopt;
        its.alike = KnownCurve(alike->second);
    }
    for (const nurbs::Region& region : picture.left) filed.left.push_back(region.filed());
    for (const nurbs::Region& region : picture.gone) filed.gone.push_back(region.filed());
    return filed;
}

std::shared_ptr<const TrimPicture> pictureOf(const FiledPicture& filed) {
    TrimPicture picture;
    for (const auto& [curve] : filed.curves) {
        if (curve.places.size() < 2 || curve.places.size() != curve.parameters.size()) return nullptr;
        picture.curves.push_back(curve);
    }
    for (const nurbs::Region::Filed& region : filed.left) picture.left.emplace_back(region);
    for (const nurbs::Region::Filed& region : filed.gone) picture.gone.emplace_back(region);
    return std::make_shared<const TrimPicture>(std::move(picture));
}

}  // namespace

FiledPictures filedPictures(const Spline_surface& surface) {
    FiledPictures filed;
    std::map<const MO_Command*, MO_Curve_on_Surface*> drawn;
    CurveDrawings drawings;
    std::map<const TrimPicture*, int32_t> known{{nullptr, 0}};
    const auto numberOf = [&](const TrimPicture* picture) {
        const auto [its, isNew] = known.emplace(picture, 0);
        if (!isNew) return its->second;
        if (drawn.empty())
            for (MO_Curve_on_Surface* curve = surface.curvesOnSurface; curve; curve = curve->next)
                drawn.emplace(drawings.of(curve).drawer, curve);
        if (std::optional<FiledPicture> one = filedOf(*picture, drawn)) {
            filed.pictures.push_back(std::move(*one));
            its->second = static_cast<int32_t>(filed.pictures.size());
        }
        return its->second;
    };
    for (const auto& stage : surface.trimInfo->stages)
        filed.ofStages.push_back({numberOf(stage->asDrawn.get()), numberOf(stage->amid.get())});
    return filed;
}

void takePictures(std::span<TrimStage> stages, const FiledPictures& filed) {
    std::vector<std::shared_ptr<const TrimPicture>> pictures{nullptr};
    for (const FiledPicture& each : filed.pictures) pictures.push_back(pictureOf(each));
    const auto at = [&](int32_t number) {
        return number >= 0 && std::cmp_less(number, pictures.size()) ? pictures[number] : nullptr;
    };
    for (size_t i = 0; i < std::min(stages.size(), filed.ofStages.size()); ++i)
        stages[i].asDrawn = at(filed.ofStages[i][0]), stages[i].amid = at(filed.ofStages[i][1]);
}
