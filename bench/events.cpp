// A send to ten handlers, and the loop over ten function pointers that it replaces.
#include <benchmark/benchmark.h>

#include <array>
#include <utility>

#include "events/events.h"

namespace {

// Times one event sent to ten connected handlers, the same event with none of them connected, and
// the ten functions called straight from an array. All the handlers add to one shared counter, so
// a call leaves a trace. The handlers are connected before the timed loop and disconnected after
// it, so that they don't linger into the next benchmark.
int64_t calls = 0;

// The parameter is unused in the body; it only yields ten separate instantiations to point at.
template <int>
void handle(int, Dag_node* node) {
    calls += node != nullptr;
}

template <int... I>
std::array<void (*)(int, Dag_node*), sizeof...(I)> makeHandlers(std::integer_sequence<int, I...>) {
    return {handle<I>...};
}
const auto kHandlers = makeHandlers(std::make_integer_sequence<int, 10>());

// The handlers only compare this with null, so the address of the counter will do as a node.
Dag_node* const node = reinterpret_cast<Dag_node*>(&calls);

void sendToTenHandlers(benchmark::State& state) {
    for (auto handler : kHandlers) MSG_connect_dag_deleted(handler);
    for (auto _ : state) MSG_send_dag_deleted(node);
    for (auto handler : kHandlers) MSG_disconnect_dag_deleted(handler);
}
BENCHMARK(sendToTenHandlers)->Name("event to ten handlers");

void sendToNobody(benchmark::State& state) {
    for (auto _ : state) MSG_send_dag_deleted(node);
}
BENCHMARK(sendToNobody)->Name("event to nobody");

void callTenFunctionPointers(benchmark::State& state) {
    auto handlers = kHandlers;
    for (auto _ : state) {
        // Makes the compiler take the pointers as possibly changed in each round, so that it can't
        // resolve the ten calls beforehand and inline them.
        benchmark::DoNotOptimize(handlers);
        for (auto handler : handlers) handler(MSG_code_dag_deleted, node);
    }
}
BENCHMARK(callTenFunctionPointers)->Name("event to ten handlers | plain calls");

}  // namespace
