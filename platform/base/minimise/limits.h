// How far the variables of a minimisation may go.
#pragma once
#include <span>
#include <vector>

/// One variable stays on one side of a value.
struct TvarLimit {
    double value = 0;
    int variable = 0;
    bool isUpper = true;
};

/// A weighted sum of variables.
struct TvarGLConstrain {
    struct Term {
        int variable = 0;
        double coefficient = 0;
    };
    std::vector<Term> terms;

    double valueAt(std::span<const double> x) const {
        double sum = 0;
        for (const Term& term : terms) sum += term.coefficient * x[static_cast<size_t>(term.variable)];
        return sum;
    }
};
