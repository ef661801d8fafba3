#include "render/expressions/scalars.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <random>

#include "render/expressions/sdl_writer.h"
#include "render/expressions/symbols.h"

namespace {

using Arguments = std::span<const RR_ExpValue>;

enum class Settled : uint8_t { Never, ByZero, ByNo };

constexpr double kRadians = M_PI / 180;
constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

bool isTrue(float value) {
    return std::trunc(value) != 0;
}

/// Not C's: what is left above the next lower multiple of b, with the sign of a. Stored scenes were made by it.
double remainder(float a, float b) {
    if (a == 0 || b == 0) return a;
    return std::copysign(a - std::floor(a / b) * static_cast<double>(b), a);
}

/// The multiple of `step` from `start` on that lies before `value`, but not behind `end`.
double constrain(float start, float value, float step, float end) {
    if (step == 0) return start;
    const auto onGrid = [&](float x) { return std::trunc((x - start) / step) * step + start; };
    const float reached = onGrid(value);
    if (end > reached) return reached;
    return start > end ? start : onGrid(end);
}

/// Bessel functions walk through all orders up to theirs. Beyond some the values can't be told from 0 or infinity.
double bessel(double (*function)(int, double), float order, float x) {
    return std::abs(order) <= 10000 ? function(static_cast<int>(order), x) : kNone;
}

double easedShare(int way, double share) {
    switch (way) {
        case 2:
            return 1 - std::cos(share * M_PI / 2);
        case 3:
            return std::sin(share * M_PI / 2);
        case 4:
            return (1 - std::cos(share * M_PI)) / 2;
        case 5:
            return std::pow(share, 1.8547);
        case 6:
            return std::pow(share, 0.3);
        default:
            return share;
    }
}
constexpr const char* kWays[] = {"LINEAR", "IN", "OUT", "INOUT", "EXPIN", "EXPOUT"};
constexpr size_t kWayPlace = 2;

double ease(Arguments a) {
    const float start = a[3][0];
    const float end = a[4][0];
    const AR_Symbol* frame = AR_find_symbol("frame");
    if (!frame || start == end) return a[0][0];
    const float now = std::min(end, std::max(start, (*frame->numbers())[0]));
    const double share =
        easedShare(static_cast<int>(std::clamp(a[kWayPlace][0], 0.0F, 9.0F)), (now - start) / (end - start));
    return (1 - share) * a[0][0] + share * a[1][0];
}

std::minstd_rand& generator() {
    static std::minstd_rand instance;
    return instance;
}

double seed(float value) {
    generator().seed(static_cast<uint32_t>(std::clamp<double>(std::abs(value), 1, 2e9)));
    return value;
}

}  // namespace

struct AR_FunctionRow {
    int32_t code;
    const char* name;  ///< in texts; null for operators
    const char* opening;
    const char* between;
    size_t arity;
    Settled settled;
    double (*compute)(Arguments a);
};

