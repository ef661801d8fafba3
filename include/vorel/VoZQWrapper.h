// The base of the kernel's wrappers: see VoZQExt.h.
#pragma once
#include <memory>

#include "vorel/VoZQExt.h"

class VOREL_API VoZQExt::VoWrapper {
 public:
    virtual ~VoWrapper();
    /// Another wrapper of the same object. It doesn't own it.
    virtual VoWrapper* copyWrapper() const = 0;

 protected:
    VoWrapper() = default;
    VoWrapper(const VoWrapper&) = default;
    VoWrapper& operator=(const VoWrapper&) { return *this; }
};
