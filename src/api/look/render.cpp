#include "vorel/VoRender.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "application/change.h"
#include "scene/viewing/cameras.h"
#include "scene/walks/walkers.h"
#include "shading/render_options.h"
#include "universe/universe.h"

namespace {

AR_RenderQuality& of(VoRender::Quality quality) {
    const bool isOne = quality >= VoRender::kQualityLow && quality <= VoRender::kQualityHigh;
    return Render_opt.qualities[isOne ? quality : VoRender::kQualityLow];
}

/// What the record's list, or that of a record in it, says about the number at that place.
struct RangeFinder {
    const void* place;
    Range range{0, 0};

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& field, const Abouts&... abouts) {
        const qx::Field about(name, abouts...);
        if (&field == place)
            range = {about.least, about.most};
        else if constexpr (qx::Described<T>)
            qx::walkFields(*this, field);
    }
};

/// Nothing is stored that the option can't be.
template <class T, class Record>
VoStatusCode set(T& option, double value, Record& record) {
    RangeFinder found{&option};
    qx::walkFields(found, record);
    if constexpr (std::is_same_v<T, bool>) found.range = {0, 1};
    if (!(value >= found.range.least && value <= found.range.most)) return kInvalidArgument;
    option = static_cast<T>(value);
    Save_render_opt_table();
    return kSuccess;
}

}  // namespace

#define OPTION(Class, Type, getter, setter, field)                            \
    Type Class::getter() {                                                    \
        return static_cast<Type>(Render_opt.field);                           \
    }                                                                         \
    VoStatusCode Class::setter(Type value) {                                  \
        return set(Render_opt.field, static_cast<double>(value), Render_opt); \
    }
#define QUALITY(Class, Type, getter, setter, field)                             \
    Type Class::getter(Quality quality) {                                       \
        return static_cast<Type>(of(quality).field);                            \
    }                                                                           \
    VoStatusCode Class::setter(Quality quality, Type value) {                   \
        return set(of(quality).field, static_cast<double>(value), of(quality)); \
    }
#include "api/look/render.def"

// ---- Frames. The record counts the ranges the other way round.

VoRender::AnimationRange VoRender::animationRange() {
    return static_cast<AnimationRange>(static_cast<int>(AR_FrameRange::Own) -
                                       static_cast<int>(Render_opt.range));
}
VoStatusCode VoRender::setAnimationRange(AnimationRange range) {
    if (range < kRangeOwn || range > kRangeTimeSlider) return kInvalidArgument;
    Render_opt.range = static_cast<AR_FrameRange>(static_cast<int>(AR_FrameRange::Own) - range);
    return kSuccess;
}

VoStatusCode VoRender::animationRange(double& start, double& end, double& by) {
    if (Render_opt.range == AR_FrameRange::Timeline) return kInvalidWrapper;
    start = Render_opt.rangeStart, end = Render_opt.rangeEnd, by = Render_opt.rangeBy;
    return kSuccess;
}
VoStatusCode VoRender::setAnimationRange(double start, double end, double by) {
    if (Render_opt.range != AR_FrameRange::Own) return kInvalidWrapper;
    const auto fits = [](double frame) { return std::isfinite(static_cast<float>(frame)); };
    if (!(by > 0 && start >= 0 && end >= start && fits(by) && fits(end))) return kInvalidArgument;
    Render_opt.rangeStart = static_cast<float>(start);
    Render_opt.rangeEnd = static_cast<float>(end);
    Render_opt.rangeBy = static_cast<float>(by);
    return kSuccess;
}

// ---- Pictures

namespace {

// By the values of the interface
constexpr int kFileFormats[] = {1, 2, 4, 5, 9};
constexpr AR_RenderFields kHalves[] = {AR_RenderFields::Off, AR_RenderFields::Second, AR_RenderFields::First,
                                       AR_RenderFields::Both};

/// 0 for what isn't in the table.
template <class Value, class T, size_t size>
Value valueOf(const T (&table)[size], T code) {
    const auto* found = std::ranges::find(table, code);
    return static_cast<Value>(found == std::end(table) ? 0 : found - table);
}
template <class T, size_t size>
VoStatusCode setCode(T& option, const T (&table)[size], int value) {
    if (value < 0 || static_cast<size_t>(value) >= size) return kInvalidArgument;
    option = table[value];
    return kSuccess;
}

AR_camera_info* findCamera(std::string_view name) {
    for (DagEachNodeOnceWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.next()) {
        AR_camera_info* camera =
            DAG_get_type(walk.current()) == DAG_CAMERA_EYE ? DAG_get_camera(walk.current()) : nullptr;
        if (camera && camera->name == name) return camera;
    }
    return nullptr;
}

}  // namespace

