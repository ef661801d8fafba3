// Users hide things and cut them off to tell what they mean. Some commands go by that.
#pragma once

struct MeansHidden {
    virtual ~MeansHidden() = default;
    /// What a command draws on sleeps while all of it is hidden. This one has to run all the same.
    virtual bool isMeantHidden() const = 0;
    /// By now users have told more than its last run knew.
    virtual bool isToldMore() const = 0;
};
