/*
 * Provides a small command that makes a curve out of others and counts its runs. newPush() fills
 * in the inputs and installs it; run() then takes the curve from made() and hands it to show().
 * The inputs are copied before they are transformed or pushed, so their nodes keep their shapes.
 */
#include "kinds.h"

#include "geometry/transforms.h"
#include "scene/flags.h"
#include "scene/places/instance.h"

namespace commands_test {

namespace {

const CommandRow row(Push::kNumber, "Push", kPlainCommand, makeCommand<Push>);

ZqOwned<zq_spline> inWorld(Dag_node* node) {
    ZqOwned<zq_spline> copy(zq_copy(DAG_get_zq_spline(node)));
    if (!copy) return nullptr;
    double matrix[4][4];
    DagNodeInstance(node).worldMatrixArray(matrix);
    MO_transform_zq_spline(matrix, copy.get());
    return copy;
}

}  // namespace

ZqOwned<zq_spline> Push::made() const {
    ZqOwned<zq_spline> curve = inWorld(this->curve);
    for (Dag_node* other : others) {
        const ZqOwned<zq_spline> pusher = inWorld(other);
        for (int i = 0; curve && pusher && i < curve->cvCount(); ++i)
            for (int axis = 0; axis < 3; ++axis) curve->cv(i)[axis] += factor * pusher->cv(0)[axis];
    }
    if (!curve) return nullptr;
    double matrix[4][4];
    toResult.get(matrix);
    MO_transform_zq_spline(matrix, curve.get());
    return curve;
}

int Push::run() {
    ++runs;
    if (failure) return failure;
    // Cleared before the call, so the action isn't repeated by a run that it starts itself.
    if (const auto act = std::exchange(atWork, nullptr)) act(*this);
    // made() reads toResult: reset here, it doesn't carry the matrix of an earlier run into this
    // curve.
    toResult = {};
    ZqOwned<zq_spline> curve = made();
    if (result && !DAG_is_deleted(result)) toResult = DagNodeInstance(result).inverseWorldMatrix();
    return show(result, curve.release()) ? 0 : 1;
}

Push& newPush(Dag_node* curve, std::vector<Dag_node*> others) {
    MO_Command* command = MO_cmd_allocate(Push::kNumber);
    auto& push = static_cast<Push&>(*command->object);
    push.curve = curve;
    push.others.assign(others.begin(), others.end());
    MO_cmd_install(command);
    return push;
}

}  // namespace commands_test
