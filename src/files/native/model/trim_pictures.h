// What was drawn on a surface when its trims were cut: without it, curves that are moved in a scene that was read could leave other regions
// than if it had never been stored.
#pragma once
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "base/fields.h"
#include "geometry/trims/places_left_alone.h"

struct Spline_surface;
struct TrimStage;

struct FiledTrimCurve {
    CurveAsTrimmed curve;
};
struct FiledPicture {
    std::vector<FiledTrimCurve> curves;
    std::vector<nurbs::Region::Filed> left, gone;
};
/// Those of all stages. Each says by its place here, from 1 on, which pictures it has; 0: none.
struct FiledPictures {
    std::vector<FiledPicture> pictures;
    std::vector<std::array<int32_t, 2>> ofStages;  ///< `asDrawn` and `amid`
};
template <class Io>
void fields(Io& io, FiledTrimCurve& filed) {
    CurveAsTrimmed& curve = filed.curve;
    io("source", curve.drawing.source);
    io("place", curve.drawing.place);
    io("inside", curve.sides.inside, Range(CosInside::Unknown, CosInside::Right));
    io("wall", curve.sides.wall, Range(CosWall::Unknown, CosWall::Along));
    io("parameters", curve.parameters);
    io("places", curve.places);
    if constexpr (Io::isReading)
        curve.alike = KnownCurve(io.template lookAtReference<MO_Curve_on_Surface>());
    else
        io.writeReference(curve.alike);
}
template <class Io>
void fields(Io& io, nurbs::Region::Filed& filed) {
    io("degrees", filed.degrees);
    io("numbers", filed.numbers);
    io("periods", filed.periods);
}
template <class Io>
void fields(Io& io, FiledPicture& filed) {
    io("curves", filed.curves);
    io("left", filed.left);
    io("gone", filed.gone);
}
template <class Io>
void fields(Io& io, FiledPictures& filed) {
    io("pictures", filed.pictures);
    io("ofStages", filed.ofStages);
}

/// The curves of the surface have been written.
FiledPictures filedPictures(const Spline_surface& surface);
void takePictures(std::span<TrimStage> stages, const FiledPictures& filed);
