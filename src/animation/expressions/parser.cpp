// Texts of expressions. From loosest to tightest bind ||, &&, !, the comparisons, + and -, * and /. A sign stands only before a
// number, a name, a function or a bracket, and `!` takes the whole comparison behind it.
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>

#include "animation/expressions/expressions.h"
#include "animation/expressions/nodes.h"
#include "animation/frame.h"
#include "render/expressions/scalars.h"
#include "render/expressions/symbols.h"

namespace {

// Bounds the recursion of the parser and, through writtenDepth, the depth of what is written from
// its trees.
constexpr int kDeepest = 200;  // brackets within brackets

/// How deep the brackets nest in the text that the tree is written as, but for those that `Parser::bracket` doesn't count.
int writtenDepth(const RR_ExpNode& tree) {
    const auto functionIn = [](const RR_ExpNode* node) { return dynamic_cast<const AR_FunctionNode*>(node); };
    // How many counted brackets a node brings along. An operator that is the first operand of
    // another one adds none, because `Parser::bracket` reads opening brackets in a loop. Calls
    // have their own pair, and plain values have none.
    const auto ownBrackets = [&](const RR_ExpNode& node, bool isLeading) {
        const AR_FunctionNode* function = functionIn(&node);
        if (function && function->isOperator()) return isLeading ? 0 : 1;
        if (function && function->code() == AR_NOT)
            return 3;  // beside operators it stands in brackets itself
        return node.arguments.empty() ? 0 : 1;
    };
    int deepest = 0;
    // A list instead of recursion: the tree of a long sum leans to the left and is as deep as the
    // sum is long. For "a + b + c" the root counts 1 and the inner sum adds 0, but in "a + (b +
    // c)" the inner one is a right operand and makes it 2.
    std::vector<std::pair<const RR_ExpNode*, int>> left = {{&tree, ownBrackets(tree, false)}};
    while (!left.empty()) {
        const auto [node, depth] = left.back();
        left.pop_back();
        deepest = std::max(deepest, depth);
        bool isLeading = functionIn(node) && functionIn(node)->isOperator();
        // The exchange lets only the first argument of an operator count as leading.
        for (const RR_ExpPtr& argument : node->arguments)
            left.emplace_back(argument.get(),
                              depth + ownBrackets(*argument, std::exchange(isLeading, false)));
    }
    return deepest;
}

struct Token {
    // Unknown is for what can't be read. The parser has no case for it, so it ends as AX_SYNTAX
    // like any token in the wrong place.
    enum Kind { End, Number, Name, Parameter, Operator, Single, Unknown };
    Kind kind = End;
    std::string text;
    float number = 0;
};

// "=" is listed although no level of the parser takes it, so "a = b" is read up to it and then
// refused.
constexpr const char* kOperators[] = {"!", "!=", "&&", "*",  "+", "-",  "/",
                                      "<", "<=", "=",  "==", ">", ">=", "||"};

// Cuts one token after the other off the front of a view. The text itself isn't copied and has to
// outlive the scanner.
class Scanner {
 public:
    explicit Scanner(const std::string& text) : m_rest(text) {}

    Token next() {
        while (!m_rest.empty()) {
            const char c = m_rest[0];
            if (m_rest.starts_with("/*")) {
                const size_t end = m_rest.find("*/", 2);
                m_rest.remove_prefix(end == std::string_view::npos ? m_rest.size() : end + 2);
            } else if (contains("+-*/!&<=>|", c)) {
                return scanOperator();
            } else if (contains("()[],;{}", c)) {
                return take(Token::Single, 1);
            } else if (isWordStart(c)) {
                // Digits are asked for before a leading point is taken as a place: ".5" is a
                // number, ".:Y_Scale" a parameter.
                return scanWord();
            } else if (std::isdigit(static_cast<unsigned char>(c)) ||
                       (c == '.' && m_rest.size() > 1 &&
                        std::isdigit(static_cast<unsigned char>(m_rest[1])))) {
                return scanNumber();
            } else if (c == '.' || c == '\\') {
                return take(Token::Parameter,
                            run(1, [](char d) { return isWordStart(d) || contains(".:\\", d); }));
            } else {
                m_rest.remove_prefix(1);  // blanks, and what means nothing here
            }
        }
        return {};
    }

