// What a set of construction presets holds: units, tolerances, and how geometry and texts are made. An editor shows
// the fields in this order.
#pragma once

// Describes the record of a construction preset as a table of labels, kinds and byte positions, so
// that code can go through the values without knowing the record's members. The kind tells how the
// bytes at a position are to be read, the class how the value is shown. The text takes up to 32
// bytes at the start, and after it a value begins every 4 bytes, from 32 to 168.
enum ConstructionFieldKind {
    CONSTRUCTION_TEXT,
    CONSTRUCTION_INTEGER,
    CONSTRUCTION_NUMBER,
    CONSTRUCTION_SWITCH,
    // For a row that keeps its place in the order but has no value of its own.
    CONSTRUCTION_IGNORED
};

/// How a value is shown: as it is, in the user's units, or by name.
enum ConstructionFieldClass {
    CONSTRUCTION_PLAIN,
    CONSTRUCTION_LENGTH,
    CONSTRUCTION_ANGLE,
    // The stored integer stands for a unit and is shown by its name.
    CONSTRUCTION_UNIT,
    // Stored as a switch, but shown by name.
    CONSTRUCTION_SURFACE_TYPE
};

struct ConstructionField {
    const char* label;
    ConstructionFieldKind kind;
    // Must agree with the record's layout: if a value moves there, this number has to follow.
    int position;  ///< of the value in the record, in bytes
    // Rows that leave it out are shown as they are.
    ConstructionFieldClass shownAs = CONSTRUCTION_PLAIN;
};

// Rows stand in the order of display, not of position: the topology fields at 116 to 124 come
// last, although they lie between Continuity Curvature at 112 and Trim Curve Fit at 128. Position
// 124 occurs twice, as the ignored row and as Topology Curvature, so code that reads or writes
// values has to pass over the ignored kind, or it would treat the same bytes twice.
inline constexpr ConstructionField constructionPresetFields[] = {
    {"Vendor/Presets Name", CONSTRUCTION_TEXT, 0},
    {"Linear Units - Scale Factor", CONSTRUCTION_SWITCH, 32},
    {"Linear Units - Main Units", CONSTRUCTION_INTEGER, 36, CONSTRUCTION_UNIT},
    {"Linear Units - Main Units Scale Factor", CONSTRUCTION_NUMBER, 40},
    {"Linear Units - Sub Units", CONSTRUCTION_INTEGER, 44, CONSTRUCTION_UNIT},
    {"Linear Units - Sub Units Scale Factor", CONSTRUCTION_NUMBER, 48},
    {"Linear Units - Pos Units", CONSTRUCTION_INTEGER, 52, CONSTRUCTION_UNIT},
    {"Linear Units - Pos Units Scale Factor", CONSTRUCTION_NUMBER, 56},
    {"Linear Units - Reset Grids", CONSTRUCTION_SWITCH, 60},
    {"Angular Units - Scale Factor", CONSTRUCTION_SWITCH, 64},
    {"Angular Units - Main Units", CONSTRUCTION_INTEGER, 68, CONSTRUCTION_UNIT},
    {"Angular Units - Main Units Scale Factor", CONSTRUCTION_NUMBER, 72},
    {"Angular Units - Sub Units", CONSTRUCTION_INTEGER, 76, CONSTRUCTION_UNIT},
    {"Angular Units - Sub Units Scale Factor", CONSTRUCTION_NUMBER, 80},
    {"Angular Units - Pos Units", CONSTRUCTION_INTEGER, 84, CONSTRUCTION_UNIT},
    {"Angular Units - Pos Units Scale Factor", CONSTRUCTION_NUMBER, 88},
    {"Curve Fit Distance Tolerance", CONSTRUCTION_NUMBER, 92, CONSTRUCTION_LENGTH},
    {"Curve Fit Checkpoints", CONSTRUCTION_INTEGER, 96},
    {"Max Surf Spans", CONSTRUCTION_INTEGER, 100},
    {"Continuity Maximum Gap Distance", CONSTRUCTION_NUMBER, 104, CONSTRUCTION_LENGTH},
    {"Continuity Angle", CONSTRUCTION_NUMBER, 108, CONSTRUCTION_ANGLE},
    {"Continuity Curvature", CONSTRUCTION_NUMBER, 112},
    {"Trim Curve Fit", CONSTRUCTION_NUMBER, 128, CONSTRUCTION_LENGTH},
    {"Curve on Surface Max Gap Between Curves", CONSTRUCTION_NUMBER, 132, CONSTRUCTION_LENGTH},
    {"Polyset Vertex Tolerance", CONSTRUCTION_NUMBER, 136, CONSTRUCTION_LENGTH},
    {"Create Surface Type", CONSTRUCTION_SWITCH, 140, CONSTRUCTION_SURFACE_TYPE},
    {"Rational Primitives", CONSTRUCTION_SWITCH, 144},
    {"Rational Fillets/Rounds", CONSTRUCTION_SWITCH, 148},
    {"Rational Curves/Surfaces", CONSTRUCTION_SWITCH, 152},
    {"Default Modeling Font Size", CONSTRUCTION_INTEGER, 156},
    {"Scaled Text Display", CONSTRUCTION_SWITCH, 160},
    {"Text Scale Factor Defined", CONSTRUCTION_SWITCH, 164},
    {"Text Scale Factor", CONSTRUCTION_NUMBER, 168},
    {"Topology Distance", CONSTRUCTION_NUMBER, 116, CONSTRUCTION_LENGTH},
    {"Topology Tangent Angle", CONSTRUCTION_NUMBER, 120, CONSTRUCTION_ANGLE},
    {"Dummy #1 - ignored", CONSTRUCTION_IGNORED, 124},  // older presets have it where the curvature is now
    {"Topology Curvature", CONSTRUCTION_NUMBER, 124},
};
