/*
 * Stores, changes and takes apart the transforms of nodes. DAG_transform_set runs an undoable
 * command, which puts the transform on the node, marks its matrices stale and refreshes it, and
 * sends messages itself only on undo and redo. In the conversions points are row vectors, and each
 * step added to a matrix acts before those already in it, so the code reads from the last stage to
 * the first. The pivot setters change an offset before a stage and one after it together, so that
 * the matrix as a whole stays the same.
 */
#include "scene/places/transform.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/linear/matrix.h"
#include "base/rounding.h"
#include "events/events.h"
#include "scene/places/matrices.h"
#include "scene/undo.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

// ---- Nodes

void DAG_transform_put(Dag_node* node, const DagTransform& transform) {
    // A node with the identity holds no transform at all, and MO_update_node_float_matrices relies
    // on that. An object that is there already is overwritten, so its address stays the same.
    if (transform == DAG_identityTransform)
        node->ownTransform.reset();
    else if (node->ownTransform)
        *node->ownTransform = transform;
    else
        node->ownTransform = std::make_unique<DagTransform>(transform);
}

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

bool haveSamePivots(const DagTransform& a, const DagTransform& b) {
    return std::ranges::equal(a.negRotatePivot, b.negRotatePivot) &&
           std::ranges::equal(a.negScalePivot, b.negScalePivot);
}
/// Pivots can move without the node.
bool haveSamePlace(const DagTransform& a, const DagTransform& b) {
    // Compares what the transforms do, not their fields: different pivots and offsets can add up
    // to the same matrix.
    return equivalent(DAG_transform_to_matrix(a), DAG_transform_to_matrix(b), qx::kNothing);
}

bool isFinite(const DagTransform& t) {
    return std::ranges::all_of(
        std::array{t.translation, t.rotation, t.scale, t.negRotatePivot, t.rotatePivotPlusTranslation,
                   t.negScalePivot, t.scalePivotPlusTranslation},
        [](const double* triple) { return std::isfinite(triple[0] + triple[1] + triple[2]); });
}

class TransformCommand final : public ModelCommand<TransformCommand> {
 public:
    // The old transform is copied here, before the command is applied, so undo has it to go back
    // to.
    TransformCommand(qxUndo::Group* group, Dag_node* node, const DagTransform& transform)
        : ModelCommand(group), m_node(this, node), m_old(*DAG_transform_ptr(node)), m_new(transform) {}
    bool apply() override { return set(m_new); }
    bool undo() override { return set(m_old); }