namespace {

// Where the value isn't a finite number, the function has none.
#define OPERATOR(code, sign, settled, value)                                       \
    {                                                                              \
        code, nullptr, "( ", " " sign " ", 2, settled, [](Arguments v) -> double { \
            const float a = v[0][0], b = v[1][0];                                  \
            return value;                                                          \
        }                                                                          \
    }
#define FUNCTION1(code, name, value)                                                 \
    {                                                                                \
        code, name, name " ( ", ", ", 1, Settled::Never, [](Arguments v) -> double { \
            const double a = v[0][0];                                                \
            return value;                                                            \
        }                                                                            \
    }
#define FUNCTION2(code, name, settled, value)                                 \
    {                                                                         \
        code, name, name " ( ", ", ", 2, settled, [](Arguments v) -> double { \
            const float a = v[0][0], b = v[1][0];                             \
            return value;                                                     \
        }                                                                     \
    }

constexpr AR_FunctionRow kFunctions[] = {
    OPERATOR(AR_ADD, "+", Settled::Never, a + b),
    OPERATOR(AR_SUBTRACT, "-", Settled::Never, a - b),
    OPERATOR(AR_MULTIPLY, "*", Settled::ByZero, a* b),
    OPERATOR(AR_DIVIDE, "/", Settled::ByZero, std::abs(b) <= 1e-6 ? 0 : a / b),
    OPERATOR(AR_EQUAL, "==", Settled::Never, std::abs(a - b) < 0.001),
    OPERATOR(AR_UNEQUAL, "!=", Settled::Never, std::abs(a - b) > 0.001),
    OPERATOR(AR_LESS, "<", Settled::Never, a < b),
    OPERATOR(AR_LESS_OR_EQUAL, "<=", Settled::Never, a <= b),
    OPERATOR(AR_GREATER, ">", Settled::Never, a > b),
    OPERATOR(AR_GREATER_OR_EQUAL, ">=", Settled::Never, a >= b),
    OPERATOR(AR_AND, "&&", Settled::ByNo, isTrue(a) ? std::trunc(b) : 0),
    OPERATOR(AR_OR, "||", Settled::Never, isTrue(a) || isTrue(b)),
    {AR_NEGATE, nullptr, "-( ", "", 1, Settled::Never, [](Arguments v) -> double { return -v[0][0]; }},
    {AR_NOT, nullptr, "!( ", "", 1, Settled::Never, [](Arguments v) -> double { return !isTrue(v[0][0]); }},

    FUNCTION1(501, "sin", std::sin(a)),
    FUNCTION1(502, "cos", std::cos(a)),
    FUNCTION1(503, "tan", std::tan(a)),
    FUNCTION1(504, "acos", std::acos(a)),
    FUNCTION1(505, "atan", std::atan(a)),
    FUNCTION1(506, "asin", std::asin(a)),
    FUNCTION2(507, "atan2", Settled::Never, std::atan2(a, b)),
    FUNCTION1(508, "sqrt", std::sqrt(a)),
    FUNCTION1(510, "ceil", std::ceil(a)),
    FUNCTION1(511, "exp", std::exp(a)),
    FUNCTION1(512, "fabs", std::abs(a)),
    FUNCTION1(513, "floor", std::floor(a)),
    FUNCTION2(514, "hypot", Settled::Never, std::hypot(a, b)),
    FUNCTION1(515, "besselj0", j0(a)),
    FUNCTION1(516, "besselj1", j1(a)),
    FUNCTION2(517, "besseljn", Settled::Never, bessel(jn, a, b)),
    FUNCTION1(519, "log10", std::log10(a)),
    FUNCTION2(520, "pow", Settled::Never, std::pow(static_cast<double>(a), b)),
    FUNCTION2(523, "besselyn", Settled::Never, bessel(yn, a, b)),
    FUNCTION2(524, "fmod", Settled::ByZero, remainder(a, b)),
    FUNCTION1(525, "sinh", std::sinh(a)),
    FUNCTION1(526, "cosh", std::cosh(a)),
    FUNCTION1(528, "tanh", std::tanh(a)),
    FUNCTION1(529, "gamma", std::tgamma(a)),
    FUNCTION1(530, "erf", std::erf(a)),
    FUNCTION1(531, "erfc", std::erfc(a)),
    FUNCTION1(532, "sind", std::sin(a* kRadians)),
    FUNCTION1(533, "cosd", std::cos(a* kRadians)),
    FUNCTION1(534, "tand", std::tan(a* kRadians)),
    FUNCTION1(535, "asind", std::asin(a) / kRadians),
    FUNCTION1(536, "acosd", std::acos(a) / kRadians),
    FUNCTION1(537, "atand", std::atan(a) / kRadians),
    FUNCTION2(538, "atan2d", Settled::Never, std::atan2(a, b) / kRadians),
    FUNCTION1(539, "sign", (a > 0) - (a < 0)),

    {AR_RAND, "rand", "rand(", "", 0, Settled::Never,
     [](Arguments) { return std::uniform_real_distribution<double>()(generator()); }},
    {AR_SRAND, "srand", "srand( ", "", 1, Settled::Never, [](Arguments v) { return seed(v[0][0]); }},
    {AR_GAUSS, "gauss", "gauss(", "", 0, Settled::Never,
     [](Arguments) { return std::normal_distribution<double>()(generator()); }},
    {AR_EASE, nullptr, "ease ( ", ", ", 5, Settled::Never, ease},
    {AR_CONSTRAIN, "constrain", "constrain( ", ", ", 4, Settled::Never,
     [](Arguments v) { return constrain(v[0][0], v[1][0], v[2][0], v[3][0]); }},
    {AR_EXTRACT, nullptr, "extract ( ", ", ", 2, Settled::Never,
     [](Arguments v) -> double {
         const float component = std::trunc(v[0][0]);
         return component >= 1 && component <= 3 ? v[1][static_cast<size_t>(component) - 1] : kNone;
     }},
};
#undef OPERATOR
#undef FUNCTION1
#undef FUNCTION2

}  // namespace

bool AR_Literal::compute(std::span<const RR_ExpValue>, RR_ExpValue& result) const {
    result[0] = value;
    return true;
}

/// As short as people write it where that reads back as the same number.
bool AR_Literal::write(IR_SdlWriter& out, size_t) const {
    char text[32];
    const char* end;
    float again = 0;
    int digits = 6;
    do {
        end = std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr;
        std::from_chars(text, end, again);
    } while (again != value && ++digits <= 9);
    out.write({text, end});
    return true;
}

AR_Variable::AR_Variable(const AR_Symbol& symbol, int32_t line)
    : RR_ExpNode(symbol.type, 0, line), symbol(symbol) {}

