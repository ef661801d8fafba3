// Objects that are filed when the library loads and do their work when the modelling core starts.
#pragma once
#include "base/error.h"

namespace qxUtil {

/// Derived objects are static: they file themselves in the order they are constructed.
class Initializer {
 public:
    Initializer();
    virtual ~Initializer();
    Initializer(const Initializer&) = delete;
    Initializer& operator=(const Initializer&) = delete;

    /// Runs every object that has not run yet, and answers the first failure.
    static Error initializeAll();

 protected:
    virtual Error initialize() = 0;

 private:
    Initializer* m_next = nullptr;
    bool m_hasRun = false;
};

}  // namespace qxUtil