 private:
    static bool contains(std::string_view set, char c) { return set.find(c) != std::string_view::npos; }
    static bool isWordStart(char c) {
        return std::isalpha(static_cast<unsigned char>(c)) || c == '#' || c == '_';
    }
    static bool isWord(char c) {
        return isWordStart(c) || std::isdigit(static_cast<unsigned char>(c)) || c == '.';
    }

    template <class Test>
    size_t run(size_t from, Test test) const {
        while (from < m_rest.size() && test(m_rest[from])) ++from;
        return from;
    }
    Token take(Token::Kind kind, size_t length) {
        Token token{kind, std::string(m_rest.substr(0, length))};
        m_rest.remove_prefix(length);
        return token;
    }
    Token scanOperator() {
        // Two operator characters side by side are taken as one token. "a*-b" therefore holds the
        // unknown "*-" and is refused, while "a * -b" is read as a product with a negated operand.
        const size_t length = m_rest.size() > 1 && contains("+-*/!&<=>|", m_rest[1]) ? 2 : 1;
        Token token = take(Token::Operator, length);
        if (std::ranges::find(kOperators, token.text) == std::end(kOperators)) token.kind = Token::Unknown;
        return token;
    }
    Token scanWord() {
        const size_t end = run(1, isWord);
        // A colon right behind the word makes it a parameter. Points and digits belong to words,
        // so "curve1.u3:X_Position" is one token.
        if (end == m_rest.size() || m_rest[end] != ':') return take(Token::Name, end);
        return take(Token::Parameter, run(end, [](char c) { return isWord(c) || c == ':'; }));
    }
    Token scanNumber() {
        double value = 0;
        const char* const begin = m_rest.data();
        const auto [end, error] = std::from_chars(begin, begin + m_rest.size(), value);
        Token token = take(Token::Number, end - begin);
        token.number = static_cast<float>(value);
        // The number is read as a double and kept as a float: 1e39 fits the first but not the
        // second, and is refused instead of becoming infinite.
        if (error != std::errc() || !std::isfinite(token.number)) token.kind = Token::Unknown;
        return token;
    }

    std::string_view m_rest;
};

// Reads by recursive descent with one token in hand: m_token is the next one not yet used, and
// each method leaves it behind what it has read. A method that returns null has failed, its
// callers return null too, and m_result keeps the first reason. parse() moves that result out, so
// a parser serves for one text.
class Parser {
 public:
    /// Without meaning, every name stands for a number: only the form of the text counts.
    enum Names { Mean, FormOnly };

    Parser(const std::string& text, const AI_Item& context, Names names = Mean)
        : m_scanner(text), m_context(context), m_names(names) {
        advance();
    }

    AX_Parsed parse() {
        // A text of blanks or remarks alone is empty, not wrong.
        if (m_token.kind == Token::End) return {nullptr, AX_EMPTY, {}};
        RR_ExpPtr tree = binary(0);
        // A complete expression with something behind it, such as "a b", is refused here. The
        // check for a tree keeps an earlier error from being followed by another.
        if (tree && m_token.kind != Token::End) fail(AX_SYNTAX);
        if (tree && writtenDepth(*tree) > kDeepest) fail(AX_SYNTAX);  // nobody could read it back
        if (m_result.status == 0) m_result.tree = std::move(tree);
        return std::move(m_result);
    }

