#include "files/iges/reading/arrays.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace iges {

using qxLinear::Vector;

namespace {

int64_t countOf(int64_t places, const ArrayPart& part) {
    const auto listed = static_cast<int64_t>(part.places.size());
    return listed > 0 && part.isLeftOut == 0 ? std::min(listed, places) : places - listed;
}

}  // namespace

std::optional<CopiesOf> copiesIn(const Entity& entity) {
    if (const auto rows = File::as<RectangularArray>(&entity))
        return CopiesOf{rows->base, rows->scale != 0 ? rows->scale : 1,
                        countOf(int64_t(rows->rows) * rows->columns, rows->part)};
    if (const auto circle = File::as<CircularArray>(&entity))
        return CopiesOf{circle->base, 1, countOf(circle->count, circle->part)};
    return {};
}

namespace {

/// Places are counted from 1. A list names those that there are, or those that are left out.
template <class At>
void eachPlace(int64_t count, const ArrayPart& part, At at, const std::function<bool(const Vector&)>& visit) {
    const std::set<int64_t> listed(part.places.begin(), part.places.end());
    if (!listed.empty() && part.isLeftOut == 0) {
        for (const int64_t place : listed)
            if (place >= 1 && place <= count && !visit(at(place - 1))) return;
        return;
    }
    for (int64_t place = 1; place <= count; ++place)
        if (!listed.contains(place) && !visit(at(place - 1))) return;
}

}  // namespace

void eachCopyIn(const Entity& entity, const std::function<bool(const Vector&)>& visit) {
    if (const auto rows = File::as<RectangularArray>(&entity); rows && rows->rows > 0 && rows->columns > 0) {
        const Vector right(std::cos(rows->angle), std::sin(rows->angle), 0), up(-right[1], right[0], 0);
        const auto at = [&](int64_t i) {  // up the first column, then up the next one
            return Vector(rows->corner.data()) +
                   right * (rows->columnStep * static_cast<double>(i / rows->rows)) +
                   up * (rows->rowStep * static_cast<double>(i % rows->rows));
        };
        eachPlace(int64_t(rows->rows) * rows->columns, rows->part, at, visit);
    }
    if (const auto circle = File::as<CircularArray>(&entity)) {
        const auto at = [&](int64_t i) {
            const double angle = circle->start + circle->step * static_cast<double>(i);
            return Vector(circle->centre.data()) +
                   Vector(std::cos(angle), std::sin(angle), 0) * circle->radius;
        };
        eachPlace(circle->count, circle->part, at, visit);
    }
}

}  // namespace iges
