// Wrappers of the kernel's curves, splines and surfaces.
#include <algorithm>
#include <map>

#include "api/curves/kernel_objects.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/chains/pieces.h"
#include "vorel/VoCompactSpline.h"
#include "vorel/VoCompactSurface.h"

VoZQExt::VoWrapper::~VoWrapper() = default;

// What all of them have
#define KERNEL_WRAPPER(Class)                                                      \
    VoZQExt::Class::Class(Class##Impl* implementation) : m_impl(implementation) {} \
    VoZQExt::Class::~Class() = default;                                            \
    VoZQExt::Class* VoZQExt::Class::copyWrapper() const {                          \
        return api::wrap(m_impl->object);                                          \
    }                                                                              \
    bool VoZQExt::Class::operator<(const Class& other) const {                     \
        return std::less<>()(m_impl->object, other.m_impl->object);                \
    }
KERNEL_WRAPPER(VoZQObject)
KERNEL_WRAPPER(VoCNode)
KERNEL_WRAPPER(VoZQCurve)
KERNEL_WRAPPER(VoSpline)
KERNEL_WRAPPER(VoZQSurface)
KERNEL_WRAPPER(VoTEdge)
KERNEL_WRAPPER(VoBoundary)
KERNEL_WRAPPER(VoFace)
KERNEL_WRAPPER(VoZQShell)

#define AS_OBJECT(Class)                                \
    VoZQExt::VoZQObject::VoZQObject(const Class& shown) \
        : m_impl(new VoZQObjectImpl{Kernel::objectOf(&shown)}) {}
AS_OBJECT(VoZQCurve)
AS_OBJECT(VoSpline)
AS_OBJECT(VoZQSurface)
AS_OBJECT(VoFace)
AS_OBJECT(VoZQShell)

namespace {

/// Numbers in the order in which they are asked for. An object that comes to lie where another one was takes over its number.
template <class Object>
int idOf(const Object* object) {
    static std::map<const Object*, int> ids;
    return ids.try_emplace(object, static_cast<int>(ids.size()) + 1).first->second;
}

}  // namespace

// ---- Curves

VoZQExt::VoZQCurve::VoZQCurve(VoSpline* spline)
    : m_impl(std::make_unique<VoZQCurveImpl>(zq_crv_bs(Kernel::take(spline)), true)) {}

int VoZQExt::VoZQCurve::dim() const {
    return m_impl->object->dim;
}
int VoZQExt::VoZQCurve::form() const {
    return zq_get_form_crv(m_impl->object);
}
int VoZQExt::VoZQCurve::nbs() const {
    return m_impl->object->pieces;
}
int VoZQExt::VoZQCurve::domain(double* domain) const {
    return zq_domain(m_impl->object, domain);
}
int VoZQExt::VoZQCurve::ID() const {
    return idOf(m_impl->object);
}

VoZQExt::VoSpline* VoZQExt::VoZQCurve::toSingleSpline() const {
    return api::wrap(MC_merge_to_single_bspline(m_impl->object), true);
}

void VoZQExt::VoZQCurve::snapToSurfaceDomain(const VoZQSurface* surface) {
    const zq_surface* s = Kernel::objectOf(surface);
    if (m_impl->object->dim != 2) return;
    zq_for_ring(m_impl->object->first, [s](zq_spline* piece) {
        if (piece->form == ZQ_FORM_PERIODIC) return;
        for (double* end : {piece->cv(0), piece->cv(piece->cvCount() - 1)}) {
            // Rational points are kept multiplied by their weight.
            const double weight = piece->weightOf(end);
            end[0] = std::clamp(end[0] / weight, s->u.start(), s->u.end()) * weight;
            end[1] = std::clamp(end[1] / weight, s->v.start(), s->v.end()) * weight;
        }
        zq_boxdel(piece);
    });
    zq_boxdel(m_impl->object);
}

void VoZQExt::VoZQCurve::MergeSplineToCurve(VoZQCurve*& curve, VoSpline** spline) {
    zq_spline* added = Kernel::take(*spline);
    zq_bs_mek(added, 0);
    zq_set_form_bs_value(added, ZQ_FORM_OPEN);
    if (curve) {
        zq_curve* whole = curve->m_impl->object;
        const zq_spline* last = whole->first ? whole->first->prev : nullptr;
        zq_crv_app_bs(whole, added);
        // What nearly meets is to meet exactly.
        if (last && last->stride() == added->stride()) {
            const double* end = last->cv(last->cvCount() - 1);
            if (zq_v_dist(end, added->cv(0), last->stride()) > ZQ_tol_mach)
                std::copy_n(end, last->stride(), added->cv(0));
        }
    } else {
        curve = api::wrap(zq_crv_bs(added), true);
    }
    delete *spline;
    *spline = nullptr;
}

// ---- Splines

int VoZQExt::VoSpline::dim() const {
    return m_impl->object->dim;
}
int VoZQExt::VoSpline::m() const {
    return m_impl->object->degree;
}
int VoZQExt::VoSpline::n() const {
    return m_impl->object->spans;
}
int VoZQExt::VoSpline::form() const {
    return m_impl->object->form;
}
void VoZQExt::VoSpline::setform(int form) {
    m_impl->object->form = static_cast<ZqForm>(form);
}
bool VoZQExt::VoSpline::isSingle() const {
    return m_impl->object->next == m_impl->object;
}
int VoZQExt::VoSpline::domain(double* domain) const {
    return zq_domain(m_impl->object, domain);
}

// ---- Surfaces

int VoZQExt::VoZQSurface::formu() const {
    return m_impl->object->u.form;
}
int VoZQExt::VoZQSurface::formv() const {
    return m_impl->object->v.form;
}
int VoZQExt::VoZQSurface::domain(double* domain) const {
    return zq_domain(m_impl->object, domain);
}
int VoZQExt::VoZQSurface::ID() const {
    return idOf(m_impl->object);
}
void VoZQExt::VoZQSurface::checkForm(const VoCompactSurface* compact) {
    int u = 0, v = 0;
    zq_q_srfp(m_impl->object, ZQ_tol_knot, ZQ_tol_dist, &u, &v);
    if (u == compact->formu() && v == compact->formv()) return;
    zq_set_poleuv(m_impl->object);
    zq_set_formuv(m_impl->object);
    zq_boxdel(m_impl->object);
}

// ---- As arrays

VoZQExt::VoCompactSpline::VoCompactSpline() : m_impl(std::make_unique<VoCompactSplineImpl>()) {}
VoZQExt::VoCompactSpline::VoCompactSpline(const VoSpline* spline)
    : m_impl(std::make_unique<VoCompactSplineImpl>(Kernel::objectOf(spline))) {}
VoZQExt::VoCompactSpline::VoCompactSpline(VoCompactSplineImpl* implementation) : m_impl(implementation) {}
VoZQExt::VoCompactSpline::VoCompactSpline(VoCompactSpline&&) noexcept = default;
VoZQExt::VoCompactSpline::~VoCompactSpline() = default;

void VoZQExt::VoCompactSpline::initialize(int degree, int spans, int dimension, int form, bool rational) {
    m_impl->initialize(degree, spans, dimension, form, rational);
}
int VoZQExt::VoCompactSpline::deg() const {
    return m_impl->deg;
}
int VoZQExt::VoCompactSpline::dim() const {
    return m_impl->dim;
}
int VoZQExt::VoCompactSpline::dimh() const {
    return m_impl->dimh();
}
int VoZQExt::VoCompactSpline::form() const {
    return m_impl->form;
}
int VoZQExt::VoCompactSpline::span() const {
    return m_impl->span;
}
bool VoZQExt::VoCompactSpline::rat() const {
    return m_impl->rat;
}
int VoZQExt::VoCompactSpline::getNumCVs() const {
    return m_impl->getNumCVs();
}
int VoZQExt::VoCompactSpline::getNumKnots() const {
    return m_impl->getNumKnots();
}
void VoZQExt::VoCompactSpline::getDomain(double& start, double& end) const {
    m_impl->getDomain(start, end);
}
bool VoZQExt::VoCompactSpline::getBoundingBox(double* min, double* max) const {
    return m_impl->getBoundingBox(min, max);
}
double& VoZQExt::VoCompactSpline::knot(int i) {
    return m_impl->knots[i];
}
double* VoZQExt::VoCompactSpline::CV(int i) {
    return m_impl->CV(i);
}
VoZQExt::VoSpline* VoZQExt::VoCompactSpline::toZQ() const {
    return api::wrap(m_impl->toZQ(), true);
}

VoZQExt::VoCompactSurface::VoCompactSurface() : m_impl(std::make_shared<VoCompactSurfaceImpl>()) {}
VoZQExt::VoCompactSurface::VoCompactSurface(const VoZQSurface* surface)
    : m_impl(std::make_shared<VoCompactSurfaceImpl>(Kernel::objectOf(surface))) {}
VoZQExt::VoCompactSurface::VoCompactSurface(VoCompactSurfaceImpl* implementation) : m_impl(implementation) {}
VoZQExt::VoCompactSurface::VoCompactSurface(const VoCompactSurface&) = default;
VoZQExt::VoCompactSurface::~VoCompactSurface() = default;

void VoZQExt::VoCompactSurface::initialize(int degreeU, int degreeV, int spansU, int spansV, int dimension,
                                           int formU, int formV, bool rational) {
    m_impl->initialize(degreeU, degreeV, spansU, spansV, dimension, formU, formV, rational);
}
int VoZQExt::VoCompactSurface::degu() const {
    return m_impl->degu;
}
int VoZQExt::VoCompactSurface::degv() const {
    return m_impl->degv;
}
int VoZQExt::VoCompactSurface::dim() const {
    return m_impl->dim;
}
int VoZQExt::VoCompactSurface::dimh() const {
    return m_impl->dimh();
}
int VoZQExt::VoCompactSurface::formu() const {
    return m_impl->formu;
}
int VoZQExt::VoCompactSurface::formv() const {
    return m_impl->formv;
}
int VoZQExt::VoCompactSurface::spanu() const {
    return m_impl->spanu;
}
int VoZQExt::VoCompactSurface::spanv() const {
    return m_impl->spanv;
}
bool VoZQExt::VoCompactSurface::rat() const {
    return m_impl->rat;
}
int VoZQExt::VoCompactSurface::getNumUCVs() const {
    return m_impl->getNumUCVs();
}
int VoZQExt::VoCompactSurface::getNumVCVs() const {
    return m_impl->getNumVCVs();
}
int VoZQExt::VoCompactSurface::getNumUKnots() const {
    return m_impl->getNumUKnots();
}
int VoZQExt::VoCompactSurface::getNumVKnots() const {
    return m_impl->getNumVKnots();
}
void VoZQExt::VoCompactSurface::getUDomain(double& start, double& end) const {
    m_impl->getUDomain(start, end);
}
void VoZQExt::VoCompactSurface::getVDomain(double& start, double& end) const {
    m_impl->getVDomain(start, end);
}
double& VoZQExt::VoCompactSurface::knotU(int i) {
    return m_impl->knotsu[i];
}
double& VoZQExt::VoCompactSurface::knotV(int i) {
    return m_impl->knotsv[i];
}
double* VoZQExt::VoCompactSurface::CV(int i, int j) {
    return m_impl->CV(i, j);
}
VoZQExt::VoZQSurface* VoZQExt::VoCompactSurface::toZQ() const {
    return api::wrap(m_impl->toZQ(), true);
}
