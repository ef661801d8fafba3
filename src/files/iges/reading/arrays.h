// Entities whose copies stand in rows or on a circle.
#pragma once
#include <functional>

#include "base/linear/points.h"
#include "files/iges/reading/file.h"

namespace iges {

struct CopiesOf {
    Ref base = Ref::None;
    double scale = 1;
    int64_t count = 0;
};
/// Nothing where the entity is no array.
std::optional<CopiesOf> copiesIn(const Entity& entity);
/// The places of its copies, in the file's lengths, until `visit` answers false. They aren't turned.
void eachCopyIn(const Entity& entity, const std::function<bool(const qxLinear::Vector&)>& visit);

}  // namespace iges
