// Tells libFuzzer where the code goes. Its own functions for this want clang's calls: this one, which comes first, takes
// the place of one that only complains.
#include <cstdint>

namespace {

constexpr uintptr_t kCounters = 1 << 16;
[[gnu::section("__libfuzzer_extra_counters")]] uint8_t counters[kCounters];

}  // namespace

extern "C" {

/// GCC calls it wherever the way could have branched.
void __sanitizer_cov_trace_pc() {
    const auto place = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
    uint8_t& counter = counters[(place * 0x9E3779B97F4A7C15U) >> 48];
    if (counter != UINT8_MAX) ++counter;
}
void __sanitizer_cov_trace_cmpf(float, float) {}
void __sanitizer_cov_trace_cmpd(double, double) {}

}  // extern "C"
