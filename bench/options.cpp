// Reading an option by name, beside a plain look-up in a hash map of as many texts.
#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>

#include "options/global.h"

namespace {

// Stores the same ten thousand doubles under the same scattered names in both benchmarks, then
// times one look-up per iteration. The names are built before the timed loop, so that no string is
// made inside it, and the sum of what was read goes to DoNotOptimize, or the look-ups could be
// dropped as unused.
constexpr int kOptions = 10000;

std::string nameOf(int i) {
    // 7919 and 10000 share no factor, so no name comes twice: the numbers run 0, 7919, 5838 and so
    // on.
    return "mo_option_" + std::to_string(i * 7919 % kOptions);
}

void readOption(benchmark::State& state) {
    for (int i = 0; i < kOptions; ++i) tuiSetDouble(nullptr, nameOf(i).c_str(), i);
    std::vector<std::string> names;
    for (int i = 0; i < kOptions; ++i) names.push_back(nameOf(i));
    int i = 0;
    double value = 0, sum = 0;
    for (auto _ : state) {
        tuiGetDouble(nullptr, names[i].c_str(), &value);
        sum += value;
        i = (i + 1) % kOptions;
    }
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(readOption)->Name("read an option by name");

void plainMap(benchmark::State& state) {
    std::unordered_map<std::string, double> map;
    for (int i = 0; i < kOptions; ++i) map[nameOf(i)] = i;
    std::vector<std::string> names;
    for (int i = 0; i < kOptions; ++i) names.push_back(nameOf(i));
    int i = 0;
    double sum = 0;
    for (auto _ : state) {
        // No test against end(): the names looked up are the ones inserted above.
        sum += map.find(names[i])->second;
        i = (i + 1) % kOptions;
    }
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(plainMap)->Name("read an option by name | std::unordered_map");

}  // namespace
