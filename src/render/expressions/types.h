// The types of value that the scene description knows, by the numbers that files and reports use.
#pragma once
#include <cstdint>

enum AR_ExpType : int32_t {
    AR_EXP_TYPE_SCALAR = 701,
    AR_EXP_TYPE_TRIPLE = 702,
    AR_EXP_TYPE_CV = 703,
    AR_EXP_TYPE_TRIM_CV = 704,
    AR_EXP_TYPE_PARAM_CV = 705,
    AR_EXP_TYPE_FILENAME = 706,
    AR_EXP_TYPE_TRANSFORM = 707,
    AR_EXP_TYPE_LIGHT = 708,
    AR_EXP_TYPE_PATCH = 709,
    AR_EXP_TYPE_FACE = 710,
    AR_EXP_TYPE_CAMERA = 711,
    AR_EXP_TYPE_SHADER = 712,
    AR_EXP_TYPE_TEXTURE = 713,
    AR_EXP_TYPE_ARRAY = 714,
    AR_EXP_TYPE_CV_CURVE = 715,
    AR_EXP_TYPE_TRIM_CV_CURVE = 716,
    AR_EXP_TYPE_PARAM_CV_CURVE = 717,
    AR_EXP_TYPE_BOUNDARY_CURVE = 718,
    AR_EXP_TYPE_SHARED_EDGE = 720,
    AR_EXP_TYPE_TRIM_FACE_CURVE = 722,
    AR_EXP_TYPE_TRIM_CURVE_POINT = 723,
    AR_EXP_TYPE_TRIM_REGION_LIST = 729,
    AR_EXP_TYPE_POLYSET = 739,
    AR_EXP_TYPE_COLOR = 748,
};

/// "SCALAR", "TRIPLE" ...; "UNKNOWN" for a number without a name.
const char* AR_data_type_name(int32_t type);
