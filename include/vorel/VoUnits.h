// The units that the user works in. Lengths of the model are always centimetres, and angles degrees unless an operation
// says otherwise.
#pragma once
#include "vorel/export.h"

class VOREL_API VoUnits {
 public:
    enum LinearUnit { kMiles, kYards, kFeet, kInches, kKilometers, kMeters, kCentimeters, kMillimeters };
    enum AngularUnit { kRadians, kDegrees, kMinutes, kSeconds };
    /// Where a unit is used: in general, for smaller values beside it, and for positions.
    enum Type { kMain, kSub, kPosition };

    static double linearInCM(LinearUnit unit);
    static double angularInDegrees(AngularUnit unit);

    static LinearUnit linearUnits(Type type);
    static AngularUnit angularUnits(Type type);
    /// What displayed values are multiplied with beyond their unit: 1 unless the user has set a scale.
    static double linearScale(Type type);
    static double angularScale(Type type);

    /// Texts aren't parsed: the answer is always 1, and `end` stays as it is.
    static int parseStringLinear(const char* text, char*& end, const char* unit);
    static int parseStringAngular(const char* text, char*& end, const char* unit);
    static int parseStringNoUnits(const char* text, char*& end, const char* unit);
};
