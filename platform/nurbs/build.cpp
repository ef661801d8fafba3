/*
 * Makes, copies, frees and measures kernel objects, and holds the lock around what threads share.
 * Splines, trim edges, boundaries and faces hang in rings linked both ways, where a lone element
 * points to itself; building, appending, copying and counting rest on that. Surfaces are counted
 * where faces share them: zq_srf_share adds a share and deletion gives one back. Copying a face or
 * shell runs through one FaceCopier, which must have seen the last face before joinTwins links the
 * edges. Copying, freeing and the questions pick their branch by the object's kind, so the kind
 * has to match the real type.
 */
#include "nurbs/build.h"

#include <cmath>
#include <mutex>
#include <unordered_map>

#include "nurbs/numbers/basis.h"

namespace {

constexpr int kMaxPointDim = 4;
// Bounds the counts derived from the spans, such as spans + 2 * degree - 1, before they become
// sizes.
constexpr int kMaxSpans = 1 << 24;

bool isForm(int form) {
    return form >= ZQ_FORM_INVALID && form <= ZQ_FORM_PERIODIC;
}

bool isSize(int degree, int spans) {
    return degree >= 1 && degree <= nurbs::kMaxDegree && spans >= 0 && spans <= kMaxSpans;
}

/// Knots 0, 1, 2 ... n on the domain.
std::vector<double> uniformKnots(int degree, int spans, bool clamped) {
    std::vector<double> knots(spans + 2 * degree - 1);
    for (int i = 0; i < static_cast<int>(knots.size()); ++i) {
        // The domain starts at index degree - 1. Degree 3 with 2 spans has 7 knots: clamped 0 0 0
        // 1 2 2 2, otherwise -2 -1 0 1 2 3 4.
        const int k = i - (degree - 1);
        knots[i] = clamped ? std::clamp(k, 0, spans) : k;
    }
    return knots;
}

void append(zq_spline* ring, zq_spline* spline) {
    // Both last pieces are read before any link changes, since the new links overwrite the way to
    // them. The whole ring of `spline` goes behind the last piece of `ring`. The two must be
    // separate rings: joining a ring to itself this way would split it.
    zq_spline *last = ring->prev, *lastAdded = spline->prev;
    last->next = spline, spline->prev = last;
    lastAdded->next = ring, ring->prev = lastAdded;
}

template <class Ring>
int ringLength(const Ring* first) {
    int count = 0;
    for (const Ring* p = first; p; p = p->next == first ? nullptr : p->next) ++count;
    return count;
}

// The kept box isn't taken along: a copy gets its own when first asked for it.
template <class From, class To>
void copyFields(const From& from, To& to) {
    to.dim = from.dim, to.rational = from.rational, to.cvs = from.cvs;
}

}  // namespace

// Building

zq_spline* zq_bld_bs(int dim, zq_spline* next, zq_spline* prev, int type, int degree, int spans, int rational,
                     int form) {
    if (dim < 1 || dim > kMaxPointDim || !isSize(degree, spans) || !isForm(form)) return nullptr;
    auto spline = std::make_unique<zq_spline>();
    spline->type = type;
    spline->dim = dim;
    spline->degree = degree;
    spline->spans = spans;
    spline->rational = rational;
    spline->form = static_cast<ZqForm>(form);
    // These sizes follow from the fields set above, so those have to come first.
    spline->knots.resize(spline->knotCount());
    spline->cvs.resize(static_cast<size_t>(spline->cvCount()) * spline->stride());
    // With `prev` alone the spline goes right behind it, with `next` alone right before it, and
    // with neither it stays a ring of its own. When both are given they should be neighbours,
    // because pieces between them would drop out of the ring. Linking comes after the allocations,
    // so a failed one leaves the chain as it was.
    if (prev) {
        spline->next = next ? next : prev->next, spline->prev = prev;
    } else if (next) {
        spline->next = next, spline->prev = next->prev;
    }
    spline->next->prev = spline->prev->next = spline.get();
    return spline.release();
}

