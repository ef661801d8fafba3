// Progress by bytes, reported in steps that a progress bar can show.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "packets/streams.h"

namespace io_detail {

struct Passing {
    void add(uint64_t bytes) {
        waiting += bytes;
        if (waiting >= 64 * 1024) report();
    }
    void report() {
        while (waiting && function) {
            const uint64_t step = std::min<uint64_t>(waiting, std::numeric_limits<int>::max());
            waiting -= step;
            function(static_cast<int>(step));
        }
    }

    ioProgressFunction function;
    uint64_t waiting = 0;
};

}  // namespace io_detail
