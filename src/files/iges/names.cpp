/*
 * Looks up the names that reports print for entities, things and reasons. The two enumerations
 * index their tables directly, while a type and form are searched for in kEntities from the top,
 * with ranges of type numbers to fall back on. Each nameOf answers with a string literal, so
 * callers neither free it nor get null for the values that the enumerations declare. The tables
 * and the enumerations in the header have to change together.
 */
#include "files/iges/names.h"

namespace iges {

namespace {

/// An entity's type, and where they matter its forms. The first row that fits counts.
struct EntityName {
    // Takes forms from 0 up, so it serves as the row for the rest of a type. A negative form fits
    // no row at all.
    constexpr EntityName(int t, const char* n) : type(t), firstForm(0), lastForm(kAnyForm), name(n) {}
    // One form alone, as a range that begins and ends with it: 1 for the ellipse fits form 1 and
    // no other.
    constexpr EntityName(int t, const char* n, int first) : EntityName(t, n, first, first) {}
    constexpr EntityName(int t, const char* n, int first, int last)
        : type(t), firstForm(first), lastForm(last), name(n) {}

    // Larger than the forms in the table, the highest of which is 6000; a form above it would miss
    // the general rows.
    static constexpr int kAnyForm = 1 << 30;
    int type, firstForm, lastForm;
    const char* name;
};
// Rows for single forms have to stand before the general row of their type, or they would never be
// reached. Type 106 with form 21 passes four rows and stops at Centerline; form 5 fits none of the
// special ones and ends at Copious Data.
constexpr EntityName kEntities[] = {
    {100, "Circular Arc"},
    {102, "Composite Curve"},
    {104, "Ellipse", 1},
    {104, "Hyperbola", 2},
    {104, "Parabola", 3},
    {104, "Conic Arc"},
    {106, "2D Copious", 1},
    {106, "3D Copious", 2},
    {106, "2D Polyline", 11},
    {106, "3D Polyline", 12},
    {106, "Centerline", 20, 21},
    {106, "Section", 31, 38},
    {106, "Witness Line", 40},
    {106, "Closed Area", 63},
    {106, "Copious Data"},
    {108, "Plane"},
    {110, "Line"},
    {112, "Parametric Spline Curve"},
    {114, "Parametric Spline Surface"},
    {116, "Point"},
    {118, "Ruled Surface"},
    {120, "Surface of Revolution"},
    {122, "Tabulated Cylinder"},
    {123, "Direction"},
    {124, "Transform", 6000},
    {124, "Transformation Matrix"},
    {125, "Flash"},
    {126, "Rational B-Spline Curve"},
    {128, "Rational B-Spline Surface"},
    {130, "Offset Curve"},
    {132, "Connect Point"},
    {134, "Node"},
    {136, "Finite Element"},
    {138, "Nodal Displ. & Rotation"},
    {140, "Offset Surface"},
    {141, "Boundary"},
    {142, "Curve on Parametric Surface"},
    {143, "Bounded Surface"},
    {144, "Trimmed Parametric Surface"},
    {146, "Nodal Results"},
    {148, "Element Results"},
    {150, "Block"},
    {152, "Right Angular Wedge"},
    {154, "Right Circular Cylinder"},
    {156, "Right Circular Cone Frustum"},
    {158, "Sphere"},
    {160, "Torus"},
    {162, "Solid of Revolution"},
    {164, "Solid of Linear Extrusion"},
    {168, "Ellipsoid"},
    {180, "Boolean Tree"},
    {182, "Selected Component"},
    {184, "Solid Assembly"},
    {186, "Manifold Solid B-Rep Object"},
    {190, "Plane Surface"},
    {192, "Right Circ. Cylind. Surface"},
    {194, "Right Circ. Conical Surface"},
    {196, "Spherical Surface"},
    {198, "Toroidal Surface"},
    {202, "Angular Dimension"},
    {204, "Curve Dimension"},
    {206, "Diameter Dimension"},
    {208, "Flag Note"},
    {210, "General Label"},
    {212, "General Note"},
    {213, "New General Note"},
    {214, "Leader (Arrow)"},
    {216, "Linear Dimension"},
    {218, "Ordinate Dimension"},
    {220, "Point Dimension"},
    {222, "Radius Dimension"},
    {228, "General Symbol"},
    {230, "Sectioned Area"},
    {302, "Associativity Definition"},
    {304, "Line Font Definition"},
    {306, "MACRO Definition"},
    {308, "Subfigure Definition"},
    {310, "Text Font Definition"},
    {312, "Text Display Template"},
    {314, "Color Definition"},
    {316, "Units Data"},
    {320, "Network Subfigure Def."},
    {322, "Attribute Table Definition"},
    {402, "Group", 1},
    {402, "External Log. Ref. File Ind.", 2},
    {402, "Views Visible", 3},
    {402, "Views Visible, Color, Line", 4},
    {402, "Entity Label Display", 5},
    {402, "Group Without Back Pointers", 7},
    {402, "Single Parent Associativity", 9},
    {402, "External Ref. File Index", 12},
    {402, "Dimensioned Geometry Assoc.", 13},
    {402, "Group With Back Pointers", 14},
    {402, "Ordered Grp Without Back Ptr", 15},
    {402, "Planar Associativity", 16},
    {402, "Flow", 18},
    {402, "Associativity Instance"},
    {404, "Drawing"},
    {406, "Definition Levels", 1},
    {406, "Region Restriction", 2},
    {406, "Level Definition", 3},
    {406, "Line Widening", 5},
    {406, "Drilled Hole", 6},
    {406, "Reference Designator", 7},
    {406, "Pin Number", 8},
    {406, "Part Number", 9},
    {406, "Hierarchy", 10},
    {406, "Tabular Data", 11},
    {406, "External Reference File List", 12},
    {406, "Nominal Size", 13},
    {406, "Flow Line Specification", 14},
    {406, "Name", 15},
    {406, "Drawing Size", 16},
    {406, "Drawing Units", 17},
    {406, "Intercharacter Spacing", 18},
    {406, "Property"},
    {408, "Singular Subfigure Instance"},
    {410, "View"},
    {412, "Rect-Array Subfig. Instance"},
    {414, "Circ-Array Subfig. Instance"},
    {416, "External Reference"},
    {418, "Nodal Load/Constraint"},
    {420, "Network Subfigure Instance"},
    {422, "Attribute Table Instance"},
    {430, "Solid Instance"},
    {502, "Vertex"},
    {504, "Edge"},
    {508, "Loop"},
    {510, "Face"},
    {514, "Shell"},
};

/// In the order of their enumeration.
constexpr const char* kThings[] = {
    "Cluster",
    "Light",
    "Camera",
    "Construction Point",
    "Scan Data",
    "Motion Path",
    "Global Attribute Data",
    "Layer",
    "Instance",
    "Shell",
    "Polyset",
    "Set",
    "Composite Curve",
    "Surface of Revolution",
    "Plane",
    "Conic Arc",
    "Circular Arc",
    "Target Surface",
    "Line",
    "Group",
    "Face",
    "Polyline",
    "Control Vertex",
    "Trimmed Surface",
    "B-Spline Surface",
    "B-Spline Curve",
};

// One for each value of Missing, in its order. The empty first text belongs to Missing::No, so
// nothing missing prints as nothing.
constexpr const char* kReasons[] = {
    "",
    "Entity not processed",
    "Degree not supported",
    "Wrong iflag for form",
    "Iflag not supported",
    "Form not supported",
    "Entity not supported",
    "Only Layers exported",
    "Only Sets exported",
    "See error message list",
};

}  // namespace

const char* nameOf(Missing reason) {
    // The value is the index, so a reason added to Missing needs its text at the same place in
    // kReasons.
    return kReasons[static_cast<int>(reason)];
}

const char* nameOf(int type, int form) {
    for (const EntityName& row : kEntities)
        if (row.type == type && form >= row.firstForm && form <= row.lastForm) return row.name;
    // Reached only by types without a row that fits. Here the form no longer matters: 600 with
    // form 7 is a macro instance.
    if (type >= 600 && type <= 699) return "MACRO Instance";
    // Both ends count: 10000 and 99999 are user defined, while 9999 and 516 are unknown.
    return type >= 10000 && type <= 99999 ? "User Defined Entity" : "Unknown Entity Type";
}

const char* nameOf(Thing thing) {
    // None is the last value, one past the end of kThings, so it has to be caught before the table
    // is read.
    return thing == Thing::None ? "Null" : kThings[static_cast<int>(thing)];
}

}  // namespace iges