VoRender::Image::Format VoRender::Image::format() {
    return valueOf<Format>(kFileFormats, Render_opt.imageFormat);
}
VoStatusCode VoRender::Image::setFormat(Format format) {
    return setCode(Render_opt.imageFormat, kFileFormats, format);
}
VoRender::Image::Fields VoRender::Image::fields() {
    return valueOf<Fields>(kHalves, Render_opt.fieldsMode);
}
VoStatusCode VoRender::Image::setFields(Fields fields) {
    return setCode(Render_opt.fieldsMode, kHalves, fields);
}

VoStatusCode VoRender::Image::source(const char* name, bool& image, bool& mask, bool& depth) {
    if (!name) return kInvalidArgument;
    const AR_camera_info* camera = findCamera(name);
    if (!camera) return kFailure;
    image = camera->imageOutput, mask = camera->maskOutput, depth = camera->depthOutput;
    return kSuccess;
}
VoStatusCode VoRender::Image::setSource(const char* name, bool image, bool mask, bool depth) {
    if (!name) return kInvalidArgument;
    AR_camera_info* camera = findCamera(name);
    if (!camera) return kFailure;
    change(camera, &AR_camera_info::imageOutput, image ? 2 : 0);
    change(camera, &AR_camera_info::maskOutput, mask ? 2 : 0);
    change(camera, &AR_camera_info::depthOutput, depth ? 2 : 0);
    return kSuccess;
}

VoStatusCode VoRender::Image::readResolutions(VoList*&) {
    return kFailure;
}

// ---- Rays and triangles

int VoRender::AntiAlias::max(Quality quality) {
    return of(quality).samplesMax;
}
VoStatusCode VoRender::AntiAlias::setMax(Quality quality, int rays) {
    const auto side = std::ceil(std::sqrt(std::max(rays, 0)));
    return rays < 0 ? kInvalidArgument : set(of(quality).samplesMax, side * side, of(quality));
}
bool VoRender::AntiAlias::jitter(Quality) {
    return false;
}
VoStatusCode VoRender::AntiAlias::setJitter(Quality, bool) {
    return kSuccess;
}

VoRender::Subdivision::Type VoRender::Subdivision::type(Quality quality) {
    return of(quality).subdivision.adaptive ? kAdaptive : kUniform;
}
VoStatusCode VoRender::Subdivision::setType(Quality quality, Type type) {
    if (type != kAdaptive && type != kUniform) return kInvalidArgument;
    of(quality).subdivision.adaptive = type == kAdaptive;
    return kSuccess;
}

// ---- Colours of lines

namespace {

VoStatusCode get(const AR_Color& colour, double& r, double& g, double& b) {
    r = colour[0], g = colour[1], b = colour[2];
    return kSuccess;
}
VoStatusCode set(AR_Color& colour, double r, double g, double b) {
    for (const double part : {r, g, b})
        if (!(part >= 0 && part <= 255)) return kFailure;
    colour = {static_cast<float>(r), static_cast<float>(g), static_cast<float>(b)};
    return kSuccess;
}

}  // namespace

VoStatusCode VoRender::HiddenLine::lineColor(double& r, double& g, double& b) {
    return get(Render_opt.lineColor, r, g, b);
}
VoStatusCode VoRender::HiddenLine::setLineColor(double r, double g, double b) {
    return set(Render_opt.lineColor, r, g, b);
}
VoStatusCode VoRender::HiddenLine::fillColor(double& r, double& g, double& b) {
    return get(Render_opt.fillColor, r, g, b);
}
VoStatusCode VoRender::HiddenLine::setFillColor(double r, double g, double b) {
    return set(Render_opt.fillColor, r, g, b);
}

// ---- What there is no choice in

VoRender::Misc::GeometrySource VoRender::Misc::geometrySource() {
    return kGeometryModel;
}
VoStatusCode VoRender::Misc::setGeometrySource(GeometrySource) {
    return kSuccess;
}
bool VoRender::Misc::skeletons() {
    return false;
}
VoStatusCode VoRender::Misc::setSkeletons(bool) {
    return kSuccess;
}
