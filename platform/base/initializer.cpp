#include "base/initializer.h"

namespace qxUtil {

// Set before any constructor of the library runs: initialisers of other files are filed in no fixed order.
static constinit Initializer* firstInitializer = nullptr;

Initializer::Initializer() {
    Initializer** end = &firstInitializer;
    while (*end) end = &(*end)->m_next;
    *end = this;
}

Initializer::~Initializer() {
    Initializer** link = &firstInitializer;
    while (*link && *link != this) link = &(*link)->m_next;
    if (*link) *link = m_next;
}

Error Initializer::initializeAll() {
    Error first;
    for (Initializer* each = firstInitializer; each; each = each->m_next) {
        if (each->m_hasRun) continue;
        each->m_hasRun = true;
        const Error error = each->initialize();
        if (error && !first) first = error;
    }
    return first;
}

}  // namespace qxUtil
