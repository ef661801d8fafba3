/*
 * Finds the boxes around kernel objects from their control points, keeps them on the objects, and
 * compares boxes as plain values. zq_box returns the kept box or has zq_box_get compute one, which
 * asks zq_box again for the members of rings and lists, so that their boxes are kept too. A kept
 * box doesn't follow later changes to the points: it stays until zq_boxdel or zq_box_set takes it
 * away. Dropping goes down to the parts and not up to an owner, so after a change to a piece the
 * curve around it has to be dropped as well.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"

namespace {

constexpr double kNowhere = std::numeric_limits<double>::max();

// Coordinate 0 speaks for the whole box, since including a point begins there. The negated
// comparison also counts NaN bounds as empty.
bool isEmpty(const zq_mmbox& box) {
    return !(box.min[0] <= box.max[0]);
}

void include(zq_mmbox& box, const double* point, int dim, double factor) {
    for (int c = 0; c < dim; ++c) {
        const double x = point[c] * factor;
        box.min[c] = std::min(box.min[c], x);
        box.max[c] = std::max(box.max[c], x);
    }
}

/// The coordinates of control points, out of their weights. A point at infinity doesn't count.
template <class Record>
void includePoints(zq_mmbox& box, const Record& record) {
    // With a negative `rational` all stored numbers of a point count as coordinates, otherwise the
    // first `dim`. A box has room for four.
    const int stride = record.stride(), dim = std::min(record.rational < 0 ? stride : record.dim, 4);
    for (size_t i = 0; i + stride <= record.cvs.size(); i += stride) {
        const double* point = &record.cvs[i];
        // Stored coordinates are already multiplied by the weight: a stored 6 with weight 2 stands
        // at 3.
        const double weight = record.weightOf(point);
        if (weight != 0) include(box, point, dim, 1 / weight);
    }
}

template <class Element>
void includeRing(zq_mmbox& box, const Element* first) {
    for (const Element* p = first; p; p = p->next == first ? nullptr : p->next)
        if (const zq_mmbox* part = zq_box(p)) zq_box_box_join(&box, part, &box, 4);
}

template <class Element>
void dropRing(Element* first) {
    for (Element* p = first; p; p = p->next == first ? nullptr : p->next) zq_boxdel(p);
}

}  // namespace

void zq_set_box_init(zq_mmbox* box, int) {
    if (!box) return;
    // Upside down, so that the first point replaces both bounds, and joining with such a box gives
    // the other one back.
    std::fill_n(box->min, 4, kNowhere);
    std::fill_n(box->max, 4, -kNowhere);
}

// `out` may be `a` or `b`, because a bound is written after both of its sources were read.
// Coordinates from `dim` on keep their old values in `out`.
void zq_box_box_join(const zq_mmbox* a, const zq_mmbox* b, zq_mmbox* out, int dim) {
    if (!a || !b || !out) return;
    for (int c = 0; c < std::clamp(dim, 0, 4); ++c) {
        out->min[c] = std::min(a->min[c], b->min[c]);
        out->max[c] = std::max(a->max[c], b->max[c]);
    }
}

int zq_box_get(const zq_ob* object, zq_mmbox* box) {
    if (!object || !box) return -1;
    zq_mmbox found;
    zq_set_box_init(&found, 4);
    switch (object->kind) {
        case ZqKind::Spline:
            includePoints(found, *static_cast<const zq_spline*>(object));
            break;
        case ZqKind::Curve:
            includeRing(found, static_cast<const zq_curve*>(object)->first);
            break;
        case ZqKind::CurveList:
            for (const zq_curve* curve : static_cast<const zq_crvl*>(object)->curves)
                if (const zq_mmbox* part = zq_box(curve)) zq_box_box_join(&found, part, &found, 4);
            break;
        case ZqKind::Surface:
            includePoints(found, *static_cast<const zq_surface*>(object));
            break;
        case ZqKind::TrimEdge:
            return zq_box_get(static_cast<const zq_tedge*>(object)->pedge, box);
        case ZqKind::Boundary:
            includeRing(found, static_cast<const zq_boundary*>(object)->first);
            break;
        case ZqKind::Face:
            // A face answers with its whole surface, whatever its trims cut away.
            return zq_box_get(static_cast<const zq_face*>(object)->surface, box);
        case ZqKind::Shell:
            includeRing(found, static_cast<const zq_shell*>(object)->first);
            break;
    }
    if (isEmpty(found)) return -1;
    // A plane curve still has its third and fourth range upside down here. They become 0 to 0, so
    // the joins above can run over four coordinates.
    for (int c = 0; c < 4; ++c)  // coordinates that the object doesn't have
        if (found.min[c] > found.max[c]) found.min[c] = found.max[c] = 0;
    *box = found;
    return 0;
}

const zq_mmbox* zq_box(const zq_ob* object) {
    if (!object) return nullptr;
    if (const zq_mmbox* kept = object->box.load(std::memory_order_acquire)) return kept;
    auto made = std::make_unique<zq_mmbox>();
    if (zq_box_get(object, made.get()) != 0) return nullptr;
    // Two threads may have computed it: the first one's stays.
    zq_mmbox* first = nullptr;
    // On success the object owns the box. On failure the exchange has put the other thread's box
    // into `first`, and `made` frees its own. The release half pairs with the acquire above, so a
    // reader who sees the pointer also sees finished numbers.
    return object->box.compare_exchange_strong(first, made.get(), std::memory_order_acq_rel) ? made.release()
                                                                                             : first;
}

void zq_boxdel(zq_ob* object) {
    if (!object) return;
    // Taken out atomically, so two droppers can't delete one box twice. Pointers that zq_box
    // handed out earlier die here.
    delete object->box.exchange(nullptr);
    switch (object->kind) {
        case ZqKind::Curve:
            return dropRing(static_cast<zq_curve*>(object)->first);
        case ZqKind::TrimEdge:
            return zq_boxdel(static_cast<zq_tedge*>(object)->pedge);
        case ZqKind::Boundary:
            return dropRing(static_cast<zq_boundary*>(object)->first);
        case ZqKind::Face:
            return zq_boxdel(static_cast<zq_face*>(object)->surface);
        case ZqKind::Shell:
            return dropRing(static_cast<zq_shell*>(object)->first);
        case ZqKind::CurveList:
            for (zq_curve* curve : static_cast<zq_crvl*>(object)->curves) zq_boxdel(curve);
            return;
        case ZqKind::Spline:
            return zq_sub_str_clr(static_cast<zq_spline*>(object));
        case ZqKind::Surface:
            break;
    }
}

// Leaves the boxes of the parts alone, unlike zq_boxdel. The copy is made before the old box goes,
// so the object's own kept box may be passed in.
void zq_box_set(zq_ob* object, const zq_mmbox* box) {
    if (object) delete object->box.exchange(box ? new zq_mmbox(*box) : nullptr);
}

zq_mmbox zq_box_of_pt(const double* point) {
    zq_mmbox box{};
    std::copy_n(point, 3, box.min), std::copy_n(point, 3, box.max);
    return box;
}

// The corners may come in either order: 3 and 1 give the range 1 to 3. The caller frees the box
// with zq_db_mmbox.
zq_mmbox* zq_bld_mmbox(const double* min, const double* max, int dim) {
    auto* box = new zq_mmbox{};
    if (!min || !max) zq_set_box_init(box, dim);
    for (int c = 0; min && max && c < std::clamp(dim, 0, 4); ++c) {
        box->min[c] = std::min(min[c], max[c]);
        box->max[c] = std::max(min[c], max[c]);
    }
    return box;
}

void zq_db_mmbox(zq_mmbox** box) {
    if (box) delete std::exchange(*box, nullptr);
}

int zq_q_box_valid(const zq_mmbox* box, int dim) {
    for (int c = 0; box && c < dim; ++c)
        if (!(box->min[c] <= box->max[c])) return 0;
    return box != nullptr;
}

int zq_box_Xin(const zq_mmbox* a, const zq_mmbox* b, int dim) {
    for (int c = 0; a && b && c < dim; ++c)
        if (!(a->min[c] >= b->min[c] && a->max[c] <= b->max[c])) return 0;
    return a && b;
}

// Compares one coordinate at a time, which is coarser than a distance: gaps of 1 in x and in y
// pass with tolerance 1, though the boxes are 1.41 apart.
int zq_box_Xover(const zq_mmbox* a, const zq_mmbox* b, int dim, double tolerance) {
    for (int c = 0; a && b && c < dim; ++c)
        if (!(a->min[c] <= b->max[c] + tolerance && b->min[c] <= a->max[c] + tolerance)) return 0;
    return a && b;
}

int zq_box_box_meet(const zq_mmbox* a, const zq_mmbox* b, int dim) {
    return zq_box_Xover(a, b, dim, 0);
}

double zq_box_Xld2(const zq_mmbox* a, const zq_mmbox* b, int dim) {
    double sum = 0;
    for (int c = 0; a && b && c < dim; ++c) {
        // Overlapping ranges add 0. The ranges 0 to 1 and 4 to 6 have a gap of 3 and add 9.
        const double gap = std::max({0.0, a->min[c] - b->max[c], b->min[c] - a->max[c]});
        sum += gap * gap;
    }
    return sum;
}

double zq_box_Xgd2(const zq_mmbox* a, const zq_mmbox* b, int dim) {
    double sum = 0;
    for (int c = 0; a && b && c < dim; ++c) {
        // From the low side of one box to the high side of the other, whichever is longer: 0 to 1
        // and 4 to 6 reach 6 and add 36.
        const double reach = std::max(a->max[c] - b->min[c], b->max[c] - a->min[c]);
        sum += reach * reach;
    }
    return sum;
}

bool zq_is_box_on_ray(const zq_mmbox* box, const double* origin, const double* direction, double tolerance) {
    // The stretch of the ray inside the ranges seen so far, in lengths of `direction`. It starts
    // at 0, so what lies behind the origin doesn't count.
    double from = 0, to = HUGE_VAL;
    for (int c = 0; c < 3; ++c) {
        const double low = box->min[c] - tolerance - origin[c], high = box->max[c] + tolerance - origin[c];
        // A ray parallel to these sides doesn't cross them, and 0 / 0 would give NaN. The origin
        // itself has to lie between them.
        if (direction[c] == 0) {
            if (low > 0 || high < 0) return false;
            continue;
        }
        // Against a negative direction the high side is met first: the range -4 to -2, seen from 0
        // along -1, gives 4 and 2, hence the stretch 2 to 4.
        const double atLow = low / direction[c], atHigh = high / direction[c];
        from = std::max(from, std::min(atLow, atHigh)), to = std::min(to, std::max(atLow, atHigh));
    }
    return from <= to;
}

void zq_pt_mid_box(const zq_mmbox* box, int dim, double* point) {
    for (int c = 0; box && point && c < dim; ++c) point[c] = (box->min[c] + box->max[c]) / 2;
}

void zq_tr_box_scl(zq_mmbox* box, double factor, int dim) {
    for (int c = 0; box && c < dim; ++c) {
        // Both numbers are taken before a bound changes. Factor 2 turns 1 to 3 into 0 to 4: middle
        // 2, half 2.
        const double middle = (box->min[c] + box->max[c]) / 2,
                     half = factor * (box->max[c] - box->min[c]) / 2;
        box->min[c] = middle - half, box->max[c] = middle + half;
    }
}
