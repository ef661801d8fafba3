#include "display/measures/point_measures.h"

#include <algorithm>
#include <cmath>

#include "base/linear/shapes.h"
#include "base/report.h"
#include "options/global.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

bool isOnPoints(const VO_Displayable& measure, size_t count) {
    return measure.supports.size() == count &&
           std::ranges::all_of(measure.supports, [](const DISP_Support& support) {
               return support.on && DISP_is_point(support.on->kind());
           });
}
bool placeOf(const VO_Displayable* point, Point& place) {
    return point && point->position(place.data());
}
/// Users who never said otherwise see it.
bool wantsPrefix(const char* option) {
    return tuiIntegerOption(option) != 0;
}

template <class Measure>
std::unique_ptr<Measure> createOn(std::initializer_list<VO_Displayable*> points, const char* what) {
    auto measure = std::make_unique<Measure>();
    for (VO_Displayable* point : points) measure->supports.push_back({point});
    Point place;
    if (measure->isSupported() &&
        std::ranges::all_of(points, [&](const VO_Displayable* point) { return placeOf(point, place); }))
        return measure;
    rptError("Cannot create a %s measure with those points!\n", what);
    return nullptr;
}

}  // namespace

// ---- Distances

bool DISP_Distance::isSupported() const {
    return isOnPoints(*this, 2);
}
bool DISP_Distance::way(Vector& way) const {
    Point from, to;
    if (!placeOf(support(0), from) || !placeOf(support(1), to)) return false;
    way = to - from;
    return true;
}
Point DISP_Distance::labelledAt() const {
    Point from;
    placeOf(support(0), from);
    return from;
}

std::unique_ptr<DISP_Distance> DISP_create_distance(VO_Displayable* from, VO_Displayable* to, bool isTrue) {
    auto measure = createOn<DISP_Distance>({from, to}, "distance");
    if (!measure) return nullptr;
    measure->isTrue = isTrue;
    measure->hasPrefix = wantsPrefix("vo_disp_dist_show_prefix");
    measure->offset.show(30, measure->labelledAt());
    return measure;
}

// ---- Angles

bool DISP_Angle::isSupported() const {
    return isOnPoints(*this, 3);
}
bool DISP_Angle::angle(double& angle) const {
    Point from, middle, to;
    if (!placeOf(support(0), from) || !placeOf(support(1), middle) || !placeOf(support(2), to)) return false;
    const Vector a = from - middle, b = to - middle;
    if (!(a.length2() > 0) || !(b.length2() > 0)) return false;
    angle = std::atan2(cross(a, b).length(), dot(a, b));
    return true;
}
void DISP_Angle::setOffset(const DISP_LabelOffset& offset) {
    constexpr double kMost = 100000;
    m_offset = {offset.value > 0 ? std::min(offset.value, kMost) : 0, offset.isInWorld};
}

std::unique_ptr<DISP_Angle> DISP_create_angle(VO_Displayable* from, VO_Displayable* middle,
                                              VO_Displayable* to, bool isTrue) {
    auto measure = createOn<DISP_Angle>({from, middle, to}, "angle");
    if (!measure) return nullptr;
    measure->isTrue = isTrue;
    measure->hasPrefix = wantsPrefix("vo_disp_angle_show_prefix");
    DISP_LabelOffset offset;
    offset.show(50, {});
    measure->setOffset(offset);
    return measure;
}

// ---- Annotations

bool DISP_Annotation::isSupported() const {
    return isOnPoints(*this, 1);
}
bool DISP_Annotation::position(double point[3]) const {
    return support(0) && support(0)->position(point);
}
void DISP_Annotation::addTo(qxLinear::Range3d& box) const {
    Point place;
    if (!position(place.data())) return;
    box.include(place);
    box.include(place + offset);
}

std::unique_ptr<DISP_Annotation> DISP_create_annotation(VO_Displayable* point, bool isOwn, std::string text,
                                                        const Vector& offset) {
    auto annotation = std::make_unique<DISP_Annotation>();
    annotation->supports = {{point, isOwn}};
    if (!annotation->isSupported()) return nullptr;
    annotation->text = std::move(text);
    annotation->offset = offset;
    annotation->length = 10;
    return annotation;
}
