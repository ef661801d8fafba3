// VoCurve: what a curve is like.
#include <algorithm>
#include <cmath>
#include <memory>

#include "api/core/guards.h"
#include "api/core/records/drawn_parts.h"
#include "api/core/records/lent.h"
#include "api/curves/splines.h"
#include "base/finite.h"
#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/described/curve_attributes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/vertices.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoIterator.h"

namespace {

zq_spline* splineOf(const VoCurve* curve) {
    return VoFriend::getSplinePtr(curve);
}

template <class Count>
int countOf(const VoCurve* curve, Count count) {
    const zq_spline* spline = splineOf(curve);
    return spline ? count(*spline) : -1;
}

}  // namespace

// ---- Knots

int VoCurve::degree() const {
    return countOf(this, [](const zq_spline& s) { return s.degree; });
}
int VoCurve::numberOfSpans() const {
    return countOf(this, [](const zq_spline& s) { return s.spans; });
}
int VoCurve::numberOfKnots() const {
    return countOf(this, [](const zq_spline& s) { return s.spans + 1; });
}
int VoCurve::realNumberOfKnots() const {
    return countOf(this, [](const zq_spline& s) { return s.knotCount(); });
}
int VoCurve::numberOfCVsInclMultiples() const {
    return countOf(this, [](const zq_spline& s) { return s.cvCount(); });
}
int VoCurve::numberOfCVs() const {
    const Spline_surface* record = recordOf<Spline_surface>(this);
    return record && record->node ? api::vertexCount(record) : -1;
}

curveFormType VoCurve::form() const {
    return api::formOf(splineOf(this));
}

VoStatusCode VoCurve::knotVector(double knots[]) const {
    const zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!knots) return kInvalidArgument;
    std::copy_n(spline->knots.data() + spline->degree - 1, spline->spans + 1, knots);
    return kSuccess;
}

VoStatusCode VoCurve::realKnotVector(double knots[]) const {
    const zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!knots) return kInvalidArgument;
    std::ranges::copy(spline->knots, knots);
    return kSuccess;
}

// ---- Control vertices

VoCurveCV* VoCurve::firstCV() const {
    return getCV(0);
}

VoCurveCV* VoCurve::getCV(int index) const {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (index < 0 || index >= api::vertexCount(record)) return nullptr;
    return VoFriend::constructCurveCV(zq_cv_node(DAG_ss_get_zq_spline(record), index), record);
}

VoStatusCode VoCurve::applyIteratorToCVs(VoIterator* iterator, int& result) const {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    const auto vertex = api::lend(firstCV());
    // The iterator may do anything to the curve.
    for (int i = 0; vertex && recordOf<Spline_surface>(this) == record && i < api::vertexCount(record); ++i) {
        VoFriend::setDataOf(vertex.get(), zq_cv_node(DAG_ss_get_zq_spline(record), i));
        result = iterator->func(vertex.get());
        if (result != 0) break;
    }
    return kSuccess;
}

namespace {

enum Rows { Distinct, All };
enum Needs { Curve, Node };

/// Fills in a row for each vertex. `place` writes the position of the i-th.
template <class Place>
VoStatusCode fillRows(const VoCurve* curve, Rows rows, Needs needs, double (*CVs)[4], int* multiplicity,
                      Place place) {
    const Spline_surface* record = recordOf<Spline_surface>(curve);
    zq_spline* spline = DAG_ss_get_zq_spline(record);
    if (!spline) return kInvalidWrapper;
    if (!CVs || (rows == Distinct && !multiplicity)) return kInvalidArgument;
    if (needs == Node && !record->node) return kFailure;
    const int count = rows == All ? spline->cvCount() : api::vertexCount(record);
    for (int i = 0; i < count; ++i) place(spline, i, CVs[i]);
    if (rows == Distinct) std::fill_n(multiplicity, count, 1);
    return kSuccess;
}

auto throughMatrix(const double (*matrix)[4]) {
    return [matrix](const zq_spline* spline, int i, double* row) {
        api::transformed(spline->cv(i), matrix, row);
    };
}

auto unaffected(const VoCurve* curve) {
    const Dag_node* node = VoFriend::getCurveDagNode(curve);
    return [positions = api::unaffectedPositions(splineOf(curve), node)](
               const zq_spline*, int i, double* row) { std::copy_n(positions[i], 4, row); };
}

}  // namespace

