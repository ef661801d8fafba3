// Fillets, blends and walls with the degrees and spans that users ask for.
#pragma once
#include "nurbs/build.h"
#include "shapes/joints/joints.h"

struct SheetForm {
    int degreeAcross = 0, degreeAlong = 0;  ///< in u and in v; 0 for those that it has
    int spansAlong = 0;  ///< exactly so many, however near it comes with them; 0 for as few as it takes
};

struct SheetInForm {
    ZqOwned<zq_surface> surface;  ///< the sheet as it was where that takes more spans
    bool isAsAsked = true;
    double deviation = 0;  ///< from the sheet, at most
};
/// Over the same parameters. Weights that change along it only let degrees be raised.
SheetInForm MS_sheet_in_form(ZqOwned<zq_surface> sheet, const SheetForm& form,
                             const JointDeviation& tolerances, int mostSpans);
