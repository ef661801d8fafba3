// What is known of an object beside its shape, for whoever draws or renders it. Its surface, mesh or polyset owns it.
#pragma once
#include <cstdint>

struct AR_ObjectInfo {
    int32_t turned = 0;  ///< the outer side is the one that the normals lead away from
};

AR_ObjectInfo* IR_newRenderInfo();
AR_ObjectInfo* IR_copyRenderInfo(const AR_ObjectInfo* info);
void IR_deleteRenderInfo(AR_ObjectInfo* info);
