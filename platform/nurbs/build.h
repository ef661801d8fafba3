// The life of kernel objects: building, copying, freeing, their boxes and what kind they are.
// Who builds or copies an object owns it and gives it back with `zq_delete`, or hands it on.
#pragma once
#include <memory>

#include "nurbs/records.h"

/// A spline with room for its control points and knots, all zero, linked between two pieces of a chain where given.
/// Null for numbers that make no spline. With 0 spans it is a lone point.
zq_spline* zq_bld_bs(int dim, zq_spline* next, zq_spline* prev, int type, int degree, int spans, int rational,
                     int form);
/// The same with knots 0, 1, 2 ... : clamped ends when `clamped` is set and the form isn't periodic.
zq_spline* zq_bld_bs_kn(int dim, zq_spline* next, zq_spline* prev, int type, int degree, int spans,
                        int rational, int form, int clamped);

/// A clamped open spline from arrays: spans + 1 knots and all control points as they are stored.
zq_spline* zq_bs_data(int dim, int degree, int spans, int rational, const double* knots,
                      const double* points);

zq_curve* zq_bld_crv(int dim, int form = ZQ_FORM_INVALID);
/// Curves made of a spline take it over, with the pieces it is chained to.
zq_curve* zq_crv_bs(zq_spline* spline);
int zq_crv_app_bs(zq_curve* curve, zq_spline* spline);
/// The curve's pieces as a chain of copies.
zq_spline* zq_bs_crv(const zq_curve* curve);

/// A mesh of `u` and `v` spans. The spline rules above hold for both directions.
zq_surface* zq_bld_srf(int dim, int degreeU, int degreeV, int spansU, int spansV, int rational, int formU,
                       int formV);

/// A copy of one piece, alone in its chain.
zq_spline* zq_bs_copy(const zq_spline* spline);
/// A copy of the whole chain, beginning with this piece.
zq_spline* zq_bsl_copy(const zq_spline* spline);
zq_curve* zq_crv_copy(const zq_curve* curve);
zq_surface* zq_srf_copy(const zq_surface* surface);
zq_face* zq_face_copy(const zq_face* face);   ///< one face with a surface of its own
zq_shell* zq_sh_copy(const zq_shell* shell);  ///< faces on one surface share its copy, twins stay twins

/// One more share of a surface, for whoever keeps it beyond its maker's.
zq_surface* zq_srf_share(const zq_surface* surface);

namespace nurbs {
zq_ob* copyObject(const zq_ob* object);
void deleteObject(zq_ob* object);
}  // namespace nurbs

template <class Object>
Object* zq_copy(const Object* object) {
    return static_cast<Object*>(nurbs::copyObject(object));
}

/// Frees any kernel object and clears the pointer. A spline leaves its chain, a surface lives on while shared.
template <class Object>
void zq_delete(Object** object) {
    if (!object) return;
    nurbs::deleteObject(*object);
    *object = nullptr;
}

struct ZqDelete {
    template <class Object>
    void operator()(Object* object) const {
        zq_delete(&object);
    }
};
/// A kernel object that goes when its owner does.
template <class Object>
using ZqOwned = std::unique_ptr<Object, ZqDelete>;

void zq_db_bs(zq_spline** spline);
void zq_db_bs_loop(zq_spline** spline);  ///< the whole chain
void zq_db_crv(zq_curve** curve);
void zq_db_srf(zq_surface** surface);

int zq_id_object(const zq_ob* object);  ///< a `ZqKind`; 0 for null
/// How many pieces, boundaries, trim edges or faces an object has, or how many objects its ring holds.
int zq_count(const zq_ob* object);

/// First and last parameter; of surfaces and faces u min, v min, u max, v max. -1 for an object without any.
int zq_domain(const zq_ob* object, double* domain);

/// The box of an object, made when first asked for and kept until dropped. It holds the control points. Boundaries
/// and trim edges have theirs in the parameter plane. Null for an object without points.
const zq_mmbox* zq_box(const zq_ob* object);
void zq_boxdel(zq_ob* object);                        ///< with those of the parts it is made of
int zq_box_get(const zq_ob* object, zq_mmbox* box);   ///< computed anew, not kept; -1 without points
void zq_box_set(zq_ob* object, const zq_mmbox* box);  ///< null drops it
void zq_set_box_init(zq_mmbox* box, int dim);         ///< a box that holds nothing
void zq_box_box_join(const zq_mmbox* a, const zq_mmbox* b, zq_mmbox* out, int dim);

/// The host's lock around what the kernel shares between threads. Without one it uses its own.
void zq_lock_init_func(void (*lock)(), void (*unlock)());
struct ZqKernelLock {
    ZqKernelLock();
    ~ZqKernelLock();
    ZqKernelLock(const ZqKernelLock&) = delete;
    ZqKernelLock& operator=(const ZqKernelLock&) = delete;
};
