#include "commands/fillets/opened_body.h"

#include <algorithm>
#include <iterator>

#include "commands/trim/absent.h"
#include "commands/trim/idle_ends.h"
#include "nurbs/boxes.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "shapes/patchworks/loose_borders.h"

using qxLinear::Point;

namespace {

using Faces = std::vector<const zq_face*>;

std::vector<LooseBorder> looseWithin(const qx::Box& within, const Faces& faces, double together) {
    Faces near;
    std::ranges::copy_if(faces, std::back_inserter(near), [&](const zq_face* face) {
        const zq_mmbox& box = *zq_box(face->surface);
        return within.overlaps({Point(box.min), Point(box.max)}, together);
    });
    std::vector<LooseBorder> loose = MS_loose_borders(near, together);
    std::erase_if(loose, [&](const LooseBorder& its) { return !within.overlaps(its.around, together); });
    return loose;
}

}  // namespace

bool MO_leaves_body_open(const std::vector<Input<Dag_node*>>& surfaces,
                         const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Faces& before,
                         const std::vector<ZqOwnedFaces>& made, const qx::Box& taken, double together) {
    qx::Box within = taken;
    Faces after;
    for (const ZqOwnedFaces& face : made) {
        const zq_mmbox& box = *zq_box(face->surface);
        within.include({Point(box.min), Point(box.max)});
        after.push_back(face.get());
    }
    if (MS_end_far_from_others(before, within, together)) return false;  // single panels are no body
    std::vector<ZqOwnedFaces> left;
    for (const Input<Dag_node*>& surface : surfaces)
        if (!MO_is_absent(surface))
            zq_for_ring(left.emplace_back(LeftAlong(surface, drawn, true).copyInWorld(surface)).get(),
                        [&](const zq_face* face) { after.push_back(face); });
    const auto isHere = [&](const LooseBorder& its) { return within.contains(its.middle); };
    return std::ranges::any_of(looseWithin(within, after, together), isHere) &&
           looseWithin(within, before, together).empty();
}
