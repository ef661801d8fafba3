/*
 * Moves objects by rewriting their control points in place. Translation, scaling, rotation and
 * float matrices all become a 4x4 matrix of doubles for zq_transform, which checks it, picks the
 * way by the object's kind and goes down through rings and lists to transformPoints. Only the
 * scaling by separate factors goes past the matrix, straight to the points.
 */
#include "nurbs/transform.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "nurbs/build.h"

namespace {

using Matrix = const double (*)[4];

template <class Record>
void transformPoints(Record& record, Matrix m) {
    // A flat record counts as lying at z = 0 and drops the z that comes out; coordinates beyond
    // the third stay as they are.
    const int dim = std::min(record.dim, 3), stride = record.stride();
    for (size_t i = 0; i + stride <= record.cvs.size(); i += stride) {
        double* cv = &record.cvs[i];
        // Rational points are stored multiplied by their weight, so the translation row has to be
        // multiplied by it too: x = 1 with weight 2 is stored as 2, and a move by 3 gives 2 + 2 *
        // 3 = 8, which is 4 after division.
        const double p[4] = {cv[0], dim > 1 ? cv[1] : 0, dim > 2 ? cv[2] : 0, record.weightOf(cv)};
        double q[4];
        for (int c = 0; c < 4; ++c) q[c] = p[0] * m[0][c] + p[1] * m[1][c] + p[2] * m[2][c] + p[3] * m[3][c];
        // Without a weight of its own the point takes a perspective matrix's division at once.
        const double divisor = record.rational || q[3] == 0 ? 1 : q[3];
        for (int c = 0; c < dim; ++c) cv[c] = q[c] / divisor;
        if (record.rational) cv[record.dim] = q[3];
    }
    zq_boxdel(&record);
}

template <class Element, class Transform>
void forRing(Element* first, Transform transform) {
    // A ring ends where it comes back to its first element, an open chain at null; an empty one
    // does nothing.
    for (Element* p = first; p; p = p->next == first ? nullptr : p->next) transform(p);
}

void transformEdges(zq_face* face, Matrix m) {
    forRing(face->outer, [&](zq_boundary* boundary) {
        forRing(boundary->first, [&](zq_tedge* edge) { zq_transform(edge->edge, m); });
    });
}

/// Several faces may lie on one surface, which moves once.
void transformFaces(zq_face* first, Matrix m) {
    std::vector<zq_surface*> moved;
    forRing(first, [&](zq_face* face) {
        // This comes before the check for a known surface, because faces that share one still have
        // boundaries of their own.
        transformEdges(face, m);
        if (std::find(moved.begin(), moved.end(), face->surface) != moved.end()) return;
        moved.push_back(face->surface);
        zq_transform(face->surface, m);
    });
}

}  // namespace

int zq_transform(zq_ob* object, Matrix m) {
    if (!object || !m) return 0;
    // Checked before the first point is touched, so a NaN or infinity leaves the object unchanged.
    for (int i = 0; i < 16; ++i)
        if (!std::isfinite(m[i / 4][i % 4])) return 0;
    switch (object->kind) {
        case ZqKind::Spline:
            transformPoints(*static_cast<zq_spline*>(object), m);
            return 1;
        case ZqKind::Curve:
            forRing(static_cast<zq_curve*>(object)->first,
                    [&](zq_spline* piece) { transformPoints(*piece, m); });
            // transformPoints has done this for the pieces only; the curve that holds them needs
            // it as well.
            zq_boxdel(object);
            return 1;
        case ZqKind::CurveList:
            for (zq_curve* curve : static_cast<zq_crvl*>(object)->curves) zq_transform(curve, m);
            zq_boxdel(object);
            return 1;
        case ZqKind::Surface:
            transformPoints(*static_cast<zq_surface*>(object), m);
            return 1;
        case ZqKind::Face: {
            auto* face = static_cast<zq_face*>(object);
            transformEdges(face, m);
            return zq_transform(face->surface, m);
        }
        case ZqKind::Shell:
            transformFaces(static_cast<zq_shell*>(object)->first, m);
            zq_boxdel(object);
            return 1;
        case ZqKind::TrimEdge:
        case ZqKind::Boundary:
            break;  // they move with their face
    }
    return 0;
}

