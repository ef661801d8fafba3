#include "render/expressions/types.h"

const char* AR_data_type_name(int32_t type) {
    switch (type) {
        case AR_EXP_TYPE_SCALAR:
            return "SCALAR";
        case AR_EXP_TYPE_TRIPLE:
            return "TRIPLE";
        case AR_EXP_TYPE_CV:
            return "CV";
        case AR_EXP_TYPE_TRIM_CV:
        case AR_EXP_TYPE_TRIM_CURVE_POINT:
            return "TRIM_CV";
        case AR_EXP_TYPE_PARAM_CV:
            return "PARAM_CV";
        case AR_EXP_TYPE_FILENAME:
            return "FILENAME";
        case AR_EXP_TYPE_TRANSFORM:
            return "TRANSFORM";
        case AR_EXP_TYPE_LIGHT:
            return "LIGHT";
        case AR_EXP_TYPE_PATCH:
            return "PATCH";
        case AR_EXP_TYPE_FACE:
            return "FACE";
        case AR_EXP_TYPE_CAMERA:
            return "CAMERA";
        case AR_EXP_TYPE_SHADER:
            return "SHADER";
        case AR_EXP_TYPE_TEXTURE:
            return "TEXTURE";
        case AR_EXP_TYPE_ARRAY:
            return "ARRAY";
        case AR_EXP_TYPE_CV_CURVE:
            return "CV_CURVE";
        case AR_EXP_TYPE_TRIM_CV_CURVE:
            return "TRIM_CV_CURVE";
        case AR_EXP_TYPE_PARAM_CV_CURVE:
            return "PARAM_CV_CURVE";
        case AR_EXP_TYPE_BOUNDARY_CURVE:
            return "BOUNDARY_CURVE";
        case AR_EXP_TYPE_SHARED_EDGE:
            return "SHARED_EDGE";
        case AR_EXP_TYPE_TRIM_FACE_CURVE:
            return "TRIM_FACE_CURVE";
        case AR_EXP_TYPE_TRIM_REGION_LIST:
            return "TRIM_REGION_LIST";
        case AR_EXP_TYPE_POLYSET:
            return "POLYSET";
        default:
            return "UNKNOWN";
    }
}