 private:
    struct Level {
        std::vector<std::pair<const char*, int32_t>> operators;
        // False for comparisons: "a < b < c" is refused.
        bool chains = true;
    };
    static const std::vector<Level>& levels() {
        static const std::vector<Level> instance = {
            {{{"||", AR_OR}}},
            {{{"&&", AR_AND}}},
            {{{"==", AR_EQUAL},
              {"!=", AR_UNEQUAL},
              {"<", AR_LESS},
              {"<=", AR_LESS_OR_EQUAL},
              {">", AR_GREATER},
              {">=", AR_GREATER_OR_EQUAL}},
             false},
            {{{"+", AR_ADD}, {"-", AR_SUBTRACT}}},
            {{{"*", AR_MULTIPLY}, {"/", AR_DIVIDE}}},
        };
        return instance;
    }
    // The index of the comparisons in levels(). It has to move with them, since `!` starts reading
    // there.
    static constexpr size_t kComparison = 2;

    /// Operators of one level, from left to right; long chains take no stack. Their first operand may have been read already.
    RR_ExpPtr binary(size_t level, RR_ExpPtr first = nullptr) {
        if (level == levels().size()) return first ? std::move(first) : operand();
        // An operand that was read already is handed down to the tightest level, so that what
        // follows still binds properly: with "(a + b)" in hand, "* c + d" becomes ((a + b) * c) +
        // d.
        RR_ExpPtr left = binary(level + 1, std::move(first));
        for (bool isFirst = true; left; isFirst = false) {
            const auto& operators = levels()[level].operators;
            const auto found =
                std::ranges::find_if(operators, [&](const auto& row) { return isOperator(row.first); });
            if (found == operators.end()) return left;
            // A second operator is an error only where the level doesn't chain. The first may
            // follow in either case.
            if (!isFirst && !levels()[level].chains) return fail(AX_SYNTAX);
            advance();
            RR_ExpPtr right = binary(level + 1);
            if (!right) return nullptr;
            left = function(found->second, std::move(left), std::move(right));
        }
        return left;
    }

    RR_ExpPtr operand() {
        if (isOperator("!")) {
            advance();
            const Nesting nesting(*this);
            // In "!a == b && c" this reads "a == b" and stops at "&&", which the caller then takes
            // with the negation as its left side. Each `!` calls itself again for the next, so
            // they count as nested.
            RR_ExpPtr negated = nesting.isTooDeep() ? fail(AX_SYNTAX) : binary(kComparison);
            return negated ? function(AR_NOT, std::move(negated)) : nullptr;
        }
        if (!isOperator("-") && !isOperator("+")) return term();
        const bool isNegative = isOperator("-");
        advance();
        // Another operator right behind a sign is refused: "- - a" and "- !a" are errors.
        if (m_token.kind == Token::Operator) return fail(AX_SYNTAX);
        if (m_token.kind == Token::Number) {
            // The sign goes into the number itself: "-5" becomes one literal of -5 and not a
            // negation of 5.
            if (isNegative) m_token.number = -m_token.number;
            return term();
        }
        RR_ExpPtr value = term();
        return value && isNegative ? function(AR_NEGATE, std::move(value)) : std::move(value);
    }

    RR_ExpPtr term() {
        // A copy, because advance() overwrites m_token.
        const Token token = m_token;
        advance();
        switch (token.kind) {
            case Token::Number:
                return std::make_unique<AR_Literal>(token.number);
            case Token::Parameter:
                return m_names == FormOnly ? nothing() : parameter(token.text);
            case Token::Name:
                if (isSingle("(")) return call(token.text);
                // A function's name without a bracket is wrong in form. The pass with meaning
                // calls "animate + 1" an unknown name, and this one lets AX_parse_expression
                // report AX_SYNTAX instead.
                if (m_names == FormOnly) return isFunction(token.text) ? fail(AX_SYNTAX) : nothing();
                if (const AR_Symbol* frame = token.text == "frame" ? AR_find_symbol("frame") : nullptr)
                    return std::make_unique<AR_Variable>(*frame);
                return fail(AX_UNKNOWN_NAME, token.text);
            case Token::Single:
                if (token.text == "(") return bracket();
                break;
            default:
                break;
        }
        return fail(AX_SYNTAX);
    }

