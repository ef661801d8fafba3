// The units that the user works in. The model itself is kept in centimetres and degrees.
#pragma once

// Units go by their index, in the order of their labels: linear cm, ft, in, km, m, mi, mm, yd; angular deg, min, rad, sec.
// Each kind has three places where a unit is chosen: 0 for the main unit, 1 for the smaller one beside it, 2 for positions.

double UNITS_linear_factor(int unit);   ///< centimetres
double UNITS_angular_factor(int unit);  ///< degrees

/// "cm" and "deg" for indices that are none.
const char* UNITS_linear_label(int unit);
const char* UNITS_angular_label(int unit);

int UNITS_linear_unit_index(int place);
int UNITS_angular_unit_index(int place);

/// An extra factor of the place, which counts while the override is on.
double UNITS_linear_scale(int place);
double UNITS_angular_scale(int place);
double UNITS_neutral_scale(int place);
bool UNITS_linear_override();
bool UNITS_angular_override();

/// The user's main unit: of lengths (kind 0) or angles (kind 1). Empty for other kinds, and while the override is on.
const char* UNITS_main_label(int kind);

/// From centimetres (kind 0) or degrees (kind 1) to the user's main unit, and back. Other kinds leave the value as it is.
void UNITS_to_display(int kind, double* value);
void UNITS_from_display(int kind, double* value);
// Whole numbers lose what is behind the point.
void UNITS_to_display(int kind, int* value);
void UNITS_from_display(int kind, int* value);
void UNITS_triple_to_display(int kind, double (&values)[3]);
void UNITS_triple_from_display(int kind, double (&values)[3]);

/// Everything that the user has chosen for one kind, as files carry it.
struct UNITS_Choice {
    int units[3];  ///< indices, by place
    double scales[3] = {1, 1, 1};
    bool scaled = false;  ///< the override
};
const UNITS_Choice& UNITS_linear_choice();
const UNITS_Choice& UNITS_angular_choice();
/// Every index of both is a unit's.
bool UNITS_exist(const UNITS_Choice& linear, const UNITS_Choice& angular);
/// Indices that are none count as the first unit. Scales have to be above 0.0001; others become 1.
void UNITS_choose(const UNITS_Choice& linear, const UNITS_Choice& angular);