zq_spline* zq_bld_bs_kn(int dim, zq_spline* next, zq_spline* prev, int type, int degree, int spans,
                        int rational, int form, int clamped) {
    zq_spline* spline = zq_bld_bs(dim, next, prev, type, degree, spans, rational, form);
    if (spline) spline->knots = uniformKnots(degree, spans, clamped && form != ZQ_FORM_PERIODIC);
    return spline;
}

zq_spline* zq_bs_data(int dim, int degree, int spans, int rational, const double* knots,
                      const double* points) {
    // Stricter than zq_bld_bs, which takes 0 spans for a lone point.
    if (!knots || !points || spans < 1) return nullptr;
    zq_spline* spline = zq_bld_bs(dim, nullptr, nullptr, 0, degree, spans, rational, ZQ_FORM_INVALID);
    if (!spline) return nullptr;
    // Repeats the end knots until they occur `degree` times: for degree 3 and 2 spans, the knots 0
    // 5 9 become 0 0 0 5 9 9 9.
    for (int i = 0; i < spline->knotCount(); ++i)
        spline->knots[i] = knots[std::clamp(i - (degree - 1), 0, spans)];
    // `points` must hold the number of control points times the stride; the length of the array
    // can't be checked here.
    std::copy_n(points, spline->cvs.size(), spline->cvs.begin());
    return spline;
}

zq_curve* zq_bld_crv(int dim, int form) {
    if (dim < 1 || dim > kMaxPointDim || !isForm(form)) return nullptr;
    auto* curve = new zq_curve;
    curve->dim = dim;
    curve->form = static_cast<ZqForm>(form);
    return curve;
}

zq_curve* zq_crv_bs(zq_spline* spline) {
    if (!spline) return nullptr;
    auto* curve = new zq_curve;
    curve->dim = spline->dim;
    curve->first = spline;
    curve->pieces = ringLength(spline);
    // The form of one piece is the form of the curve. For a chain, the forms of the pieces don't
    // tell how the whole closes.
    curve->form = curve->pieces == 1 ? spline->form : ZQ_FORM_INVALID;
    return curve;
}

int zq_crv_app_bs(zq_curve* curve, zq_spline* spline) {
    // The spline has to come from outside the curve, as its ring is spliced in and not copied.
    // From here on the curve owns it.
    if (!curve || !spline || spline == curve->first) return -1;
    // Counted before splicing, while the ring still holds just the new pieces: 2 pieces and a
    // chain of 3 make 5. Afterwards the walk would find all 5 and the sum would be 7.
    curve->pieces += ringLength(spline);
    if (curve->first)
        append(curve->first, spline);
    else
        curve->first = spline;
    curve->dim = spline->dim;
    curve->form = ZQ_FORM_INVALID;
    // The pieces keep their boxes: appending a thousand would ask all of them each time.
    zq_box_set(curve, nullptr);
    return 0;
}

zq_spline* zq_bs_crv(const zq_curve* curve) {
    return curve ? zq_bsl_copy(curve->first) : nullptr;
}

zq_surface* zq_bld_srf(int dim, int degreeU, int degreeV, int spansU, int spansV, int rational, int formU,
                       int formV) {
    if (dim < 1 || dim > kMaxPointDim || !isSize(degreeU, spansU) || !isSize(degreeV, spansV)) return nullptr;
    if (!isForm(formU) || !isForm(formV)) return nullptr;
    auto* surface = new zq_surface;
    surface->dim = dim;
    surface->rational = rational;
    surface->u.degree = degreeU, surface->u.spans = spansU, surface->u.form = static_cast<ZqForm>(formU);
    surface->v.degree = degreeV, surface->v.spans = spansV, surface->v.form = static_cast<ZqForm>(formV);
    surface->u.knots.resize(surface->u.knotCount());
    surface->v.knots.resize(surface->v.knotCount());
    // Widened before multiplying, because two directions of up to 1 << 24 spans would overflow an
    // int.
    surface->cvs.resize(static_cast<size_t>(surface->u.cvCount()) * surface->v.cvCount() * surface->stride());
    return surface;
}

// Copying

