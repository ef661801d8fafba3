#include "commands/picked_lines.h"

#include "commands/command.h"

std::optional<size_t> PickedLine::find(const MO_Curve_on_Surface* curve) const {
    for (size_t i = 0; i < size(); ++i)
        if ((*this)[i].contact().curve == curve) return i;
    return std::nullopt;
}

void MO_each_picked_line(BaseCommand& object, const GoesAlongLines::VisitLine& visit) {
    if (auto* const its = dynamic_cast<GoesAlongLines*>(&object)) its->eachLine(visit);
}
