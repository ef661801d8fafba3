// How long the random tests of this folder run: seconds as they stand, minutes with MEETING_ROUNDS=100.
#pragma once
#include <cstdlib>

inline int rounds(int usual) {
    const char* factor = std::getenv("MEETING_ROUNDS");
    return factor ? static_cast<int>(usual * std::atof(factor)) : usual;
}
