// The units of lengths in files of other programs, by the numbers that translators give them: 1 microns, 2 millimetres,
// 3 centimetres, 4 metres, 5 kilometres, 6 microinches, 7 mils, 8 inches, 9 feet, 10 miles. Others count as inches.
#pragma once

/// A length in a file's unit as one of the model, which is kept in centimetres, and back. Numbers are taken for the short
/// decimal ones that they were.
double DT_getRetrieveScaleFactor(int unit, float value);
double DT_getStoreScaleFactor(int unit, float value);
double DT_unitLength(int unit);  ///< in centimetres
/// "Meters" or "M".
const char* DT_getUnitsName(int unit, bool longName);