bool AR_Variable::compute(std::span<const RR_ExpValue>, RR_ExpValue& result) const {
    result = symbol.asValue();
    return true;
}

bool AR_Variable::write(IR_SdlWriter& out, size_t) const {
    out.write(symbol.name);
    return true;
}

AR_FunctionNode::AR_FunctionNode(const AR_FunctionRow& row, int32_t line)
    : RR_ExpNode(AR_EXP_TYPE_SCALAR, row.arity, line), row(row) {}

int32_t AR_FunctionNode::code() const {
    return row.code;
}

bool AR_FunctionNode::isOperator() const {
    return std::string_view(row.opening) == "( ";
}

bool AR_FunctionNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    const auto value = static_cast<float>(row.compute(arguments));
    if (!std::isfinite(value)) return false;
    result[0] = value;
    return true;
}

bool AR_FunctionNode::isSettledBy(const RR_ExpValue& first) const {
    switch (row.settled) {
        case Settled::ByZero:
            return std::abs(first[0]) <= 1e-6;
        case Settled::ByNo:
            return !isTrue(first[0]);
        case Settled::Never:
            break;
    }
    return false;
}

const char* AR_FunctionNode::functionName() const {
    constexpr std::string_view kBessel = "bessel";
    const bool isBessel = row.name && std::string_view(row.name).starts_with(kBessel);
    return isBessel ? row.name + kBessel.size() : row.name;
}

AR_ExpType AR_FunctionNode::argumentType(size_t place) const {
    return row.code == AR_EXTRACT && place == 1 ? AR_EXP_TYPE_TRIPLE : AR_EXP_TYPE_SCALAR;
}

bool AR_FunctionNode::write(IR_SdlWriter& out, size_t place) const {
    // Who reads `!` beside an operator takes all that follows for its argument.
    const auto needsBrackets = [this](size_t argument) {
        const auto* function = dynamic_cast<const AR_FunctionNode*>(arguments[argument].get());
        return isOperator() && function && function->row.code == AR_NOT;
    };
    if (place == 0) out.write(row.opening);
    if (place > 0 && needsBrackets(place - 1)) out.write(" )");
    if (place == arguments.size()) {
        out.write(place == 0 ? ")" : " )");
        return true;
    }
    if (place > 0) out.write(row.between);
    if (needsBrackets(place)) out.write("( ");
    if (row.code != AR_EASE || place != kWayPlace) return true;

    float way = 1;
    AR_evaluate(arguments[place].get(), way);
    out.write(kWays[static_cast<size_t>(std::clamp(way, 1.0F, 6.0F)) - 1]);
    return false;
}

AR_PrintNode::AR_PrintNode(std::string text, size_t arity, int32_t line, AR_ExpType type)
    : RR_ExpNode(type, arity, line), text(std::move(text)) {}

bool AR_PrintNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    if (arguments.empty()) {
        std::printf("%s\n", text.c_str());
        return true;
    }
    result = arguments[0];
    const auto number = [&](size_t place) { return static_cast<double>(result[place]); };
    if (type == AR_EXP_TYPE_TRIPLE)
        std::printf("%s (%g, %g, %g)\n", text.c_str(), number(0), number(1), number(2));
    else
        std::printf("%s %g\n", text.c_str(), number(0));
    return true;
}

bool AR_PrintNode::write(IR_SdlWriter& out, size_t place) const {
    if (place == 0) write_sdl_printf(out, "print ( \"%s\"", text.c_str());
    out.write(place < arguments.size() ? ", " : " );");
    return true;
}

RR_ExpPtr AR_scalar_build_function(int32_t code, std::vector<RR_ExpPtr> arguments, int32_t line) {
    const auto row = std::ranges::find(kFunctions, code, &AR_FunctionRow::code);
    if (row == std::end(kFunctions)) return nullptr;
    auto node = std::make_unique<AR_FunctionNode>(*row, line);
    node->arguments = std::move(arguments);
    return node;
}

RR_ExpPtr AR_extract(int component, RR_ExpPtr triple) {
    std::vector<RR_ExpPtr> arguments;
    arguments.push_back(std::make_unique<AR_Literal>(static_cast<float>(component)));
    arguments.push_back(std::move(triple));
    return AR_scalar_build_function(AR_EXTRACT, std::move(arguments));
}

bool AR_scalar_is_constant(const RR_ExpNode* node) {
    if (const auto* variable = dynamic_cast<const AR_Variable*>(node)) return variable->symbol.locked;
    return !node || dynamic_cast<const AR_Literal*>(node);
}

int32_t AR_function_named(std::string_view name) {
    const auto row =
        std::ranges::find_if(kFunctions, [&](const AR_FunctionRow& r) { return r.name && name == r.name; });
    return row == std::end(kFunctions) ? 0 : row->code;
}
