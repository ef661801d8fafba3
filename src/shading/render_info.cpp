#include "shading/render_info.h"

#include "scene/upper_rooms.h"

AR_ObjectInfo* IR_newRenderInfo() {
    return new AR_ObjectInfo;
}
AR_ObjectInfo* IR_copyRenderInfo(const AR_ObjectInfo* info) {
    return info ? new AR_ObjectInfo(*info) : nullptr;
}
void IR_deleteRenderInfo(AR_ObjectInfo* info) {
    delete info;
}

[[maybe_unused]] static const bool isKnown = [] {
    DAG_upperRooms.newRenderInfo = [](Dag_node*) { return IR_newRenderInfo(); };
    DAG_upperRooms.copyRenderInfo = IR_copyRenderInfo;
    DAG_upperRooms.freeRenderInfo = IR_deleteRenderInfo;
    DAG_upperRooms.orientationIn = [](AR_ObjectInfo* info) { return &info->turned; };
    return true;
}();