VoStatusCode VoCurve::CVsWorldPosition(double CVs[][4], int multiplicity[]) const {
    double matrix[4][4];
    MO_get_global_matrix(VoFriend::getCurveDagNode(this), matrix, true);
    return fillRows(this, Distinct, Node, CVs, multiplicity, throughMatrix(matrix));
}
VoStatusCode VoCurve::CVsWorldPositionInclMultiples(double CVs[][4]) const {
    double matrix[4][4];
    MO_get_global_matrix(VoFriend::getCurveDagNode(this), matrix, true);
    return fillRows(this, All, Node, CVs, nullptr, throughMatrix(matrix));
}
VoStatusCode VoCurve::CVsAffectedPosition(const VoTM& tm, double CVs[][4], int multiplicity[]) const {
    return fillRows(this, Distinct, Node, CVs, multiplicity, throughMatrix(VoFriend::getMatrix(tm)));
}
VoStatusCode VoCurve::CVsAffectedPositionInclMultiples(const VoTM& tm, double CVs[][4]) const {
    return fillRows(this, All, Curve, CVs, nullptr, throughMatrix(VoFriend::getMatrix(tm)));
}
VoStatusCode VoCurve::CVsUnaffectedPosition(double CVs[][4], int multiplicity[]) const {
    return fillRows(this, Distinct, Node, CVs, multiplicity, unaffected(this));
}
VoStatusCode VoCurve::CVsUnaffectedPositionInclMultiples(double CVs[][4]) const {
    return fillRows(this, All, Curve, CVs, nullptr, unaffected(this));
}

// ---- Points and measures

namespace {

/// By how much longer everything is behind the matrix; 0 where that depends on its direction.
double commonScale(const qxLinear::AffineMatrix& m) {
    const double square = dot(m.axis(0), m.axis(0));
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j <= i; ++j)
            if (std::abs(dot(m.axis(i), m.axis(j)) - (i == j ? square : 0)) > qx::kNoise * square) return 0;
    return std::sqrt(square);
}

/// The curve's spline, which keeps its lengths once they are measured. Only where the world distorts it, it is a copy there.
class Measured {
 public:
    Measured(const VoCurve* curve, bool inWorld) : m_spline(splineOf(curve)) {
        const Dag_node* node = VoFriend::getCurveDagNode(curve);
        if (!m_spline || !inWorld || !node) return;
        const auto toWorld = MO_global_affine(node, true);
        if (const double scale = commonScale(toWorld); scale > 0) {
            unit = scale;
            return;
        }
        m_copy = MO_copy_spline_transformed(m_spline, toWorld, false);
        m_spline = m_copy;
    }
    ~Measured() { zq_delete(&m_copy); }
    Measured(const Measured&) = delete;
    Measured& operator=(const Measured&) = delete;

    operator const zq_spline*() const { return m_spline; }
    double unit = 1;  ///< what a length of 1 on the spline is where it is measured

 private:
    const zq_spline* m_spline;
    zq_spline* m_copy = nullptr;
};

}  // namespace

VoStatusCode VoCurve::eval(double t, bool worldSpace, double P[3], double dP[3]) const {
    const zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (zq_eval1_1(t, spline, P, dP) != 0) return kFailure;
    for (const double* found : {P, dP})
        if (found && !qx::areFinite(found, 3)) return kFailure;
    if (!worldSpace) return kSuccess;
    const auto matrix = MO_global_affine(VoFriend::getCurveDagNode(this), true);
    if (P) std::copy_n((qxLinear::Point(P) * matrix).data(), 3, P);
    if (dP) std::copy_n((qxLinear::Vector(dP) * matrix).data(), 3, dP);
    return kSuccess;
}

VoStatusCode VoCurve::eval(double length, double P[3], double& t, bool worldSpace, double tolerance) const {
    const Measured spline(this, worldSpace);
    if (!spline) return kInvalidWrapper;
    if (!(tolerance > 0)) return kInvalidArgument;
    int error = 0;
    zq_crvp_fs_bs(spline, length / spline.unit, tolerance, nullptr, &t, &error);
    if (error) return kFailure;
    return P ? eval(t, worldSpace, P, nullptr) : kSuccess;
}

VoStatusCode VoCurve::length(double& length, bool worldSpace, double tolerance) const {
    const Measured spline(this, worldSpace);
    if (!spline) return kInvalidWrapper;
    if (!(tolerance > 0)) return kInvalidArgument;
    int error = 0;
    length = zq_len_bs(spline, tolerance, &error) * spline.unit;
    return error ? kFailure : kSuccess;
}

VoStatusCode VoCurve::normal(double normal[3]) const {
    const zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!normal) return kInvalidArgument;
    double found[3];
    if (zq_q_bs_planar(spline, found) != 1) return kFailure;
    std::copy_n(found, 3, normal);
    return kSuccess;
}

// ---- What belongs to the curve

VoAttributes* VoCurve::firstAttribute() const {
    return VoFriend::constructAttributes(MO_spline_first_attribute(splineOf(this)),
                                         recordOf<Spline_surface>(this));
}

VoCurveNode* VoCurve::curveNode() const {
    return isFace() ? nullptr : VoFriend::constructCurveNode(VoFriend::getCurveDagNode(this));
}

bool VoCurve::isDisplayModeSet(VoDisplayModeType mode) const {
    return api::isPartDrawn(VoFriend::getCurveDagNode(this), mode);
}

VoStatusCode VoCurve::setDisplayMode(VoDisplayModeType mode, bool on) {
    if (!recordOf<Spline_surface>(this)) return kInvalidWrapper;
    return api::setPartDrawn(VoFriend::getCurveDagNode(this), mode, on);
}
