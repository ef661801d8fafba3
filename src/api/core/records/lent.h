// Wrappers that the library makes for the time of a call: those that iterators, handlers and commands of programs get. They go with the
// call, also where the program deletes all invalid ones meanwhile.
#pragma once
#include <memory>

#include "api/core/records/dictionary.h"

namespace api {

struct EndOfCall {
    template <class Wrapper>
    void operator()(Wrapper* wrapper) const {
        VoDictionary::setLent(wrapper, false);
        delete wrapper;
    }
};
template <class Wrapper>
using Lent = std::unique_ptr<Wrapper, EndOfCall>;

/// Takes the wrapper over.
template <class Wrapper>
Lent<Wrapper> lend(Wrapper* wrapper) {
    if (wrapper) VoDictionary::setLent(wrapper, true);
    return Lent<Wrapper>(wrapper);
}

}  // namespace api