    /// Sums are written as "( ( ( a + b ) + c ) + d )". Brackets at the start of others take no stack, and only those that hold
    /// nothing but a bracket count as nested.
    RR_ExpPtr bracket() {
        // The first bracket was taken by term(), hence 1.
        int open = 1;
        for (; isSingle("("); advance()) ++open;
        if (isSingle(")")) return fail(m_isStart ? AX_EMPTY : AX_SYNTAX);
        const Nesting nesting(*this);
        RR_ExpPtr value = nesting.isTooDeep() ? fail(AX_SYNTAX) : binary(0);
        // Each turn closes one of the opened brackets and goes on with the value as first operand.
        // For "((a + b) * c)" two are open: a + b is read, the first closes, "* c" is added to it,
        // and the second closes and returns the product.
        for (int needless = 0; value && expect(")"); value = binary(0, std::move(value))) {
            if (--open == 0) return value;
            // Two closing brackets in a row mean that the outer pair held nothing but the inner
            // one, as in "((a))".
            if (isSingle(")") && ++needless + m_depth > kDeepest) return fail(AX_SYNTAX);
        }
        return nullptr;
    }

    RR_ExpPtr parameter(const std::string& text) {
        AN_Param param;
        const AN_ParamStatus status = AN_param_from_string(text, m_context, param);
        if (status != AN_ParamStatus::Found) return fail(static_cast<uint32_t>(status), text);
        return std::make_unique<AX_FieldNode>(param);
    }

    RR_ExpPtr call(const std::string& name) {
        const Nesting nesting(*this);
        advance();
        if (nesting.isTooDeep()) return fail(AX_SYNTAX);
        if (name == "animate") return animate();
        const int32_t code = AR_function_named(name);
        // An unknown function counts as an error of form, so the text is refused as AX_SYNTAX with
        // its name.
        if (code == 0) return fail(AX_SYNTAX, name);
        std::vector<RR_ExpPtr> arguments;
        while (!isSingle(")")) {
            // A comma has to be followed by an argument: in "f(a,)" binary() meets the bracket and
            // fails. "f()" passes here with an empty list.
            if (!arguments.empty() && !expect(",")) return nullptr;
            arguments.push_back(binary(0));
            if (!arguments.back()) return nullptr;
        }
        advance();
        return tried(AR_scalar_build_function(code, std::move(arguments)));
    }

    Aa_Action* curveOfField(const std::string& text) {
        AN_Param param;
        const AN_ParamStatus status = AN_param_from_string(text, m_context, param);
        if (status != AN_ParamStatus::Found) return fail(static_cast<uint32_t>(status), text);
        // The place is resolved once, now. The node is built from the action found, so a relative
        // place isn't looked up again when it is evaluated.
        Aa_Channel* channel = AI_find_channel_for_field(AN_param_resolve(param), param.field);
        Aa_Action* action = Aa_channel_first_action(channel);
        return Aa_param_curve(action) ? action : fail(AX_NO_CURVE, text);
    }

    /// A curve by its name, or the one that drives a field: "animate( { car:X_Translate }, frame - 5 )".
    RR_ExpPtr animate() {
        Aa_Action* action = nullptr;
        if (isSingle("{")) {
            advance();
            if (m_token.kind != Token::Parameter) return fail(AX_SYNTAX);
            if (m_names == Mean && !(action = curveOfField(m_token.text))) return nullptr;
            advance();
            if (!expect("}")) return nullptr;
        } else {
            if (m_token.kind != Token::Name || isFunction(m_token.text)) return fail(AX_SYNTAX);
            action = Aa_action_find_by_name(m_token.text);
            if (m_names == Mean && !Aa_param_curve(action)) return fail(AX_UNKNOWN_NAME, m_token.text);
            advance();
        }
        if (!expect(",")) return nullptr;
        RR_ExpPtr time = binary(0);
        if (!time || !expect(")")) return nullptr;
        // Has to come before the node is built: in this mode the action may be null.
        if (m_names == FormOnly) return nothing();
        auto node = std::make_unique<AX_ActionNode>(action);
        node->arguments.push_back(std::move(time));
        return tried(std::move(node));
    }

