// What wrappers of several classes can do. The classes that can do it say what stands behind them.
#include "vorel/VoAnimatable.h"
#include "vorel/VoIterator.h"
#include "vorel/VoPickable.h"

VoPickable::~VoPickable() = default;
VoAnimatable::~VoAnimatable() = default;
VoIterator::~VoIterator() = default;

bool VoPickable::extractType(int&, void*&, void*&) const {
    return false;
}
bool VoAnimatable::extractType(int&, void*&, void*&) const {
    return false;
}
