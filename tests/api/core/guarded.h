// Every class has a list of its operations in a test, deleteObject last: programs may call any of them on a wrapper whose object is gone.
#pragma once
#include <gtest/gtest.h>

#include <memory>

#include "calls.h"

/// Takes both wrappers over: one that stands for nothing, and one that stands for an object.
template <class Wrapper, class... Operations>
void check(const char* name, Wrapper* empty, Wrapper* bound, Operations... operations) {
    const std::unique_ptr<Wrapper> invalid(empty), valid(bound);
    int number = 0;
    const auto expectNo = [&](bool said) {
        ++number;
        EXPECT_TRUE(said) << name << ", operation " << number;
    };
    (expectNo(saysNo(call(*invalid, operations))), ...);
    ASSERT_TRUE(VoIsValid(valid.get())) << name;
    (saysNo(call(*valid, operations)), ...);
}
