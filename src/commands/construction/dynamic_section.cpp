/*
 * Registers the section command by its number and instantiates its base.
 */
#include "commands/construction/dynamic_section.h"

#include "commands/registry.h"

namespace {

const CommandRow row(DynamicSection::kNumber, kPlainCommand, makeCommand<DynamicSection>);

}  // namespace

template class CommandOf<DynamicSection>;
