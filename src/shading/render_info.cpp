#include "shading/render_info.h"

AR_ObjectInfo* IR_newRenderInfo() {
    return new AR_ObjectInfo;
}
AR_ObjectInfo* IR_copyRenderInfo(const AR_ObjectInfo* info) {
    return info ? new AR_ObjectInfo(*info) : nullptr;
}
void IR_deleteRenderInfo(AR_ObjectInfo* info) {
    delete info;
}