zq_spline* zq_bs_copy(const zq_spline* spline) {
    if (!spline) return nullptr;
    auto* copy = new zq_spline;
    copyFields(*spline, *copy);
    copy->type = spline->type;
    copy->degree = spline->degree;
    copy->spans = spline->spans;
    copy->form = spline->form;
    copy->knots = spline->knots;
    return copy;
}

zq_spline* zq_bsl_copy(const zq_spline* spline) {
    zq_spline* copy = zq_bs_copy(spline);
    if (!copy) return nullptr;
    // Appending puts each copy behind the last one, so the order of the chain is kept.
    for (const zq_spline* piece = spline->next; piece && piece != spline; piece = piece->next)
        append(copy, zq_bs_copy(piece));
    return copy;
}

zq_curve* zq_crv_copy(const zq_curve* curve) {
    if (!curve) return nullptr;
    auto* copy = new zq_curve;
    copy->dim = curve->dim;
    copy->form = curve->form;
    copy->pieces = curve->pieces;
    copy->first = zq_bsl_copy(curve->first);
    return copy;
}

zq_surface* zq_srf_copy(const zq_surface* surface) {
    if (!surface) return nullptr;
    auto* copy = new zq_surface;
    // The number of shares stays behind: the copy is a surface of its own, with its own count.
    copyFields(*surface, *copy);
    copy->u = surface->u;
    copy->v = surface->v;
    return copy;
}

zq_surface* zq_srf_share(const zq_surface* surface) {
    // Counts even through a const pointer. Whoever takes a share gives it back with zq_delete,
    // which frees the surface at the last one.
    if (surface) ++surface->shares;
    return const_cast<zq_surface*>(surface);
}

namespace {

/// Copies faces with everything below them. What two of them share is copied once, and shared again.
class FaceCopier {
 public:
    zq_face* copy(const zq_face& face) {
        auto* copied = new zq_face;
        copied->surface = surfaceOf(face.surface);
        copied->flipNormal = face.flipNormal;
        copied->type = face.type;
        copyRing(face.outer, copied->outer, [&](const zq_boundary& boundary) {
            zq_boundary* b = copy(boundary);
            // Points to the new face. Copying the old pointer would tie the copy to the original.
            b->face = copied;
            return b;
        });
        return copied;
    }

    /// Once all faces are there: edges whose twins were copied too are twins again.
    void joinTwins() {
        // An edge whose twin wasn't copied, or that has none, isn't found here. Its copy gets no
        // twin instead of pointing into the original.
        for (const auto& [edge, copied] : m_edges)
            if (const auto twin = m_edges.find(edge->twin); twin != m_edges.end())
                copied->twin = twin->second;
    }

    template <class Element, class Copy>
    static void copyRing(const Element* from, Element*& first, Copy copyOne) {
        // Builds an open chain first and closes it at the end. A single element gets linked to
        // itself there; an empty ring leaves `first` as it was.
        Element* last = nullptr;
        for (const Element* p = from; p; p = p->next == from ? nullptr : p->next) {
            Element* element = copyOne(*p);
            if (last)
                last->next = element, element->prev = last;
            else
                first = element;
            last = element;
        }
        if (last) last->next = first, first->prev = last;
    }

 private:
    zq_boundary* copy(const zq_boundary& boundary) {
        auto* copied = new zq_boundary;
        copied->type = boundary.type;
        copyRing(boundary.first, copied->first, [&](const zq_tedge& edge) {
            zq_tedge* e = copy(edge);
            e->boundary = copied;
            return e;
        });
        return copied;
    }

    zq_tedge* copy(const zq_tedge& edge) {
        auto* copied = new zq_tedge;
        copied->pedge = zq_crv_copy(edge.pedge);
        copied->tol2d = edge.tol2d;
        copied->edge = zq_crv_copy(edge.edge);
        copied->tol3d = edge.tol3d;
        copied->reversed = edge.reversed;
        copied->continuity = edge.continuity;
        copied->monotone = edge.monotone;
        copied->mark = edge.mark;
        // Remembers which copy belongs to which original. The twin may not be copied yet, so it
        // can't be linked here.
        m_edges[&edge] = copied;
        return copied;
    }

