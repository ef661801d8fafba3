// What a command draws on sleeps while all of it is hidden. Some have to run all the same, as users hide things to tell what they mean.
#pragma once

struct MeansHidden {
    virtual ~MeansHidden() = default;
    virtual bool isMeantHidden() const = 0;
};
