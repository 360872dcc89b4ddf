/*
 * Turns a catalogue's plural rule into a flat list of nodes once, then evaluates that list for any
 * number. The constructor drives a recursive-descent parser, which checks the header's fixed words
 * and appends nodes to `nodes_`, operands before their operator. Lookups therefore start at the
 * last node and walk down by index, without the text. The parser's limits also bound the recursion
 * of `evaluate`.
 */
#include "Platform/Language/PluralRule.h"

#include <cctype>
#include <charconv>

namespace platform {

/// Reads a rule by descent, one function a level of C's operators.
struct PluralRule::Parser {
    // Counted by `choice` and `single` alike, so a pair of brackets costs two: 49 nested pairs
    // around `n` take 2 + 2 * 49 = 100 and pass, 50 fail.
    static constexpr std::size_t depthLimit = 100;
    static constexpr std::size_t formsLimit = 100;
    static constexpr std::size_t nodesLimit = 1000; // a long sum nests as deeply as brackets do

    std::string_view text;
    std::vector<Node>& nodes;
    std::size_t depth = 0;

    [[noreturn]] static void fail() { throw std::invalid_argument("not a plural rule"); }

    // Skips white space even when the token isn't there, and compares a mere prefix; `take("")`
    // skips white space and nothing else.
    bool take(std::string_view token)
    {
        while (!text.empty() && std::isspace(static_cast<unsigned char>(text.front())))
            text.remove_prefix(1);
        if (!text.starts_with(token))
            return false;
        text.remove_prefix(token.size());
        return true;
    }
    void expect(std::string_view token)
    {
        if (!take(token))
            fail();
    }

    std::uint64_t number()
    {
        // `from_chars` accepts no leading white space. A missing digit or a value beyond 64 bits
        // is an error to it.
        take("");
        std::uint64_t value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc())
            fail();
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
        return value;
    }

    std::size_t add(Node node)
    {
        if (nodes.size() == nodesLimit)
            fail();
        nodes.push_back(node);
        return nodes.size() - 1;
    }

    std::size_t choice()
    {
        if (++depth > depthLimit)
            fail();
        std::size_t result = binary(0);
        if (take("?")) {
            const std::size_t yes = choice();
            expect(":");
            const std::size_t no = choice();
            result = add({Node::Kind::choice, 0, 0, result, yes, no});
        }
        --depth;
        return result;
    }

    struct Operator {
        std::string_view token;
        char code;
        std::size_t level;
    };
    // Within a level, a token must come before its own prefix: with "<" ahead of "<=", the rule "n
    // <= 1" would lose its "<" and then fail at "=".
    static constexpr Operator operators[] = {{"||", '|', 0}, {"&&", '&', 1}, {"==", '=', 2}, {"!=", '!', 2},
        {"<=", 'l', 3}, {">=", 'g', 3}, {"<", '<', 3}, {">", '>', 3}, {"+", '+', 4}, {"-", '-', 4}, {"*", '*', 5},
        {"/", '/', 5}, {"%", '%', 5}};

    char takeOperator(std::size_t level)
    {
        for (const Operator& one : operators)
            if (one.level == level && take(one.token))
                return one.code;
        return 0;
    }

    std::size_t binary(std::size_t level)
    {
        if (level > 5)
            return single();
        std::size_t left = binary(level + 1);
        // Folding into `left` groups operators from the left: 10 - 4 - 3 is (10 - 4) - 3 = 3.
        while (const char code = takeOperator(level))
            left = add({Node::Kind::binary, code, 0, left, binary(level + 1), 0});
        return left;
    }

    std::size_t single()
    {
        if (++depth > depthLimit)
            fail();
        std::size_t result = 0;
        if (take("!")) {
            result = add({Node::Kind::negation, 0, 0, single(), 0, 0});
        } else if (take("(")) {
            result = choice();
            expect(")");
        } else if (take("n")) {
            result = add({Node::Kind::variable, 0, 0, 0, 0, 0});
        } else {
            result = add({Node::Kind::number, 0, number(), 0, 0, 0});
        }
        --depth;
        return result;
    }
};

PluralRule::PluralRule(std::string_view text)
{
    Parser parser{text, nodes_};
    parser.expect("nplurals");
    parser.expect("=");
    forms_ = parser.number();
    parser.expect(";");
    parser.expect("plural");
    parser.expect("=");
    // "(n != 1)" appends `n` as node 0, 1 as node 1 and the comparison as node 2, the root;
    // brackets add no node.
    parser.choice();
    parser.take(";");
    parser.take("");
    if (!parser.text.empty() || forms_ == 0 || forms_ > Parser::formsLimit)
        Parser::fail();
}

std::size_t PluralRule::form(std::uint64_t number) const
{
    // A rule may compute an index that it has no form for: with "nplurals=2; plural=n", the number
    // 5 gives 5, and form 0 is used.
    const std::uint64_t form = evaluate(nodes_.back(), number);
    return form < forms_ ? form : 0;
}

std::uint64_t PluralRule::evaluate(const Node& node, std::uint64_t number) const
{
    const auto of = [&](std::size_t index) { return evaluate(nodes_[index], number); };
    switch (node.kind) {
    case Node::Kind::number: return node.value;
    case Node::Kind::variable: return number;
    case Node::Kind::negation: return !of(node.first);
    case Node::Kind::choice: return of(node.first) ? of(node.second) : of(node.third);
    case Node::Kind::binary: break;
    }
    // Both sides are computed even for `||` and `&&`, which changes no result: evaluation has no
    // side effects, and a zero divisor yields 0. Differences wrap, so 0 - 1 is the largest 64-bit
    // value.
    const std::uint64_t left = of(node.first);
    const std::uint64_t right = of(node.second);
    switch (node.operation) {
    case '|': return left || right;
    case '&': return left && right;
    case '=': return left == right;
    case '!': return left != right;
    case 'l': return left <= right;
    case 'g': return left >= right;
    case '<': return left < right;
    case '>': return left > right;
    case '+': return left + right;
    case '-': return left - right;
    case '*': return left * right;
    case '/': return right ? left / right : 0;
    default: return right ? left % right : 0;
    }
}

} // namespace platform