    zq_surface* surfaceOf(const zq_surface* surface) {
        if (!surface) return nullptr;
        // The first request inserts a null entry and fills it with a fresh copy, whose first share
        // belongs to that face. Later faces add a share each, so that deleting the faces one by
        // one frees the surface with the last.
        zq_surface*& copied = m_surfaces[surface];
        return copied ? zq_srf_share(copied) : copied = zq_srf_copy(surface);
    }

    std::unordered_map<const zq_tedge*, zq_tedge*> m_edges;
    std::unordered_map<const zq_surface*, zq_surface*> m_surfaces;
};

}  // namespace

zq_face* zq_face_copy(const zq_face* face) {
    if (!face) return nullptr;
    FaceCopier copier;
    zq_face* copied = copier.copy(*face);
    // Joins twins within this one face, such as the two sides of a seam. Edges that met a
    // neighbouring face end up without a twin.
    copier.joinTwins();
    return copied;
}

zq_shell* zq_sh_copy(const zq_shell* shell) {
    if (!shell) return nullptr;
    auto* copied = new zq_shell;
    copied->closed = shell->closed;
    // One copier for all faces: its maps recognise a shared surface or a twin across faces, which
    // a new copier per face would miss.
    FaceCopier copier;
    FaceCopier::copyRing(shell->first, copied->first, [&](const zq_face& face) {
        zq_face* f = copier.copy(face);
        f->shell = copied;
        return f;
    });
    copier.joinTwins();
    return copied;
}

zq_ob* nurbs::copyObject(const zq_ob* object) {
    if (!object) return nullptr;
    switch (object->kind) {
        case ZqKind::Spline:
            return zq_bs_copy(static_cast<const zq_spline*>(object));
        case ZqKind::Curve:
            return zq_crv_copy(static_cast<const zq_curve*>(object));
        case ZqKind::CurveList: {
            auto* copy = new zq_crvl;
            for (const zq_curve* curve : static_cast<const zq_crvl*>(object)->curves)
                copy->curves.push_back(zq_crv_copy(curve));
            return copy;
        }
        case ZqKind::Surface:
            return zq_srf_copy(static_cast<const zq_surface*>(object));
        case ZqKind::Face:
            return zq_face_copy(static_cast<const zq_face*>(object));
        case ZqKind::Shell:
            return zq_sh_copy(static_cast<const zq_shell*>(object));
        case ZqKind::TrimEdge:
        case ZqKind::Boundary:
            break;  // parts of a face
    }
    return nullptr;
}

// Freeing

void nurbs::deleteObject(zq_ob* object) {
    if (!object) return;
    // Deletes through the real type, so that its own destructor runs.
    switch (object->kind) {
        case ZqKind::Spline:
            delete static_cast<zq_spline*>(object);
            break;
        case ZqKind::Curve:
            delete static_cast<zq_curve*>(object);
            break;
        case ZqKind::CurveList:
            delete static_cast<zq_crvl*>(object);
            break;
        case ZqKind::Surface:
            // Other owners may remain, and then the surface stays. zq_delete clears the caller's
            // pointer either way.
            if (auto* surface = static_cast<zq_surface*>(object); --surface->shares == 0) delete surface;
            break;
        case ZqKind::TrimEdge:
            delete static_cast<zq_tedge*>(object);
            break;
        case ZqKind::Boundary:
            delete static_cast<zq_boundary*>(object);
            break;
        case ZqKind::Face:
            delete static_cast<zq_face*>(object);
            break;
        case ZqKind::Shell:
            delete static_cast<zq_shell*>(object);
            break;
    }
}

void zq_db_bs(zq_spline** spline) {
    zq_delete(spline);
}
void zq_db_crv(zq_curve** curve) {
    zq_delete(curve);
}
void zq_db_srf(zq_surface** surface) {
    zq_delete(surface);
}

