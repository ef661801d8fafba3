// The pieces of STL files: the header of binary ones, and the facet, which both forms have. Programs know them, too.
#pragma once
#include "vorel/stlRecords.h"
