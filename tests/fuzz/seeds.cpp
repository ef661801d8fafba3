#include "seeds.h"

#include <filesystem>

/// Before a run, with its arguments. The first folder among them is where it learns.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    for (int i = 1; i < *count; ++i) {
        const std::string folder = (*arguments)[i];
        if (!std::filesystem::is_directory(folder) || !std::filesystem::is_empty(folder)) continue;
        writeSeeds(folder);
        break;
    }
    return 0;
}