void zq_db_bs_loop(zq_spline** spline) {
    if (!spline || !*spline) return;
    // A deleted piece takes itself out of the ring, so `next` moves on by itself until the spline
    // points to itself. Only then does the spline go, and the caller's pointer is cleared.
    while ((*spline)->next != *spline) {
        zq_spline* piece = (*spline)->next;
        zq_delete(&piece);
    }
    zq_delete(spline);
}

// Questions

int zq_id_object(const zq_ob* object) {
    return object ? static_cast<int>(object->kind) : 0;
}

int zq_count(const zq_ob* object) {
    if (!object) return 0;
    switch (object->kind) {
        case ZqKind::Spline:
            // A spline and a trim edge count the ring they hang in, themselves included, while a
            // curve, boundary, face or shell counts what it contains.
            return ringLength(static_cast<const zq_spline*>(object));
        case ZqKind::Curve:
            return ringLength(static_cast<const zq_curve*>(object)->first);
        case ZqKind::CurveList:
            return static_cast<int>(static_cast<const zq_crvl*>(object)->curves.size());
        case ZqKind::Surface:
            return 1;
        case ZqKind::TrimEdge:
            return ringLength(static_cast<const zq_tedge*>(object));
        case ZqKind::Boundary:
            return ringLength(static_cast<const zq_boundary*>(object)->first);
        case ZqKind::Face:
            return ringLength(static_cast<const zq_face*>(object)->outer);
        case ZqKind::Shell:
            return ringLength(static_cast<const zq_shell*>(object)->first);
    }
    return 0;
}

int zq_domain(const zq_ob* object, double* domain) {
    if (!object || !domain) return -1;
    switch (object->kind) {
        case ZqKind::Spline: {
            const auto& spline = *static_cast<const zq_spline*>(object);
            if (spline.knots.empty()) return -1;
            domain[0] = spline.start(), domain[1] = spline.end();
            return 0;
        }
        case ZqKind::Curve: {
            const zq_spline* first = static_cast<const zq_curve*>(object)->first;
            // In a ring the piece before the first is the last one. The domain runs from the start
            // of the first to the end of the last; a single piece is both.
            if (!first || first->knots.empty() || first->prev->knots.empty()) return -1;
            domain[0] = first->start(), domain[1] = first->prev->end();
            return 0;
        }
        case ZqKind::Surface: {
            const auto& surface = *static_cast<const zq_surface*>(object);
            if (surface.u.knots.empty() || surface.v.knots.empty()) return -1;
            domain[0] = surface.u.start(), domain[1] = surface.v.start();
            domain[2] = surface.u.end(), domain[3] = surface.v.end();
            return 0;
        }
        case ZqKind::Face:
            // The domain of the whole surface: trims don't narrow it.
            return zq_domain(static_cast<const zq_face*>(object)->surface, domain);
        case ZqKind::TrimEdge:
            return zq_domain(static_cast<const zq_tedge*>(object)->pedge, domain);
        case ZqKind::CurveList:
        case ZqKind::Boundary:
        case ZqKind::Shell:
            break;
    }
    return -1;
}

// Locks

namespace {

// Recursive, so a thread that holds the lock can take it again in a nested call.
std::recursive_mutex ownMutex;
void (*hostLock)() = nullptr;
void (*hostUnlock)() = nullptr;

}  // namespace

void zq_lock_init_func(void (*lock)(), void (*unlock)()) {
    // Both functions or neither: with just one of them, a lock taken from the host would be
    // released on the own mutex, or the other way round. The pointers are plain variables, so set
    // them before other threads use the kernel and while no ZqKernelLock is alive.
    hostLock = lock && unlock ? lock : nullptr;
    hostUnlock = lock && unlock ? unlock : nullptr;
}

ZqKernelLock::ZqKernelLock() {
    if (hostLock)
        hostLock();
    else
        ownMutex.lock();
}

ZqKernelLock::~ZqKernelLock() {
    // Looks at the host's function again instead of remembering what the constructor took, which
    // is why the functions mustn't change in between.
    if (hostUnlock)
        hostUnlock();
    else
        ownMutex.unlock();
}