    /// A function that has no value now is refused: with too few arguments it never has one.
    RR_ExpPtr tried(RR_ExpPtr call) {
        // With every name read as 0 a trial would say nothing about the real values, so only the
        // form was checked.
        if (m_names == FormOnly) return call;
        const bool before = AR_scalar_set_quiet(true);
        float value;
        const bool hasValue = AR_evaluate(call.get(), value);
        // The former setting is put back whether or not the call had a value. Operators built by
        // function() don't pass through this trial.
        AR_scalar_set_quiet(before);
        return hasValue ? std::move(call) : fail(static_cast<uint32_t>(AR_scalar_error_code()));
    }

    static RR_ExpPtr nothing() { return std::make_unique<AR_Literal>(0.0F); }
    static bool isFunction(const std::string& name) {
        return name == "animate" || AR_function_named(name) != 0;
    }

    template <class... Arguments>
    static RR_ExpPtr function(int32_t code, Arguments... arguments) {
        // Filled one by one, since an initializer list would have to copy the unique pointers.
        std::vector<RR_ExpPtr> list;
        (list.push_back(std::move(arguments)), ...);
        return AR_scalar_build_function(code, std::move(list));
    }

    bool isOperator(const char* text) const {
        return m_token.kind == Token::Operator && m_token.text == text;
    }
    bool isSingle(const char* text) const { return m_token.kind == Token::Single && m_token.text == text; }
    void advance() {
        // True while m_token is the first or second token of the text. So "( )" counts as empty,
        // but "( ( ) )" is an error: its closing bracket is the third.
        m_isStart = m_count++ < 2;
        m_token = m_scanner.next();
    }
    bool expect(const char* text) {
        // Comparing the returned null with null gives false, which is what callers get after a
        // failure.
        if (!isSingle(text)) return fail(AX_SYNTAX) != nullptr;
        advance();
        return true;
    }
    std::nullptr_t fail(uint32_t status, const std::string& name = {}) {
        // The first error is the one nearest to its cause. Later ones, raised while the callers
        // return, don't replace it.
        if (m_result.status == 0) m_result = {nullptr, status, name};
        return nullptr;
    }

    // Counts a level for as long as it lives, so each early return gives it back. It has to be
    // made before the depth is asked.
    class Nesting {
     public:
        explicit Nesting(Parser& parser) : m_parser(parser) { ++m_parser.m_depth; }
        ~Nesting() { --m_parser.m_depth; }
        bool isTooDeep() const { return m_parser.m_depth > kDeepest; }

     private:
        Parser& m_parser;
    };

    Scanner m_scanner;
    const AI_Item m_context;
    const Names m_names;
    Token m_token;
    AX_Parsed m_result;
    int m_depth = 0;
    int m_count = 0;
    bool m_isStart = true;
};

}  // namespace

AX_Parsed AX_parse_expression(const std::string& text, const AI_Item& context) {
    // Creates the symbol "frame", which term() looks up.
    AN_init();
    // "nosuch +" fails first because of the name. The second parser takes any name, meets the
    // missing operand and makes it AX_SYNTAX.
    AX_Parsed parsed = Parser(text, context).parse();
    // A text that can't be read says so, whatever its names mean.
    if (parsed.status != 0 && Parser(text, context, Parser::FormOnly).parse().status == AX_SYNTAX)
        parsed.status = AX_SYNTAX;
    return parsed;
}