 private:
    bool set(const DagTransform& transform) {
        // The transform has to be in place before the matrices are updated, since that call looks
        // at whether the node has one.
        DAG_transform_put(m_node, transform);
        MO_update_node_float_matrices(m_node);
        dag_undo_refresh(m_node);
        if (!hasBeenDone())
            return true;  // who moves the node for the first time says so when all of the move is done
        const bool arePivotsSame = haveSamePivots(m_old, m_new);
        // If only the pivots differ, the node hasn't moved and just the second message goes out.
        // If the place differs as well, both do.
        if (arePivotsSame || !haveSamePlace(m_old, m_new)) MSG_send_dag_modified(m_node);
        if (!arePivotsSame) MSG_send_dag_pivot_modified(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    DagTransform m_old;
    DagTransform m_new;
};

}  // namespace

DagTransform DAG_transform_get(const Dag_node* node) {
    // Null reads as a default transform, so the getters built on this need no test of their own.
    return node ? *DAG_transform_ptr(node) : DagTransform();
}

bool DAG_transform_set(Dag_node* node, const DagTransform& transform) {
    // Numbers that aren't finite are refused before a command is made, so they reach neither the
    // node nor the undo history.
    if (!node || !isFinite(transform)) return false;
    qxHearthBase::runCommand<TransformCommand>(node, transform);
    return true;
}

void DAG_copy_transform(const Dag_node* from, Dag_node* to) {
    if (from && to && from != to) DAG_transform_set(to, *DAG_transform_ptr(from));
}

// ---- Transforms

namespace {

/// `target` += `step`
void add(double (&target)[3], const double (&step)[3]) {
    for (int i = 0; i < 3; ++i) target[i] += step[i];
}
void store(double (&target)[3], const Vector& v) {
    for (int i = 0; i < 3; ++i) target[i] = v[i];
}

void rotate(AffineMatrix& matrix, const Vector& degrees) {
    // Z is added first and therefore acts last: a point turns about x, then y, then z.
    matrix.rotateZ(toRadians(degrees[2]));
    matrix.rotateY(toRadians(degrees[1]));
    matrix.rotateX(toRadians(degrees[0]));
}

/// What happens to a point that has been scaled.
AffineMatrix rotationStage(const DagTransform& t) {
    // Read from below: the rotate pivot goes to the origin, the point turns, and the two offsets
    // put it back and move it on.
    AffineMatrix matrix;
    matrix.translate(Vector(t.translation));
    matrix.translate(Vector(t.rotatePivotPlusTranslation));
    rotate(matrix, Vector(t.rotation));
    matrix.translate(Vector(t.negRotatePivot));
    return matrix;
}

}  // namespace

DagTransform DAG_transform_sum(const DagTransform& a, const DagTransform& b) {
    DagTransform sum = a;
    add(sum.translation, b.translation);
    add(sum.rotation, b.rotation);
    // Scales are added like the rest, not multiplied, so b is a set of differences: 1.5 and a step
    // of 0.5 give 2.
    add(sum.scale, b.scale);
    add(sum.negRotatePivot, b.negRotatePivot);
    add(sum.rotatePivotPlusTranslation, b.rotatePivotPlusTranslation);
    add(sum.negScalePivot, b.negScalePivot);
    add(sum.scalePivotPlusTranslation, b.scalePivotPlusTranslation);
    return sum;
}

AffineMatrix DAG_transform_to_matrix(const DagTransform& t) {
    if (t == DagTransform()) return {};  // as most nodes have it
    AffineMatrix matrix = rotationStage(t);
    // A point meets these three from the last to the first. With scale 2, negScalePivot -3 and
    // scalePivotPlusTranslation 3 along x, 4 goes to 1, then 2, then 5, while the pivot at 3 stays
    // at 3.
    matrix.translate(Vector(t.scalePivotPlusTranslation));
    matrix.scale(t.scale[0], t.scale[1], t.scale[2]);
    matrix.translate(Vector(t.negScalePivot));
    return matrix;
}

AffineMatrix DAG_rotation_to_matrix(const Vector& degrees) {
    AffineMatrix matrix;
    rotate(matrix, degrees);
    return matrix;
}

Vector DAG_rotation_angles(const AffineMatrix& rotation, const Vector& near) {
    Point translation;
    Vector scale, angles, shear;
    hearthDecompose(rotation, translation, scale, angles, shear);

    const auto unwound = [&](Vector v) {
        // Adds whole turns until each angle is within half a turn of its neighbour in near: 10
        // with 370 nearby becomes 370.
        for (int i = 0; i < 3; ++i) v[i] += 360 * std::round((near[i] - v[i]) / 360);
        return v;
    };
    // With y at a right angle, x and z turn about the same axis and can share the angle in any way.
    if (const double y = toRadians(angles[1]); std::abs(std::cos(y)) < qx::kNothing)
        return unwound(
            {near[0], angles[1], angles[2] + std::copysign(1, std::sin(y)) * (near[0] - angles[0])});

    const Vector one = unwound(angles);
    // The second triple that gives the same rotation. For near (0, 170, 0) and angles (180, 10,
    // 180), this one unwinds to (0, 170, 0) and is chosen.
    const Vector other = unwound({angles[0] + 180, 180 - angles[1], angles[2] + 180});
    return (one - near).length() <= (other - near).length() ? one : other;
}

bool DAG_transform_from_matrix(DagTransform& transform, const AffineMatrix& matrix, bool keepPivots) {
    Point translation;
    Vector scale;
    Vector rotation;
    Vector shear;
    // Leaves the transform untouched when the matrix can't be taken apart. Shear is worked out but
    // not stored.
    if (!qxLinear::hearthDecompose(matrix, translation, scale, rotation, shear)) return false;

    // Both pivots have to be read before the transform is reset, as they depend on its old values.
    const Point rotatePivot = DAG_get_rotate_pivot(transform);
    const Point scalePivot = DAG_get_scale_pivot(transform);
    transform = DagTransform();
    store(transform.translation, Vector(translation));
    store(transform.scale, scale);
    store(transform.rotation, rotation);
    // Set last, on the finished transform: the setters make up for the new pivots, so the place
    // found above is kept.
    if (keepPivots) {
        DAG_transform_set_rotate_pivot(transform, rotatePivot);
        DAG_transform_set_scale_pivot(transform, scalePivot);
    }
    return true;
}

// ---- Pivots

Point DAG_get_rotate_pivot(const DagTransform& t) {
    // The rotation doesn't matter here: the pivot is at the origin when the turn happens, and only
    // the two offsets follow.
    return Point(t.translation) + Vector(t.rotatePivotPlusTranslation);
}

Point DAG_get_scale_pivot(const DagTransform& t) {
    // The pivot is at the origin while the scale acts, so scaling leaves it there. What remains is
    // its offset and the rotation stage.
    return Point(t.scalePivotPlusTranslation) * rotationStage(t);
}

bool DAG_transform_set_rotate_pivot(DagTransform& t, const Point& pivot) {
    const auto toScaled = rotationStage(t).inverse();
    if (!toScaled) return false;
    // The pivot as a scaled point that hasn't been turned yet, which is the space that
    // negRotatePivot works in.
    const Vector place(pivot * *toScaled);
    AffineMatrix rotation;
    rotate(rotation, Vector(t.rotation));
    // Uses the old negRotatePivot, so it has to come before the stores. With half a turn about z
    // and no offsets, a pivot at x = 5 has its place at -5. Then moved is 5, both offsets become
    // 5, and the origin still goes to 5, -5 and back to 0.
    const Vector moved = (place + Vector(t.negRotatePivot)) * rotation;
    store(t.rotatePivotPlusTranslation, Vector(t.rotatePivotPlusTranslation) + moved);
    store(t.negRotatePivot, -place);
    return true;
}

bool DAG_transform_set_scale_pivot(DagTransform& t, const Point& pivot) {
    // Goes back through the scale as well, so this fails for a node that is pressed flat.
    const auto toOwn = DAG_transform_to_matrix(t).inverse();
    if (!toOwn) return false;
    const Vector place(pivot * *toOwn);
    const Vector fromPivot = place + Vector(t.negScalePivot);
    // Scaled but not turned, as scalePivotPlusTranslation acts between the two. With scale 2, no
    // turn and a pivot at x = 6, place is 3 and moved is 6. Then x = 4 goes to 1, 2 and 8, as it
    // did before.
    const Vector moved(fromPivot[0] * t.scale[0], fromPivot[1] * t.scale[1], fromPivot[2] * t.scale[2]);
    store(t.scalePivotPlusTranslation, Vector(t.scalePivotPlusTranslation) + moved);
    store(t.negScalePivot, -place);
    return true;
}
