// The units of lengths in files of other programs. Programs have these functions, too.
#pragma once
#include "vorel/dataTransfer.h"

double DT_unitLength(int unit);  ///< in centimetres