int zq_transform_4x4(zq_ob* object, Matrix m) {
    return zq_transform(object, m);
}

int zq_translate(zq_ob* object, const double* v) {
    if (!object || !v) return 0;
    // Callers moving curves in the parameter plane pass two numbers.
    const bool flat = (object->kind == ZqKind::Curve && static_cast<zq_curve*>(object)->dim < 3) ||
                      (object->kind == ZqKind::Spline && static_cast<zq_spline*>(object)->dim < 3);
    // The third number isn't read for flat curves and splines; all other kinds need it.
    const double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {v[0], v[1], flat ? 0 : v[2], 1}};
    return zq_transform(object, m);
}

int zq_scale(zq_ob* object, const double* centre, double f) {
    // A factor of 0 would collapse everything into the centre. Negative factors pass, and mirror
    // through it.
    if (!centre || f == 0) return 0;
    // The centre stays put, as f * c + (1 - f) * c = c. With f = 2 and centre 3, 5 goes to 10 - 3
    // = 7.
    const double g = 1 - f;
    const double m[4][4] = {
        {f, 0, 0, 0}, {0, f, 0, 0}, {0, 0, f, 0}, {g * centre[0], g * centre[1], g * centre[2], 1}};
    return zq_transform(object, m);
}

int zq_rotate(zq_ob* object, const double* point, const double* axis, double angle) {
    if (!point || !axis) return 0;
    const qxLinear::Vector direction(axis);
    // Written this way round, the test also turns away a length that is NaN.
    if (!(direction.length() > 0)) return 0;
    const qxLinear::Normal unit(direction);
    double m[4][4] = {};
    for (int i = 0; i < 3; ++i) {
        // Points are rows, so row i of the matrix is where axis i goes.
        const auto row = rotate(qxLinear::Vector::axis(i), unit, angle);
        std::copy_n(row.data(), 3, m[i]);
    }
    // The translation brings the turned point back to where it was. A quarter turn about z takes
    // (1, 0, 0) to (0, 1, 0), so the last row starts with (1, -1, 0).
    for (int c = 0; c < 3; ++c)
        m[3][c] = point[c] - (point[0] * m[0][c] + point[1] * m[1][c] + point[2] * m[2][c]);
    m[3][3] = 1;
    return zq_transform(object, m);
}

namespace {

template <class Record>
int scalePoints(Record* record, const double* factors) {
    if (!record || !factors) return 0;
    // Weights stay as they are: scaling the weighted coordinates alone scales the point. There
    // must be a factor for each of the record's dimensions.
    for (size_t i = 0; i < record->cvs.size(); i += record->stride())
        for (int c = 0; c < record->dim; ++c) record->cvs[i + c] *= factors[c];
    zq_boxdel(record);
    return 1;
}

}  // namespace

int zq_tr_bs_scl(zq_spline* spline, const double* factors) {
    return scalePoints(spline, factors);
}
int zq_tr_srf_scl(zq_surface* surface, const double* factors) {
    return scalePoints(surface, factors);
}

int zq_tr_bs_trn(zq_spline* spline, const double* vector) {
    return zq_translate(spline, vector);
}

namespace {

int transformByFloats(const float* matrix, zq_ob* object) {
    if (!matrix) return 0;
    double m[4][4];
    // The rows of m lie one behind the other, so a single copy fills all four.
    std::copy_n(matrix, 16, m[0]);
    return zq_transform(object, m);
}

}  // namespace

int zq_curve_transform_fmatrix(const float* matrix, zq_spline* spline) {
    return transformByFloats(matrix, spline);
}
int zq_surface_transform_fmatrix(const float* matrix, zq_surface* surface) {
    return transformByFloats(matrix, surface);
}
