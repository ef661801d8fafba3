#include "commands/registry.h"

#include <array>
#include <cstdio>
#include <cstdlib>

#include "commands/numbers.h"

namespace {

constexpr int kNumbers = 128;

std::array<const CommandRow*, kNumbers>& rows() {
    static constinit std::array<const CommandRow*, kNumbers> all{};
    return all;
}

const char* nameOf(int number) {
    for (const CommandName& known : kCommandNames)
        if (known.number == number) return known.name;
    std::fprintf(stderr, "No command has the number %d.\n", number);
    std::abort();
}

}  // namespace

CommandRow::CommandRow(int n, uint32_t t, Maker m) : CommandRow(n, nameOf(n), t, m) {}

CommandRow::CommandRow(int n, const char* text, uint32_t t, Maker m)
    : number(n), name(text), traits(t), make(m) {
    if (n > 0 && n < kNumbers && !rows()[n]) {
        rows()[n] = this;
        return;
    }
    std::fprintf(stderr, "The number %d of the command '%s' is taken or out of range.\n", n, text);
    std::abort();
}

const CommandRow* MO_cmd_row(int number) {
    return number > 0 && number < kNumbers ? rows()[number] : nullptr;
}
