// What can be picked, put in selection sets and held by clusters, told apart by a number. Things that a node holds as a
// whole go by the node's type.
#pragma once
#include <cstdint>

enum ItemKind : int32_t {
    ITEM_NONE = 0,
    ITEM_NODE = 1,
    ITEM_LIGHT = 5,
    ITEM_CAMERA = 6,
    ITEM_SHADER_ENTRY = 29,      ///< a shader, texture or environment
    ITEM_CURVE_EDIT_POINT = 67,  ///< by its control node, as vertices are
    ITEM_SURFACE_EDIT_POINT = 68,
    ITEM_CURVE_CV = 69,
    ITEM_SURFACE_CV = 70,
    ITEM_CURVE_PART = 71,
    ITEM_DISPLAYABLE = 72,
    ITEM_CURVE_ON_SURFACE = 81,
    ITEM_CURVE_ON_SURFACE_CV = 82,
    ITEM_WIRE = 83,  ///< a line of what is drawn of a surface
    ITEM_TRIM_EDGE = 84,
    ITEM_KEY_POINT = 85,
    ITEM_WINDOW = 87,
    ITEM_UNIVERSE = 88,
    ITEM_IMAGE_PLANE = 89,
    ITEM_POLYGON = 90,
    ITEM_MESH_VERTEX = 91,
    ITEM_BLEND_CURVE = 98,
    ITEM_CROSS_SECTION = 103,
    ITEM_SUBDIV_VERTEX = 104,  ///< these three by their number, counted from 1
    ITEM_SUBDIV_EDGE = 105,
    ITEM_SUBDIV_FACE = 106,

    // Isoparametric curves: one of these bits, with the curve's number in the bits below. The first two are told by one
    // control node, the others by the first of a row of them.
    ITEM_ISO_U_AT_CV = 0x4000000,
    ITEM_ISO_V_AT_CV = 0x8000000,
    ITEM_ISO_ALONG_U = 0x10000000,
    ITEM_ISO_ALONG_V = 0x20000000,
    ITEM_ISO_KINDS = 0x3C000000,
};
