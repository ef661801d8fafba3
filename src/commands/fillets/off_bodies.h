// Lines on a body, or on a sheet that it meets: on which side of them it lies.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/turned_grounds.h"
#include "construction/contacts/contact.h"

/// However each wall was drawn, its normals count from now on as leading off the body. On a sheet lines run with the body to their left.
/// For commands that have made nothing yet, behind `MO_run_as_outlines`.
void MO_lead_off_bodies(std::vector<Input<MoContact>>& picked, TurnedGrounds& grounds);
/// The same for what stands on walls: along one alone it goes by that one's own normals, and by the side that it shows where somebody has
/// turned these round.
void MO_stand_off_bodies(std::vector<Input<MoContact>>& picked, TurnedGrounds& grounds);
