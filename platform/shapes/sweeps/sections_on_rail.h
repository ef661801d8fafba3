// The surface through sections, on the knots of their rail. Others call sections.h.
#pragma once
#include "shapes/sweeps/sections.h"

SectionFit fitOnRail(const Sections& sections, double tolerance, int mostSpans);
