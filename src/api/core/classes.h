// For the tables that deal with every wrapper class, those included that the library doesn't have yet: until its header
// is there, a class is declared by name alone, and no object is of it.
#pragma once
#include "vorel_classes.h"  // every header of include/vorel/, collected by the build

template <class Class>
concept Complete = requires {
    sizeof(Class);
};
