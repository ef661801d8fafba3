// A send to a number of handlers, beside a plain loop over std::function.
#include "base/signals.h"

#include <benchmark/benchmark.h>

#include <functional>
#include <vector>

namespace {

// Times handing a number to handlers that add it to a sum, once through a signal and once through
// a vector of std::function. Both sides take 1, 10 and 100 handlers with the same body. The sum
// goes to DoNotOptimize after the loop, which keeps the additions from being dropped.
void signalSend(benchmark::State& state) {
    qxRTB::Signal<int> signal;
    qxRTB::SignalClient client;
    int sum = 0;
    for (int i = 0; i < state.range(0); ++i) signal.connect(&client, [&sum](int value) { sum += value; });
    for (auto _ : state) signal.send(1);
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(signalSend)->Name("signal")->Arg(1)->Arg(10)->Arg(100);

void plainLoop(benchmark::State& state) {
    int sum = 0;
    std::vector<std::function<void(int)>> handlers;
    for (int i = 0; i < state.range(0); ++i) handlers.push_back([&sum](int value) { sum += value; });
    for (auto _ : state)
        for (const auto& handler : handlers) handler(1);
    benchmark::DoNotOptimize(sum);
}
BENCHMARK(plainLoop)->Name("signal | loop of std::function")->Arg(1)->Arg(10)->Arg(100);

}  // namespace
